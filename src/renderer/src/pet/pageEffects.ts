import { useEffect } from 'react';
import type { ProactiveUiBusy } from '../../../shared/proactive.ts';
import type { DockMode } from '../../../shared/values.ts';
import type { Composer } from './composer/composer.ts';
import { petApi } from './petApi.ts';

/** Applies the user's setting to the composer, and hides or closes it while the pet is dragged or docked. */
export function useComposerMode(
  composer: Composer,
  { dockMode, hasMoved, isDocked }: { dockMode: DockMode; hasMoved: boolean; isDocked: boolean },
): void {
  useEffect(() => composer.setMode(dockMode), [composer, dockMode]);
  useEffect(() => composer.setDragging(hasMoved), [composer, hasMoved]);
  useEffect(() => {
    if (isDocked) composer.close();
  }, [composer, isDocked]);
}

/** The window shrinks later, since the words must disappear first, and others may follow at once. */
const lingerMs = 120;

/** Makes the window larger for words, but not while the pet is held or plays. */
export function useRoomForWords({ isTalking, isFixed }: { isTalking: boolean; isFixed: boolean }): void {
  useEffect(() => {
    if (isFixed) return;
    let isWanted = true;
    const ask = () => {
      if (isWanted) petApi.setPetWindowExpanded(isTalking).catch(() => {});
    };
    // A pet that was just let go may stay at an edge, where it keeps quiet. This answer comes after that news.
    if (isTalking) void petApi.getPetWindowState().then(ask, ask);
    else setTimeout(ask, lingerMs);
    return () => {
      isWanted = false;
    };
  }, [isTalking, isFixed]);
}

/** Tells main what the user is doing, so that the pet does not interrupt. */
export function useBusyReport({ dragging, composing, modal, docked }: ProactiveUiBusy): void {
  useEffect(() => {
    petApi.setProactiveUiBusy({ dragging, composing, modal, docked }).catch(() => {});
  }, [dragging, composing, modal, docked]);
}

/** Shows the pet's own menu in place of the browser's. */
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
