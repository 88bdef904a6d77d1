import { type CSSProperties, useEffect, useMemo, useState } from 'react';
import type { Size } from '../../../../shared/geometry.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import { getCharacterResources, resolveBundledAssetUrl } from '../../kit/characterResources.ts';
import { useReducedMotion } from '../../kit/reducedMotion.ts';
import { Picture } from '../Picture.tsx';
import type { SceneProps } from '../sceneProps.ts';
import { useWindowSize } from '../useWindowSize.ts';
import { type FlightEffect, footballScene, type Mark, sampleFootballScene } from './director.ts';
import { compileFootballPerformance, type FootballActor, performanceMs } from './performance.ts';
import { type FootballRole, playersScale } from './players.ts';

const texts = {
  zh: { cast: '绒绒团和莓果果在桌面边界踢足球', tuftling: '绒绒团', brindel: '莓果果', ball: '足球' },
  en: {
    cast: 'Tuftling and Brindel play football across the desktop',
    tuftling: 'Tuftling',
    brindel: 'Brindel',
    ball: 'Football',
  },
};

const actors = ['tuftling', 'brindel'] as const;
const characters: Record<FootballActor, CharacterId> = { tuftling: 'mossbell', brindel: 'brindel' };

/** Height of the feet within a player's picture, from the top. */
const footInPicture = 850 / 1024;

const centred = ({ at, size, opacity, degrees = 0 }: Mark): CSSProperties => ({
  width: size.width,
  height: size.height,
  opacity,
  transform: `translate(${at.x - size.width / 2}px, ${at.y - size.height / 2}px) rotate(${degrees}deg)`,
});

const smallest: Size = { width: 320, height: 240 };

/** Both characters playing football for 18 seconds. Then it repeats, or stands still until the next scene begins. */
export function FootballCast({ language, elapsedMs, isOnly, isStill }: Omit<SceneProps, 'host'>) {
  const reducedMotion = useReducedMotion();
  const window = useWindowSize();
  const width = Math.max(window.width, smallest.width);
  const height = Math.max(window.height, smallest.height);
  const scene = useMemo(() => footballScene(compileFootballPerformance({ width, height })), [width, height]);
  const now = usePerformanceTime(elapsedMs, isOnly, isStill || reducedMotion);
  const sample = sampleFootballScene(scene, now, reducedMotion);
  const { director, shadows, feedback, flightEffect } = sample;
  const { ball, ballLayer } = director;
  const { ballRadius } = scene.arena;
  const names = texts[language];

  const flyingBall = (
    <div key="ball" className="football-ball" data-layer={ballLayer} data-flight-effect={flightEffect !== null}>
      {flightEffect && <FootballFlightEffect effect={flightEffect} ballRadius={ballRadius} />}
      <FootballBall
        label={names.ball}
        style={centred({
          at: ball.position,
          size: { width: 2 * ballRadius, height: 2 * ballRadius },
          opacity: 1,
          degrees: ((ball.distance / Math.max(1, ballRadius)) * 180) / Math.PI,
        })}
      />
    </div>
  );
  return (
    <div
      className="football-cast"
      role="img"
      aria-label={names.cast}
      data-elapsed-ms={Math.round(sample.elapsedMs)}
      data-reduced-motion={reducedMotion}
    >
      {actors.map((actor) => {
        const { blurPx, ...shadow } = shadows[actor];
        return (
          <div key={actor} className="football-shadow" style={{ ...centred(shadow), filter: `blur(${blurPx}px)` }} />
        );
      })}
      {ballLayer !== 'front' && flyingBall}
      {actors.map((actor) => (
        <Player key={actor} role={director[actor]} side={0.22 * playersScale(scene.viewport)} name={names[actor]} />
      ))}
      {ballLayer === 'front' && flyingBall}
      {feedback && <div className="football-mark" data-wall={feedback.wall} style={centred(feedback)} />}
    </div>
  );
}

/** The time within the performance, in milliseconds. Stops while the scene is still. */
function usePerformanceTime(elapsedMs: number, isEndless: boolean, isStill: boolean): number {
  const startMs = elapsedMs % performanceMs;
  const [now, setNow] = useState(startMs);
  useEffect(() => {
    if (isStill) return;
    let frame = 0;
    let origin: number | undefined;
    const draw = (time: number) => {
      origin ??= time - startMs;
      const passed = time - origin;
      setNow(isEndless ? passed % performanceMs : Math.min(passed, performanceMs));
      frame = requestAnimationFrame(draw);
    };
    frame = requestAnimationFrame(draw);
    return () => cancelAnimationFrame(frame);
  }, [startMs, isEndless, isStill]);
  return now;
}

function Player({ role, side, name }: { role: FootballRole; side: number; name: string }) {
  const { actor, action, facing, footPosition, rotationDeg } = role;
  const { moveLeft, moveRight } = getCharacterResources(characters[actor]).football;
  const [x, y] = [footPosition.x - side / 2, footPosition.y - side * footInPicture];
  return (
    <div
      className="football-player"
      data-action={action}
      data-facing={facing}
      data-volume-lock="canonical"
      style={{
        transform: `translate(${x}px, ${y}px) rotate(${rotationDeg}deg)`,
        transformOrigin: `${side / 2}px ${side * footInPicture}px`,
      }}
    >
      <Picture
        src={resolveBundledAssetUrl(facing === 'right' ? moveRight : moveLeft, 'root-relative')}
        role="img"
        aria-label={name}
        width={side}
        height={side}
      />
    </div>
  );
}

/** Pentagons with seams between them. */
function FootballBall({ label, style }: { label: string; style: CSSProperties }) {
  return (
    <svg viewBox="0 0 100 100" role="img" aria-label={label} style={style}>
      <circle cx="50" cy="50" r="46.5" fill="#d9cfe0" />
      <circle cx="46" cy="45" r="40" fill="#fffaf2" />
      <g fill="#38213f" stroke="#38213f" strokeWidth="4" strokeLinejoin="round" strokeLinecap="round">
        <path d="M50 33 66 45 60 63H40L34 45Z" />
        {[0, 72, 144, 216, 288].map((degrees) => (
          <g key={degrees} transform={`rotate(${degrees} 50 50)`}>
            <path d="M50 33V17" />
            <path d="M38 6 50 17 62 6 50 3Z" />
          </g>
        ))}
      </g>
      <circle cx="50" cy="50" r="46.5" fill="none" stroke="#38213f" strokeWidth="7" />
    </svg>
  );
}

function FootballFlightEffect({ effect, ballRadius }: { effect: FlightEffect; ballRadius: number }) {
  const { echoes, halo, streaks } = effect;
  return (
    <div className="football-flight" data-echo-count={echoes.length} data-streak-count={streaks.length}>
      <div className="football-halo" style={centred(halo)} />
      {streaks.map((streak) => (
        <div key={streak.size.width} className="football-streak" style={centred(streak)} />
      ))}
      {echoes.map(({ at, scale, opacity }) => {
        const across = 2 * ballRadius * scale;
        const mark = { at, size: { width: across, height: across }, opacity };
        return <div key={scale} className="football-echo" style={centred(mark)} />;
      })}
    </div>
  );
}
