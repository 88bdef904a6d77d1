/**
 * The program that an agent runs at every step of its work. It tells the pet what kind of step that was, and nothing
 * about what the agent works on. Whatever happens, the agent notices nothing. It is bundled into one file, which begins
 * with the definition of its agent.
 */

import { randomBytes, randomUUID } from 'node:crypto';
import { chmodSync, mkdirSync, readFileSync, readSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { AgentSurface, SurfaceConfidence } from '../../../shared/agentRuntime.ts';
import { asRecord, parseJson } from '../../../shared/json.ts';
import { deriveOpaqueId, isOpaqueId } from '../opaqueIds.ts';
import { limitWaitingEvents } from '../waitingEvents.ts';
import type { HookDefinition } from './definition.ts';
import { isDiagnostic, nextStep, readSessionState } from './session.ts';

declare const agentHook: HookDefinition;

const inputLimit = 65_536;
const lockPause = 20;
const lockAttempts = 100;
const staleLockMs = 5000;

const { env } = process;
const { runtime, provider, integration } = agentHook;
const home = join(homedir(), '.vantrel-pal');
const outbox = env.VANTREL_AGENT_RUNTIME_OUTBOX || join(home, 'agent-runtime-outbox');
const stateRoot = env.VANTREL_AGENT_RUNTIME_STATE_ROOT || join(home, `${runtime}-hook-state`);

const sleep = (milliseconds: number) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
const errorCode = (error: unknown) => (error as NodeJS.ErrnoException).code;

/** Reads the whole input, since the agent waits for that, but keeps only its beginning. */
function readInput(): string {
  const kept: Buffer[] = [];
  let bytes = 0;
  for (;;) {
    const piece = Buffer.allocUnsafe(inputLimit);
    let length: number;
    try {
      length = readSync(0, piece);
    } catch (error) {
      if (errorCode(error) === 'EOF') break;
      if (errorCode(error) !== 'EAGAIN') throw error;
      sleep(1);
      continue;
    }
    if (length === 0) break;
    // A character takes up to four bytes.
    if (bytes <= inputLimit * 4) kept.push(piece.subarray(0, length));
    bytes += length;
  }
  return Buffer.concat(kept).toString('utf8').slice(0, inputLimit);
}

function write(path: string, text: string): void {
  const temporary = `${path}.${process.pid}.${randomUUID()}.tmp`;
  try {
    writeFileSync(temporary, text, { mode: 0o600 });
    chmodSync(temporary, 0o600);
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

function readOrNothing(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/** Holds a lock meanwhile, since the agent may start several hook programs at once. */
function locked<Result>(name: string, action: () => Result): Result {
  const lock = join(stateRoot, `${name}.lock`);
  for (let attempt = 1; ; attempt++) {
    try {
      mkdirSync(lock, { mode: 0o700 });
      break;
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error;
      if (attempt >= lockAttempts) throw new Error('LOCK_TIMEOUT');
      const age = Date.now() - (statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
      if (age > staleLockMs) rmSync(lock, { recursive: true, force: true });
      else sleep(lockPause);
    }
  }
  try {
    return action();
  } finally {
    rmSync(lock, { recursive: true, force: true });
  }
}

const readInstallationId = () =>
  locked('installation-id', () => {
    const path = join(stateRoot, 'installation-id');
    const known = readOrNothing(path).trim();
    if (isOpaqueId(known)) return known;
    const made = randomBytes(16).toString('hex');
    write(path, made);
    return made;
  });

/**
 * Codex runs in a terminal or in its application. A terminal opened by the pet sets a variable, else this is a guess.
 */
function findSurface(): { surface: AgentSurface; surfaceConfidence: SurfaceConfidence } {
  if (agentHook.surface) return { surface: agentHook.surface, surfaceConfidence: 'verified' };
  const told = env.VANTREL_CODEX_SURFACE;
  if (told === 'codex_cli' || told === 'codex_app') return { surface: told, surfaceConfidence: 'verified' };
  const isTerminal = Boolean(env.TERM) && env.TERM !== 'dumb';
  return { surface: isTerminal ? 'codex_cli' : 'codex_app', surfaceConfidence: 'inferred' };
}

function handle(input: Record<string, unknown>): void {
  const firstText = (...names: string[]) =>
    names.map((name) => input[name]).find((value): value is string => typeof value === 'string' && value !== '');
  const hook = firstText('hook_event_name');
  const rawSessionId = firstText('session_id');
  if (!hook || !rawSessionId) return;
  const sessionId = deriveOpaqueId(runtime, rawSessionId);
  mkdirSync(outbox, { recursive: true, mode: 0o700 });
  mkdirSync(stateRoot, { recursive: true, mode: 0o700 });

  locked(sessionId, () => {
    const path = join(stateRoot, `${sessionId}.json`);
    const state = readSessionState(parseJson(readOrNothing(path)));
    const occurredAt = new Date().toISOString();
    if (isDiagnostic(hook)) {
      const diagnosticSequence = state.diagnosticSequence + 1;
      write(
        path,
        JSON.stringify({ ...state, diagnosticSequence, lastDiagnosticEvent: hook, lastDiagnosticAt: occurredAt }),
      );
      return;
    }
    const step = nextStep(hook, input.notification_type, state.activity);
    if (!step) return;
    const { type, activity = state.activity } = step;
    const rawTurnId = firstText('prompt_id', 'promptId', 'turn_id') ?? randomUUID();
    const turnId = type === 'turn.started' ? deriveOpaqueId(`${runtime}-turn`, sessionId, rawTurnId) : state.turnId;
    const sequence = state.sequence + 1;
    write(path, JSON.stringify({ ...state, sequence, activity, turnId }));

    const cause = firstText('approval_id', 'tool_use_id', 'tool_call_id');
    const identity = cause && deriveOpaqueId(`${runtime}-event`, sessionId, cause);
    const turn = type.startsWith('turn.') ? turnId : null;
    const where = findSurface();
    const installationId = readInstallationId();
    // Codex in a terminal and Codex in its application are two instances.
    const place = agentHook.surface ? [] : [where.surface];
    const eventId = [runtime, sessionId, sequence, randomUUID()].join(':');
    const event = {
      schemaVersion: 3,
      eventId,
      semanticKey: deriveOpaqueId(`${runtime}-semantic`, sessionId, identity ?? turn ?? String(sequence), type),
      source: {
        provider,
        runtime,
        ...where,
        installationId,
        instanceId: deriveOpaqueId(`${runtime}-instance`, installationId, ...place),
      },
      integration,
      session: { sessionId, turnId, parentSessionId: null },
      sequence,
      occurredAt,
      type,
    };
    // Windows allows no colon in a file name.
    const name = process.platform === 'win32' ? eventId.replaceAll(':', '_') : eventId;
    write(join(outbox, `${name}.json`), JSON.stringify(event));
  });
  limitWaitingEvents(outbox);
}

try {
  handle(asRecord(parseJson(readInput())) ?? {});
} catch {
  // The agent must not notice errors of ours.
}
