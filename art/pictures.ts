/*
 * Fills two maps, as the module loads, with what is to be drawn for each catalog path: a pose and
 * size for a still, a clip for a film. The loop gives every known character the same set, and the
 * lines after it add what only one of them has. Setting a path twice keeps the later entry, so the
 * order of these calls matters wherever two catalog fields could name the same path.
 */
import {
  type CharacterAmbientMotionId,
  type CharacterReactionId,
  characterAmbientMotionIds,
  characterReactionIds,
  type FootballFrames,
  frozenCharacterCatalog,
} from '../src/shared/characterResources/catalog.ts';
import { filmScales, filmSize } from '../src/shared/characterResources/films.ts';
import { type CharacterId, knownCharacterIds } from '../src/shared/values.ts';
import { areYouThere } from './clips/areYouThere.ts';
import { breathingShift } from './clips/breathingShift.ts';
import { cheerUp } from './clips/cheerUp.ts';
import { curiousLean } from './clips/curiousLean.ts';
import { goodNight } from './clips/goodNight.ts';
import { greatJob } from './clips/greatJob.ts';
import { pleaseWait } from './clips/pleaseWait.ts';
import { received } from './clips/received.ts';
import { sleepyNod } from './clips/sleepyNod.ts';
import { softSettle } from './clips/softSettle.ts';
import { startWork } from './clips/startWork.ts';
import { football } from './football.ts';
import { type Clip, stillOf } from './parts/timeline.ts';
import type { Pose } from './pose.ts';
import { brindelAvatar, brindelSideLeft, brindelSmallAvatar, mossbellReturnLeft, poses, sideRight } from './poses.ts';

export interface Still {
  id: CharacterId;
  pose: Pose;
  size: number;
}

/**
 * It carries no size, because a film is written once for each of the film scales.
 */
export interface Film {
  id: CharacterId;
  clip: Clip;
}

/**
 * The record type makes the compiler demand a clip of every character for every reaction, so a new
 * id cannot be forgotten here.
 */
export const reactionClips: Record<CharacterReactionId, Record<CharacterId, Clip>> = {
  received,
  'please-wait': pleaseWait,
  'good-night': goodNight,
  'great-job': greatJob,
  'start-work': startWork,
  'are-you-there': areYouThere,
};
export const ambientClips: Record<CharacterAmbientMotionId, Record<CharacterId, Clip>> = {
  'breathing-shift': breathingShift,
  'curious-lean': curiousLean,
  'soft-settle': softSettle,
  'sleepy-nod': sleepyNod,
};

/** The poses and clips of all pictures, by their path in the catalog. */
export const stills = new Map<string, Still>();
export const films = new Map<string, Film>();
/**
 * The default size gives one pixel to each unit of the 1024 page.
 */
const still = (path: string, id: CharacterId, pose: Pose, size = 1024) => stills.set(path, { id, pose, size });
/** The browser scales these again for every move of the pet, so they are no larger than on the densest display. */
const petArtSize = filmSize * Math.max(...filmScales);
const film = (path: string, id: CharacterId, clip: Clip) => films.set(path, { id, clip });

for (const id of knownCharacterIds) {
  const { renderer, reactions, ambientMotions, restScreen, football: frames } = frozenCharacterCatalog.characters[id];
  still(renderer.neutralPath, id, poses.neutral[id], petArtSize);
  still(renderer.sleepingPath, id, poses.sleeping[id], petArtSize);
  still(renderer.dizzyRestPath, id, poses.dizzy[id], petArtSize);
  still(renderer.feignClosedPath, id, poses.feignClosed[id], petArtSize);
  still(renderer.feignPeekPath, id, poses.feignPeek[id], petArtSize);
  for (const reaction of characterReactionIds) {
    // Film and still come from the same clip, so a change to the clip alters both pictures.
    const clip = reactionClips[reaction][id];
    film(reactions[reaction].animatedPath, id, clip);
    still(reactions[reaction].staticPath, id, stillOf(id, clip));
  }
  // Repeated all the time in the pet's window, so they get few drawings.
  for (const motion of characterAmbientMotionIds)
    film(ambientMotions[motion].animatedPath, id, { ...ambientClips[motion][id], slow: 100 });
  still(restScreen.back, id, poses.back[id]);
  // Where the catalog has no separate path for the right, the view to the right goes under the
  // general side path.
  still(restScreen.sideRight ?? restScreen.side, id, sideRight[id]);
  // The keys of the football poses must be frame names in this character's catalog entry; the
  // assertion only quiets the compiler and checks nothing.
  for (const [frame, pose] of Object.entries(football[id])) still(frames[frame as keyof FootballFrames]!, id, pose);
}

const { mossbell, brindel } = frozenCharacterCatalog.characters;
// Here the general side path holds the view to the left.
still(brindel.restScreen.side, 'brindel', brindelSideLeft);
still(brindel.renderer.avatarPath, 'brindel', brindelAvatar, 155);
still(brindel.renderer.compactAvatarPath, 'brindel', brindelSmallAvatar, 64);
// The check narrows the type, as not every shot-put entry has the return pictures.
if ('returnLeft' in mossbell.shotPut) {
  still(mossbell.shotPut.returnLeft, 'mossbell', mossbellReturnLeft);
  // This clip belongs to no reaction or ambient motion, so the loop does not enter it.
  film(mossbell.shotPut.returnRight, 'mossbell', cheerUp.mossbell);
}
