/**
 * The bare page that the pet is compared with: the same picture in the same window of the same desktop host. This
 * process only controls it and is not counted.
 */
import { join } from 'node:path';
import { createLinuxDesktop } from '../src/shell/linux/index.ts';

const { BENCH_PAGES: pages = '', BENCH_WINDOW: bounds = '' } = process.env;
const root = join(import.meta.dirname, '..');
const desktop = createLinuxDesktop({ appPath: root, pages });
await desktop.app.whenReady();
const window = desktop.windows.create({
  ...JSON.parse(bounds),
  role: 'pet',
  bridge: join(import.meta.dirname, 'barePageBridge.js'),
  title: 'Vantrel Pal',
  transparent: true,
  frame: false,
  resizable: false,
  skipTaskbar: true,
  hasShadow: false,
});
window.setAlwaysOnTop(true, 'screen-saver');
desktop.ipc.handle('position', () => {
  const { x, y } = window.getBounds();
  return [x, y];
});
desktop.ipc.on('move', (_, x, y) => window.setPosition(Number(x), Number(y)));
window.on('ready-to-show', () => window.showInactive());
await window.page.loadFile('barePage.html');
