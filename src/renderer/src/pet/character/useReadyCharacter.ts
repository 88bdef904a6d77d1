import { useEffect, useState } from 'react';
import type { CharacterId } from '../../../../shared/values.ts';
import { getCharacterRendererProfile } from '../../kit/characterResources.ts';

/**
 * The last character stays until the picture of the next one is loaded, so that the place is never empty.
 * At the start nothing is shown until the user's character is known.
 */
export function useReadyCharacter(characterId: CharacterId, isKnown: boolean) {
  const [shown, setShown] = useState({ characterId, isPictured: false });
  const [hasCome, setCome] = useState(false);
  if (!hasCome && isKnown && shown.characterId === characterId) setCome(true);
  useEffect(() => {
    if (shown.characterId === characterId) return;
    let isWanted = true;
    const show = (isPictured: boolean) => isWanted && setShown({ characterId, isPictured });
    const picture = new Image();
    picture.crossOrigin = 'anonymous';
    picture.src = getCharacterRendererProfile(characterId).neutralUrl;
    picture.decode().then(
      () => show(true),
      () => show(false),
    );
    return () => {
      isWanted = false;
    };
  }, [shown, characterId]);
  return { shown, hasCome };
}
