import type { ReactNode } from 'react';
import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { LongPressModeSpec } from '../../../../shared/interactionPacks.ts';
import type { PetStage, ScreenPoint } from '../../../../shared/petWindow.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import type { PageTime, Turn } from '../gestures/turns.ts';

/** The names under which the pet's texts hold what to do in a mode. */
export type LongPressHint = 'shotPutHint' | 'burrowHint' | 'bubbleDriftHint' | 'paperPlaneHint';

/** One drawing of a mode that is played in the page. */
export interface ShownScene {
  phase: string;
  /** Drawn in place of the pet, in the pet's own window. */
  isLocal: boolean;
  /** Where all others are drawn. None until main has lent it. */
  stage: PetStage | null;
  hint: LongPressHint | null;
  draw(characterId: CharacterId, hintText: string): ReactNode;
}

/** What a running mode needs of the pet, and may do with it. */
export interface LongPressHost {
  readonly api: Pick<
    PetApi,
    'beginPetTossLift' | 'movePetTossLift' | 'releasePetTossLift' | 'cancelPetTossLift' | 'promotePetFullscreenStage'
  >;
  readonly time: PageTime;
  prefersReducedMotion(): boolean;
  /** The stage to go by until main has answered. */
  defaultPetStage(): PetStage;
  show(scene: ShownScene): void;
  showLiftAngle(degrees: number): void;
  /** The window went along with the pointer. */
  noteMoved(): void;
  /** The gesture cannot go on. */
  giveUp(): void;
  /** The mode is over, and the pet is home. */
  finish(): void;
}

/** Where the mode began. */
export interface LongPressStart {
  /** A mode says what to do the first time that it comes. */
  isFirstTime: boolean;
  turn: Turn;
  pressedAt: ScreenPoint;
  pointer: ScreenPoint;
  /** The middle of the pet on the screen. */
  petCenter: ScreenPoint;
}

/** One move of the pointer. */
export interface HeldPointer {
  /** On the screen. */
  point: ScreenPoint;
  /** The page's top left corner on the screen, as the system reckoned when it told of the move. */
  pageCorner: ScreenPoint;
}

/** A mode from the moment in which the pet is lifted until it is home again. */
export interface LongPressRun {
  move(pointer: HeldPointer): void;
  /** The user lets go: what was held is played. */
  release(turn: Turn): void;
  /** Everything else that ends a hold or a playback. */
  cancel(turn: Turn): void;
}

export interface LongPressMode {
  /** What becomes of the pet's window: the pointer carries it, it covers the screen, or it stays as it is. */
  stage: LongPressModeSpec['stage'];
  /** Whether what is played goes on when the user turns to another window. */
  outlastsBlur: boolean;
  start(host: LongPressHost, start: LongPressStart): LongPressRun;
}
