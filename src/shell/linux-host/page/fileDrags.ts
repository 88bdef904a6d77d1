import type { DraggedFiles } from './draggedFiles.ts';

/**
 * WebKit's drag events carry no files here. The page gets each event again, with
 * empty files that have the right names.
 */
export function passOnFileDrags(files: DraggedFiles): void {
  const again = (event: DragEvent): void => {
    if (!event.isTrusted || !files.all.length) return;
    event.stopImmediatePropagation();
    const dataTransfer = new DataTransfer();
    for (const file of files.all) dataTransfer.items.add(file);
    files.recognise(dataTransfer.files);
    const { type, clientX, clientY, screenX, screenY, relatedTarget } = event;
    const details = { bubbles: true, cancelable: true, composed: true, dataTransfer };
    const copy = new DragEvent(type, { ...details, clientX, clientY, screenX, screenY, relatedTarget });
    const accepted = !event.target?.dispatchEvent(copy);
    if (!accepted) return;
    event.preventDefault();
    if (!event.dataTransfer) return;
    // In a Wayland session X programs may only copy. The pet then moves the file all the same.
    const mayMove = /move|all/i.test(event.dataTransfer.effectAllowed);
    event.dataTransfer.dropEffect = mayMove ? 'move' : 'copy';
  };
  for (const type of ['dragenter', 'dragover', 'dragleave', 'drop'] as const) addEventListener(type, again, true);
}
