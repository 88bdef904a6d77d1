import { join } from 'node:path';
import { createLinuxDesktop } from '../shell/linux/index.ts';
import { launch } from './startup/launch.ts';

await launch(createLinuxDesktop({ appPath: join(import.meta.dirname, '../..') }), process.env);
