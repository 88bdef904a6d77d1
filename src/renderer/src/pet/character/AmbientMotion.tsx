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

/** A gesture of the whole figure. Until it can be seen, the character stays. */
export function AmbientMotion({ characterId, motion, onPlayingChange }: AmbientMotionProps) {
  const [isPlaying, setPlaying] = useState(false);
  const report = useEffectEvent(onPlayingChange);
  // In the same picture in which it comes or goes, else there would be none or two of the pet.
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
