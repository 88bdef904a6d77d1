import type { DropApi } from '../../../shared/channels/pages.ts';
import { watchFileDrops } from '../kit/fileDrops.ts';

const api = window.api as DropApi;

// macOS and Windows deliver drops only to windows that are not fully transparent, and a lower opacity than this counts
// as transparent. Linux also delivers them to transparent windows, and there the square would be visible on a plain
// background.
if (!navigator.userAgent.includes('Linux')) document.documentElement.style.background = 'rgb(128 128 128 / 1%)';

watchFileDrops(window, {
  onHover: (isOver) => api.setDesktopArchiveDragActive(isOver),
  // The pet reports the result, errors included.
  onDrop: (files) => void api.archiveDroppedItems(files).catch(() => {}),
});
