import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import { recordId } from '../../shared/schemas.ts';
import { base64Text } from '../base/base64.ts';
import { type Disk, systemDisk } from '../base/disk.ts';
import { type SecretStorage, Vault } from '../base/secretStorage.ts';
import { StateFile } from '../base/stateFile.ts';
import { wechatTrustedEndpoint } from './endpoint.ts';
import { WechatStateError, type WechatStateReason } from './errors.ts';

const wechatStateLimitBytes = 2_097_152;
/** Number of message ids that are remembered. */
export const wechatDedupeMemory = 256;

const identity = z.string().min(1).max(512);
const moment = z.iso.datetime();

const connectionState = z.strictObject({
  schemaVersion: z.literal(1),
  /** The bot. */
  accountId: identity,
  /** The one user whom the pet answers. */
  userId: identity,
  token: z.string().min(1).max(16_384),
  baseUrl: z.string().refine(wechatTrustedEndpoint),
  /** How far the messages have been taken. */
  syncCursor: z.string().max(1_048_576).default(''),
  conversationId: recordId.optional(),
  /** Oldest first. */
  recentMessageIds: z.array(identity).max(wechatDedupeMemory),
  pairedAt: moment,
  consentVersion: z.int().min(1).max(10_000),
  consentedAt: moment,
});
export type WechatConnectionState = z.infer<typeof connectionState>;

const connectionEnvelope = z.strictObject({
  schemaVersion: z.literal(1),
  ciphertext: base64Text(wechatStateLimitBytes),
});
type WechatConnectionEnvelope = z.infer<typeof connectionEnvelope>;

export type WechatStateLoadResult =
  | { status: 'missing' }
  | { status: 'locked'; reason: WechatStateReason }
  | { status: 'ready'; state: WechatConnectionState; recoveredFromBackup: boolean; rewrapped: boolean };

/** Stores the connection to WeChat, encrypted as a whole. Keeps nothing in memory: every load reads the file. */
export class WechatStateStore {
  readonly #directory: string;
  readonly #disk: Disk;
  readonly #vault: Vault;
  readonly #file: StateFile<WechatConnectionEnvelope>;
  readonly #onLateFailure: (error: unknown) => void;

  constructor(given: {
    directory: string;
    storage: SecretStorage;
    clock: Pick<Clock, 'now'>;
    /** Called with errors that come when the files are already as they should be. */
    onLateFailure: (error: unknown) => void;
    disk?: Disk;
  }) {
    const { directory, storage, clock, onLateFailure, disk = systemDisk } = given;
    this.#directory = directory;
    this.#disk = disk;
    this.#vault = new Vault(storage, (reason, cause) => new WechatStateError(reason, cause));
    this.#onLateFailure = onLateFailure;
    this.#file = new StateFile({
      path: join(directory, 'connection.json'),
      parse: (text) => connectionEnvelope.parse(JSON.parse(text)),
      maxBytes: wechatStateLimitBytes,
      outlivesDeletion: true,
      keepsDamaged: false,
      folder: 'close',
      report(trouble, error) {
        if (trouble !== 'not flushed') throw new WechatStateError('write-failed', error);
        onLateFailure(error);
      },
      clock,
      disk,
    });
  }

  /** Never throws. Without a stored connection the user is not asked for a password. */
  async load(): Promise<WechatStateLoadResult> {
    if (!this.#file.exists()) return { status: 'missing' };
    try {
      await this.requireSafeStorage();
      return await this.#loadStored();
    } catch (error) {
      return { status: 'locked', reason: reasonOf(error, 'corrupt-state') };
    }
  }

  /** The system may ask the user to unlock its secret store. */
  requireSafeStorage(): Promise<void> {
    return this.#vault.requireSafeStorage();
  }

  async save(state: WechatConnectionState): Promise<void> {
    const checked = connectionState.safeParse(state);
    if (!checked.success) throw new WechatStateError('corrupt-state');
    await this.requireSafeStorage();
    this.#write(await this.#seal(checked.data));
  }

  /**
   * Deletes the connection and leftovers of its writing. The file itself goes last: a backup alone would be used again,
   * and its messages would be answered twice.
   */
  clear(): void {
    try {
      if (!this.#disk.exists(this.#directory)) return;
      const names = readdirSync(this.#directory).filter((name) =>
        /^connection\.json(\.bak|\.bak\.tmp|\.tmp.*)?$/.test(name),
      );
      for (const name of names.sort().reverse()) this.#disk.remove(join(this.#directory, name));
    } catch (error) {
      throw new WechatStateError('write-failed', error);
    }
    try {
      this.#disk.flushFolder(this.#directory);
    } catch (error) {
      this.#onLateFailure(error);
    }
  }

  async #loadStored(): Promise<WechatStateLoadResult> {
    let failure: unknown = new WechatStateError('corrupt-state');
    for (const { read, isBackup } of this.#file.versions()) {
      try {
        const { state, envelope, rewrapped } = await this.#decrypt(read());
        if (isBackup || rewrapped) this.#write(envelope);
        return { status: 'ready', state, recoveredFromBackup: isBackup, rewrapped };
      } catch (error) {
        failure = error;
        if (['safe-storage-unavailable', 'write-failed'].includes(reasonOf(error, 'corrupt-state'))) break;
      }
    }
    throw failure;
  }

  async #decrypt(envelope: WechatConnectionEnvelope) {
    const { text, shouldReEncrypt } = await this.#vault.reveal(Buffer.from(envelope.ciphertext, 'base64'));
    const state = connectionState.parse(JSON.parse(text));
    return { state, envelope: shouldReEncrypt ? await this.#seal(state) : envelope, rewrapped: shouldReEncrypt };
  }

  async #seal(state: WechatConnectionState): Promise<WechatConnectionEnvelope> {
    const sealed = await this.#vault.protect(JSON.stringify(state));
    return { schemaVersion: 1, ciphertext: Buffer.from(sealed).toString('base64') };
  }

  #write(envelope: WechatConnectionEnvelope): void {
    try {
      this.#file.save(envelope);
    } catch (error) {
      throw new WechatStateError(reasonOf(error, 'write-failed'), error);
    }
  }
}

const reasonOf = (error: unknown, otherwise: WechatStateReason): WechatStateReason =>
  error instanceof WechatStateError ? error.reason : otherwise;
