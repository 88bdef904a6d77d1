import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import type { ApplicationRuntimeEvent } from './events.ts';
import { type ApplicationEventType, outcomeOf } from './eventTypes.ts';

/** Turns any text or number into an id of the right form. */
const idOf = (name: string | number) => Buffer.from(String(name)).toString('hex').padStart(32, '0').slice(-32);

interface SampleChanges {
  application?: ApplicationRuntimeId;
  instance?: string | number;
  session?: string | number;
  semanticKey?: string | number;
  extensionVersion?: string;
  /** By default as many seconds as the sequence number. */
  at?: number;
}

/** A valid event for tests. Fields that are not given are derived from its sequence number. */
export function sampleEvent(
  sequence: number,
  type: ApplicationEventType = 'task.started',
  changes: SampleChanges = {},
): ApplicationRuntimeEvent {
  const { application = 'vscode', instance = 'i', session = 's', extensionVersion = '0.1.0' } = changes;
  const { semanticKey = `${application}${instance}${sequence}`, at = sequence * 1000 } = changes;
  return {
    schemaVersion: 1,
    eventId: idOf(`${application}${instance}${sequence}`),
    semanticKey: idOf(semanticKey),
    source: {
      application,
      extensionVersion,
      hostVersion: '1',
      installationId: idOf('installation'),
      instanceId: idOf(instance),
    },
    session: { sessionId: idOf(session) },
    sequence,
    occurredAt: new Date(at).toISOString(),
    type,
    outcome: outcomeOf(type),
  };
}
