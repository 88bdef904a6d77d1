import { z } from 'zod';
import { applicationRuntimeIds } from '../../shared/applicationRuntime.ts';
import { applicationEventTypes, outcomeOf } from './eventTypes.ts';

const opaqueId = z.string().regex(/^[0-9a-f]{32}$/);
const version = z.string().min(1).max(80);

/** Content of an event file, the same for all applications. */
export const ApplicationRuntimeEventSchema = z
  .strictObject({
    schemaVersion: z.literal(1),
    eventId: opaqueId,
    /** Files that report the same thing twice have the same key. */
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
    // Times without seconds are accepted too.
    occurredAt: z.union([z.iso.datetime(), z.iso.datetime({ precision: -1 })]),
    type: z.enum(applicationEventTypes),
    outcome: z.enum(['succeeded', 'failed', 'cancelled', 'unknown']).nullable(),
  })
  .refine(({ type, outcome }) => outcome === outcomeOf(type), { message: 'The outcome does not fit the type' });

export type ApplicationRuntimeEvent = z.output<typeof ApplicationRuntimeEventSchema>;
