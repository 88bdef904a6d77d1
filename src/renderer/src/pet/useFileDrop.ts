import { useCallback, useEffect, useState } from 'react';
import { together } from '../../../shared/emitter.ts';
import { watchFileDrops } from '../kit/fileDrops.ts';
import { petApi } from './petApi.ts';
import type { PetReplies } from './speech/petReplies.ts';

/** Archives files that are dropped on the character. The ref goes on the character's element. */
export function useFileDrop(replies: PetReplies) {
  const [isOverCharacter, setOverCharacter] = useState(false);
  // Some systems let only a second window, behind the pet, take drags. When a drag moves from one window to the other,
  // it enters the second before it leaves the first. So both are tracked.
  const [isOverTarget, setOverTarget] = useState(false);
  useEffect(() => {
    return together(
      petApi.onDesktopArchiveDragActive(setOverTarget),
      petApi.onDesktopArchiveResult((result) => replies.reportArchive(result)),
    );
  }, [replies]);
  const ref = useCallback(
    (character: HTMLElement | null) =>
      character
        ? watchFileDrops(character, {
            onHover: setOverCharacter,
            onDrop: (files) =>
              void petApi.archiveDroppedItems(files).then(
                (result) => replies.reportArchive(result),
                () => replies.reportFailedArchive(),
              ),
          })
        : undefined,
    [replies],
  );
  return { isActive: isOverCharacter || isOverTarget, ref };
}
