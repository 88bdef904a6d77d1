import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Creates the bundle of a JetBrains IDE as macOS has it. When it is opened, it writes a file `opened` into itself. */
export function makeIde(folder: string, name: string, changes: object = {}): string {
  const bundle = join(folder, `${name}.app`);
  mkdirSync(join(bundle, 'Contents/Resources'), { recursive: true });
  mkdirSync(join(bundle, 'Contents/MacOS'));
  const program = `#!/bin/sh\nprintf %s "$VANTREL_APPLICATION_RUNTIME_OUTBOX" > '${bundle}/opened'\n`;
  writeFileSync(join(bundle, 'Contents/MacOS/ide'), program, { mode: 0o755 });
  const description = {
    name,
    version: '2024.3',
    buildNumber: '243.21565.193',
    dataDirectoryName: `${name}2024.3`,
    launch: [
      { os: 'macOS', arch: 'aarch64', launcherPath: '../MacOS/ide' },
      { os: 'macOS', arch: 'amd64', launcherPath: '../MacOS/ide' },
    ],
    ...changes,
  };
  writeFileSync(join(bundle, 'Contents/Resources/product-info.json'), JSON.stringify(description));
  return bundle;
}
