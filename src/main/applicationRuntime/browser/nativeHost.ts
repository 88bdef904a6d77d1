/** Runs in a process of its own, which a browser starts for each connection of our extension. It never answers. */
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { z } from 'zod';
import { ApplicationRuntimeEventSchema } from '../events.ts';
import { type ApplicationEventType, outcomeOf } from '../eventTypes.ts';
import { applicationOutbox, newEventId, publishEvent } from '../eventWriter.ts';
import { IntegrationFiles } from '../integrationFiles.ts';
import { browserIntegrationFolder, browserIntegrationVersion, isBrowserNativeHostLaunch } from './identity.ts';

/**
 * Counts the message alone, without the 4 bytes of its length, so a whole frame may take up to
 * 16,388 bytes.
 */
const browserNativeFrameLimitBytes = 16_384;

/**
 * "satisfies" makes the compiler refuse a name that is no event type, while "as const" keeps the
 * literal names for z.enum. "runtime.disconnected" is absent, so a message that claims it fails to
 * parse. The host writes that event itself when the input ends.
 */
const browserExtensionEventTypes = [
  'runtime.connected',
  'runtime.heartbeat',
  'download.started',
  'download.succeeded',
  'download.failed',
  'download.cancelled',
  'site.started',
  'site.ended',
] as const satisfies ApplicationEventType[];

/**
 * Taken from the schema of the stored event, so that a message is held to the same rules as the
 * event made from it.
 */
const { schemaVersion, semanticKey, sequence, occurredAt, outcome } = ApplicationRuntimeEventSchema.shape;
/**
 * An unknown key makes the whole message fail instead of being dropped. The literal version ties
 * the extension to this host: after a change of version, messages of the older extension no longer
 * parse.
 */
const BrowserExtensionMessageSchema = z
  .strictObject({
    schemaVersion,
    extensionVersion: z.literal(browserIntegrationVersion),
    instanceId: semanticKey,
    sessionId: semanticKey,
    sequence,
    occurredAt,
    type: z.enum(browserExtensionEventTypes),
    outcome,
    semanticKey,
  })
  .refine(({ type, outcome }) => outcome === outcomeOf(type), {
    error: ({ input }) => {
      const { type } = input as { type: ApplicationEventType };
      return `${type} outcome must be ${outcomeOf(type)}`;
    },
  });

/**
 * Widens the type so that `#write` also takes the "runtime.disconnected" event that `disconnect`
 * builds.
 */
type EventMessage = Omit<z.output<typeof BrowserExtensionMessageSchema>, 'type'> & { type: ApplicationEventType };

export interface BrowserNativeHostOptions {
  argv?: readonly string[];
  integrationDirectory?: string;
  outboxDirectory?: string;
  now?: () => number;
  input?: AsyncIterable<Uint8Array>;
}

/** Writes an event for each message of the extension, until the browser closes the connection. */
export async function runBrowserNativeHost(options: BrowserNativeHostOptions = {}): Promise<void> {
  const { argv = process.argv, now = Date.now, input = process.stdin } = options;
  const { integrationDirectory = browserIntegrationFolder(homedir()) } = options;
  const { outboxDirectory = applicationOutbox(homedir()) } = options;
  // Comes before any file is touched or any input is read, so a refused launch leaves no trace on
  // the disk.
  if (!isBrowserNativeHostLaunch(argv)) throw new Error('BROWSER_NATIVE_ORIGIN_REJECTED');
  if (![integrationDirectory, outboxDirectory].every(isAbsolute)) throw new Error('BROWSER_NATIVE_PATH_REJECTED');
  const session = BrowserNativeHostSession.create(integrationDirectory, outboxDirectory, now);
  // Each message is written before the next one is read, which keeps the events in the order of
  // arrival. The first message that is refused ends the loop with an error.
  for await (const frame of framesOf(input)) await session.accept(JSON.parse(frame));
  // Reached only when the input ends exactly after a whole frame. An error above skips it.
  await session.disconnect();
}

/** Each message begins with its length, which is checked before the rest is awaited. */
async function* framesOf(input: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  let rest = Buffer.alloc(0);
  for await (const chunk of input) {
    rest = Buffer.concat([rest, chunk]);
    // A chunk may hold several frames or just a part of one. With a length of 2 and a chunk of 10
    // bytes, `end` is 6: bytes 4 and 5 are yielded, and the 4 bytes left are already the length of
    // the next frame.
    while (rest.length >= 4) {
      const end = 4 + rest.readUInt32LE(0);
      // An `end` of 4 means an empty message, which could not be parsed as JSON anyway.
      if (end === 4 || end > 4 + browserNativeFrameLimitBytes) throw new Error('BROWSER_NATIVE_FRAME_REJECTED');
      if (rest.length < end) break;
      // Decoded once the frame is complete, so a character whose bytes arrive in two chunks stays
      // whole.
      yield rest.toString('utf8', 4, end);
      rest = rest.subarray(end);
    }
  }
  // The input ended within a length or a message.
  if (rest.length) throw new Error('BROWSER_NATIVE_TRUNCATED_FRAME');
}

/**
 * Turns the messages of one connection into events in the outbox. `create` checks the
 * installation, `accept` enforces the order of messages, and `disconnect` adds the closing event.
 * The latter two share the ids of the connection and the last sequence number.
 */
class BrowserNativeHostSession {
  readonly #installationId: string;
  readonly #outbox: string;
  readonly #now: () => number;
  #lastSequence = 0;
  /** Ids that the extension has sent with "runtime.connected". */
  #connection: Pick<EventMessage, 'instanceId' | 'sessionId'> | undefined;

  private constructor(installationId: string, outbox: string, now: () => number) {
    this.#installationId = installationId;
    this.#outbox = outbox;
    this.#now = now;
  }

  static create(integrationDirectory: string, outboxDirectory: string, now: () => number): BrowserNativeHostSession {
    const files = new IntegrationFiles('browserHost', { own: [outboxDirectory] });
    const installationId = files.readInstallationId(join(integrationDirectory, 'installation-id'));
    // Thrown before the outbox is prepared, so a host without an installation creates no folder.
    if (installationId === null) throw new Error('BROWSER_NATIVE_INSTALLATION_REJECTED');
    files.preparePrivateDirectory(outboxDirectory);
    return new BrowserNativeHostSession(installationId, outboxDirectory, now);
  }

  async accept(given: unknown): Promise<void> {
    const message = BrowserExtensionMessageSchema.parse(given);
    const { type, instanceId, sessionId, sequence } = message;
    if (!this.#connection) {
      // The ids of this first message bind the connection. Its sequence is not compared with
      // anything, since there is no earlier one.
      if (type !== 'runtime.connected') throw new Error('BROWSER_NATIVE_ORDER_REJECTED');
      this.#connection = { instanceId, sessionId };
    } else if (instanceId !== this.#connection.instanceId || sequence <= this.#lastSequence) {
      // Numbers may leave gaps but must grow: after 7, a 9 is accepted, while 7 and 6 are refused.
      throw new Error('BROWSER_NATIVE_SEQUENCE_REJECTED');
    }
    await this.#write(message);
  }

  /** Does nothing if the extension never connected. */
  async disconnect(): Promise<void> {
    if (!this.#connection) return;
    // Built here, since the extension cannot report its own end. If its last message had the
    // sequence 41, this event gets 42 and so sorts behind it.
    await this.#write({
      schemaVersion: 1,
      extensionVersion: browserIntegrationVersion,
      ...this.#connection,
      sequence: this.#lastSequence + 1,
      occurredAt: new Date(this.#now()).toISOString(),
      type: 'runtime.disconnected',
      outcome: null,
      semanticKey: newEventId(),
    });
    // A second call then writes nothing.
    this.#connection = undefined;
  }

  async #write({ extensionVersion, instanceId, sessionId, semanticKey, ...message }: EventMessage): Promise<void> {
    const { sequence, occurredAt, type, outcome } = message;
    // Noted before publishing, so the number counts as used even if the event cannot be written.
    this.#lastSequence = sequence;
    const hasRoom = await publishEvent(this.#outbox, {
      schemaVersion: 1,
      eventId: newEventId(),
      semanticKey,
      source: {
        application: 'browser',
        extensionVersion,
        hostVersion: 'native-messaging-v1',
        installationId: this.#installationId,
        instanceId,
      },
      session: { sessionId },
      sequence,
      occurredAt,
      type,
      outcome,
    });
    // Ends the host through the loop in `runBrowserNativeHost`, instead of losing events silently.
    if (!hasRoom) throw new Error('BROWSER_NATIVE_OUTBOX_FULL');
  }
}
