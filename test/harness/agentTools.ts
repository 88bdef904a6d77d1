import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { onTestFinished } from 'vitest';
import { temporaryFolder } from '../../src/main/base/temporaryFolder.fixture.ts';
import { startFakeProvider } from '../fakes/provider.ts';
import type { Pet } from './pet.ts';
import { writeStandIn } from './standIn.ts';

const run = promisify(execFile);

const root = join(import.meta.dirname, '../..');
/** True under `npm run agents`, which has fetched the real tools. Otherwise tests use the stand-ins in `fakes`. */
export const areAgentsReal = Boolean(process.env.VANTREL_REAL_AGENTS);

export interface AgentTool {
  command: string;
  /** Files in the home folder that it needs. */
  home: Record<string, string>;
  /** Arguments with which the agent works on a prompt. */
  work(prompt: string): string[];
}

/** Runs the agent with a prompt, as in a terminal of the pet's desktop. */
export function work({ screen }: Pet, { command, work }: AgentTool, prompt: string) {
  const working = run(command, work(prompt), { env: { ...screen.environment, TERM: 'xterm' } });
  // It reads the rest of the prompt from there, and would wait.
  working.child.stdin?.end();
  return working;
}

/** Codex with a model that always answers "Hello there". */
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

export const standInFor = (agent: 'codex' | 'dsh' | 'qwenwork'): string => writeStandIn(temporaryFolder(), agent);

/** The `dsh` command, and a PATH on which it finds pnpm. */
export function findDsh(): { command: string; path: string } {
  const path = process.env.PATH ?? '';
  if (!areAgentsReal) return { command: standInFor('dsh'), path };
  const programs = (name: string) => join(root, `out/agents/${name}/node_modules/.bin`);
  return { command: join(programs('dsh'), 'dsh'), path: `${programs('pnpm')}:${path}` };
}

/** The command of QwenWork. The real one can be installed into, but needs an account to work on a prompt. */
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
