/*
 * Helpers that scenes share: numbers become CSS values with a fixed count of digits, a missing
 * stage gets a usable size, and a character's id leads to its picture and outline colour.
 */
import { frozenCharacterCatalog } from '../../../../shared/characterResources/catalog.ts';
import { characterFaces } from '../../../../shared/characterResources/faces.ts';
import { clamp } from '../../../../shared/curves.ts';
import type { PetStage } from '../../../../shared/petWindow.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import { resolveBundledAssetUrl } from '../../kit/characterResources.ts';

export const px = (value: number, digits = 2): string => `${value.toFixed(digits)}px`;
export const deg = (value: number, digits = 2): string => `${value.toFixed(digits)}deg`;
/**
 * Takes a value that is already in percent: 50 gives "50.00%", and 0.5 gives "0.50%".
 */
export const percent = (value: number): string => `${value.toFixed(2)}%`;
export const factor = (value: number): string => value.toFixed(4);

/**
 * Without a stage the window's inner size is used. Neither side falls below 1, so a stage of size
 * zero still gives usable measures.
 */
export const stageSizeOf = (stage: PetStage | null) => ({
  width: Math.max(1, stage?.width ?? innerWidth),
  height: Math.max(1, stage?.height ?? innerHeight),
});

/** A share of the stage's smaller side, within limits. */
export const sizeOnStage = (
  { width, height }: { width: number; height: number },
  share: number,
  low: number,
  high: number,
) => clamp(Math.min(width, height) * share, low, high);

export const neutralUrlOf = (characterId: CharacterId): string =>
  resolveBundledAssetUrl(frozenCharacterCatalog.characters[characterId].renderer.neutralPath);

/** The colour of the character's outline, for everything that is drawn around it. */
export const inkOf = (characterId: CharacterId): string => characterFaces[characterId].colours.ink;
