import { type HTMLAttributes, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { filmAcross } from '../../../../shared/characterResources/films.ts';
import { pageTime } from '../pageTime.ts';
import type { FilmStrip } from './characterPictures.ts';
import { playFilm } from './playFilm.ts';

interface FilmProps extends HTMLAttributes<HTMLDivElement> {
  strip: FilmStrip;
  onStart?(): void;
  onFailure?(): void;
}

const nothing = () => {};

/** Plays a film once, as soon as its picture is loaded. To play again it needs a new key. */
export function Film({ strip, onStart = nothing, onFailure = nothing, ...rest }: FilmProps) {
  const view = useRef<HTMLDivElement>(null);
  const [film] = useState(strip);
  const { animatedUrl, times } = film;
  const start = useEffectEvent(onStart);
  const fail = useEffectEvent(onFailure);
  // A layout effect, so that it ends in the same frame in which the pet is back.
  useLayoutEffect(() => {
    const element = view.current!;
    const lastRow = Math.ceil(times.length / filmAcross) - 1;
    const show = (drawing: number) => {
      const [column, row] = [drawing % filmAcross, Math.floor(drawing / filmAcross)];
      const place = `${(100 * column) / (filmAcross - 1)}% ${(100 * row) / lastRow}%`;
      element.style.setProperty('background-position', place);
    };
    let end = nothing;
    const picture = new Image();
    picture.onload = () => {
      end = playFilm(times, show, pageTime);
      start();
    };
    picture.onerror = () => fail();
    picture.src = animatedUrl;
    return () => {
      picture.onload = picture.onerror = null;
      end();
    };
  }, [animatedUrl, times]);
  return <div ref={view} {...rest} style={{ background: `url("${animatedUrl}") 0 0 / ${100 * filmAcross}% auto` }} />;
}
