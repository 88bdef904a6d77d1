import { Emitter, type Off } from '../../../shared/emitter.ts';

/** Whether there is something of the character under a point of the page. The drawn character installs the answer. */
type HitTest = (x: number, y: number) => boolean;

let installed: HitTest | null = null;
const changes = new Emitter<{ outline: [] }>();

/** The character has another shape or place: what was under the pointer may no longer be so. */
export const onCharacterOutlineChange = (listener: () => void): Off => changes.on('outline', listener);

export const noteCharacterMove = (): void => changes.emit('outline');

export function setCharacterHitTest(test: HitTest | null): void {
  installed = test;
  if (test) changes.emit('outline');
}

export const hitTestCharacter = (x: number, y: number, fallback: () => boolean): boolean =>
  installed ? installed(x, y) : fallback();
