import { type ComponentProps, useEffect, useRef } from 'react';

interface PictureProps extends ComponentProps<'canvas'> {
  src: string;
  width: number;
  height: number;
  /** How large the picture is drawn: in the middle of the lower edge, and cut off where it does not fit. */
  scale?: number;
  /** Side by side from the left edge, without a seam. */
  isTile?: boolean;
}

/** The browser keeps the points of a canvas long after it has gone: in an hour of rest that would be hundreds of megabytes. */
function release(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
  canvas.height = 0;
}

/** Halved until it is nearly as small as wanted: in one step a canvas leaves out most of its points. */
function shrunk(image: HTMLImageElement, width: number): HTMLImageElement | HTMLCanvasElement {
  let source: HTMLImageElement | HTMLCanvasElement = image;
  while (source.width >= 2 * width) {
    const half = document.createElement('canvas');
    half.width = Math.ceil(source.width / 2);
    half.height = Math.ceil(source.height / 2);
    half.getContext('2d')?.drawImage(source, 0, 0, half.width, half.height);
    if (source instanceof HTMLCanvasElement) release(source);
    source = half;
  }
  return source;
}

/**
 * A picture that is drawn once, at the size at which it is seen. Moved over the screen it is only copied, where the
 * browser would scale an image anew for every step.
 */
export function Picture({ src, width, height, scale, isTile = false, ...rest }: PictureProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [across, down] = [Math.round(width * devicePixelRatio), Math.round(height * devicePixelRatio)];
  useEffect(() => {
    const image = new Image();
    image.onload = () => {
      const context = canvas.current?.getContext('2d');
      if (!context) return;
      context.clearRect(0, 0, across, down);
      // Tiles end on whole pixels, where the next one begins.
      const wide = scale ? Math.round(image.width * scale * devicePixelRatio) : across;
      const high = scale ? Math.round(image.height * scale * devicePixelRatio) : down;
      // A display that changes may leave the window without any size for a moment.
      if (wide < 1 || high < 1) return;
      const left = isTile ? 0 : Math.round((across - wide) / 2);
      const source = shrunk(image, wide);
      for (let x = left; x < (isTile ? across : left + 1); x += wide)
        context.drawImage(source, x, down - high, wide, high);
      if (source instanceof HTMLCanvasElement) release(source);
    };
    image.src = src;
    return () => {
      image.onload = null;
    };
  }, [src, across, down, scale, isTile]);
  useEffect(() => {
    const own = canvas.current!;
    return () => release(own);
  }, []);
  return (
    <canvas
      {...rest}
      ref={canvas}
      width={across}
      height={down}
      style={{ width: across / devicePixelRatio, height: down / devicePixelRatio }}
    />
  );
}
