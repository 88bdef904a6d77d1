import { z } from 'zod';
import type { Clock } from '../../../shared/clock.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import type { UtilityProcess } from '../../../shell/desktop.ts';
import { CodedError } from '../../base/codedError.ts';
import { toBoundedJson } from '../base/plainJson.ts';
import { PluginCapabilityError } from '../base/pluginError.ts';
import {
  type CapabilityMethod,
  capabilityMethods,
  capabilityRequestId,
  type HostRequest,
  hostRequestId,
  maxMessageBytes,
  protocolVersion,
} from './hostProtocol.ts';

export type ExternalPluginHostCode =
  | 'INVALID_STATE'
  | 'NOT_EXECUTABLE'
  | 'SPAWN_FAILED'
  | 'PROTOCOL_INVALID'
  | 'PROTOCOL_TIMEOUT'
  | 'PROCESS_EXITED'
  | 'HOOK_FAILED'
  | 'CAPABILITY_DENIED'
  | 'UI_INVALID';

export class ExternalPluginHostV1Error extends CodedError<ExternalPluginHostCode> {
  override readonly name = 'ExternalPluginHostV1Error';
}

const failure = (...said: ConstructorParameters<typeof ExternalPluginHostV1Error>) =>
  new ExternalPluginHostV1Error(...said);

const schemaVersion = z.literal(protocolVersion);

const messageSchema = z.discriminatedUnion('type', [
  z.strictObject({
    schemaVersion,
    type: z.literal('response'),
    requestId: z.string().regex(hostRequestId),
    ok: z.boolean(),
    result: z.unknown().optional(),
    errorCode: z
      .string()
      .regex(/^[A-Z][A-Z0-9_]{1,63}$/)
      .optional(),
  }),
  z.strictObject({
    schemaVersion,
    type: z.literal('capability-request'),
    requestId: z.string().regex(capabilityRequestId),
    method: z.enum(capabilityMethods),
    payload: z.unknown(),
  }),
]);
type ChildMessage = z.infer<typeof messageSchema>;
type Response = Extract<ChildMessage, { type: 'response' }>;
type CapabilityRequest = Extract<ChildMessage, { type: 'capability-request' }>;

interface PluginProcessGiven {
  readonly process: UtilityProcess;
  /** For each answer, and for the start and the end of the process. */
  readonly timeoutMs: number;
  readonly clock: Pick<Clock, 'after' | 'now'>;
  /** Answers a call of the plugin. */
  serve(method: CapabilityMethod, payload: unknown): Promise<unknown>;
  /** The process has ended by itself, or had to be ended. */
  onFailure(code: ExternalPluginHostCode): void;
}

/**
 * Messages that a process may send within a second. No plugin needs nearly as many, and reading them takes the pet's
 * time.
 */
const maxMessages = 1000;

/** The running process of a plugin. It checks every message from there before anybody else sees it. */
export class PluginProcess {
  readonly #given: PluginProcessGiven;
  /** Pending answers, by the id of the request. "spawn" and "exit" are awaited in the same way. */
  readonly #awaited = new Map<string, Pick<PromiseWithResolvers<unknown>, 'resolve' | 'reject'>>();
  readonly #stopListening: Off;
  readonly #received = { since: 0, messages: 0 };
  #isSpawned: boolean;
  #isOver = false;

  constructor(given: PluginProcessGiven) {
    this.#given = given;
    const { process } = given;
    this.#isSpawned = process.pid !== undefined;
    const exitError = (complaint: string, cause?: unknown) =>
      this.#isSpawned
        ? failure('PROCESS_EXITED', '插件宿主连接已结束', cause)
        : failure('SPAWN_FAILED', complaint, cause);
    this.#stopListening = together(
      process.on('message', (message) => this.#receive(message)),
      process.on('spawn', () => this.#awaited.get('spawn')?.resolve(null)),
      process.on('exit', () => {
        const awaited = this.#awaited.get('exit');
        if (awaited) awaited.resolve(null);
        else this.#fail(exitError('插件宿主启动前退出'));
      }),
      process.on('error', (error) => this.#fail(exitError('插件宿主启动失败', error))),
    );
  }

  get pid(): number | null {
    return (!this.#isOver && this.#given.process.pid) || null;
  }

  async whenSpawned(): Promise<void> {
    if (!this.#isSpawned) await this.#wait('spawn', '插件宿主启动超时');
    this.#isSpawned = true;
  }

  /** To be called after the request to end. From then on the end of the process is no failure. */
  async whenExited(): Promise<void> {
    if (this.pid !== null) await this.#wait('exit', '插件宿主退出超时');
  }

  async sendRequest(requestId: string, request: HostRequest): Promise<unknown> {
    if (this.#isOver) throw failure('PROCESS_EXITED', '插件宿主不存在');
    const message = { schemaVersion: protocolVersion, requestId, ...request };
    const bounded = toBoundedJson(message, maxMessageBytes);
    // The first answer takes longer: the program has to be loaded, perhaps while the machine itself is starting.
    const turns = request.type === 'initialize' ? 5 : 1;
    const answer = this.#wait(requestId, '插件宿主响应超时', turns);
    try {
      this.#given.process.postMessage(bounded);
    } catch (error) {
      this.#awaited.get(requestId)?.reject(failure('PROCESS_EXITED', '插件宿主消息发送失败', error));
    }
    return answer;
  }

  /** Ends the process at once, whatever it is doing. */
  end(code: ExternalPluginHostCode = 'PROCESS_EXITED'): void {
    this.#end(failure(code, '插件宿主连接已结束'));
  }

  #end(error: Error): void {
    if (this.#isOver) return;
    this.#isOver = true;
    this.#stopListening();
    for (const { reject } of this.#awaited.values()) reject(error);
    this.#given.process.kill();
  }

  #fail(error: ExternalPluginHostV1Error): void {
    if (this.#isOver) return;
    this.#end(error);
    this.#given.onFailure(error.code);
  }

  async #wait(id: string, complaint: string, turns = 1): Promise<unknown> {
    const { timeoutMs, clock } = this.#given;
    const { promise, resolve, reject } = Promise.withResolvers<unknown>();
    const stopWaiting = clock.after(timeoutMs * turns, () => reject(failure('PROTOCOL_TIMEOUT', complaint)));
    this.#awaited.set(id, { resolve, reject });
    try {
      return await promise;
    } finally {
      stopWaiting();
      this.#awaited.delete(id);
    }
  }

  #receive(raw: unknown): void {
    try {
      this.#assertNoFlood();
      const message = messageSchema.parse(toBoundedJson(raw, maxMessageBytes));
      if (message.type === 'response') this.#settle(message);
      else void this.#serve(message);
    } catch (error) {
      this.#fail(failure('PROTOCOL_INVALID', '插件宿主请求失败', error));
    }
  }

  #assertNoFlood(): void {
    const received = this.#received;
    const now = this.#given.clock.now();
    if (Math.abs(now - received.since) >= 1000) Object.assign(received, { since: now, messages: 0 });
    received.messages++;
    if (received.messages > maxMessages) throw new Error('Too many messages');
  }

  /** An answer that comes too late is ignored. */
  #settle({ requestId, ok, result = null, errorCode }: Response): void {
    const awaited = this.#awaited.get(requestId);
    if (ok) awaited?.resolve(result);
    else awaited?.reject(failure(errorCode === 'HOOK_FAILED' ? errorCode : 'PROTOCOL_INVALID', '插件宿主请求失败'));
  }

  async #serve({ requestId, method, payload }: CapabilityRequest): Promise<void> {
    const answer = (fields: object) => {
      if (this.#isOver) return;
      const message = { schemaVersion: protocolVersion, type: 'capability-result', requestId, ...fields };
      this.#given.process.postMessage(toBoundedJson(message, maxMessageBytes));
    };
    try {
      answer({ ok: true, result: await this.#given.serve(method, payload) });
    } catch (error) {
      const errorCode = error instanceof PluginCapabilityError ? error.code : 'CAPABILITY_FAILED';
      try {
        answer({ ok: false, errorCode });
      } catch (cause) {
        this.#fail(failure('PROCESS_EXITED', '插件宿主消息发送失败', cause));
      }
    }
  }
}
