import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import type { CharacterId } from '../../../shared/values.ts';
import { getCharacterResources, resolveBundledAssetUrl } from '../kit/characterResources.ts';
import { useReducedMotion } from '../kit/reducedMotion.ts';
import { Picture } from './Picture.tsx';
import type { SceneProps } from './sceneProps.ts';
import { sceneryUrl } from './scenery.ts';
import { useWindowSize } from './useWindowSize.ts';
import { groundHeight, hopAt, hopReach, type LayerName, layers, scrolled, standing, WalkTime } from './walk.ts';

const texts = {
  zh: { both: '绒绒团和莓果果并肩向前散步', mossbell: '绒绒团', brindel: '莓果果' },
  en: { both: 'Tuftling and Brindel walking forward side by side', mossbell: 'Tuftling', brindel: 'Brindel' },
};

interface InScene {
  time: WalkTime;
  /** 1 in a window with a height of 1080 pixels. */
  scale: number;
}

export function PlaygroundWalkScene({ host, language, elapsedMs, isStill }: SceneProps) {
  const { width, height } = useWindowSize();
  const scale = Math.min(height / 1080, width / 1100);
  const [time] = useState(() => new WalkTime(systemClock, elapsedMs));
  const stands = useReducedMotion();
  const isMoving = !stands && !isStill;
  useEffect(() => (isMoving ? time.start() : undefined), [time, isMoving]);

  const names = texts[language];
  const layer = (name: LayerName) => <ParallaxTile layer={name} time={time} scale={scale} width={width} />;
  return (
    <div className="playground">
      <Picture src={sceneryUrl('sky')} width={width} height={height} scale={scale} />
      <div className="ground" style={{ height: Math.round(groundHeight * scale) }}>
        {layer('distant')}
        {layer('midground')}
        {layer('track')}
        {host && (
          <div role="img" aria-label={names.both}>
            <Walker id="brindel" name={names.brindel} x={width / 2 + 124 * scale} {...{ time, scale, stands }} />
            <Walker id="mossbell" name={names.mossbell} x={width / 2 - 124 * scale} {...{ time, scale, stands }} />
          </div>
        )}
        {layer('foreground')}
        <div className="meadow" style={{ height: Math.round(layers.foreground.raised * scale) }} />
      </div>
    </div>
  );
}

/** Moves an element directly. Rendering with React at every step would cost more than the drawing itself. */
function useMoving(time: WalkTime, move: (style: CSSStyleDeclaration, now: number) => void) {
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const draw = () => element.current && move(element.current.style, time.state);
    draw();
    return time.onChange(draw);
  });
  return element;
}

function ParallaxTile({ layer, time, scale, width }: InScene & { layer: LayerName; width: number }) {
  const { height, raised, ...picture } = layers[layer];
  const length = Math.round(picture.length * scale * devicePixelRatio);
  const strip = useMoving(time, (style, now) => {
    style.left = `${-scrolled(layer, now, length) / devicePixelRatio}px`;
  });
  return (
    <div ref={strip} className="parallax" data-layer={layer} style={{ bottom: Math.round(raised * scale) }}>
      <Picture
        src={sceneryUrl(layer)}
        width={width + length / devicePixelRatio}
        height={height * scale}
        scale={scale}
        isTile
      />
    </div>
  );
}

/** In pixels of a window with a height of 1080. The second character is smaller and further back. */
const places = {
  mossbell: { side: 276, foot: 154, isSecond: false },
  brindel: { side: 250, foot: 168, isSecond: true },
};

interface WalkerProps extends InScene {
  id: CharacterId;
  name: string;
  x: number;
  /** With reduced motion the characters stand on the ground. */
  stands: boolean;
}

function Walker({ id, name, time, scale, x, stands }: WalkerProps) {
  const { foot, isSecond } = places[id];
  const side = places[id].side * scale;
  const { side: facing, sideRight = facing } = getCharacterResources(id).restScreen;
  const hop = (now: number) => (stands ? standing : hopAt(now, isSecond));
  const walker = useMoving(time, (style, now) => {
    style.left = `${Math.round(x + hop(now).forward * hopReach * scale)}px`;
  });
  const contact = useMoving(time, (style, now) => {
    const { up } = hop(now);
    style.opacity = String(0.34 - 0.16 * up);
    style.transform = `translate(-50%, 50%) scale(${1 - 0.24 * up})`;
  });
  const body = useMoving(time, (style, now) => {
    const { up, stretch } = hop(now);
    const height = Math.round(-22 * up * scale);
    style.transform = `translate(-50%, ${height}px) scale(${1 - 0.05 * stretch}, ${1 + 0.06 * stretch})`;
  });
  return (
    <div ref={walker} className="walker" style={{ bottom: Math.round(foot * scale) }}>
      <div ref={contact} className="contact" style={{ width: 0.62 * side, height: 0.09 * side }} />
      <div ref={body} className="hopper">
        <Picture src={resolveBundledAssetUrl(sideRight)} role="img" aria-label={name} width={side} height={side} />
      </div>
    </div>
  );
}
