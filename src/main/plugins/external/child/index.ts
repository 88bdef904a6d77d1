/** The program in which a packed plugin runs. It asks its application for everything, and ends with it. */

import { Buffer } from 'node:buffer';
import { Socket } from 'node:net';
import { isAbsolute, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { asRecord } from '../../../../shared/json.ts';
import { readLines } from '../../../../shared/lines.ts';
import { SerialQueue } from '../../../base/serialQueue.ts';
import { dottedNamePattern } from '../../base/dottedName.ts';
import { mainEntry } from '../../base/installedPlugin.ts';
import { isSemver } from '../../base/semver.ts';
import {
  type ExternalHostInitializeMessage,
  type ExternalHostInvokeMessage,
  hostRequestId,
  lifecycleOperations,
  maxMessageBytes,
  protocolVersion,
  type RuntimeHook,
  runtimeHooks,
} from '../hostProtocol.ts';
import { CapabilityCalls, createCapabilityFacade } from './capabilities.ts';
import { assertContained, registerSignedPackageImportGate } from './importGate.ts';
import { hardenPluginGlobals } from './realm.ts';

type Message = Record<string, unknown>;
type ExternalPluginRuntime = { readonly [Hook in RuntimeHook]?: (...given: unknown[]) => unknown };

/** Kept here, since the global `process` is taken away from the plugin. */
const host = process;

/** Messages to and from the application, one JSON text a line. */
const channel = new Socket({ fd: 3 });
const post = (message: object) => void channel.write(`${JSON.stringify(message)}\n`);
const calls = new CapabilityCalls(post);
const queue = new SerialQueue();
let loaded: { runtime: ExternalPluginRuntime; context: object } | undefined;

const isHostRequestId = (id: unknown) => typeof id === 'string' && hostRequestId.test(id);

function respond(requestId: unknown, ok: boolean, answer: { result?: unknown; errorCode?: string }): void {
  if (requestId) post({ schemaVersion: protocolVersion, type: 'response', requestId, ok, ...answer });
}

function isBoundedMessage(message: unknown): message is Message {
  if (typeof message !== 'object' || message === null || Array.isArray(message)) return false;
  try {
    return Buffer.byteLength(JSON.stringify(message)) <= maxMessageBytes;
  } catch {
    return false;
  }
}

async function handleParentMessage(message: unknown): Promise<void> {
  const { requestId, type } = asRecord(message) ?? {};
  const refuse = (errorCode: string) => respond(requestId, false, { errorCode });
  if (!isBoundedMessage(message)) return isHostRequestId(requestId) ? refuse('PROTOCOL_INVALID') : undefined;
  if (type === 'initialize') {
    if (loaded || !isInitializeMessage(message)) return refuse('PROTOCOL_INVALID');
    return attempt(requestId, () => initialize(message.plugin));
  }
  if (!loaded) return refuse('INVALID_STATE');
  if (type === 'invoke' && isInvokeMessage(message)) return attempt(requestId, () => invoke(message));
  if (type !== 'shutdown') return refuse('PROTOCOL_INVALID');
  respond(requestId, true, { result: null });
  channel.end(() => host.exit(0));
}

/** The application learns that a hook has failed, but not the error. */
async function attempt(requestId: unknown, run: () => Promise<unknown>): Promise<void> {
  try {
    respond(requestId, true, { result: await run() });
  } catch {
    respond(requestId, false, { errorCode: 'HOOK_FAILED' });
  }
}

const isRequest = ({ schemaVersion, requestId }: Message) =>
  schemaVersion === protocolVersion && isHostRequestId(requestId);

function isInitializeMessage(message: Message): message is Message & ExternalHostInitializeMessage {
  const plugin = asRecord(message.plugin);
  return (
    isRequest(message) &&
    typeof plugin?.id === 'string' &&
    dottedNamePattern.test(plugin.id) &&
    isSemver(plugin.version) &&
    typeof plugin.packageDirectory === 'string' &&
    isAbsolute(plugin.packageDirectory) &&
    plugin.mainEntry === mainEntry
  );
}

async function initialize({ id, version, packageDirectory }: ExternalHostInitializeMessage['plugin']) {
  // Without Node's permission model this program could do all that its user can.
  if (!host.permission) throw new Error('A package loads only where permissions hold');
  const folder = resolve(packageDirectory);
  const main = join(folder, mainEntry);
  assertContained(folder, main);
  registerSignedPackageImportGate(folder);
  hardenPluginGlobals();
  const runtime = validateRuntime((await import(pathToFileURL(main).href)).default);
  const plugin = Object.freeze({ id, version });
  loaded = { runtime, context: Object.freeze({ plugin, capabilities: createCapabilityFacade(calls) }) };
  return { hooks: runtimeHooks.filter((hook) => runtime[hook]) };
}

function validateRuntime(exported: unknown): ExternalPluginRuntime {
  if (typeof exported !== 'object' || exported === null || Array.isArray(exported)) {
    throw new Error('Invalid runtime export');
  }
  const runtime = Object.freeze({ ...exported });
  for (const [name, hook] of Object.entries(runtime)) {
    if (!runtimeHooks.some((known) => known === name) || typeof hook !== 'function') {
      throw new Error('Invalid runtime hook');
    }
  }
  return runtime;
}

const actionPart = /^[a-z][a-z0-9-]{0,63}$/;

function isInvokeMessage(message: Message): message is Message & ExternalHostInvokeMessage {
  const { operation, action } = message;
  if (!isRequest(message)) return false;
  if (operation !== 'ui-action')
    return action === undefined && lifecycleOperations.some((known) => known === operation);
  const { contributionId, actionId } = asRecord(action) ?? {};
  return [contributionId, actionId].every((part) => typeof part === 'string' && actionPart.test(part));
}

async function invoke({ operation, action }: ExternalHostInvokeMessage): Promise<null> {
  const { runtime, context } = loaded!;
  const answer =
    operation === 'ui-action'
      ? await runtime.onUiAction?.(Object.freeze({ ...action }), context)
      : await runtime[operation]?.(context);
  if (answer !== undefined && answer !== null) throw new Error('A hook answers nothing');
  return null;
}

readLines(channel, (line) => {
  const message: unknown = JSON.parse(line);
  // Answers to the plugin's calls skip the queue, which waits for the hook that made the call.
  if (isBoundedMessage(message) && calls.settleCapability(message)) return;
  queue.run(() => handleParentMessage(message)).catch(() => {});
});
channel.on('error', () => {}).on('close', () => host.exit());
// At the end of a session these signals reach every process. If this one ended by them, that would look like a crash.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) host.on(signal, () => {});
