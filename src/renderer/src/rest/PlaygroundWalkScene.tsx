import { useEffect, useState } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import type { CharacterId } from '../../../shared/values.ts';
import { getCharacterResources, resolveBundledAssetUrl } from '../kit/characterResources.ts';
import { usePart } from '../kit/live.ts';
import { useReducedMotion } from '../kit/reducedMotion.ts';
import { Picture } from './Picture.tsx';
import type { SceneProps } from './sceneProps.ts';
import { useWindowSize } from './useWindowSize.ts';
import { hopAt, hopReach, type LayerName, layers, scrolled, tileLength, WalkTime } from './walk.ts';

const texts = {
  zh: { both: '绒绒团和莓果果并肩向前散步', mossbell: '绒绒团', brindel: '莓果果' },
  en: { both: 'Tuftling and Brindel walking forward side by side', mossbell: 'Tuftling', brindel: 'Brindel' },
};

interface InScene {
  time: WalkTime;
  /** 1 in a window that is 1080 high. */
  scale: number;
}

export function PlaygroundWalkScene({ host, language, elapsedMs, isStill }: SceneProps) {
  const { width, height } = useWindowSize();
  const scale = Math.min(height / 1080, width / 1100);
  const [time] = useState(() => new WalkTime(systemClock, elapsedMs));
  const stands = useReducedMotion() || isStill;
  useEffect(() => (stands ? undefined : time.start()), [time, stands]);

  const names = texts[language];
  const layer = (name: LayerName) => <ParallaxTile layer={name} time={time} scale={scale} width={width} />;
  return (
    <div className="playground">
      <Picture src="./rest/sky.svg" width={width} height={height} scale={scale} />
      {layer('distant')}
      {layer('midground')}
      {layer('track')}
      {host && (
        <div className="walkers" role="img" aria-label={names.both}>
          <Walker id="brindel" name={names.brindel} time={time} scale={scale} x={width / 2 + 130 * scale} />
          <Walker id="mossbell" name={names.mossbell} time={time} scale={scale} x={width / 2 - 130 * scale} />
        </div>
      )}
      {layer('foreground')}
    </div>
  );
}

function ParallaxTile({ layer, time, scale, width }: InScene & { layer: LayerName; width: number }) {
  const length = Math.round(tileLength * scale * devicePixelRatio);
  const moved = usePart(time, (now) => scrolled(layer, now, length)) / devicePixelRatio;
  const { height, raised } = layers[layer];
  return (
    <div
      className="parallax"
      data-layer={layer}
      style={{ bottom: Math.round(raised * scale), transform: `translateX(${-moved}px)` }}
    >
      <Picture
        src={`./rest/${layer}.svg`}
        width={width + length / devicePixelRatio}
        height={height * scale}
        scale={scale}
        isTile
      />
    </div>
  );
}

/** The second one is a little smaller and further back. */
const places = {
  mossbell: { side: 300, foot: 196, isSecond: false },
  brindel: { side: 276, foot: 236, isSecond: true },
};

function Walker({ id, name, time, scale, x }: InScene & { id: CharacterId; name: string; x: number }) {
  const { side, foot, isSecond } = places[id];
  const { up, forward, stretch } = hopAt(
    usePart(time, (now) => now),
    isSecond,
  );
  const { side: facing, sideRight = facing } = getCharacterResources(id).restScreen;
  const at = Math.round(x + forward * hopReach(tileLength * scale));
  return (
    <div className="walker" style={{ bottom: Math.round(foot * scale), transform: `translateX(${at}px)` }}>
      <div
        className="contact"
        style={{
          width: 0.62 * side * scale,
          height: 0.09 * side * scale,
          opacity: 0.34 - 0.16 * up,
          transform: `translate(-50%, 50%) scale(${1 - 0.24 * up})`,
        }}
      />
      <div
        className="hopper"
        style={{
          transform: `translate(-50%, ${Math.round(-34 * up * scale)}px) scale(${1 - 0.05 * stretch}, ${1 + 0.06 * stretch})`,
        }}
      >
        <Picture
          src={resolveBundledAssetUrl(sideRight)}
          role="img"
          aria-label={name}
          width={side * scale}
          height={side * scale}
        />
      </div>
    </div>
  );
}
