/*
 * Produces the text of a small module from a plugin id and a fixed table of instructions. The
 * table tells which method of the application to call when a plugin goes on or off, and with which
 * arguments. The generated hooks check id, version and state before they follow an instruction.
 */
import { requireDistributionEntry } from './distribution.ts';

/**
 * Generates the code of our own packages. It only switches a feature on and off; the feature itself runs in the
 * application.
 */

interface Instruction {
  method: string;
  args: readonly unknown[];
}

/**
 * Either side may be absent, and the hook then changes its state without a call.
 */
interface ReviewedActivationProfile {
  activate?: Instruction;
  deactivate?: Instruction;
}

const feature = (method: string, target: string): ReviewedActivationProfile => ({
  activate: { method, args: [{ target, operation: 'activate' }] },
  deactivate: { method, args: [{ target, operation: 'deactivate' }] },
});

/**
 * Has no instruction for activation. The operation is "pause", whether the plugin is paused,
 * deactivated or disposed while active.
 */
const agent = (target: string): ReviewedActivationProfile => ({
  deactivate: { method: 'invokeAgentRuntime', args: [{ target, operation: 'pause' }] },
});

const speaks = (active: boolean) => ({
  method: 'writeHostConfiguration',
  args: ['proactive-companion.runtime', { active }],
});

/** Plugins that are not listed have nothing to switch. */
const profiles: Readonly<Record<string, ReviewedActivationProfile>> = {
  'builtin.desktop-archive': feature('invokeDesktopArchive', 'desktop.archive'),
  'builtin.rest-screen': feature('invokeRestScreen', 'rest-screen.runtime'),
  'builtin.personal-reminders': feature('invokePersonalReminders', 'personal-reminders.runtime'),
  'builtin.interaction-packs': feature('invokeInteractionPacks', 'interaction-packs.runtime'),
  'builtin.proactive-companion': { activate: speaks(true), deactivate: speaks(false) },
  'builtin.conversation-center': feature('invokeConversation', 'conversation-center.runtime'),
  'integration.wechat-experiment': feature('invokeWechatExperiment', 'wechat-experiment.runtime'),
  'agent.codex': agent('agent.codex'),
  'agent.dsh': agent('agent.dsh'),
  'agent.qwenwork': agent('agent.qwenwork'),
  'agent.workbuddy': agent('agent.workbuddy'),
};

/** The text of `payload/main.mjs`. It works only in a package of the same version. */
export function generateReviewedEntryModule(pluginId: string, version?: string): Uint8Array {
  const { delivery, targetManifest } = requireDistributionEntry(pluginId);
  // Refuses plugins that are part of the application, such as resource.characters, as they need no
  // entry of their own.
  if (delivery !== 'remote-optional' || targetManifest.bundled) {
    throw new Error('只有冻结的一方远程插件可以生成可执行入口');
  }
  // The version becomes part of the text, so a package with a new version needs a newly generated
  // module.
  const expected = { id: pluginId, version: version ?? targetManifest.version };
  // JSON.stringify turns the values into valid literals, quotes included. In the generated code,
  // the state changes only after the call has succeeded, so a failed hook can be tried again. The
  // instruction for switching off is chosen from the old state: an active plugin sends it, a
  // paused one has already done so. No hook accepts "disposed", which makes that state final. The
  // rest is a template literal, so a backtick or a dollar sign with a brace added to the module's
  // own code must be escaped.
  return Buffer.from(`const expected = ${JSON.stringify(expected)};
const profile = ${JSON.stringify(profiles[pluginId] ?? {})};
let state = 'created';

async function follow(instruction, capabilities) {
  if (!instruction) return;
  if (typeof capabilities?.[instruction.method] !== 'function') {
    throw new Error('Reviewed first-party plugin capability unavailable');
  }
  await capabilities[instruction.method](...instruction.args);
}

const hook = (from, to, getInstruction) => async (context) => {
  const plugin = context?.plugin;
  if (plugin?.id !== expected.id || plugin.version !== expected.version) {
    throw new Error('Reviewed first-party plugin identity mismatch');
  }
  if (!from.includes(state)) throw new Error('Reviewed first-party plugin lifecycle mismatch');
  await follow(getInstruction(), context.capabilities);
  state = to;
};
const on = () => profile.activate;
const off = () => (state === 'active' ? profile.deactivate : undefined);

export default Object.freeze({
  register: hook(['created'], 'registered', () => undefined),
  activate: hook(['registered', 'inactive'], 'active', on),
  pause: hook(['active'], 'paused', off),
  resume: hook(['paused'], 'active', on),
  deactivate: hook(['active', 'paused'], 'inactive', off),
  dispose: hook(['created', 'registered', 'active', 'paused', 'inactive'], 'disposed', off),
});
`);
}
