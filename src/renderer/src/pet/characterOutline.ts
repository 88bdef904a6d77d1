import { Emitter, type Off } from '../../../shared/emitter.ts';

/** Whether a point of the page lies on the character. `CharacterView` installs the test for what it shows. */
type HitTest = (x: number, y: number) => boolean;

let installed: HitTest | null = null;
const changes = new Emitter<{ outline: [] }>();

/** The character has changed its shape or place, so the pointer may now be on it or beside it. */
export const onCharacterOutlineChange = (listener: () => void): Off => changes.on('outline', listener);

export const noteCharacterMove = (): void => changes.emit('outline');

export function setCharacterHitTest(test: HitTest | null): void {
  installed = test;
  if (test) changes.emit('outline');
}

export const hitTestCharacter = (x: number, y: number, fallback: () => boolean): boolean =>
  installed ? installed(x, y) : fallback();
