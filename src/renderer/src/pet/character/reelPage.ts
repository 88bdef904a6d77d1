import type { ReelKeeper } from '../../../../shared/reels.ts';
import { pageTime } from '../pageTime.ts';
import { type ReelPage, Reels } from './reels.ts';

declare global {
  interface Window {
    reelKeeper?: ReelKeeper;
  }
}

/** A turning fin reaches so far out of the pet's square. */
const margin = 16;
/** What changes a page without changing its elements. */
const changes = ['resize', 'focusin', 'input', 'pointerover', 'transitionrun', 'animationstart'];

const page: ReelPage = {
  look() {
    const isMoving = document.getAnimations().some(({ playState }) => playState === 'running');
    const isWriting = document.activeElement?.matches('input, textarea');
    const isComplete = [...document.images].every(({ complete }) => complete);
    // The desktop shows a film instead of the pet.
    const isProjected = document.querySelector('.pet-view [hidden]') !== null;
    if (isMoving || isWriting || !isComplete || isProjected) return null;
    const pointed = document.querySelectorAll(':hover').length;
    // How sleepy the pet is shows only when it stirs.
    const elements = document.body.outerHTML.replace(/ data-idle-phase="\w+"/, '');
    return [innerWidth, innerHeight, devicePixelRatio, pointed, elements].join(' ');
  },
  place() {
    const { left, top, right, bottom } = document.querySelector('.pet-view')!.getBoundingClientRect();
    const [x, y] = [Math.floor(left) - margin, Math.floor(top) - margin];
    return { x, y, width: Math.ceil(right) + margin - x, height: Math.ceil(bottom) + margin - y };
  },
  watch(changed) {
    const listening = new AbortController();
    const observer = new MutationObserver(changed);
    observer.observe(document.body, { subtree: true, attributes: true, childList: true, characterData: true });
    for (const change of changes) addEventListener(change, changed, { signal: listening.signal });
    return {
      own(change) {
        if (observer.takeRecords().length) changed();
        change();
        observer.takeRecords();
      },
      end() {
        observer.disconnect();
        listening.abort();
      },
    };
  },
};

export const reels = new Reels({ keeper: window.reelKeeper, time: pageTime, page });
