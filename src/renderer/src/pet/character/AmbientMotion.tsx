import { useEffectEvent, useLayoutEffect, useState } from 'react';
import type { CharacterAmbientMotionId } from '../../../../shared/characterResources/catalog.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import { ambientMotionFor } from './characterPictures.ts';
import { Film } from './Film.tsx';

interface AmbientMotionProps {
  characterId: CharacterId;
  motion: CharacterAmbientMotionId;
  onPlayingChange(playing: boolean): void;
}

/** An idle gesture, drawn as a film of the whole figure. The character stays visible until the film is loaded. */
export function AmbientMotion({ characterId, motion, onPlayingChange }: AmbientMotionProps) {
  const [isPlaying, setPlaying] = useState(false);
  const report = useEffectEvent(onPlayingChange);
  // Reported in the same frame, or there would be no pet or two of them for a moment.
  useLayoutEffect(() => {
    if (!isPlaying) return;
    report(true);
    return () => report(false);
  }, [isPlaying]);
  return (
    <Film
      className="pet-ambient-motion"
      strip={ambientMotionFor(characterId, motion)}
      data-ambient-motion-id={motion}
      data-playing={isPlaying}
      onStart={() => setPlaying(true)}
    />
  );
}
