/*
 * Builds the label of an agent source from a name found by id, or a family name for unlisted ids,
 * plus a suffix that is empty for verified sources.
 */
import type { SurfaceConfidence } from '../agentRuntime.ts';
import type { Language } from '../values.ts';

const names: Readonly<Record<string, string | Record<Language, string>>> = {
  codex_app: 'ChatGPT App',
  codex_cli: 'Codex CLI',
  dsh_web: 'DeepSeek Harness Web',
  dsh_headless: 'DeepSeek Harness Headless',
  qwenwork_desktop: { zh: '千问办公', en: 'QwenWork' },
  workbuddy_desktop: 'WorkBuddy',
};

const doubts: Readonly<Record<SurfaceConfidence, Record<Language, string>>> = {
  verified: { zh: '', en: '' },
  inferred: { zh: '（推断）', en: ' (inferred)' },
  unknown: { zh: '（来源待确认）', en: ' (source unverified)' },
};

/** The name of the agent that reports, marked when that is a guess. */
export function agentSourceLabel(source: string, confidence: SurfaceConfidence, language: Language): string {
  // 'codex_web' is not listed but has the prefix, so it becomes 'Codex'; an unlisted id without it
  // becomes 'DeepSeek Harness'.
  const name = names[source] ?? (source.startsWith('codex_') ? 'Codex' : 'DeepSeek Harness');
  return (typeof name === 'string' ? name : name[language]) + doubts[confidence][language];
}
