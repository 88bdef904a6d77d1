/*
 * Supplies `SmallPet` and `Place` with what they need from the browser: storage, events, focus,
 * measurements and the language. Both share one `Memory`, and each subscription returns the
 * function that ends it.
 */
import type { RefObject } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import type { Language } from '../../../shared/values.ts';
import { Place } from './place.ts';
import { Memory } from './preferences.ts';
import { SmallPet } from './smallPet.ts';

/** Connects the small pet to the page of DeepSeek Harness. */

const memory = new Memory(() => localStorage);

/**
 * Listens in the capture phase, so a handler of the page that stops an event further down cannot
 * hide it. Removal needs the same flag to find the listener.
 */
function on(target: EventTarget, name: string, listener: (event: Event) => void): Off {
  target.addEventListener(name, listener, true);
  return () => target.removeEventListener(name, listener, true);
}

/**
 * A tag such as `zh-CN` gives `zh`, and any other or an empty one gives `en`.
 */
export const pageLanguage = (): Language => (/^zh/i.test(document.documentElement.lang) ? 'zh' : 'en');

export function onLanguageChange(listener: () => void): Off {
  const observer = new MutationObserver(listener);
  observer.observe(document.documentElement, { attributeFilter: ['lang'] });
  return () => observer.disconnect();
}

/** `randomUUID` is missing in pages that another machine serves over plain HTTP. */
function newId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID();
  return `vantrel-${Math.random().toString(16).slice(2)}${Date.now().toString(16)}`;
}

export const ownSmallPet = (): SmallPet =>
  new SmallPet({
    clock: systemClock,
    // Wrapped, because browsers refuse `fetch` when it is called as a method of another object.
    fetch: (...given) => fetch(...given),
    memory,
    random: Math.random,
    newId,
    language: pageLanguage,
    isPageVisible: () => document.visibilityState === 'visible',
    hasFocus: () => document.hasFocus(),
    onVisibility: (listener) => on(document, 'visibilitychange', listener),
    onInteraction: (listener) =>
      together(
        on(window, 'focus', ({ target }) => {
          // Capturing on the window also hears the focus of elements inside the page, which is not
          // a return to the window.
          if (target === window) listener();
        }),
        on(window, 'pointerdown', listener),
      ),
  });

export const ownPlace = (shell: RefObject<HTMLElement | null>): Place =>
  new Place({
    memory,
    // The client size leaves out the scroll bars, so the overlay does not slide under them.
    page: () => ({ width: document.documentElement.clientWidth, height: document.documentElement.clientHeight }),
    measure: () => shell.current?.getBoundingClientRect(),
    onResize: (listener) => {
      const observer = new ResizeObserver(listener);
      if (shell.current) observer.observe(shell.current);
      return together(on(window, 'resize', listener), () => observer.disconnect());
    },
    // Browsers send `storage` to the other tabs only, so a tab does not hear its own writes.
    onStored: (listener) => on(window, 'storage', (event) => listener((event as StorageEvent).key)),
  });
