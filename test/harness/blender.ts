import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Set by `npm run applications`, which has fetched the real one. Otherwise tests use the stand-in. */
export const realBlender = process.env.VANTREL_REAL_BLENDER;
const standIn = `env -u PYTHONDONTWRITEBYTECODE /usr/bin/python3 -S '${join(import.meta.dirname, '../fakes/blender.py')}'`;

/** Creates the bundle that macOS would have. */
export function putBlender(folder: string, version = '5.2.2'): { appPath: string; executablePath: string } {
  const appPath = join(folder, 'Blender.app');
  const executablePath = join(appPath, 'Contents/MacOS/Blender');
  mkdirSync(join(executablePath, '..'), { recursive: true });
  writeFileSync(executablePath, `#!/bin/sh\nexec ${realBlender ?? standIn} "$@"\n`, { mode: 0o755 });
  const versionLine = `<key>CFBundleShortVersionString</key>\n<string>${version}</string>`;
  writeFileSync(join(appPath, 'Contents/Info.plist'), versionLine);
  return { appPath, executablePath };
}
