import { type CSSProperties, useEffect, useEffectEvent, useRef } from 'react';
import type { CharacterRendererProfile } from '../../kit/characterResources.ts';
import { setCharacterHitTest } from '../characterOutline.ts';
import { hitWhereDrawn } from './hitMask.ts';

const poses = ['neutralUrl', 'sleepingUrl', 'dizzyRestUrl', 'feignClosedUrl'] as const;
export type Pose = (typeof poses)[number];

interface PetArtProps {
  profile: CharacterRendererProfile;
  pose: Pose;
  alt: string;
  style: CSSProperties | undefined;
  onReady(): void;
  onFailure(): void;
  onError(error: Error): void;
}

/**
 * The character's pictures, of which one is seen. The others are there as well: a picture that only gets another
 * address shows the old one for a frame or two, and the move that leads to the new one has begun by then.
 */
export function PetArt({ profile, pose, alt, style, onReady, onFailure, onError }: PetArtProps) {
  const shown = useRef<HTMLImageElement>(null);
  const look = () => {
    const picture = shown.current;
    if (!picture?.complete) return;
    if (!picture.naturalWidth) {
      setCharacterHitTest(null);
      onFailure();
      return;
    }
    onReady();
    // It is seen first: reading it takes as long as drawing a few.
    requestAnimationFrame(() =>
      setTimeout(() => {
        try {
          // Another one may have taken its place.
          if (picture === shown.current) hitWhereDrawn(picture);
        } catch (error) {
          onError(error instanceof Error ? error : new Error(String(error)));
        }
      }),
    );
  };
  const lookAgain = useEffectEvent(look);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another picture is shown
  useEffect(() => lookAgain(), [pose]);

  return poses.map((each) => (
    <img
      key={each}
      ref={each === pose ? shown : undefined}
      className="pet-art"
      hidden={each !== pose}
      // Some pictures come from a plugin, and where they show something is read from their pixels.
      crossOrigin="anonymous"
      decoding="sync"
      src={profile[each]}
      style={style}
      alt={each === pose ? alt : ''}
      draggable={false}
      onLoad={each === pose ? look : undefined}
      onError={each === pose ? look : undefined}
    />
  ));
}
