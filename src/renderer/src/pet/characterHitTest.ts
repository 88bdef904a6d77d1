import { Emitter, type Off } from '../../../shared/emitter.ts';

/** Whether there is something of the character under a point of the page. The drawn character installs the answer. */
type HitTest = (x: number, y: number) => boolean;

let installed: HitTest | null = null;
const changes = new Emitter<{ shape: [] }>();

/** The character has taken another shape: what was under the pointer may no longer be so. */
export const onCharacterShapeChange = (listener: () => void): Off => changes.on('shape', listener);

export function setCharacterHitTest(test: HitTest | null): void {
  installed = test;
  if (test) changes.emit('shape');
}

export const hitTestCharacter = (x: number, y: number, fallback: () => boolean): boolean =>
  installed ? installed(x, y) : fallback();
