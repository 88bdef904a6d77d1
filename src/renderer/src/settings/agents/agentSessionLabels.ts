/*
 * Names the place where an agent session runs, in the language of the user. The name of the
 * surface comes first and a mark for the confidence follows, so dsh_web with inferred reads
 * "DeepSeek Harness Web (inferred)" in English.
 */
import type { AgentSurface, SurfaceConfidence } from '../../../../shared/agentRuntime.ts';
import type { AgentSourceId, Language } from '../../../../shared/values.ts';

export const agentTargetNames: Readonly<Record<AgentSourceId, string>> = {
  codex_app: 'ChatGPT App',
  codex_cli: 'Codex CLI',
  dsh_web: 'DeepSeek Harness Web',
  qwenwork_desktop: '千问办公',
  workbuddy_desktop: 'WorkBuddy',
};

/**
 * These are appended directly to the name, so the English marks bring their own leading space.
 */
const doubts: Readonly<Record<SurfaceConfidence, Record<Language, string>>> = {
  verified: { zh: '', en: '' },
  inferred: { zh: '（推断）', en: ' (inferred)' },
  unknown: { zh: '（来源未知）', en: ' (source unknown)' },
};

/** Where a session runs, marked when that is a guess. */
export function agentSessionSurfaceLabel(
  surface: AgentSurface,
  confidence: SurfaceConfidence,
  language: Language,
): string {
  return surfaceName(surface, language) + doubts[confidence][language];
}

function surfaceName(surface: AgentSurface, language: Language): string {
  // Must come before the table lookup, which would give just "ChatGPT App".
  if (surface === 'codex_app') return 'ChatGPT App · Codex';
  // The table holds the Chinese name, which English replaces here.
  if (surface === 'qwenwork_desktop' && language === 'en') return 'QwenWork';
  if (surface in agentTargetNames) return agentTargetNames[surface as AgentSourceId];
  // Reached by surfaces that are not a source id; the prefix alone decides between the two
  // families.
  return surface.startsWith('codex_') ? 'Codex' : 'DeepSeek Harness';
}
