/** Where the pet is and what it is doing there: the records that pass between main and the pet's page. */

import type { DesktopArchiveErrorCode } from './errors.ts';
import type { DockEdge } from './values.ts';

export const petLayouts = ['compact', 'expanded-above', 'expanded-below', 'expanded-left', 'expanded-right'] as const;
/** The shape of the pet's window: only the pet, or with room for a bubble on one side. */
export type PetLayout = (typeof petLayouts)[number];

export interface PetWindowState {
  layout: PetLayout;
  /** The side of the screen at which the pet sits. */
  edge: DockEdge;
  patrolling: boolean;
}

/** x and y of a window's top left corner on the screen. */
export type WindowPoint = [x: number, y: number];

export interface ScreenPoint {
  x: number;
  y: number;
}

/** Where the pet was last, kept for the next launch. */
export interface PetPosition {
  x: number;
  y: number;
  /** Older releases had a taller window, and the oldest did not note its height. */
  windowHeight?: number;
  edge?: DockEdge;
  /** How far along its edge a docked pet sat, from 0 to 1. */
  edgeOffsetRatio?: number;
  displayId?: number;
}

export interface PetDragStart {
  position: WindowPoint;
  state: PetWindowState;
}

/** Where files can be dropped on the character, counted from the window's top left corner. */
export interface DropTargetRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DockPatrolResult {
  started: boolean;
  /** False when the lap was broken off. */
  completed: boolean;
}

export const liftModes = ['toss', 'shot-put', 'burrow', 'bubble', 'paper-plane'] as const;
/** A toss carries the window itself; the other modes play on a window as large as the work area. */
export type LiftMode = (typeof liftModes)[number];

export interface LiftStartRequest {
  mode: LiftMode;
}

/** The window of a mode that plays on the whole work area. */
export interface PetStage {
  displayId: number;
  width: number;
  height: number;
  /** Where the pet sat, as fractions of the work area. */
  homeAnchor: ScreenPoint;
}

export interface LiftStartResult {
  started: boolean;
  position: WindowPoint;
  /** Null for a toss. */
  stage: PetStage | null;
}

export interface LiftMoveRequest {
  windowPosition: WindowPoint;
  /** Where the pointer holds the pet, on the screen. */
  pivot: ScreenPoint;
  bodyAngleDeg: number;
  /** Whether this move may count toward a throw. */
  tossEnergyEligible: boolean;
}

export interface LiftReleaseRequest {
  pivot: ScreenPoint;
  bodyAngleDeg: number;
  reducedMotion: boolean;
}

export type LiftReleaseResult =
  | { kind: 'gentle-drop'; reason: 'below-threshold' | 'insufficient-samples' | 'unavailable' }
  | { kind: 'toss'; durationMs: number };

export type TossPhase = 'idle' | 'lifted' | 'outbound' | 'vanished' | 'edge-peek' | 'returning' | 'settling';
export type TossEntrySide = 'left' | 'right' | 'top' | 'bottom';

/** How the pet is drawn at one moment of a lift or a flight. */
export interface TossVisualState {
  planId: string | null;
  phase: TossPhase;
  scale: number;
  opacity: number;
  rotationDeg: number;
  /** How much of the pet shows past the edge of the screen. */
  visibleFraction: number;
  entrySide: TossEntrySide | 'none';
}

export const idleTossVisual: Readonly<TossVisualState> = {
  planId: null,
  phase: 'idle',
  scale: 1,
  opacity: 1,
  rotationDeg: 0,
  visibleFraction: 1,
  entrySide: 'none',
};

export interface DesktopArchiveResult {
  folderName: string;
  movedCount: number;
  /** How many of the moved items got a new name because theirs was taken. */
  renamedCount: number;
  failedCount: number;
  /** Present exactly when something failed. */
  errorCode?: DesktopArchiveErrorCode;
}

/** Nothing was moved. */
export const archiveFailure = (
  folderName: string,
  count: number,
  errorCode: DesktopArchiveErrorCode,
): DesktopArchiveResult => ({ folderName, movedCount: 0, renamedCount: 0, failedCount: count, errorCode });

/** What pages, tray and start-up may ask of the pet's window. Without a window the other operations do nothing. */
export interface PetWindowOperations {
  currentPetWindowState(): PetWindowState;
  /** [0, 0] without a window. */
  petWindowPosition(): WindowPoint;

  /** Shows the window that exists, else opens one. */
  createPetWindow(): void;
  /** The same, but the keyboard stays with whoever is typing. */
  showPetInactive(): void;
  /** Ends a patrol first. */
  hidePetWindow(): void;
  togglePetWindow(): void;
  /** Makes way for a while, and answers whether it could be seen. */
  captureAndHidePet(): boolean;
  /** Brings it back without the keyboard, if it could be seen before. */
  restorePet(wasVisible: boolean): void;

  setPetExpanded(expanded: boolean): PetLayout;
  beginPetDrag(): PetDragStart;
  movePetWindow(x: number, y: number): boolean;
  endPetDrag(): PetWindowState;

  /** Answers when the lap is over, or at once when none can start. */
  runPetDockPatrol(): Promise<DockPatrolResult>;
  stopPetDockPatrol(): void;

  beginPetLift(request: LiftStartRequest): LiftStartResult;
  movePetLift(request: LiftMoveRequest): boolean;
  releasePetLift(request: LiftReleaseRequest): LiftReleaseResult;
  cancelPetLift(): void;
  enterPetFullscreenStage(): boolean;

  setDropTargetBounds(rect: DropTargetRect): void;
  setDesktopArchiveActive(active: boolean): void;
}
