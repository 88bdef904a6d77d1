/*
 * Answers the calls of the pet, of window movement and of the desktop archive. Settings are stored
 * first and then pushed, so that whoever hears of a change can already read it from the
 * configuration. Movement goes to the pet window operations, with a lift first checked against the
 * toss setting. Dropped files are validated here and handed to the archive feature, and a bad list
 * or a failed move becomes an ordinary result instead of an exception.
 */
import { isAbsolute } from 'node:path';
import { z } from 'zod';
import type { Push } from '../../shared/channels/calls.ts';
import type { archiveChannels, petChannels, SettingsTarget, windowChannels } from '../../shared/channels/pet.ts';
import { archiveFailure, type DesktopArchiveResult, type PetWindowOperations } from '../../shared/petWindow.ts';
import { maxArchiveItems, petNameToStore } from '../../shared/values.ts';
import type { DesktopWindow } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { ConfigStore } from '../config/configStore.ts';
import type { FeatureHandles } from '../ports/table.ts';
import type { OwnHandlersOf } from './passedCalls.ts';

export function petCalls(given: {
  config: ConfigStore;
  pet: PetWindowOperations;
  push: Push;
  showContextMenu: (window: DesktopWindow) => void;
}): OwnHandlersOf<typeof petChannels> {
  const { config, pet, push } = given;
  // Reads the configuration at each call, so `pet:setCharacter` can use it after storing to get
  // the new character together with the name that now applies.
  const activeCharacter = () => ({ characterId: config.getActiveCharacterId(), petName: config.getPetName() });

  return {
    'pet:getActiveCharacter': activeCharacter,
    'pet:getGuideState': () => config.getGuideState(),
    'pet:ackGuide': (_, guideId) => config.acknowledgeGuide(guideId),
    'pet:setName'(_, name) {
      // The language and the character are needed because a default name differs by both: what is
      // the default in one language is a chosen name in another.
      const petName = petNameToStore(config.resolveEffectiveLanguage(), config.getActiveCharacterId(), name);
      config.storePetName(petName);
      push('pet:nameChanged', petName);
    },
    'pet:setCharacter'(_, characterId) {
      // The lift ends before the character changes, so the page hears that the toss is over before
      // it is told to show another character.
      pet.cancelPetLift();
      config.storeActiveCharacter(characterId);
      const character = activeCharacter();
      push('pet:characterChanged', character);
      return character;
    },
    'pet:setDockMode'(_, mode) {
      config.storeDockMode(mode);
      push('pet:dockModeChanged', mode);
    },
    'pet:hide': () => pet.hidePetWindow(),
    'pet:contextMenu': ({ window }) => given.showContextMenu(window),
  };
}

/**
 * Most calls map directly onto a pet window operation. Two things differ: `window:setIgnoreMouse`
 * acts on the window that sent it, and with tossing switched off `window:beginPetLift` answers by
 * itself with the current position and no stage, so no lift starts.
 */
export function windowCalls(given: {
  config: ConfigStore;
  pet: PetWindowOperations;
  openSettingsWindow: (target?: SettingsTarget) => void;
}): OwnHandlersOf<typeof windowChannels> {
  const { config, pet } = given;
  return {
    'window:openSettings': (_, target) => given.openSettingsWindow(target),

    'window:getPosition': () => pet.petWindowPosition(),
    'window:getPetState': () => pet.currentPetWindowState(),
    'window:setPetExpanded': (_, expanded) => pet.setPetExpanded(expanded),
    'window:setIgnoreMouse': ({ window }, ignore) => window.setIgnoreMouseEvents(ignore, { forward: true }),

    'window:beginPetDrag': () => pet.beginPetDrag(),
    'window:move': (_, x, y) => void pet.movePetWindow(x, y),
    'window:endPetDrag': () => pet.endPetDrag(),

    'window:beginPetLift': (_, request) =>
      config.isPetTossEnabled()
        ? pet.beginPetLift(request)
        : { started: false, position: pet.petWindowPosition(), stage: null },
    'window:movePetLift': (_, request) => void pet.movePetLift(request),
    'window:releasePetLift': (_, request) => pet.releasePetLift(request),
    'window:cancelPetLift': () => pet.cancelPetLift(),
    'window:promotePetFullscreenStage': () => pet.enterPetFullscreenStage(),

    'window:startPetDockPatrol': () => pet.runPetDockPatrol(),
    'window:cancelPetDockPatrol': () => pet.stopPetDockPatrol(),
  };
}

/** Paths are not trimmed: without its spaces a name can be that of another file. */
const droppedPathList = z
  .array(z.string().min(1).max(4096).refine(isAbsolute, '必须是绝对路径'))
  .min(1)
  .max(maxArchiveItems);

export function archiveCalls(given: {
  config: ConfigStore;
  pet: PetWindowOperations;
  features: FeatureHandles;
  push: Push;
  log: Log;
}): OwnHandlersOf<typeof archiveChannels> {
  const { config, pet, features, push, log } = given;

  // The count comes in separately because `dropped` is still unchecked and may not be a list.
  const archive = async (dropped: unknown, itemCount: number): Promise<DesktopArchiveResult> => {
    const folderName = config.getDesktopArchiveFolderName();
    // The list is accepted or refused as a whole: a single relative, empty or overlong path means
    // that nothing is moved.
    const { success, data: sourcePaths } = droppedPathList.safeParse(dropped);
    if (!success) {
      // Something that is no list counts 0 items and is reported as 1 failure. Too many items
      // takes precedence over a bad path, whatever the paths in the list are.
      return archiveFailure(
        folderName,
        Math.max(1, itemCount),
        itemCount > maxArchiveItems ? 'TOO_MANY_ITEMS' : 'INVALID_SOURCE',
      );
    }
    try {
      // The `await` matters: with a bare `return`, a rejected promise would pass by the `catch`
      // and reach the page as an exception.
      return await features.desktopArchive.archiveDroppedItems({ folderName, sourcePaths });
    } catch (error) {
      log.logError('desktopArchive.failed', error, { itemCount });
      return archiveFailure(folderName, itemCount, 'MOVE_FAILED');
    }
  };

  return {
    async 'desktop:archiveDropped'({ role }, dropped) {
      const itemCount = Array.isArray(dropped) ? dropped.length : 0;
      log.logInfo('desktopArchive.requested', { itemCount });
      const result = await archive(dropped, itemCount);
      // A success may carry no error code; the default makes the log entry say `null` in that
      // case.
      const { movedCount, renamedCount, failedCount, errorCode = null } = result;
      log.logInfo('desktopArchive.completed', { movedCount, renamedCount, failedCount, errorCode });
      // A drop on the pet itself is answered by the return value; one on the separate drop window
      // has to be pushed for the pet to learn of it.
      if (role === 'pet-drop') push('pet:desktopArchiveResult', result);
      return result;
    },
    'desktop:setDropTargetBounds': (_, rect) => pet.setDropTargetBounds(rect),
    'desktop:dropTargetDragActive': (_, active) => push('pet:desktopArchiveDragActive', active),
  };
}
