/*
 * Draws the pet, its dock and, while open, the panel into one shell element, and turns pointer and
 * keyboard input into calls on two live objects. The pet object holds status, answer and open
 * state; the place object holds position, drag state and the room for the panel. `Presence`
 * obtains both and hands the same pair to its parts, so a press in one part can move the whole
 * shell. A pointer press goes to `place` first, which decides on release whether it was a tap, and
 * only then does the pet hear of it. Keyboard clicks skip that path.
 */
import { type PointerEvent, useEffect, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { systemClock } from '../../../shared/clock.ts';
import { useLive, usePart } from '../kit/live.ts';
import { useReducedMotion } from '../kit/reducedMotion.ts';
import { Film } from './film.ts';
import { describeStatus, petNameOf, spriteUrlOf } from './overlayStatus.ts';
import { Panel } from './Panel.tsx';
import { onLanguageChange, ownPlace, ownSmallPet, pageLanguage } from './page.ts';
import { describeSessions } from './pageSessions.ts';
import type { Place } from './place.ts';
import type { SmallPet } from './smallPet.ts';
import { type PetTexts, petTexts } from './texts.ts';

interface PresenceProps {
  /** A hook of the host page: selects from its list of sessions, and renders again when the selection changes. */
  useSessions?: (select: (list: unknown) => string) => string;
}

/**
 * The JSON text of an empty list, made once, so that without a hook from the page the selection
 * stays equal and the effect that depends on it does not run again.
 */
const none = describeSessions(undefined);
const useNoSessions = () => none;

/** The small pet with its dock, in a corner of the page. */
export function Presence({ useSessions = useNoSessions }: PresenceProps) {
  const shell = useRef<HTMLDivElement>(null);
  const pet = useLive(ownSmallPet);
  const place = useLive(() => ownPlace(shell));
  const language = useSyncExternalStore(onLanguageChange, pageLanguage);
  // The selection is a text, not an object, so the effect below can compare it by value and parses
  // it only when a session has really changed.
  const sessions = useSessions(describeSessions);
  useEffect(() => pet.showSessions(JSON.parse(sessions)), [pet, sessions]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the language changes its size
  useLayoutEffect(() => place.settle(), [place, language]);

  // A null position sets no inline style, so the style sheet alone places the shell, and it counts
  // as the right side.
  const { position, isDragging, panel } = place.state;
  const { hidden, isOpen } = pet.state;
  const texts = petTexts[language];
  // The half of the page that it is in. Its phrase opens towards the other one.
  const side = position && position.x < innerWidth / 2 - 139 ? 'left' : 'right';
  return (
    <div
      className="vantrelPalShell"
      ref={shell}
      lang={language}
      data-side={side}
      data-dragging={isDragging}
      data-moved={position !== null}
      style={position ? { left: position.x, top: position.y, right: 'auto', bottom: 'auto' } : undefined}
    >
      {!hidden && <PetButton pet={pet} place={place} texts={texts} />}
      <Dock pet={pet} place={place} texts={texts} />
      {isOpen && <Panel pet={pet} place={place} texts={texts} room={panel} />}
    </div>
  );
}

interface PartProps {
  pet: SmallPet;
  place: Place;
  texts: PetTexts;
}

/** Handlers for mouse and touch: a press that does not move is a tap. */
function pressing(place: Place, tap: (target: Element) => void) {
  // Viewport coordinates, the same system as the rectangle from `getBoundingClientRect` that
  // `place` measures, so the two can be subtracted from each other.
  const at = ({ clientX, clientY }: PointerEvent) => ({ x: clientX, y: clientY });
  return {
    onPointerDown: (event: PointerEvent) => {
      const { target, button, pointerId } = event;
      // Without a press on record, `place` ignores the moves and the release that follow another
      // mouse button.
      if (button !== 0 || !(target instanceof Element)) return;
      // Capture keeps moves and the release coming to this element when the pointer leaves it.
      // Without it a quick drag would lose the small shell and never end.
      target.setPointerCapture(pointerId);
      place.press(at(event), () => tap(target));
    },
    onPointerMove: (event: PointerEvent) => place.drag(at(event)),
    onPointerUp: () => place.release(),
    // A cancelled press, such as a touch that the browser takes over for scrolling, must not count
    // as a tap.
    onPointerCancel: () => place.release(true),
  };
}

/** Clicks by keyboard, whose `detail` is 0. `pressing` handles those of a pointer. */
const byKey = (run: () => void) => (event: { detail: number }) => {
  // A mouse click comes after the release that already ran the tap. Without this test a toggle
  // would happen twice and undo itself.
  if (event.detail === 0) run();
};

function PetButton({ pet, place, texts }: PartProps) {
  const { answer, status } = pet.state;
  const label = texts.touch.replace('{name}', petNameOf(status));
  return (
    <div className="vantrelPalPet">
      <button
        type="button"
        className="vantrelPalPetButton"
        title={label}
        aria-label={label}
        onClick={byKey(() => pet.touch())}
        {...pressing(place, () => pet.touch())}
      >
        <Sprite pet={pet} />
      </button>
      <output className="vantrelPalPhrase" aria-live="polite" data-speaks={answer !== undefined}>
        {answer?.phrase}
      </output>
    </div>
  );
}

/** A component of its own, so that the next frame of the film renders nothing else. */
function Sprite({ pet }: { pet: SmallPet }) {
  const film = useLive(() => new Film(systemClock));
  const isStill = useReducedMotion();
  // Runs after every render, without a dependency list. That is cheap because `play` compares the
  // scene with the last one and leaves an equal one running.
  useEffect(() => film.play({ ...pet.scene, isStill }));
  // Cells are 96 by 104 pixels: row 4, frame 3 moves the sheet by -288px and -416px.
  const { row, frame } = film.state;
  const url = usePart(pet, ({ status }) => spriteUrlOf(status));
  return (
    <span
      className="vantrelPalSprite"
      style={{ backgroundImage: `url("${url}")`, backgroundPosition: `${-96 * frame}px ${-104 * row}px` }}
    />
  );
}

function Dock({ pet, place, texts }: PartProps) {
  const { status, background, isOpen } = pet.state;
  const isConnected = status.vantrelConnected === true;
  const state = describeStatus(status, texts, background);
  // The handlers sit on the whole dock, so it can be dragged by any part, but only a tap that
  // began within the toggle opens or closes the panel.
  const press = pressing(place, (target) => {
    if (target.closest('.vantrelPalToggle')) pet.toggle();
  });
  return (
    <div className="vantrelPalDock" {...press}>
      <button
        type="button"
        className="vantrelPalHandle"
        title={texts.move}
        aria-label={texts.move}
        onDoubleClick={() => place.reset()}
        onKeyDown={(event) => {
          const step = event.shiftKey ? 32 : 12;
          const steps = new Map([
            ['ArrowLeft', () => place.nudge(-step, 0)],
            ['ArrowRight', () => place.nudge(step, 0)],
            ['ArrowUp', () => place.nudge(0, -step)],
            ['ArrowDown', () => place.nudge(0, step)],
            ['Home', () => place.reset()],
          ]);
          const move = steps.get(event.key);
          // Other keys keep their usual effect, so Tab still leaves the handle.
          if (!move) return;
          // The arrows and Home would otherwise scroll the page as well.
          event.preventDefault();
          move();
        }}
      />
      <button
        type="button"
        className="vantrelPalToggle"
        title={`Vantrel Pal · ${texts.privacy}`}
        aria-label={`Vantrel Pal · ${state}`}
        aria-expanded={isOpen}
        onClick={byKey(() => pet.toggle())}
      >
        <span className="vantrelPalFace" style={{ backgroundImage: `url("${spriteUrlOf(status)}")` }}>
          <span className="vantrelPalDot" data-connected={isConnected} />
        </span>
        <span className="vantrelPalWords">
          <span className="vantrelPalName">Vantrel Pal</span>
          <span className="vantrelPalState">{state}</span>
        </span>
      </button>
    </div>
  );
}
