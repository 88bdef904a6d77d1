import { type ComponentProps, useEffect, useRef } from 'react';

interface PictureProps extends ComponentProps<'canvas'> {
  src: string;
  width: number;
  height: number;
  /** Scales the picture and crops it, centred on the lower edge. Without it, the picture fills the canvas. */
  scale?: number;
  /** Repeats the picture from the left edge. */
  isTile?: boolean;
}

/** WebKit keeps the pixels of a removed canvas for a long time: hundreds of megabytes in an hour of rest. */
function release(canvas: HTMLCanvasElement): void {
  canvas.width = 0;
  canvas.height = 0;
}

/** Halves the image until it is nearly small enough. In a single step a canvas skips most pixels and looks rough. */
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
 * An image that is scaled once, into a canvas. When it moves it is only copied, where an `img` would be scaled again at
 * every step.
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
      // Whole pixels, so that tiles join without a seam.
      const wide = scale ? Math.round(image.width * scale * devicePixelRatio) : across;
      const high = scale ? Math.round(image.height * scale * devicePixelRatio) : down;
      // While displays change, the window may have no size for a moment.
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
