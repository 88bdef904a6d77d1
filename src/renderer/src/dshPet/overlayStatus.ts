import {
  actionProtocolVersion,
  countedAs,
  type DshBridgeSnapshot,
  type DshWebPetId,
  defaultDshWebPetId,
  isDshWebPetId,
  type NativePetPhase,
  type NativePetPhaseSnapshot,
  nativePetSnapshotSchemaVersion,
  type PhaseCounts,
  webPetAssetEndpoint,
} from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { PetTexts } from './texts.ts';

/** The observer's last answer. Older observers leave fields out. */
export type OverlayStatus = Partial<DshBridgeSnapshot>;

export const initialStatus: OverlayStatus = { vantrelConnected: false, activity: 'idle', uiCapability: null };

/** How long a change counts as news. */
export const freshForMs = 10_000;

export interface Transition {
  id: string;
  phase: string;
  occurredAt: string;
}

const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise);

export const canAct = ({ actionProtocolVersion: version, uiCapability }: OverlayStatus): boolean =>
  version === actionProtocolVersion && typeof uiCapability === 'string';

export const petNameOf = ({ petName }: OverlayStatus): string => textOr(petName, 'Vantrel Pal');

export const petIdOf = ({ petId }: OverlayStatus): DshWebPetId => (isDshWebPetId(petId) ? petId : defaultDshWebPetId);

/** Only our own pets' pictures: a path from the observer could lead anywhere. */
export function spriteUrlOf(status: OverlayStatus): string {
  const url = textOr(status.petAssetUrl, '');
  const isOurs = url.startsWith(`${webPetAssetEndpoint}/`) && url.endsWith('.webp') && !url.includes('..');
  return isOurs ? url : `${webPetAssetEndpoint}/${petIdOf(status)}.webp`;
}

export const nativePetOf = ({ nativePet }: OverlayStatus): NativePetPhaseSnapshot | undefined =>
  nativePet?.schemaVersion === nativePetSnapshotSchemaVersion ? nativePet : undefined;

/** What the agent does in the foreground session. */
export const semanticActivityOf = (status: OverlayStatus): string =>
  textOr(nativePetOf(status)?.foreground?.phase, textOr(status.activity, 'idle'));

export function transitionOf(status: OverlayStatus): Transition | undefined {
  const { id, phase, occurredAt } = asRecord(nativePetOf(status)?.transition) ?? {};
  if (typeof id !== 'string' || typeof phase !== 'string' || typeof occurredAt !== 'string') return undefined;
  return { id, phase, occurredAt };
}

export const isFresh = ({ occurredAt }: Transition, now: number): boolean => now - Date.parse(occurredAt) <= freshForMs;

/** Counts the sessions in each phase, without the one in the foreground. */
export function backgroundCounts(status: OverlayStatus): PhaseCounts {
  const { summary, foreground } = nativePetOf(status) ?? {};
  const counts = { running: 0, needsInput: 0, ready: 0, blocked: 0, ...summary };
  const own = countedAs[foreground?.phase as NativePetPhase];
  if (own) counts[own] = Math.max(0, counts[own] - 1);
  return counts;
}

/** The dock's text: whether the desktop pet is connected, what the agent does, and how many other sessions matter. */
export function describeStatus(status: OverlayStatus, texts: PetTexts, hasBadges: boolean): string {
  if (status.vantrelConnected !== true) return texts.waiting;
  const activity = semanticActivityOf(status);
  const label = Object.hasOwn(texts, activity) ? texts[activity as keyof PetTexts] : undefined;
  const others = Object.values(backgroundCounts(status)).reduce((sum, count) => sum + count, 0);
  const badge = hasBadges && others > 0 ? [`+${others}`] : [];
  return [texts.connected, typeof label === 'string' ? label : texts.idle, ...badge].join(' · ');
}
