import type { DropApi } from '../../../shared/channels/pages.ts';
import { watchFileDrops } from '../kit/fileDrops.ts';

const api = window.api as DropApi;

watchFileDrops(window, {
  onHover: (isOver) => api.setDesktopArchiveDragActive(isOver),
  // What became of the files is told by the pet.
  onDrop: (files) => void api.archiveDroppedItems(files).catch(() => {}),
});
