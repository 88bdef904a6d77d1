import { expect, test, vi } from 'vitest';
import { watchFileDrops } from './fileDrops.ts';

test('a drag of files is noticed once, until it leaves the last element, is dropped or the window loses the focus', () => {
  const page = new EventTarget();
  vi.stubGlobal('window', page);
  const seen: unknown[] = [];
  const stop = watchFileDrops(page, { onHover: (isOver) => seen.push(isOver), onDrop: (files) => seen.push(files) });
  const drag = (event: string, types = ['Files'], files: string[] = []) => {
    const dataTransfer = { types, files, dropEffect: 'none' };
    const sent = Object.assign(new Event(event, { cancelable: true }), { dataTransfer });
    page.dispatchEvent(sent);
    seen.push(`${event} ${sent.defaultPrevented ? dataTransfer.dropEffect : 'ignored'}`);
  };
  for (const event of ['dragenter', 'dragenter', 'dragover', 'dragleave', 'dragleave', 'dragleave']) drag(event);
  drag('dragenter', ['text/plain']);
  drag('dragenter');
  page.dispatchEvent(new Event('blur'));
  drag('dragenter');
  drag('drop', ['Files'], ['a file']);
  drag('drop');
  stop();
  drag('dragenter');
  expect(seen).toEqual([
    ...[true, 'dragenter none', 'dragenter none', 'dragover move'],
    ...['dragleave none', false, 'dragleave none', false, 'dragleave none'],
    ...['dragenter ignored', true, 'dragenter none', false],
    ...[true, 'dragenter none', false, ['a file'], 'drop none', false, 'drop none', 'dragenter ignored'],
  ]);
});
