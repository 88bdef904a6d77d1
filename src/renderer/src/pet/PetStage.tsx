import { useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { petTexts } from '../../../shared/i18n/pet.ts';
import type { CharacterId, Language } from '../../../shared/values.ts';
import { usePart } from '../kit/live.ts';
import type { PetInteractions } from './gestures/petInteractions.ts';
import type { ShownScene } from './petLongPressModes/longPressRun.ts';

/** Only a window that covers the screen is this wide. */
const wideWindow = matchMedia('(min-width: 640px)');

function watchWindow(listener: () => void): () => void {
  wideWindow.addEventListener('change', listener);
  return () => wideWindow.removeEventListener('change', listener);
}

interface PetStageProps {
  pet: PetInteractions;
  characterId: CharacterId;
  language: Language;
}

/** The long-press mode that plays on the whole screen. Its last frame stays until the window is small again. */
export function PetStage({ pet, characterId, language }: PetStageProps) {
  const scene = usePart(pet, (state) => state.scene);
  const isWide = useSyncExternalStore(watchWindow, () => wideWindow.matches);
  const last = useRef<ShownScene>(null);
  useLayoutEffect(() => {
    last.current = scene ?? last.current;
  }, [scene]);
  const shown = scene ?? (isWide ? last.current : null);
  return shown?.stage ? shown.draw(characterId, shown.hint ? petTexts[language][shown.hint] : '') : null;
}
