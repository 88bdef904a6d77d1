import { useCallback, useEffect, useState } from 'react';
import { together } from '../../../shared/emitter.ts';
import { watchFileDrops } from '../kit/fileDrops.ts';
import { petApi } from './petApi.ts';
import type { PetReplies } from './speech/petReplies.ts';

/** Files that are dropped on the character go into its folder. The reference belongs to the character. */
export function useFileDrop(replies: PetReplies) {
  const [isOverCharacter, setOverCharacter] = useState(false);
  // The window behind the pet takes drags too, where the system lets only that one have them. A drag
  // that goes from one to the other has come to the second before the first tells that it has left.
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
