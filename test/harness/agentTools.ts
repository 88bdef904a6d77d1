import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FakeProvider, startFakeProvider } from '../fakes/provider.ts';

const root = join(import.meta.dirname, '../..');
/** `npm run agents` has fetched the real tools. All others speak with stand-ins that say the same. */
export const areAgentsReal = Boolean(process.env.VANTREL_REAL_AGENTS);

/** An agent's command, and how a user lets it work. */
export interface AgentTool {
  command: string;
  /** What to say behind the command, so that the agent works on a prompt. */
  work(prompt: string): string[];
  close(): Promise<void>;
}

/** Codex in this home folder, with a model on loopback that says hello. */
export async function startCodex(home: string): Promise<AgentTool> {
  const work = (prompt: string) => ['exec', '--skip-git-repo-check', '--dangerously-bypass-hook-trust', prompt];
  if (areAgentsReal) {
    const provider = await startFakeProvider();
    provider.reply = ({ path }) => (path.includes('/models') ? { body: '{"models":[],"data":[]}' } : { body: hello });
    writeCodexConfig(home, provider);
    const command = join(root, 'out/agents/codex/node_modules/.bin/codex');
    return { command, work, close: () => provider.close() };
  }
  // The stand-in runs wherever the tests run, whatever lies on the search path.
  const command = join(home, 'bin/codex');
  mkdirSync(join(command, '..'), { recursive: true });
  writeFileSync(command, `#!/bin/sh\nexec '${process.execPath}' '${join(root, 'test/fakes/codex.js')}' "$@"\n`, {
    mode: 0o700,
  });
  return { command, work, close: async () => {} };
}

function writeCodexConfig(home: string, { url }: FakeProvider): void {
  mkdirSync(join(home, '.codex'), { recursive: true });
  const provider = `[model_providers.near]\nname = "Near"\nbase_url = "${url}"\nwire_api = "responses"\n`;
  writeFileSync(join(home, '.codex/config.toml'), `model = "m"\nmodel_provider = "near"\n${provider}`);
}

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
