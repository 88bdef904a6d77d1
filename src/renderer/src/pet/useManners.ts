import { useEffect } from 'react';
import type { ProactiveUiBusy } from '../../../shared/proactive.ts';
import type { DockMode } from '../../../shared/values.ts';
import type { Composer } from './composer/composer.ts';
import { petApi } from './petApi.ts';

/** The composer follows the user's choice and steps aside for everything that moves the pet. */
export function useComposerManners(
  composer: Composer,
  { dockMode, hasMoved, isDocked }: { dockMode: DockMode; hasMoved: boolean; isDocked: boolean },
): void {
  useEffect(() => composer.setMode(dockMode), [composer, dockMode]);
  useEffect(() => composer.setDragging(hasMoved), [composer, hasMoved]);
  useEffect(() => {
    if (isDocked) composer.close();
  }, [composer, isDocked]);
}

/** The words must be gone from the picture before their room goes, and others may follow them at once. */
const lingerMs = 120;

/** The window grows for words, but never under the hand that holds the pet. */
export function useRoomForWords({ isTalking, isFixed }: { isTalking: boolean; isFixed: boolean }): void {
  useEffect(() => {
    if (isFixed) return;
    const ask = () => void petApi.setPetWindowExpanded(isTalking).catch(() => {});
    const timer = setTimeout(ask, isTalking ? 0 : lingerMs);
    return () => clearTimeout(timer);
  }, [isTalking, isFixed]);
}

/** Tells main when the pet must not speak first. */
export function useProactiveManners({ dragging, composing, modal, docked }: ProactiveUiBusy): void {
  useEffect(() => {
    petApi.setProactiveUiBusy({ dragging, composing, modal, docked }).catch(() => {});
  }, [dragging, composing, modal, docked]);
}

/** One menu for the whole page, in place of the browser's. */
export function useContextMenu(): void {
  useEffect(() => {
    const show = (event: Event) => {
      event.preventDefault();
      petApi.showContextMenu();
    };
    addEventListener('contextmenu', show);
    return () => removeEventListener('contextmenu', show);
  }, []);
}
