import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startVirtualScreen } from '../../scripts/virtualScreen.mjs';
import { userEnvironment } from '../../src/main/base/userEnvironment.ts';
import { createLinuxDesktop } from '../../src/shell/linux/index.ts';
import { until } from '../harness/until.ts';

test('what is opened for the user has the environment of the user, and no pipe of ours', async () => {
  const screen = await startVirtualScreen();
  vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  onTestFinished(async () => {
    await screen.close();
    process.exitCode = undefined;
  });
  const said = join(screen.home, 'said');
  const programs = join(screen.home, '.local/share/applications');
  mkdirSync(programs, { recursive: true });
  const browser = join(screen.home, 'browser.sh');
  writeFileSync(
    browser,
    `pipes=$(readlink /proc/$$/fd/1 /proc/$$/fd/2)
    { echo "$pipes"; env; } > ${said}.new
    mv ${said}.new ${said}`,
  );
  writeFileSync(
    join(programs, 'browser.desktop'),
    `[Desktop Entry]\nType=Application\nName=Browser\nExec=sh ${browser} %u\nMimeType=x-scheme-handler/https;\n`,
  );
  writeFileSync(join(programs, 'mimeapps.list'), '[Default Applications]\nx-scheme-handler/https=browser.desktop\n');
  const ours = { NODE_OPTIONS: '--no-warnings', npm_config_registry: 'x', VANTREL_USER_DATA_DIR: screen.userData };
  const desktop = createLinuxDesktop({
    appPath: join(import.meta.dirname, '../..'),
    environment: userEnvironment({ ...screen.environment, ...ours }),
  });
  await desktop.app.whenReady();
  await desktop.shell.openExternal('https://example.org');
  await until('the browser', () => existsSync(said));
  const [output, complaints, ...environment] = readFileSync(said, 'utf8').split('\n');
  expect([output, complaints]).toEqual(['/dev/null', '/dev/null']);
  expect(environment.filter((line) => /^(NODE_OPTIONS|npm_|VANTREL_|WEBKIT_DISABLE)/.test(line))).toEqual([]);
  expect(environment).toContain(`HOME=${screen.home}`);
  await expect(desktop.shell.openExternal('nobody:opens-this')).rejects.toThrow();
});
