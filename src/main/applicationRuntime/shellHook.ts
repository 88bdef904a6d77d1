/** Texts of the shell integration: the hook script, and the block in the shell's start-up file that runs it. */

import { AdapterError } from './adapterError.ts';

export const shellKinds = ['zsh', 'bash', 'fish'] as const;
export type ShellKind = (typeof shellKinds)[number];

const beginMarker = '# >>> Vantrel Pal shell integration >>>';
const endMarker = '# <<< Vantrel Pal shell integration <<<';

/** Must not occur in a hook, since they could reveal what the user does, or where. */
const forbiddenTokens = ['BASH_COMMAND', 'history ', 'fc ', 'pwd', 'ITERM_SESSION_ID'];

function quotable(path: string): string {
  if (/[\r\n\0]/.test(path)) throw new AdapterError('Shell integration path is invalid');
  return path;
}
const quotePosixPath = (path: string) => `'${quotable(path).replaceAll("'", "'\\''")}'`;
const quoteFishPath = (path: string) => `'${quotable(path).replaceAll('\\', '\\\\').replaceAll("'", "\\'")}'`;
const quoteFor = (kind: ShellKind) => (kind === 'fish' ? quoteFishPath : quotePosixPath);

export function shellIntegrationBlock(kind: ShellKind, scriptPath: string): string {
  const script = quoteFor(kind)(scriptPath);
  const lines =
    kind === 'fish'
      ? [`if test -r ${script}`, `  source ${script}`, 'end']
      : [`if [ -r ${script} ]; then`, `  source ${script}`, 'fi'];
  return [beginMarker, ...lines, endMarker].join('\n');
}

export const hasShellIntegrationMarker = (text: string) => text.includes(beginMarker) || text.includes(endMarker);

// Not `\s`: start-up files are handled byte by byte, and 0xA0 can be a part of a character.
const withoutEnd = (text: string) => text.replace(/[ \t\r\n\f\v]+$/, '');
const withoutBeginning = (text: string) => text.replace(/^[ \t\r\n\f\v]+/, '');

function cut(text: string, from: number, to: number): string {
  return [withoutEnd(text.slice(0, from)), withoutBeginning(text.slice(to))].filter(Boolean).join('\n');
}

/** Removes our markers and all between them. */
export function removeShellIntegrationBlock(text: string): string {
  const begin = text.indexOf(beginMarker);
  const end = text.indexOf(endMarker);
  if (begin < 0 && end < 0) return text;
  if (begin < 0 || end < begin) throw new AdapterError('Shell integration marker is malformed');
  if (text.includes(beginMarker, begin + 1)) throw new AdapterError('Shell integration marker is duplicated');
  return cut(text, begin, end + endMarker.length);
}

/** Removes exactly this block, if it is there. */
export function removeExactBlock(text: string, block: string): string {
  const begin = text.indexOf(block);
  return begin < 0 ? text : cut(text, begin, begin + block.length);
}

export function appendShellIntegrationBlock(text: string, block: string): string {
  const before = withoutEnd(removeShellIntegrationBlock(text));
  return `${before ? `${before}\n\n` : ''}${block}\n`;
}

export interface HookContent {
  kind: ShellKind;
  outbox: string;
}

/** Makes the hook of one installation, and checks that it reveals nothing. */
export function fillShellTemplate(
  template: string,
  { kind, outbox, installationId, version }: HookContent & { installationId: string; version: string },
): string {
  const fillings: Record<string, string> = {
    __VANTREL_OUTBOX__: quoteFor(kind)(outbox),
    __VANTREL_INSTALLATION_ID__: installationId,
    __VANTREL_VERSION__: version,
  };
  const known = new RegExp(Object.keys(fillings).join('|'), 'g');
  if (template.replace(known, '').includes('__VANTREL_'))
    throw new AdapterError('Shell integration template is incomplete');
  const script = template.replace(known, (name) => fillings[name] ?? '');
  assertShellPrivacyBoundary(script, { kind, outbox });
  return script;
}

/** Ignores the outbox path and ids, which can contain forbidden texts by chance. */
export function assertShellPrivacyBoundary(script: string, { kind, outbox }: HookContent): void {
  const text = script.replaceAll(quoteFor(kind)(outbox), '').replaceAll(/[0-9a-f]{32}/g, '');
  const token = forbiddenTokens.find((token) => text.includes(token));
  if (token) throw new AdapterError(`Shell integration privacy boundary contains forbidden token: ${token}`);
  if (!text.includes('VANTREL_PAL_COMMAND_TEXT_IS_IGNORED')) {
    throw new AdapterError('Shell integration privacy assertion is missing');
  }
}

export const readShellIntegrationVersion = (script: string): string | null =>
  /VANTREL_PAL_SHELL_INTEGRATION_VERSION=(\d+\.\d+\.\d+)/.exec(script)?.[1] ?? null;

export const reportsInto = (script: string, { kind, outbox }: HookContent) => script.includes(quoteFor(kind)(outbox));
