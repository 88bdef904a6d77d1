export interface FileDropListener {
  /** Called when dragged files enter the place (true) and leave it (false). */
  onHover(isOver: boolean): void;
  onDrop(files: File[]): void;
}

/** Reports files that are dragged and dropped on the place. Other drags (text, links) are ignored. */
export function watchFileDrops(place: EventTarget, { onHover, onDrop }: FileDropListener): () => void {
  const listening = new AbortController();
  // Child elements fire their own events, and each is entered before the last one is left.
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
