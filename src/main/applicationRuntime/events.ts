import { z } from 'zod';
import { applicationRuntimeIds } from '../../shared/applicationRuntime.ts';
import { applicationEventTypes, outcomeOf } from './eventTypes.ts';

const opaqueId = z.string().regex(/^[0-9a-f]{32}$/);
const version = z.string().min(1).max(80);

/** The form of an event file, from whichever application it comes. */
export const ApplicationRuntimeEventSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    eventId: opaqueId,
    /** Two files about the same happening carry the same one. */
    semanticKey: opaqueId,
    source: z.strictObject({
      application: z.enum(applicationRuntimeIds),
      extensionVersion: version,
      hostVersion: version,
      installationId: opaqueId,
      instanceId: opaqueId,
    }),
    session: z.strictObject({ sessionId: opaqueId }),
    sequence: z.int().min(1),
    // Seconds may be missing.
    occurredAt: z.union([z.iso.datetime(), z.iso.datetime({ precision: -1 })]),
    type: z.enum(applicationEventTypes),
    outcome: z.enum(['succeeded', 'failed', 'cancelled', 'unknown']).nullable(),
  })
  .refine(({ type, outcome }) => outcome === outcomeOf(type), { message: 'The outcome does not fit the type' });

export type ApplicationRuntimeEvent = z.output<typeof ApplicationRuntimeEventSchema>;
