import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { onTestFinished } from 'vitest';
import { startFakeProvider } from '../fakes/provider.ts';
import type { Pet } from './application.ts';
import { writeStandIn } from './standIn.ts';

const run = promisify(execFile);

const root = join(import.meta.dirname, '../..');
/** `npm run agents` has fetched the real tools. All other tests speak with stand-ins that say the same. */
export const areAgentsReal = Boolean(process.env.VANTREL_REAL_AGENTS);

/** An agent's command, and how a user lets it work. */
export interface AgentTool {
  command: string;
  /** What has to stand in the home folder before its first call. */
  home: Record<string, string>;
  /** What to say behind the command, so that the agent works on a prompt. */
  work(prompt: string): string[];
}

/** Lets the agent work as its user would, in a terminal of this desktop. */
export function work({ screen }: Pet, { command, work }: AgentTool, prompt: string) {
  const working = run(command, work(prompt), { env: { ...screen.environment, TERM: 'xterm' } });
  // It takes more of the prompt from there.
  working.child.stdin?.end();
  return working;
}

/** Codex, with a model that says hello. It ends with the test. */
export async function startCodex(): Promise<AgentTool> {
  const work = (prompt: string) => ['exec', '--skip-git-repo-check', '--dangerously-bypass-hook-trust', prompt];
  if (areAgentsReal) {
    const provider = await startFakeProvider();
    onTestFinished(() => provider.close());
    provider.reply = ({ path }) => (path.includes('/models') ? { body: '{"models":[],"data":[]}' } : { body: hello });
    const near = `[model_providers.near]\nname = "Near"\nbase_url = "${provider.url}"\nwire_api = "responses"\n`;
    const home = { '.codex/config.toml': `model = "m"\nmodel_provider = "near"\n${near}` };
    return { command: join(root, 'out/agents/codex/node_modules/.bin/codex'), home, work };
  }
  return { command: standInFor('codex'), home: {}, work };
}

/** A command that says what the real one said. It goes with the test. */
export function standInFor(agent: 'codex' | 'dsh' | 'qwenwork'): string {
  const folder = mkdtempSync(join(tmpdir(), `${agent}-command-`));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return writeStandIn(folder, agent);
}

/** The `dsh` command, and a search path on which it finds what it needs. */
export function findDsh(): { command: string; path: string } {
  const path = process.env.PATH ?? '';
  if (!areAgentsReal) return { command: standInFor('dsh'), path };
  const programs = (name: string) => join(root, `out/agents/${name}/node_modules/.bin`);
  return { command: join(programs('dsh'), 'dsh'), path: `${programs('pnpm')}:${path}` };
}

/** The command of QwenWork, which needs an account to work on anything. */
export const findQwenWork = (): string =>
  areAgentsReal ? join(root, 'out/agents/qwenwork/node_modules/.bin/qodercli') : standInFor('qwenwork');

const usage = {
  input_tokens: 1,
  input_tokens_details: null,
  output_tokens: 1,
  output_tokens_details: null,
  total_tokens: 2,
};
const message = {
  type: 'message',
  role: 'assistant',
  id: 'm1',
  content: [{ type: 'output_text', text: 'Hello there' }],
};
const hello = [
  { type: 'response.created', response: { id: 'r1' } },
  { type: 'response.output_item.done', output_index: 0, item: message },
  { type: 'response.completed', response: { id: 'r1', usage } },
]
  .map((event) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
  .join('');
