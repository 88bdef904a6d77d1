/*
 * Defines the shape of the character catalog and holds the bundled one. Two builders make the
 * stickers and ambient motions from a folder, so the characters share ids, numbers and timing
 * there and differ only in their files. Everything else is written out per character. The last
 * line freezes the result, which the listing and the summary use when they are given no catalog.
 */
import { deepFreeze } from '../json.ts';
import type { CharacterId } from '../values.ts';

/** All pictures of the two characters, with the points at which they are held. */

export const characterCatalogSchemaVersion = 1;

/** Both lists are in the order in which users see them. */
export const characterReactionIds = [
  'received',
  'please-wait',
  'good-night',
  'great-job',
  'start-work',
  'are-you-there',
] as const;
/**
 * A new id in the list widens this type, and the records keyed by it stop compiling until they
 * have an entry for it.
 */
export type CharacterReactionId = (typeof characterReactionIds)[number];

export const characterAmbientMotionIds = ['breathing-shift', 'curious-lean', 'soft-settle', 'sleepy-nod'] as const;
export type CharacterAmbientMotionId = (typeof characterAmbientMotionIds)[number];

/** Paths are relative to the folder of the pages. */
export interface CharacterRendererSpec {
  /**
   * Mossbell pairs the first strategy with a continuous mouth, brindel the second with an
   * expressive one. The types do not enforce the pairing.
   */
  strategy: 'legacy-face-rig' | 'baked-face-layered';
  /** Whether the page always draws a mouth, or only when the pet speaks or shows a mood. */
  mouthLayerMode: 'continuous' | 'expressive-only';
  /**
   * `listCharacterAssetPaths` finds these fields by the ending `Path`. A picture field without it
   * is collected only if its value starts with `assets/`, so a wrong path there would go
   * unnoticed.
   */
  neutralPath: string;
  sleepingPath: string;
  dizzyRestPath: string;
  feignClosedPath: string;
  feignPeekPath: string;
  avatarPath: string;
  /**
   * May repeat another picture: mossbell uses its neutral picture for both avatars, while brindel
   * has a file for each. Repeated paths are listed once.
   */
  compactAvatarPath: string;
  /**
   * This flag and `supportsOrnamentMotion` are the two that differ between the characters; the
   * others come from `bothCan`.
   */
  supportsLegacyFin: boolean;
  supportsFaceRig: boolean;
  supportsBlink: boolean;
  supportsGaze: boolean;
  supportsAmbientMotion: boolean;
  supportsAnimatedReactions: boolean;
  supportsSleepDecoration: boolean;
  supportsOrnamentMotion: boolean;
}

/** The feature that tells a character's left side from its right. */
export type IdentityMarker =
  { kind: 'fin'; side: 'viewer-left' } | { kind: 'ornaments'; side: 'viewer-right'; order: 'left-small-right-large' };

/**
 * The box is in pixels but the anchor is a share. Mossbell's anchor of 0.5 and 0.22 is pixel 512,
 * 225 of the picture, within its box, which spans 72 to 953 across and 179 to 845 down.
 */
export interface TossAssetSpec {
  assetPath: string;
  /** The box of the visible pixels, in a picture of 1024 x 1024. */
  alphaBounds: { x: number; y: number; width: number; height: number };
  /** The point at which the pointer holds the pet, as a share of the picture's size. */
  grabAnchor: { x: number; y: number };
  /**
   * Check `kind` before reading `order`, which only ornaments have.
   */
  identityMarker: IdentityMarker;
}

export interface ReactionSticker {
  /**
   * Has to equal the key under which the sticker is stored. The type accepts any reaction id here,
   * so the compiler does not notice a mismatch.
   */
  id: CharacterReactionId;
  /**
   * A string, because the leading zero of `01` is part of the file name.
   */
  stickerNumber: string;
  label: string;
  animatedPath: string;
  staticPath: string;
  cycleMs: number;
  staticDisplayMs: number;
  supportsAnimation: boolean;
}

/**
 * Unlike a sticker, a clip has no still picture to fall back on.
 */
export interface AmbientMotionClip {
  id: CharacterAmbientMotionId;
  animatedPath: string;
  cycleMs: number;
}

/**
 * These keys are recognized as pictures by the name of the group, `restScreen`. Renaming the group
 * in `CharacterEntry` means changing `frameGroups` too.
 */
export interface RestScreenFrames {
  back: string;
  side: string;
  /** The picture for the other direction, if `side` looks to the left. */
  sideRight?: string;
}

/**
 * Expands to ten names: six kicks, three steps of the dodge to the left, and one for the right.
 */
type FootballMove =
  | `kick${'Left' | 'Right'}${'Windup' | 'Contact' | 'Recover'}`
  | `dodgeLeft${'Anticipate' | 'Airborne' | 'Settle'}`
  | 'dodgeRightSettle';
/**
 * Only the two moves are certain. Mossbell has kick frames just for the right and brindel just for
 * the left, so code that reads any other frame has to handle its absence.
 */
export type FootballFrames = { moveLeft: string; moveRight: string } & { [Move in FootballMove]?: string };

/** The flight back after a throw: a picture per direction, or one for both. */
export type ShotPutFrames = { returnLeft: string; returnRight: string } | { returnFlight: string };

/**
 * `id` repeats the key in `characters`, and `assertCharacterCatalog` refuses an entry where the
 * two differ.
 */
export interface CharacterEntry {
  id: CharacterId;
  renderer: CharacterRendererSpec;
  toss: TossAssetSpec;
  reactions: Record<CharacterReactionId, ReactionSticker>;
  ambientMotions: Record<CharacterAmbientMotionId, AmbientMotionClip>;
  restScreen: RestScreenFrames;
  football: FootballFrames;
  /**
   * Brindel has the single `returnFlight`, so test which form is present before reading a
   * direction.
   */
  shotPut: ShotPutFrames;
}

export interface CharacterCatalog {
  /**
   * The literal type of the constant. Raising the constant changes this type, the bundled value
   * and the check together, and catalogs with the old number are then refused.
   */
  schemaVersion: typeof characterCatalogSchemaVersion;
  source: 'bundled';
  characters: Record<CharacterId, CharacterEntry>;
}

/**
 * `folder` comes without a slash at its end. With `assets/reactions`, the first sticker gets
 * `assets/reactions/01-received.gif` and a `.png` of the same name as its still picture.
 */
export function reactionStickerCatalog(folder: string): Record<CharacterReactionId, ReactionSticker> {
  // Label and file names both derive from the id: `are-you-there` reads "are you there". Renaming
  // an id therefore means renaming its two files in each character's folder.
  const sticker = <Id extends CharacterReactionId>(id: Id, stickerNumber: string, cycleMs: number) => ({
    id,
    stickerNumber,
    label: id.replaceAll('-', ' '),
    animatedPath: `${folder}/${stickerNumber}-${id}.gif`,
    staticPath: `${folder}/${stickerNumber}-${id}.png`,
    cycleMs,
    staticDisplayMs: 900,
    supportsAnimation: true,
  });
  // The numbers have gaps and are part of the file names, so they cannot be closed up without
  // renaming files. Only the number and the length of the cycle vary per sticker.
  return {
    received: sticker('received', '01', 810),
    'please-wait': sticker('please-wait', '03', 1140),
    'good-night': sticker('good-night', '08', 1920),
    'great-job': sticker('great-job', '18', 1500),
    'start-work': sticker('start-work', '23', 1130),
    'are-you-there': sticker('are-you-there', '24', 1370),
  };
}

export function ambientMotionCatalog(folder: string): Record<CharacterAmbientMotionId, AmbientMotionClip> {
  // All motions share one cycle of 2400 ms; a clip of another length would need its own parameter,
  // as stickers have.
  const clip = <Id extends CharacterAmbientMotionId>(id: Id) => ({
    id,
    animatedPath: `${folder}/${id}.webp`,
    cycleMs: 2400,
  });
  // Written out key by key so that the compiler reports a missing motion. A record built in a loop
  // over the ids would need a cast and lose that.
  return {
    'breathing-shift': clip('breathing-shift'),
    'curious-lean': clip('curious-lean'),
    'soft-settle': clip('soft-settle'),
    'sleepy-nod': clip('sleepy-nod'),
  };
}

/**
 * Spread last into both renderers, so its values win over a flag of the same name written before
 * it. A character that lacks one of these abilities has to set the flag after the spread.
 */
const bothCan = {
  supportsFaceRig: true,
  supportsBlink: true,
  supportsGaze: true,
  supportsAmbientMotion: true,
  supportsAnimatedReactions: true,
  supportsSleepDecoration: true,
};

/**
 * Plugins find their pictures by folder, so a rest screen or football frame stored outside the
 * folders named in `assets.ts` would belong to no plugin. Some pictures serve twice: brindel's
 * `returnFlight` is also its `great-job` sticker, and both `toss` pictures are the neutral ones.
 */
export const bundledCharacterCatalog: CharacterCatalog = {
  schemaVersion: characterCatalogSchemaVersion,
  source: 'bundled',
  characters: {
    mossbell: {
      id: 'mossbell',
      renderer: {
        strategy: 'legacy-face-rig',
        mouthLayerMode: 'continuous',
        neutralPath: 'assets/vantrel-pet-neutral.png',
        sleepingPath: 'assets/vantrel-pet-sleeping.png',
        dizzyRestPath: 'assets/pet-dizzy/mossbell-rest-v01.png',
        feignClosedPath: 'assets/pet-shake/mossbell-feign-closed-v01.png',
        feignPeekPath: 'assets/pet-shake/mossbell-feign-peek-v01.png',
        avatarPath: 'assets/vantrel-pet-neutral.png',
        compactAvatarPath: 'assets/vantrel-pet-neutral.png',
        supportsLegacyFin: true,
        supportsOrnamentMotion: false,
        ...bothCan,
      },
      toss: {
        assetPath: 'assets/vantrel-pet-neutral.png',
        alphaBounds: { x: 72, y: 179, width: 881, height: 666 },
        grabAnchor: { x: 0.5, y: 0.22 },
        identityMarker: { kind: 'fin', side: 'viewer-left' },
      },
      reactions: reactionStickerCatalog('assets/reactions'),
      ambientMotions: ambientMotionCatalog('assets/ambient-motion'),
      restScreen: {
        back: 'assets/characters/mossbell/rest-screen/back-v01.png',
        side: 'assets/characters/mossbell/rest-screen/side-v01.png',
      },
      football: {
        moveLeft: 'assets/characters/mossbell/football/move-left-v01.png',
        moveRight: 'assets/characters/mossbell/football/move-right-v01.png',
        kickRightWindup: 'assets/characters/mossbell/football/kick-right-windup-v02.png',
        kickRightContact: 'assets/characters/mossbell/football/kick-right-contact-v02.png',
        kickRightRecover: 'assets/characters/mossbell/football/kick-right-recover-v02.png',
        dodgeLeftAnticipate: 'assets/characters/mossbell/football/dodge-left-anticipate-v01.png',
        dodgeLeftAirborne: 'assets/characters/mossbell/football/dodge-left-airborne-v01.png',
        dodgeLeftSettle: 'assets/characters/mossbell/football/dodge-left-settle-v01.png',
      },
      shotPut: {
        returnLeft: 'assets/pet-shot-put/mossbell-return-left-v01.png',
        returnRight: 'assets/reactions/17-cheer-up.gif',
      },
    },
    brindel: {
      id: 'brindel',
      renderer: {
        strategy: 'baked-face-layered',
        mouthLayerMode: 'expressive-only',
        neutralPath: 'assets/characters/brindel/neutral.png',
        sleepingPath: 'assets/characters/brindel/sleeping.png',
        dizzyRestPath: 'assets/pet-dizzy/brindel-rest-v01.png',
        feignClosedPath: 'assets/pet-shake/brindel-feign-closed-v01.png',
        feignPeekPath: 'assets/pet-shake/brindel-feign-peek-v01.png',
        avatarPath: 'assets/characters/brindel/avatars/avatar-155.png',
        compactAvatarPath: 'assets/characters/brindel/avatars/avatar-64.png',
        supportsLegacyFin: false,
        supportsOrnamentMotion: true,
        ...bothCan,
      },
      toss: {
        assetPath: 'assets/characters/brindel/neutral.png',
        alphaBounds: { x: 70, y: 183, width: 883, height: 663 },
        grabAnchor: { x: 0.5, y: 0.22 },
        identityMarker: { kind: 'ornaments', side: 'viewer-right', order: 'left-small-right-large' },
      },
      reactions: reactionStickerCatalog('assets/characters/brindel/reactions'),
      ambientMotions: ambientMotionCatalog('assets/characters/brindel/ambient-motion'),
      restScreen: {
        back: 'assets/characters/brindel/rest-screen/back-v01.png',
        side: 'assets/characters/brindel/rest-screen/side-v01.png',
        sideRight: 'assets/characters/brindel/rest-screen/side-right-v02.png',
      },
      football: {
        moveLeft: 'assets/characters/brindel/football/move-left-v01.png',
        moveRight: 'assets/characters/brindel/football/move-right-v01.png',
        kickLeftWindup: 'assets/characters/brindel/football/kick-left-windup-v01.png',
        kickLeftContact: 'assets/characters/brindel/football/kick-left-contact-v01.png',
        kickLeftRecover: 'assets/characters/brindel/football/kick-left-recover-v01.png',
        dodgeLeftAnticipate: 'assets/characters/brindel/football/dodge-left-anticipate-v02.png',
        dodgeLeftAirborne: 'assets/characters/brindel/football/dodge-left-airborne-v02.png',
        dodgeLeftSettle: 'assets/characters/brindel/football/dodge-left-settle-v02.png',
        dodgeRightSettle: 'assets/characters/brindel/football/dodge-right-settle-v01.png',
      },
      shotPut: { returnFlight: 'assets/characters/brindel/reactions/18-great-job.gif' },
    },
  },
};

/**
 * Freezes the nested records in place, so `bundledCharacterCatalog` cannot be changed after this
 * line either. Code that needs a variant has to copy it first.
 */
export const frozenCharacterCatalog = deepFreeze(bundledCharacterCatalog);
