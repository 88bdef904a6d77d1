/** Whether there is something of the character under a point of the page. The drawn character installs the answer. */
type HitTest = (x: number, y: number) => boolean;

let installed: HitTest | null = null;

export function setCharacterHitTest(test: HitTest | null): void {
  installed = test;
}

export const hitTestCharacter = (x: number, y: number, fallback: () => boolean): boolean =>
  installed ? installed(x, y) : fallback();
