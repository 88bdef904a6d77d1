import { type CSSProperties, useEffect, useEffectEvent, useRef } from 'react';
import type { CharacterRendererProfile } from '../../kit/characterResources.ts';
import { setCharacterHitTest } from '../characterOutline.ts';
import { hitWhereDrawn } from './hitMask.ts';

const poses = ['neutralUrl', 'sleepingUrl', 'dizzyRestUrl', 'feignClosedUrl'] as const;
export type Pose = (typeof poses)[number];

/** Their pictures belong to a plugin, which can come, change and go while the page is open. */
const shakenPoses: readonly Pose[] = ['dizzyRestUrl', 'feignClosedUrl'];

interface PetArtProps {
  profile: CharacterRendererProfile;
  pose: Pose;
  /** The user holds the pet, and may shake it. */
  isHeld: boolean;
  alt: string;
  style: CSSProperties | undefined;
  onReady(): void;
  onFailure(): void;
  onError(error: Error): void;
}

/**
 * The character's pictures, one of them visible. The others stay in the page too: an image with a new `src` shows the
 * old picture for a frame or two, while the animation of the new pose has already begun.
 */
export function PetArt({ profile, pose, isHeld, alt, style, onReady, onFailure, onError }: PetArtProps) {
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
    // After the picture is on the screen: reading its pixels takes as long as several frames.
    requestAnimationFrame(() =>
      setTimeout(() => {
        try {
          // Another pose may be shown by now.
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

  // Pictures of a shaken pet are loaded when the user takes it. They are there long before it has been shaken.
  const loaded = poses.filter((each) => each === pose || isHeld || !shakenPoses.includes(each));
  return loaded.map((each) => (
    <img
      key={each}
      ref={each === pose ? shown : undefined}
      className="pet-art"
      hidden={each !== pose}
      // Pictures of a plugin have another origin, and the hit test has to read their pixels.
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
