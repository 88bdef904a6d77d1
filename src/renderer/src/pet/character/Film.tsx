import { type HTMLAttributes, useEffect, useEffectEvent, useRef, useState } from 'react';
import { filmAcross } from '../../../../shared/characterResources/films.ts';
import { pageTime } from '../pageTime.ts';
import type { FilmStrip } from './characterPictures.ts';
import { playFilm } from './playFilm.ts';
import type { Reels } from './reels.ts';

interface FilmProps extends HTMLAttributes<HTMLDivElement> {
  strip: FilmStrip;
  /** For a film that comes again and again. If they have pictures of it, it never starts. */
  reels?: Reels;
  onStart?(): void;
  onFailure?(): void;
}

const nothing = () => {};
/** By then the page has made room for a film that begins. Its first drawing stands there already. */
const settledMs = 40;

/** Plays once, as soon as its picture is there. To play again it needs a new key. */
export function Film({ strip, reels, onStart = nothing, onFailure = nothing, ...rest }: FilmProps) {
  const view = useRef<HTMLDivElement>(null);
  const [{ animatedUrl, times }] = useState(strip);
  const start = useEffectEvent(onStart);
  const fail = useEffectEvent(onFailure);
  useEffect(() => {
    const lastRow = Math.ceil(times.length / filmAcross) - 1;
    const show = (drawing: number) => {
      const [column, row] = [drawing % filmAcross, Math.floor(drawing / filmAcross)];
      const place = `${(100 * column) / (filmAcross - 1)}% ${(100 * row) / lastRow}%`;
      view.current?.style.setProperty('background-position', place);
    };
    const title = reels?.titleOf(animatedUrl) ?? null;
    const replay = reels?.replay(title, times);
    if (replay) return replay;
    let end = nothing;
    const picture = new Image();
    picture.onload = () => {
      start();
      const play = () => reels?.draw(title, { times, show }) ?? playFilm(times, show, pageTime);
      end = pageTime.after(reels ? settledMs : 0, () => {
        end = play();
      });
    };
    picture.onerror = () => fail();
    picture.src = animatedUrl;
    return () => {
      picture.onload = picture.onerror = null;
      end();
    };
  }, [animatedUrl, times, reels]);
  return <div ref={view} {...rest} style={{ background: `url("${animatedUrl}") 0 0 / ${100 * filmAcross}% auto` }} />;
}
