import { join } from 'node:path';
import { createLinuxDesktop } from '../shell/linux/index.ts';

// The desktop needs a while to come up. The rest of the program is read meanwhile.
const desktop = createLinuxDesktop({ appPath: join(import.meta.dirname, '../..') });
const { launch } = await import('./startup/launch.ts');
await launch(desktop, process.env, process);
