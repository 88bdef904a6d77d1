import { petTexts } from '../../../shared/i18n/pet.ts';
import type { CharacterId, Language } from '../../../shared/values.ts';
import type { PetInteractions } from './gestures/petInteractions.ts';
import { usePetState } from './gestures/usePetInteractions.ts';

/** The mode that is played on the whole screen. */
export function PetStage({
  pet,
  characterId,
  language,
}: {
  pet: PetInteractions;
  characterId: CharacterId;
  language: Language;
}) {
  const scene = usePetState(pet, (state) => state.scene);
  if (!scene?.stage) return null;
  return scene.draw(characterId, scene.hint ? petTexts[language][scene.hint] : '');
}
