import type { DropApi } from '../../../shared/channels/pages.ts';
import { watchFileDrops } from '../kit/fileDrops.ts';

const api = window.api as DropApi;

// macOS and Windows give files only to windows with something in them, and less than this is drawn as nothing.
// Linux gives them to clear ones too, and on a plain background the square could be seen.
if (!navigator.userAgent.includes('Linux')) document.documentElement.style.background = 'rgb(128 128 128 / 1%)';

watchFileDrops(window, {
  onHover: (isOver) => api.setDesktopArchiveDragActive(isOver),
  // What became of the files is told by the pet.
  onDrop: (files) => void api.archiveDroppedItems(files).catch(() => {}),
});
