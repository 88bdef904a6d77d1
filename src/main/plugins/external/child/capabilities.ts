import { Buffer } from 'node:buffer';
import { CodedError } from '../../../base/codedError.ts';
import { toBoundedJson } from '../../base/plainJson.ts';
import {
  type CapabilityMethod,
  capabilityMethods,
  capabilityRequestId,
  maxMessageBytes,
  protocolVersion,
} from '../hostProtocol.ts';

class CapabilityError extends CodedError<string> {
  constructor(code: string) {
    super(code, 'Capability request failed');
  }
}

interface Pending {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** Sends the plugin's calls to the application, and settles them when the answers come. */
export class CapabilityCalls {
  readonly #post: (message: object) => void;
  readonly #pending = new Map<string, Pending>();
  #count = 0;

  constructor(post: (message: object) => void) {
    this.#post = post;
  }

  async callCapability(method: CapabilityMethod, payload: unknown): Promise<unknown> {
    if (!capabilityMethods.includes(method)) throw new CapabilityError('INVALID_REQUEST');
    const requestId = `c-${this.#count + 1}`;
    const request = { schemaVersion: protocolVersion, type: 'capability-request', requestId, method, payload };
    const message = toBoundedJson(request, maxMessageBytes);
    this.#count++;
    return new Promise((resolve, reject) => {
      this.#pending.set(requestId, { resolve, reject });
      this.#post(message);
    });
  }

  /** Returns false for a message that is no answer to such a call. */
  settleCapability(message: Record<string, unknown>): boolean {
    const { schemaVersion, type, requestId, ok, result, errorCode } = message;
    const isResult =
      schemaVersion === protocolVersion &&
      type === 'capability-result' &&
      typeof requestId === 'string' &&
      capabilityRequestId.test(requestId) &&
      typeof ok === 'boolean';
    if (!isResult) return false;
    const call = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    if (ok) call?.resolve(result ?? null);
    else call?.reject(new CapabilityError(typeof errorCode === 'string' ? errorCode : 'CAPABILITY_FAILED'));
    return true;
  }
}

const bytesOf = (text: unknown) => new Uint8Array(Buffer.from(String(text), 'base64'));

/** The object through which the plugin makes its calls. */
export function createCapabilityFacade(calls: CapabilityCalls) {
  const invoke = (method: CapabilityMethod) => (input: unknown) => calls.callCapability(method, input);
  const callVoidCapability = async (method: CapabilityMethod, payload: unknown) => {
    await calls.callCapability(method, payload);
  };
  const invocations = capabilityMethods.filter((method) => method.startsWith('invoke'));
  return Object.freeze({
    async readGrantedFile(grantId: string) {
      const { base64 } = (await calls.callCapability('readGrantedFile', { grantId })) as { base64: string };
      return bytesOf(base64);
    },
    async writeGrantedFile(grantId: string, data: Uint8Array) {
      if (!(data instanceof Uint8Array)) throw new CapabilityError('INVALID_REQUEST');
      await callVoidCapability('writeGrantedFile', { grantId, base64: Buffer.from(data).toString('base64') });
    },
    async request(input: unknown) {
      const { status, bodyBase64, finalUrl } = (await calls.callCapability('request', input)) as Record<
        string,
        unknown
      >;
      return { status, body: bytesOf(bodyBase64), finalUrl };
    },
    showNotification: (input: unknown) => callVoidCapability('showNotification', input),
    writeHostConfiguration: (target: string, payload: unknown) =>
      callVoidCapability('writeHostConfiguration', { target, payload }),
    launchProcess: (target: string) => callVoidCapability('launchProcess', { target }),
    ...Object.fromEntries(invocations.map((method) => [method, invoke(method)])),
  });
}
