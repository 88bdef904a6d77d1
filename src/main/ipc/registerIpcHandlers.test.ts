/*
 * Checks the two barriers in front of the handlers: which window may call a channel, and which
 * arguments get through. The real registration runs against a small fake of the message system,
 * with a handler on every channel that merely records its arguments. `servedCalls` turns each
 * outcome into one value, so the tests can compare roles and arguments in loops and tables. The
 * channel table is partly checked against lists kept here, as a test drawn from the table alone
 * would agree with its mistakes.
 */
import { describe, expect, test } from 'vitest';
import { type WindowRole, windowRoles } from '../../shared/channels/row.ts';
import { type Channel, type Channels, channelRows } from '../../shared/channels/table.ts';
import type { DesktopWindow, Ipc, MessageEvent, Page } from '../../shell/desktop.ts';
import { type HandlersOf, registerIpcHandlers } from './registerIpcHandlers.ts';

/**
 * These must match the thrown messages to the letter, since the tests tell a refused sender from a
 * refused argument by the text alone.
 */
const unauthorised = '未授权的 IPC 调用';
const malformed = 'IPC 参数不合法';

type Heard = (event: MessageEvent, ...args: unknown[]) => unknown;

/** Every call has a handler that gives its arguments back. */
function servedCalls() {
  const heard = new Map<string, Heard>();
  const taken: unknown[][] = [];
  const register = (channel: string, listener: Heard) => {
    heard.set(channel, listener);
    return () => void heard.delete(channel);
  };
  // Both ways of registering fill the same map, so the tests can call a channel without knowing
  // whether it expects an answer.
  const ipc: Ipc = { handle: register, on: register };
  // The pages are empty objects that are told apart by identity, not by content.
  const pages = new Map(windowRoles.map((role) => [role, {} as Page]));
  const note = (_sender: unknown, ...args: unknown[]) => void taken.push(args);
  registerIpcHandlers({
    ipc,
    senderOf({ sender, fromMainFrame }) {
      // A page that is not in the map, or a message from a sub-frame, gives `undefined`, which is
      // how the guard sees a stranger.
      const role = windowRoles.find((role) => pages.get(role) === sender);
      return fromMainFrame && role ? { role, window: {} as DesktopWindow } : undefined;
    },
    handlers: Object.fromEntries(channelRows.map(([channel]) => [channel, note])) as unknown as HandlersOf<Channels>,
  });

  /** What a call came to: its parsed arguments, the refusal, or undefined when it was dropped. */
  return (channel: string, role: WindowRole | 'closed window' | 'sub-frame', ...args: unknown[]) => {
    // The sub-frame borrows the settings page, so it is refused for its frame and not for an
    // unknown page. `closed window` is in no map and gets a new object that matches nothing.
    const sender = pages.get(role === 'sub-frame' ? 'settings' : (role as WindowRole)) ?? ({} as Page);
    // Emptied in place because `note` holds on to this same array; without it, a dropped call
    // would show the arguments of the one before.
    taken.length = 0;
    try {
      // The listener has to throw synchronously for its refusal to be seen, as a rejected promise
      // would pass the `catch` unnoticed.
      heard.get(channel)?.({ sender, fromMainFrame: role !== 'sub-frame' }, ...args);
    } catch (error) {
      return (error as Error).message;
    }
    // The first entry is the list of arguments the handler got, such as `[{}]`, and it is
    // `undefined` when the handler was not reached.
    return taken[0];
  };
}

test('only the windows that the table names get past the guard', () => {
  const call = servedCalls();
  // Push channels run from the application to the pages, so there is no caller to check.
  const calls = channelRows.filter(([, row]) => row.kind !== 'push');
  for (const [channel, row] of calls) {
    // A request is refused with an error, since its caller waits for an answer; other calls are
    // dropped without a word.
    const refused = row.kind === 'request' ? unauthorised : undefined;
    for (const role of [...windowRoles, 'sub-frame', 'closed window'] as const) {
      const allowed = (row.roles as readonly string[]).includes(role);
      // The call brings no arguments, so an allowed window may still be told that they are
      // malformed. That is why the check below asks only that the sender was not the reason.
      const answer = call(channel, role);
      if (!allowed) expect(answer, `${channel} from ${role}`).toBe(refused);
      else expect(answer, `${channel} from ${role}`).not.toBe(unauthorised);
    }
  }
  // The fixed number makes adding or removing a call a deliberate step, and it keeps the loop from
  // passing over an empty table.
  expect(calls).toHaveLength(153);
});

/** Written out, so that a wrong row in the table does not pass unseen. */
const guarded: Partial<Record<Channel, readonly WindowRole[]>> = {
  'provider:upsert': ['settings'],
  'provider:setKey': ['settings'],
  'provider:testAndActivate': ['settings'],
  'persona:resetLegacy': ['settings'],
  'shell:openExternal': ['settings'],
  'diagnostics:openLogs': ['settings'],
  'clipboard:write': ['pet', 'chat'],
  'desktop:archiveDropped': ['pet', 'pet-drop'],
  'conversation:list': ['chat'],
  'conversation:getMessages': ['chat'],
  'conversation:send': ['pet', 'chat'],
  'conversation:setMode': ['chat', 'settings'],
  'conversation:delete': ['chat'],
  'conversation:exportMarkdown': ['chat'],
  'conversation:clearAll': ['chat'],
  'conversation:useTemporaryFallback': ['chat'],
  'conversation:disable': ['settings'],
  'conversation:disableAndClear': ['settings'],
  'reminders:list': ['settings'],
  'reminders:create': ['settings'],
  'reminders:update': ['settings'],
  'reminders:delete': ['settings'],
  'reminders:deliveries': ['pet'],
  'reminders:confirm': ['pet', 'chat'],
  'reminders:bypass': ['pet', 'chat'],
  'wechatExperiment:beginPairing': ['settings'],
  'wechatExperiment:pollPairing': ['settings'],
  'wechatExperiment:stopLocalConnection': ['settings'],
  'plugins:install': ['settings'],
  'plugins:uninstall': ['settings'],
  'agentRuntime:install': ['settings'],
  'agentRuntime:open': ['settings'],
  'nativePet:exportWeb': ['settings'],
  'update:install': ['pet', 'settings'],
};

test('what reveals, stores or deletes something is open to these windows alone', () => {
  const call = servedCalls();
  for (const [channel, roles] of Object.entries(guarded)) {
    // A window counts as let in unless its role was the objection, even if the missing arguments
    // were refused. Only requests fit in the list above: other kinds drop a refused call silently
    // and would seem open to every window.
    expect(
      windowRoles.filter((role) => call(channel, role) !== unauthorised),
      channel,
    ).toEqual(windowRoles.filter((role) => roles.includes(role)));
  }
});

/**
 * Mixed case, with a third group that starts with 0 and a fourth that starts with 7: accepting it
 * shows that the shape of the id is checked, not the version and variant digits of a UUID.
 */
const id = '0B7E0d3c-1111-0222-7333-444455556666';
const provider = { id: 'p', label: 'P', format: 'openai', baseURL: 'https://a.example/v1', model: 'm', enabled: true };
/**
 * The angle of 90 is still accepted, while the table below shows that 91 is not.
 */
const lift = { windowPosition: [1, 2], pivot: { x: 3, y: 4 }, bodyAngleDeg: 90, tossEnergyEligible: true };
/**
 * The first capital T is the one in the time stamp, so replacing it with a space spoils the time
 * and leaves the id before it whole.
 */
const occurrenceId = `occ:${id}:12:2026-03-10T01:30:00.000Z`;

describe('arguments are checked one by one', () => {
  // The last column holds what the handler gets after parsing, or `undefined` for a refusal. This
  // differs from `[undefined]`, where the call gets through with its optional argument left out.
  // `expect.anything()` stands where only acceptance matters. Neighbouring rows often mark the two
  // sides of a limit: plain `http` is refused for a named host but accepted for `[::1]`.
  test.each<[Channel, WindowRole, given: unknown[], taken: unknown[] | undefined]>([
    ['conversation:send', 'pet', [{ text: ' hi \n' }], [{ text: 'hi' }]],
    ['conversation:send', 'pet', [{ text: ' \t ' }], undefined],
    ['conversation:cancel', 'pet', [id], [id]],
    ['conversation:cancel', 'pet', [id.replace('-', '')], undefined],
    ['conversation:list', 'chat', [], [{}]],
    ['conversation:list', 'chat', [{ limit: 51 }], undefined],
    ['conversation:setMode', 'chat', [{ mode: 'session', importCurrentSession: false }], undefined],
    ['conversation:setMode', 'chat', [{ mode: 'encrypted', importCurrentSession: false }], [expect.anything()]],
    ['provider:upsert', 'settings', [provider], [provider]],
    ['provider:upsert', 'settings', [{ ...provider, apiKey: 'k' }], undefined],
    ['provider:upsert', 'settings', [{ ...provider, baseURL: 'http://a.example' }], undefined],
    ['provider:upsert', 'settings', [{ ...provider, baseURL: 'http://[::1]:80/v1' }], [expect.anything()]],
    ['provider:upsert', 'settings', [{ ...provider, baseURL: 'https://u@a.example' }], undefined],
    ['provider:upsert', 'settings', [{ ...provider, baseURL: 'https://a.example/?k=1' }], undefined],
    ['shell:openExternal', 'settings', ['https://a.example/?q=1#x '], ['https://a.example/?q=1#x']],
    ['shell:openExternal', 'settings', ['http://a.example'], undefined],
    ['shell:openExternal', 'settings', ['https://u:p@a.example'], undefined],
    ['desktop:setArchiveFolderName', 'settings', [' 收纳箱 '], ['收纳箱']],
    ...['a/b', 'a\\b', '..', 'a.', 'com1.txt', 'NUL', 'a\nb', ''].map(
      (name): [Channel, WindowRole, unknown[], undefined] => [
        'desktop:setArchiveFolderName',
        'settings',
        [name],
        undefined,
      ],
    ),
    ['restScreen:setPreferences', 'settings', [restScreen('desktop-football')], [expect.anything()]],
    ['restScreen:setPreferences', 'settings', [restScreen('desktop-football', 'desktop-football')], undefined],
    ['window:move', 'pet', [1_000_000, -3.5], [1_000_000, -3.5]],
    ['window:move', 'pet', [2_000_000, 0], undefined],
    ['window:move', 'pet', [Number.NaN, 0], undefined],
    ['window:movePetLift', 'pet', [lift], [lift]],
    ['window:movePetLift', 'pet', [{ ...lift, bodyAngleDeg: 91 }], undefined],
    ['window:openSettings', 'pet', [], [undefined]],
    ['window:openSettings', 'pet', ['models'], undefined],
    ['reminders:completeDelivery', 'pet', [{ occurrenceId }], [{ occurrenceId }]],
    ['reminders:completeDelivery', 'pet', [{ occurrenceId: occurrenceId.replace('T', ' ') }], undefined],
    ['plugins:uninstall', 'settings', ['agent.codex', {}], undefined],
    ['plugins:uninstall', 'settings', ['agent.codex', { clearData: true }], ['agent.codex', { clearData: true }]],
    ['wechatExperiment:beginPairing', 'settings', [{ consentVersion: 1 }], undefined],
  ])('%s from %s with %j', (channel, role, given, taken) => {
    // A refusal looks different by kind: a request answers with the malformed message, while
    // another call leaves nothing behind.
    const isRequest = channelRows.some(([name, row]) => name === channel && row.kind === 'request');
    expect(servedCalls()(channel, role, ...given)).toEqual(taken ?? (isRequest ? malformed : undefined));
  });
});

/**
 * The fixed scene is not among the enabled ones in either row, and one of them is accepted, so it
 * is the repeated id that gets the other refused. As a function declaration it is hoisted and can
 * be used in the table above.
 */
function restScreen(...enabledSceneIds: string[]) {
  return { mode: 'fixed', fixedSceneId: 'playground-walk', enabledSceneIds };
}
