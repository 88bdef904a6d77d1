import type { ReactNode } from 'react';
import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { LongPressModeSpec } from '../../../../shared/interactionPacks.ts';
import type { PetStage, ScreenPoint } from '../../../../shared/petWindow.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import type { PageTime, Turn } from '../gestures/turns.ts';

/** The keys of the texts that explain a mode. */
export type LongPressHint = 'shotPutHint' | 'burrowHint' | 'bubbleDriftHint' | 'paperPlaneHint';

/** One frame of a mode that is played in the page. */
export interface ShownScene {
  phase: string;
  /** Drawn in the pet's own small window, in place of the pet. */
  isLocal: boolean;
  /** The screen that other scenes cover. Null until main has lent the window. */
  stage: PetStage | null;
  hint: LongPressHint | null;
  draw(characterId: CharacterId, hintText: string): ReactNode;
}

/** What a running mode can use of the pet and its page. */
export interface LongPressHost {
  readonly api: Pick<
    PetApi,
    'beginPetTossLift' | 'movePetTossLift' | 'releasePetTossLift' | 'cancelPetTossLift' | 'promotePetFullscreenStage'
  >;
  readonly time: PageTime;
  prefersReducedMotion(): boolean;
  /** A guess at the stage until main has answered. */
  defaultPetStage(): PetStage;
  show(scene: ShownScene): void;
  showLiftAngle(degrees: number): void;
  /** The window has moved with the pointer. */
  noteMoved(): void;
  /** The gesture cannot go on. */
  giveUp(): void;
  /** The mode is over, and the pet is home. */
  finish(): void;
}

/** How the mode began. */
export interface LongPressStart {
  /** The first time, a mode shows its hint. */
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
  /** The page's top left corner on the screen at the time of the event. */
  pageCorner: ScreenPoint;
}

/** One run of a mode, from the lift until the pet is home again. */
export interface LongPressRun {
  move(pointer: HeldPointer): void;
  /** The user lets go, and the mode plays. */
  release(turn: Turn): void;
  /** Ends the hold or the playback for any other reason. */
  cancel(turn: Turn): void;
}

export interface LongPressMode {
  /** What happens to the pet's window: it follows the pointer, covers the screen, or stays as it is. */
  stage: LongPressModeSpec['stage'];
  /** Whether the playback goes on when the user turns to another window. */
  outlastsBlur: boolean;
  start(host: LongPressHost, start: LongPressStart): LongPressRun;
}
