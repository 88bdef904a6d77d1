import { setCharacterHitTest } from '../characterOutline.ts';
import { type EdgeTurn, edgeTurnOf } from './edgeTurn.ts';

/** The opacity of each pixel of a picture. */
export interface AlphaMask {
  width: number;
  height: number;
  alpha: Uint8Array;
}

type Box = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>;

/** Fainter pixels, such as shadows, do not take clicks. */
const leastAlpha = 10;

/** Whether the picture is opaque under a point when it fills this box, mirrored or upside down. */
export function isOnPicture(
  { width, height, alpha }: AlphaMask,
  box: Box,
  [x, y]: readonly [x: number, y: number],
  { mirrored, upsideDown }: EdgeTurn,
): boolean {
  const right = (x - box.left) / box.width;
  const down = (y - box.top) / box.height;
  if (!(right >= 0 && right <= 1 && down >= 0 && down <= 1)) return false;
  const column = Math.min(width - 1, Math.floor((mirrored ? 1 - right : right) * width));
  const row = Math.min(height - 1, Math.floor((upsideDown ? 1 - down : down) * height));
  return alpha[row * width + column]! > leastAlpha;
}

function readAlpha(image: HTMLImageElement): AlphaMask {
  const { naturalWidth: width, naturalHeight: height } = image;
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('无法创建角色命中检测画布');
  context.drawImage(image, 0, 0);
  const { data } = context.getImageData(0, 0, width, height);
  // Frees the pixels at once instead of at the next garbage collection.
  canvas.width = canvas.height = 0;
  const alpha = new Uint8Array(width * height);
  for (let i = 0; i < alpha.length; i++) alpha[i] = data[i * 4 + 3]!;
  return { width, height, alpha };
}

/** Takes clicks only where this picture is opaque. Until its pixels are read, its whole area counts. */
export function hitWhereDrawn(image: HTMLImageElement): void {
  setCharacterHitTest(null);
  const mask = readAlpha(image);
  setCharacterHitTest((x, y) => isOnPicture(mask, image.getBoundingClientRect(), [x, y], edgeTurnOf(image)));
}
