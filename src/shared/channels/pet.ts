/** Calls for the pet: its character, its window, and files that are dropped on it. */

import { z } from 'zod';
import type { ActiveCharacter, LanguageChange, PetGuideState } from '../config.ts';
import {
  type DesktopArchiveResult,
  type DockPatrolResult,
  type LiftReleaseResult,
  type LiftStartResult,
  liftModes,
  type PetDragStart,
  type PetLayout,
  type PetWindowState,
  type TossVisualState,
  type WindowPoint,
} from '../petWindow.ts';
import { archiveFolderName, screenCoordinate, trimmed } from '../schemas.ts';
import { type DockMode, dockModes, guideIds, knownCharacterIds } from '../values.ts';
import { oneWay, push, request, type } from './row.ts';

/**
 * Pages can ask for this one target only. The wider SettingsTarget below also allows a plugin id,
 * but that form travels in the settings:navigate push and would fail as an argument of
 * openSettings.
 */
const settingsTarget = z.literal('pet');
/** Opens the settings at a page, or at a plugin's card in the plugin center. */
export type SettingsTarget = z.infer<typeof settingsTarget> | { pluginId: string };

const stagePoint = z.strictObject({ x: screenCoordinate, y: screenCoordinate });
/**
 * Both ends are included: 90 passes and 90.5 fails. Moves and releases share this range.
 */
const bodyAngleDeg = z.number().min(-90).max(90);

const liftStartRequest = z.strictObject({ mode: z.enum(liftModes) });
/**
 * The position is a pair [x, y], while the pivot is an object with x and y, so the two are not
 * interchangeable. The row that uses this is one-way: the page gets no promise and so no answer
 * about a rejected move.
 */
const liftMoveRequest = z.strictObject({
  windowPosition: z.tuple([screenCoordinate, screenCoordinate]),
  pivot: stagePoint,
  bodyAngleDeg,
  tossEnergyEligible: z.boolean(),
});
/**
 * A release is not a last move. It has no windowPosition or tossEnergyEligible, and as the object
 * is strict, passing on a move request with reducedMotion added would fail.
 */
const liftReleaseRequest = z.strictObject({ pivot: stagePoint, bodyAngleDeg, reducedMotion: z.boolean() });

/**
 * Negative values are allowed, so the rectangle may start left of or above the origin.
 */
const dropOffset = z.number().min(-512).max(1024);
/**
 * Width and height share this range, so an empty rectangle cannot be sent: a width of 0 is below
 * 40.
 */
const dropLength = z.number().min(40).max(180);
/**
 * With both ranges at their upper ends, the right and bottom edges reach at most 1024 + 180 =
 * 1204.
 */
const dropTargetRect = z.strictObject({ x: dropOffset, y: dropOffset, width: dropLength, height: dropLength });

/**
 * Settings is listed in the roles of getActiveCharacter but not in its bridges, so the handler has
 * to accept that caller although SettingsApi has no such method. Two language pushes share the
 * method onLanguageChanged. This works because one goes to the pet and the other to chat; if both
 * listed the same role, two channels would claim one member of its API. The hide and context menu
 * rows are one-way, so the page cannot wait for them.
 */
export const petChannels = {
  'pet:getActiveCharacter': request({
    roles: ['pet', 'settings', 'chat'],
    bridges: ['pet', 'chat'],
    method: 'getActiveCharacter',
    answers: type<ActiveCharacter>(),
  }),
  'pet:getGuideState': request({ roles: ['pet'], method: 'getPetGuideState', answers: type<PetGuideState>() }),
  'pet:ackGuide': request({
    roles: ['pet'],
    method: 'acknowledgePetGuide',
    takes: [z.enum(guideIds)],
    answers: type<PetGuideState>(),
  }),
  'pet:setName': request({ roles: ['settings'], method: 'setPetName', takes: [trimmed(0, 64)] }),
  'pet:setCharacter': request({
    roles: ['settings'],
    method: 'setActiveCharacter',
    takes: [z.enum(knownCharacterIds)],
    answers: type<ActiveCharacter>(),
  }),
  'pet:setDockMode': request({ roles: ['settings'], method: 'setDockMode', takes: [z.enum(dockModes)] }),
  'pet:setTossEnabled': request({ roles: ['settings'], method: 'setPetTossEnabled', takes: [z.boolean()] }),
  'pet:hide': oneWay({ roles: ['pet'], method: 'hidePet' }),
  'pet:contextMenu': oneWay({ roles: ['pet'], method: 'showContextMenu' }),

  'pet:nameChanged': push({ roles: ['pet'], method: 'onPetNameChanged', carries: type<string>() }),
  'pet:characterChanged': push({
    roles: ['pet', 'chat'],
    method: 'onActiveCharacterChanged',
    carries: type<ActiveCharacter>(),
  }),
  'pet:dockModeChanged': push({ roles: ['pet'], method: 'onDockModeChanged', carries: type<DockMode>() }),
  'pet:languageChanged': push({ roles: ['pet'], method: 'onLanguageChanged', carries: type<LanguageChange>() }),
  'app:languageChanged': push({ roles: ['chat'], method: 'onLanguageChanged', carries: type<LanguageChange>() }),
  'pet:tossEnabledChanged': push({ roles: ['pet'], method: 'onPetTossEnabledChanged', carries: type<boolean>() }),
};

/**
 * Dragging and lifting are separate sequences. A drag begins with a request, moves through one-way
 * calls of moveWindow(x, y), and ends with a request that answers with the window state. A lift
 * sends its moves as one object and finishes with either release, which has a result, or cancel,
 * which has none. The moves return nothing to await, which suits calls made many times in one
 * gesture. openSettings accepts settings as a caller, but its bridges offer it to the pet alone.
 */
export const windowChannels = {
  'window:openSettings': request({
    roles: ['pet', 'settings'],
    bridges: ['pet'],
    method: 'openSettings',
    takes: [settingsTarget.optional()],
  }),
  'window:openConversation': request({ roles: ['pet', 'settings', 'chat'], method: 'openConversation' }),
  'settings:navigate': push({ roles: ['settings'], method: 'onSettingsNavigate', carries: type<SettingsTarget>() }),

  'window:getPosition': request({ roles: ['pet'], method: 'getWindowPosition', answers: type<WindowPoint>() }),
  'window:getPetState': request({ roles: ['pet'], method: 'getPetWindowState', answers: type<PetWindowState>() }),
  'window:setPetExpanded': request({
    roles: ['pet'],
    method: 'setPetWindowExpanded',
    takes: [z.boolean()],
    answers: type<PetLayout>(),
  }),
  'window:setIgnoreMouse': oneWay({ roles: ['pet'], method: 'setIgnoreMouse', takes: [z.boolean()] }),
  'pet:windowStateChanged': push({
    roles: ['pet'],
    method: 'onPetWindowStateChanged',
    carries: type<PetWindowState>(),
  }),

  'window:beginPetDrag': request({ roles: ['pet'], method: 'beginPetWindowDrag', answers: type<PetDragStart>() }),
  'window:move': oneWay({ roles: ['pet'], method: 'moveWindow', takes: [screenCoordinate, screenCoordinate] }),
  'window:endPetDrag': request({ roles: ['pet'], method: 'endPetWindowDrag', answers: type<PetWindowState>() }),

  'window:beginPetLift': request({
    roles: ['pet'],
    method: 'beginPetTossLift',
    takes: [liftStartRequest],
    answers: type<LiftStartResult>(),
  }),
  'window:movePetLift': oneWay({ roles: ['pet'], method: 'movePetTossLift', takes: [liftMoveRequest] }),
  'window:releasePetLift': request({
    roles: ['pet'],
    method: 'releasePetTossLift',
    takes: [liftReleaseRequest],
    answers: type<LiftReleaseResult>(),
  }),
  'window:cancelPetLift': request({ roles: ['pet'], method: 'cancelPetTossLift' }),
  'window:promotePetFullscreenStage': request({
    roles: ['pet'],
    method: 'promotePetFullscreenStage',
    answers: type<boolean>(),
  }),
  'pet:tossStateChanged': push({ roles: ['pet'], method: 'onPetTossStateChanged', carries: type<TossVisualState>() }),

  'window:startPetDockPatrol': request({
    roles: ['pet'],
    method: 'startPetDockPatrol',
    answers: type<DockPatrolResult>(),
  }),
  'window:cancelPetDockPatrol': request({ roles: ['pet'], method: 'cancelPetDockPatrol' }),
};

/**
 * The 'dropped-files' shape is tested before takes when the page types are built, so pages pass a
 * list of DroppedFile although the schema is unknown. The handler's argument type comes from takes
 * and stays unknown, so it must narrow the value itself. Both the pet and the drop window may
 * archive. The drag flag has two rows: the drop window sends it one-way, and the pet listens for a
 * push with the same boolean type.
 */
export const archiveChannels = {
  'desktop:setArchiveFolderName': request({
    roles: ['settings'],
    method: 'setDesktopArchiveFolderName',
    takes: [archiveFolderName],
  }),
  'desktop:archiveDropped': request({
    roles: ['pet', 'pet-drop'],
    method: 'archiveDroppedItems',
    shape: 'dropped-files',
    /** Not validated: the handler reports invalid files in its answer. */
    takes: [z.unknown()],
    answers: type<DesktopArchiveResult>(),
  }),
  'desktop:setDropTargetBounds': oneWay({ roles: ['pet'], method: 'setPetDropTargetBounds', takes: [dropTargetRect] }),
  'desktop:dropTargetDragActive': oneWay({
    roles: ['pet-drop'],
    method: 'setDesktopArchiveDragActive',
    takes: [z.boolean()],
  }),
  'pet:desktopArchiveDragActive': push({
    roles: ['pet'],
    method: 'onDesktopArchiveDragActive',
    carries: type<boolean>(),
  }),
  'pet:desktopArchiveResult': push({
    roles: ['pet'],
    method: 'onDesktopArchiveResult',
    carries: type<DesktopArchiveResult>(),
  }),
};
