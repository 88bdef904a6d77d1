/*
 * Runs the plugin host against small recording features and checks what callers get through the
 * feature handles while plugins start, stop, fail or live in another process. `chat` builds a
 * conversation feature that notes its calls; `platform` wraps the given features in bridges, gives
 * these to a host and derives the handles from the same bridges. A call thus goes from handle to
 * bridge to feature, and events travel back the other way. Time stands still until a test advances
 * the `ManualClock`, so a test waits for the host to reach the expected point before moving it.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { ConversationEvent } from '../../shared/conversation.ts';
import { Emitter } from '../../shared/emitter.ts';
import type { Log } from '../base/log.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { PluginFeatureName } from '../ports/families.ts';
import { createFeatureHandles, type Feature, type Features } from '../ports/handles.ts';
import type { Port } from '../ports/table.ts';
import { PluginOperationTracker } from './base/operationTracker.ts';
import { createBuiltinPluginRegistry } from './base/registry.ts';
import { CharacterResourcesBridge } from './bridges/characterResources.ts';
import { FeatureBridge } from './bridges/featureBridge.ts';
import { createPluginHost, type PluginHostServices } from './platform.ts';

const id = '0b6a3f1e-5d0c-4c7e-9a55-3d3f4c1b2a10';
const conversation = { id, title: 'Tea', titleUnreadable: false, source: 'desktop', updatedAt: 1, messageCount: 2 };
/**
 * Fifty references to one record. The page check sets no uniqueness rule, and `toEqual` compares
 * by structure.
 */
const page = { items: Array(50).fill(conversation), nextCursor: null };

/** A chat that runs once `start` resolves. */
function chat(start: () => Promise<void> = async () => {}) {
  // Lives outside `start`, so listeners stay attached and events can be emitted while the feature
  // is stopped.
  const news = new Emitter<{ event: [ConversationEvent] }>();
  const asked: unknown[] = [];
  // Makes a method that records its name and arguments, then gives a fixed answer. The cast to
  // `never` lets an answer of the wrong type stand in, such as the title 7 that the handle must
  // refuse.
  const note =
    (operation: string, answer: unknown): ((...given: unknown[]) => never) =>
    (...given) => {
      asked.push([operation, ...given]);
      return answer as never;
    };
  const always: Pick<Port<'conversation'>, 'subscribe'> = { subscribe: (listener) => news.on('event', listener) };
  const feature = new SwitchableFeature<Partial<Port<'conversation'>>>({
    always,
    // The port exists only after the given `start` settles: a pending promise keeps the feature
    // starting, and a rejected one makes the start fail.
    async start() {
      await start();
      return {
        ...always,
        // Constantly true, so a `false` seen through the handle comes from the plugin or the
        // bridge and not from this port.
        isAvailable: () => true,
        listConversations: note('list', page),
        getConversationTitle: note('title', 7),
        send: note('send', { ok: true, requestId: id, conversationId: id }),
        exportMarkdown: note('export', undefined),
        openWindow: note('open', undefined),
      };
    },
    stop: () => {},
  });
  // The port is partial but typed as a whole one, so a test may call only the methods listed
  // above. The intersection keeps `setReady` and `isRunning` within reach.
  return { feature: feature as Feature<'conversation'> & typeof feature, asked, news };
}

function platform(given: Features, remotePluginIds: string[] = []) {
  const clock = new ManualClock(Date.UTC(2027, 0, 1));
  const failures: unknown[][] = [];
  const log: Log = {
    logInfo() {},
    logError(event, error, details) {
      // Most plugins fail here, since their features are missing.
      if (event !== 'plugins.hookFailed') failures.push([event, String(error), details]);
    },
  };
  const features = Object.fromEntries(
    Object.entries(given).map(([name, feature]) => [
      name,
      new FeatureBridge(name as PluginFeatureName, feature as never),
    ]),
  );
  const characters = new CharacterResourcesBridge();
  // Filled by `onReady`, which `createPluginHost` calls before it returns; that is why the
  // definite assignment holds when `services` is returned below.
  let services!: PluginHostServices;
  const host = createPluginHost({
    registry: createBuiltinPluginRegistry('0.5.0', 'linux', {}, { remotePluginIds }),
    userDataDirectory: '/data',
    ...{ characters, features, clock, log },
    agents: {},
    applications: {},
    tracker: new PluginOperationTracker(),
    disk: new MortalDisk(),
    onReady: (ready) => {
      services = ready;
    },
  });
  // Takes a new snapshot on each call, so it can be polled for a change of state. An unknown id
  // gives `undefined`.
  const stateOf = (pluginId: string) => host.snapshot().plugins.find((plugin) => plugin.pluginId === pluginId);
  return { host, services, clock, failures, characters, stateOf, features: createFeatureHandles(features) };
}

const chatPlugin = 'builtin.conversation-center';

test('callers reach a feature while its plugin is on and it runs, and go on listening meanwhile', async () => {
  const { feature, asked, news } = chat();
  const { host, features, failures } = platform({ conversation: feature });
  const heard: unknown[] = [];
  features.conversation.subscribe((event) => heard.push(event));
  features.conversation.subscribeAvailability((isAvailable) => heard.push(isAvailable));
  await host.initialize();
  expect(features.conversation.isAvailable()).toBe(false);
  // Refused by a synchronous throw, not a rejected promise: the host runs, but the feature has not
  // been made ready yet.
  expect(() => features.conversation.listConversations()).toThrow(
    expect.objectContaining({
      name: 'ConversationPluginUnavailableError',
      message: 'builtin.conversation-center Plugin Host runtime unavailable',
      runtimeCode: 'DEPENDENCY_UNAVAILABLE',
    }),
  );

  await feature.setReady();
  expect(features.conversation.isAvailable()).toBe(true);
  expect(await features.conversation.listConversations({ limit: 50 })).toEqual(page);
  expect(await features.conversation.openWindow()).toBeUndefined();
  // The text is trimmed on the way, so the feature is asked with 'hello' and not ' hello '.
  await features.conversation.send(' hello ', { conversationId: id });
  expect(asked).toEqual([['list', { limit: 50 }], ['open'], ['send', 'hello', { conversationId: id }]]);
  await expect(features.conversation.getConversationTitle(id)).rejects.toThrow('Conversation title返回无效');
  const both = { conversationId: id, proactivePromptId: id };
  await expect(features.conversation.send('hello', both)).rejects.toThrow(new TypeError('对话发送目标冲突'));

  const event: ConversationEvent = { type: 'history-changed', revision: 1 };
  news.emit('event', event);
  // An empty `delta` breaks the minimum length of a chunk, so this event is dropped and logged as
  // the first of the two refusals.
  news.emit('event', { type: 'request-chunk', revision: 2, requestId: id, delta: '' });
  // The end of a request has to arrive even if a field of it is invalid: a page waits for it.
  const error = { code: 'CHAT_FAILED' } as const;
  const end = { revision: 3, requestId: id, conversationId: id, kind: 'chat', content: '' } as const;
  // A detail of 5000 characters exceeds the 4096 allowed. The event still arrives, with the detail
  // left out, and is logged as the second refusal.
  news.emit('event', { type: 'request-failed', ...end, error: { ...error, detail: 'x'.repeat(5000) } });
  await host.deactivate(chatPlugin);
  expect(feature.isRunning).toBe(false);
  // Emitted while the plugin is off, so nobody hears it. It is not replayed after activation
  // either: the next event in `heard` is revision 4.
  news.emit('event', event);
  await host.activate(chatPlugin);
  news.emit('event', { ...event, revision: 4 });
  const failed = { type: 'request-failed', ...end, error };
  // The list opens with `true`, so neither subscribing to availability nor initializing with an
  // unready feature reported a `false`.
  expect(heard).toEqual([true, event, failed, false, true, { ...event, revision: 4 }]);
  const refusal = ['plugins.newsRefused', expect.anything(), { operation: 'subscribe' }];
  expect(failures).toMatchObject([refusal, refusal]);
});

test('a feature that waits for its user keeps no plugin waiting, and is reached once it runs', async () => {
  const password = Promise.withResolvers<void>();
  const { feature } = chat(() => password.promise);
  await feature.setReady();
  const { host, clock, features, failures, stateOf } = platform({ conversation: feature });
  const started = host.initialize();
  // The alarm must exist before the clock moves. Advancing earlier would make the 1500 ms count
  // from the later time and leave `started` pending.
  await expect.poll(() => clock.nextAlarm).toBe(clock.now() + 1500);
  clock.advance(1500);
  await started;
  // The plugin counts as active although its feature is still starting, so the two states have to
  // be asked separately.
  expect(stateOf(chatPlugin)?.state).toBe('active');
  expect(features.conversation.isAvailable()).toBe(false);
  password.resolve();
  await expect.poll(() => features.conversation.isAvailable()).toBe(true);
  expect(failures).toEqual([]);
});

test('what fails while the plugin waits is its failure, and what fails later is logged', async () => {
  // A function, so that each rejection arises only when `start` is called and none is left
  // unhandled before that.
  const broken = () => Promise.reject(new Error('No such disk'));
  const { feature } = chat(broken);
  await feature.setReady();
  const { host, stateOf } = platform({ conversation: feature });
  await host.initialize();
  expect(stateOf(chatPlugin)).toMatchObject({ state: 'failed', errorCode: 'HOOK_FAILED' });

  const password = Promise.withResolvers<void>();
  const late = chat(() => password.promise);
  await late.feature.setReady();
  const other = platform({ conversation: late.feature });
  const started = other.host.initialize();
  await expect.poll(() => other.clock.nextAlarm).toBe(other.clock.now() + 1500);
  other.clock.advance(1500);
  await started;
  // The plugin became active when the 1500 ms ran out, so this rejection can no longer fail its
  // activation and goes to the log instead.
  password.reject(new Error('No password'));
  await expect
    .poll(() => other.failures)
    .toEqual([['plugins.featureFailed', 'Error: No password', { feature: 'conversation', active: true }]]);
});

test('a file reaches its feature by a grant, a setting by its own call, and what cannot wait directly', async () => {
  // One list for the arguments and the `setActive` values of two features, so their order relative
  // to each other can be checked.
  const seen: unknown[] = [];
  const note =
    (answer?: unknown) =>
    (...given: unknown[]) => {
      seen.push(...given);
      return answer as never;
    };
  const moved = { folderName: 'box', movedCount: 1, renamedCount: 0, failedCount: 0 };
  const { feature } = chat();
  await feature.setReady();
  const { host, features, characters } = platform({
    conversation: feature,
    desktopArchive: {
      answers: { archiveDroppedItems: note({ ...moved, errorCode: undefined }), setFolderName: note() },
      setActive: (active) => void seen.push(active),
    },
    proactiveCompanion: {
      answers: { setUiBusy: note(), setRoutineRemindersEnabled: note(), peekPrompt: note(null) },
      setActive: (active) => void seen.push(active),
    },
  });
  const busy = { dragging: true, composing: false, modal: false, docked: false };
  // Reaches its feature before the host is initialized, unlike the character snapshot on the next
  // line.
  features.proactiveCompanion.setUiBusy(busy);
  expect(() => characters.snapshot()).toThrow('resource.characters Plugin Host runtime unavailable');
  await host.initialize();
  expect(characters.snapshot().characterIds).toEqual(['mossbell', 'brindel']);

  const dropped = { folderName: 'box', sourcePaths: ['/desktop/one'] };
  // `toStrictEqual` tells a missing key from one set to `undefined`, so this also proves that the
  // answer's `errorCode: undefined` was removed.
  expect(await features.desktopArchive.archiveDroppedItems(dropped)).toStrictEqual(moved);
  await features.desktopArchive.setFolderName('bag');
  await features.proactiveCompanion.setRoutineRemindersEnabled(false);
  expect(features.proactiveCompanion.peekPrompt('p1')).toBeNull();
  await features.conversation.exportMarkdown(id, '/home/tea.md');
  // Seven entries: one early call, two activations and four later arguments. The export is absent
  // because the chat keeps its own list.
  expect(seen).toEqual([busy, true, true, dropped, 'bag', false, 'p1']);
  const many = { folderName: 'box', sourcePaths: Array(21).fill('/desktop/one') };
  await expect(features.desktopArchive.archiveDroppedItems(many)).rejects.toThrow(new TypeError('桌面收纳请求无效'));
  // A separator or a leading space is refused, not repaired, whereas chat text is trimmed.
  for (const name of ['a/b', ' bag']) {
    await expect(features.desktopArchive.setFolderName(name)).rejects.toThrow(new TypeError('桌面收纳目录名无效'));
  }

  await host.shutdown();
  // Starting at the eighth entry, this shows both features being switched off and also that the
  // refused calls above never reached theirs.
  expect(seen.slice(7)).toEqual([false, false]);
  expect(() => features.desktopArchive.setFolderName('bag')).toThrow('builtin.desktop-archive Plugin Host');
});

test('a feature that could not be made costs only its own plugin', async () => {
  const { host, stateOf } = platform({});
  await host.initialize();
  // Without a feature the plugin gets the runtime whose `activate` throws, which shows up as a
  // failed hook.
  expect(stateOf('builtin.rest-screen')).toMatchObject({ state: 'failed', errorCode: 'HOOK_FAILED' });
  expect(stateOf('system.pet-shell')).toMatchObject({ state: 'active' });
  expect(host.snapshot().safeMode).toBe(false);
});

test('a plugin in a process of its own switches its feature itself, and is reached once it is attached', async () => {
  const { feature } = chat();
  await feature.setReady();
  const { services, features } = platform({ conversation: feature }, [chatPlugin]);
  // Attaching only connects callers. The feature stays off until the plugin sends `activate`
  // through its own scope.
  const detach = await services.attach(chatPlugin);
  expect(features.conversation.isAvailable()).toBe(false);
  const plugin = services.broker.scope(chatPlugin);
  const target = 'conversation-center.runtime';
  await plugin.invokeConversation({ target, operation: 'activate' });
  expect(await features.conversation.listConversations()).toEqual(page);
  await detach();
  // Detaching twice must do no harm. The feature keeps running, because a remote runtime does not
  // manage it.
  await detach();
  expect(features.conversation.isAvailable()).toBe(false);
  expect(feature.isRunning).toBe(true);

  // This id is on the remote list but has no unbundled manifest here; the next id is not on the
  // list at all, hence the different message.
  await expect(services.attach('application.vscode')).rejects.toThrow('只有真正迁移的官方应用联动插件可以连接远程桥接');
  await expect(services.attach('system.pet-shell')).rejects.toThrow('不在经过审核的 G8.5 远程清单内');
});

test('nobody is led to a feature whose plugin was given up meanwhile', async () => {
  const folder = Promise.withResolvers<void>();
  const { host, clock, features, stateOf } = platform({
    nativePet: { answers: { localPackageDirectory: () => '/pets' }, setActive: () => folder.promise },
  });
  const state = () => stateOf('native-pet.codex-surfaces')?.state;
  const started = host.initialize();
  await expect.poll(state).toBe('activating');
  clock.advance(2000);
  await expect.poll(state).toBe('failed');
  clock.advance(2000);
  await started;
  folder.resolve();
  // An immediate runs after the queued promise callbacks, so the late activation gets its chance
  // to open the bridge before the check.
  await new Promise(setImmediate);
  expect(() => features.nativePet.localPackageDirectory('mossbell')).toThrow('Plugin Host runtime unavailable');
});
