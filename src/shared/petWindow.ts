/** Types of the pet's place, movement and throws, shared by main and the pet's page. */

import type { DesktopArchiveErrorCode } from './errors.ts';
import type { DockEdge } from './values.ts';

export const petLayouts = ['compact', 'expanded-above', 'expanded-below', 'expanded-left', 'expanded-right'] as const;
/** The shape of the pet's window: only the pet, or with room for a bubble on one side. */
export type PetLayout = (typeof petLayouts)[number];

export interface PetWindowState {
  layout: PetLayout;
  /** The screen edge at which the pet sits. */
  edge: DockEdge;
  patrolling: boolean;
}

/** The window's top left corner on the screen. */
export type WindowPoint = [x: number, y: number];

export interface ScreenPoint {
  x: number;
  y: number;
}

/** The pet's last position, restored at the next start. */
export interface PetPosition {
  x: number;
  y: number;
  /** The window's height at that time: older releases had a taller window. Missing in data of the oldest ones. */
  windowHeight?: number;
  edge?: DockEdge;
  /** The place of a docked pet along its edge, 0 to 1. */
  edgeOffsetRatio?: number;
  displayId?: number;
}

export interface PetDragStart {
  position: WindowPoint;
  state: PetWindowState;
}

/** The area that takes dropped files, relative to the window's top left corner. */
export interface DropTargetRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DockPatrolResult {
  started: boolean;
  /** False when the walk was interrupted. */
  completed: boolean;
}

export const liftModes = ['toss', 'shot-put', 'burrow', 'bubble', 'paper-plane'] as const;
/** A toss moves the window itself. The other modes enlarge the window to the whole work area and move the pet in it. */
export type LiftMode = (typeof liftModes)[number];

export interface LiftStartRequest {
  mode: LiftMode;
}

/** The enlarged window of the modes that use the whole work area. */
export interface PetStage {
  displayId: number;
  width: number;
  height: number;
  /** The pet's place before, as fractions of the work area. */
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
  /** The point at which the pointer holds the pet, in screen coordinates. */
  pivot: ScreenPoint;
  bodyAngleDeg: number;
  /** Whether this movement counts towards the strength of a throw. */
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

/** The pet's look at one moment of being carried or thrown. */
export interface TossVisualState {
  planId: string | null;
  phase: TossPhase;
  scale: number;
  opacity: number;
  rotationDeg: number;
  /** The visible share of the pet, 0 to 1, while a screen edge hides a part of it. */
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
  /** Moved items that were renamed, because their name was taken. */
  renamedCount: number;
  failedCount: number;
  /** Set if and only if `failedCount` is above 0. */
  errorCode?: DesktopArchiveErrorCode;
}

/** The result when nothing was moved. */
export const archiveFailure = (
  folderName: string,
  count: number,
  errorCode: DesktopArchiveErrorCode,
): DesktopArchiveResult => ({ folderName, movedCount: 0, renamedCount: 0, failedCount: count, errorCode });

/** Without a window, `createPetWindow` and `showPetInactive` open one, and all others do nothing. */
export interface PetWindowOperations {
  currentPetWindowState(): PetWindowState;
  /** [0, 0] without a window. */
  petWindowPosition(): WindowPoint;

  /** Shows the window, and creates it when there is none. */
  createPetWindow(): void;
  /** The same, without taking the keyboard focus. */
  showPetInactive(): void;
  /** Stops a walk along the edge first. */
  hidePetWindow(): void;
  togglePetWindow(): void;
  /** Hides the pet for a while. Returns whether it was visible, for `restorePet`. */
  captureAndHidePet(): boolean;
  /** Shows the pet again if it was visible before, without taking the keyboard focus. */
  restorePet(wasVisible: boolean): void;

  setPetExpanded(expanded: boolean): PetLayout;
  beginPetDrag(): PetDragStart;
  movePetWindow(x: number, y: number): boolean;
  endPetDrag(): PetWindowState;

  /** Resolves when the walk is over, or at once when none can start. */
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
