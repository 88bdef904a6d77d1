import { type HTMLAttributes, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { filmAcross } from '../../../../shared/characterResources/films.ts';
import { pageTime } from '../pageTime.ts';
import type { FilmStrip } from './characterPictures.ts';
import { playFilm } from './playFilm.ts';
import { project } from './projector.ts';

interface FilmProps extends HTMLAttributes<HTMLDivElement> {
  strip: FilmStrip;
  /** It stands in for the pet: nothing else moves there, and the desktop may show it. */
  isWholePet?: boolean;
  onStart?(): void;
  onFailure?(): void;
}

const nothing = () => {};

/** Plays once, as soon as its picture is there. To play again it needs a new key. */
export function Film({ strip, isWholePet = false, onStart = nothing, onFailure = nothing, ...rest }: FilmProps) {
  const view = useRef<HTMLDivElement>(null);
  const [film] = useState(strip);
  const { animatedUrl, times } = film;
  const start = useEffectEvent(onStart);
  const fail = useEffectEvent(onFailure);
  // It ends with the picture in which the pet is back.
  useLayoutEffect(() => {
    const element = view.current!;
    const lastRow = Math.ceil(times.length / filmAcross) - 1;
    const show = (drawing: number) => {
      const [column, row] = [drawing % filmAcross, Math.floor(drawing / filmAcross)];
      const place = `${(100 * column) / (filmAcross - 1)}% ${(100 * row) / lastRow}%`;
      element.style.setProperty('background-position', place);
    };
    const watching = new AbortController();
    const { signal } = watching;
    let end = nothing;
    const picture = new Image();
    picture.onload = async () => {
      const endProjection = isWholePet ? await project(element, picture, film) : null;
      if (signal.aborted) return endProjection?.();
      const started = pageTime.now();
      const play = () => {
        end = playFilm(times, show, pageTime, undefined, started);
      };
      if (endProjection) {
        element.hidden = true;
        end = endProjection;
        // The pet is elsewhere now, and the page goes on with the film by itself.
        const takeOver = () => {
          endProjection();
          element.hidden = false;
          play();
        };
        addEventListener('resize', takeOver, { once: true, signal });
      } else play();
      start();
    };
    picture.onerror = () => fail();
    picture.src = animatedUrl;
    return () => {
      watching.abort();
      picture.onload = picture.onerror = null;
      end();
    };
  }, [film, animatedUrl, times, isWholePet]);
  return <div ref={view} {...rest} style={{ background: `url("${animatedUrl}") 0 0 / ${100 * filmAcross}% auto` }} />;
}
