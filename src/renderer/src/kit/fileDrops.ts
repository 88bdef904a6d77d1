export interface FileDropListener {
  /** Files are held over the place, or no longer. */
  onHover(isOver: boolean): void;
  onDrop(files: File[]): void;
}

/** Takes files that are dragged from the desktop; any other drag is left alone. */
export function watchFileDrops(place: EventTarget, { onHover, onDrop }: FileDropListener): () => void {
  const listening = new AbortController();
  // Each element under the pointer is entered before the last one is left.
  let depth = 0;
  const on = (event: string, handle: (data: DataTransfer) => void) => {
    const listener = (drag: Event) => {
      const data = (drag as DragEvent).dataTransfer;
      if (!data?.types.includes('Files')) return;
      drag.preventDefault();
      handle(data);
    };
    place.addEventListener(event, listener, { signal: listening.signal });
  };
  const end = () => {
    depth = 0;
    onHover(false);
  };

  on('dragenter', () => {
    depth += 1;
    if (depth === 1) onHover(true);
  });
  on('dragover', (data) => {
    data.dropEffect = 'move';
  });
  on('dragleave', () => {
    depth = Math.max(0, depth - 1);
    if (!depth) onHover(false);
  });
  on('drop', ({ files }) => {
    end();
    if (files.length) onDrop([...files]);
  });
  window.addEventListener('blur', end, { signal: listening.signal });
  return () => listening.abort();
}
