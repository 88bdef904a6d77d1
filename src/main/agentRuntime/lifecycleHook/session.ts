import type { AgentActivity } from '../../../shared/agentRuntime.ts';
import { asRecord } from '../../../shared/json.ts';
import type { AgentRuntimeEventType } from '../events.ts';
import { isOpaqueId } from '../opaqueIds.ts';

/** What the hook program remembers of a session from one run to the next. */
export interface HookSessionState {
  sequence: number;
  activity: AgentActivity;
  turnId: string | null;
  diagnosticSequence: number;
  lastDiagnosticEvent: string | null;
  lastDiagnosticAt: string | null;
}

const activities = ['idle', 'running', 'needs_input', 'blocked', 'ready'];
const diagnosticEvents = ['Elicitation', 'ElicitationResult'];
const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/** Fields that are missing or invalid get their initial values. */
export function readSessionState(stored: unknown): HookSessionState {
  const { sequence, activity, turnId, ...rest } = asRecord(stored) ?? {};
  const isUsable = isCount(sequence);
  const event = textOrNull(rest.lastDiagnosticEvent);
  return {
    sequence: isUsable ? sequence : 0,
    activity: isUsable && activities.includes(String(activity)) ? (activity as AgentActivity) : 'idle',
    turnId: isUsable && isOpaqueId(String(turnId)) ? String(turnId) : null,
    diagnosticSequence: isCount(rest.diagnosticSequence) ? rest.diagnosticSequence : 0,
    lastDiagnosticEvent: event && diagnosticEvents.includes(event) ? event : null,
    lastDiagnosticAt: textOrNull(rest.lastDiagnosticAt),
  };
}

export const isDiagnostic = (hook: string): boolean => diagnosticEvents.includes(hook);

interface Step {
  type: AgentRuntimeEventType;
  /** Undefined when it stays the same. */
  activity?: AgentActivity;
}

/** What a hook event of the agent changes in a session. Undefined when it changes nothing. */
export function nextStep(hook: string, notification: unknown, activity: AgentActivity): Step | undefined {
  const unless = (already: AgentActivity, type: AgentRuntimeEventType): Step | undefined =>
    activity === already ? undefined : { type, activity: already };
  switch (hook) {
    case 'SessionStart':
      return { type: 'runtime.connected' };
    case 'UserPromptSubmit':
      return { type: 'turn.started', activity: 'running' };
    case 'Notification':
      if (notification !== 'permission' && notification !== 'permission_prompt') return undefined;
      return unless('needs_input', 'approval.requested');
    case 'PermissionRequest':
      return unless('needs_input', 'approval.requested');
    case 'PreToolUse':
    case 'PostToolUse':
      if (activity !== 'needs_input' && activity !== 'blocked') return undefined;
      return { type: 'approval.resolved', activity: 'running' };
    case 'PermissionDenied':
    case 'PostToolUseFailure':
    case 'StopFailure':
      return unless('blocked', 'runtime.blocked');
    case 'Stop':
      return unless('ready', 'turn.ready');
    case 'SessionEnd':
      return { type: 'turn.ended', activity: 'idle' };
    default:
      return undefined;
  }
}
