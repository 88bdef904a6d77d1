import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';

test.each(['18.20.0', '21.7.3', '22.11.0'])('Node %s is told that it is too old', (version) => {
  const pretence = `data:text/javascript,Object.defineProperty(process,'versions',{value:{node:'${version}'}})`;
  const { output } = spawnSync(process.execPath, ['--import', pretence, join(import.meta.dirname, 'start.mjs')], {
    env: { PATH: '' },
    encoding: 'utf8',
  });
  expect(output.join('')).toBe(`The pet needs Node 20.19, or 22.12 and newer. This is Node ${version}.\n`);
});

test('what the system lacks is named and installed, or the line to do so is shown', () => {
  const folder = temporaryFolder();
  const program = (name: string, script: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  program('dpkg-query', `printf 'gjs installed\\nxvfb config-files\\n'`);
  program('sudo', 'exit 1');
  program('apt-get', `echo "apt-get $*"; exit 100`);

  const { status, output } = spawnSync('node', [join(import.meta.dirname, 'start.mjs')], {
    env: { ...process.env, PATH: `${folder}:${process.env.PATH}`, DISPLAY: '' },
    encoding: 'utf8',
  });
  const said = output.join('');
  expect(status).toBe(1);
  expect(said).toMatch(/missing: gir1.2-gtk-3.0 .* xvfb openbox/);
  expect(said).toMatch(/apt-get install -y --no-install-recommends gir1.2-gtk-3.0 .* xvfb openbox/);
});
