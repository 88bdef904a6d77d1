import { expect, test } from 'vitest';
import { MemoryDesktop } from './index.ts';

test('windows are born hidden, and what happens to them is told afterwards and once', async () => {
  const desktop = new MemoryDesktop();
  const window = desktop.windows.create({ role: 'pet', bridge: '/bridge.js', title: 'Pet', width: 320, height: 220 });
  const events: string[] = [];
  for (const event of ['ready-to-show', 'show', 'hide', 'focus', 'blur', 'move', 'resize', 'closed'] as const) {
    window.on(event, () => events.push(event));
  }
  window.setPosition(10, 20);
  window.setPosition(10, 20);
  window.show();
  expect(events).toEqual([]);
  await window.page.loadFile('index.html', { query: { display: '1' } });
  expect(events).toEqual(['move', 'show', 'focus', 'ready-to-show']);
});
