import { isPlainRecord } from '../../../shared/json.ts';
import type { CapabilityMethod } from './hostProtocol.ts';

type Input = Readonly<Record<string, unknown>>;

interface NetworkAnswer {
  status: number;
  body: Uint8Array;
  finalUrl: string;
}

/** The calls that a plugin in a process of its own can make to the host. */
export type Capabilities = {
  readonly [Method in CapabilityMethod]: (...given: never[]) => Promise<unknown>;
};

const maxTextLength = 4096;

function textOf(input: Input, field: string): string {
  const text = input[field];
  if (typeof text === 'string' && text !== '' && text.length <= maxTextLength) return text;
  throw new Error(`${field}字段无效`);
}

function bytesOf({ base64 }: Input): Uint8Array {
  const bytes = Buffer.from(typeof base64 === 'string' ? base64 : '', 'base64');
  if (bytes.toString('base64') === base64) return bytes;
  throw new Error('base64编码非规范');
}

const toBase64 = (bytes: unknown) => Buffer.from(bytes as Uint8Array).toString('base64');

/** How some calls read their arguments from the payload. All others get the whole payload as their only argument. */
const readers: { readonly [Method in CapabilityMethod]?: (input: Input) => unknown[] } = {
  readGrantedFile: (input) => [textOf(input, 'grantId')],
  writeGrantedFile: (input) => [textOf(input, 'grantId'), bytesOf(input)],
  writeHostConfiguration: (input) => [textOf(input, 'target'), input.payload ?? null],
  launchProcess: (input) => [textOf(input, 'target')],
};

const answers: { readonly [Method in CapabilityMethod]?: (answer: unknown) => unknown } = {
  readGrantedFile: (bytes) => ({ base64: toBase64(bytes) }),
  request(answer) {
    const { status, body, finalUrl } = answer as NetworkAnswer;
    return { status, bodyBase64: toBase64(body), finalUrl };
  },
};

/** Answers a call of the process. Messages are JSON, so bytes are sent as base64. */
export async function dispatchCapabilityRequest(
  scope: Capabilities,
  method: CapabilityMethod,
  payload: unknown,
): Promise<unknown> {
  if (!isPlainRecord(payload)) throw new Error('payload必须是对象');
  const given = readers[method]?.(payload) ?? [payload];
  const answer = await (scope[method] as (...given: unknown[]) => Promise<unknown>)(...given);
  return answers[method]?.(answer) ?? answer ?? null;
}
