/*
 * Runs `CapabilityBroker` against adapters that only record, to pin down which plugin requests
 * reach the host and which answers come back. The `requests` table holds one valid form of every
 * family request; `filled` turns an entry into a real request with fresh file grants, and `ask`
 * sends it through the scope of the plugin that owns the family. A refusal has to happen before
 * the adapter is called, so tests look at `arrived` as well as at the error. Each test builds its
 * own broker with `host`, so grants, revocations and blocks do not leak between tests.
 */
import { expect, test } from 'vitest';
import type { PluginPermission } from '../../../shared/plugins.ts';
import { type FamilyName, families, named } from '../../ports/families.ts';
import { builtinPluginManifests } from '../base/builtinManifests.ts';
import { PluginOperationTracker } from '../base/operationTracker.ts';
import { type CapabilityAdapters, CapabilityBroker } from './capabilityBroker.ts';
import type { FamilyRequest } from './familyRequests.ts';
import { grantHostTargets } from './hostTargets.ts';

const id = '0b6a3f1e-5d0c-4c7e-9a55-3d3f4c1b2a10';
const occurrenceId = `occ:${id}:3:2027-01-01T09:00:00.000Z`;
/**
 * Shared by three reminder requests: "create" and "update" spread these into their input, while
 * "update-proposal" nests them under `fields`.
 */
const fields = { text: 'tea', recurrence: 'once', date: '2027-01-02', time: '09:00' };

/** Every request with its fields. Fields with a question mark are optional. */
const requests: Record<FamilyName, { plugin: string; target: string; holds: Record<string, Record<string, unknown>> }> =
  {
    agentRuntime: {
      plugin: 'agent.dsh',
      target: 'agent.dsh',
      holds: {
        install: {},
        'install-pet': { resourceId: 'mossbell' },
        update: {},
        resume: {},
        pause: {},
        probe: {},
        'self-test': {},
        uninstall: {},
      },
    },
    nativePet: {
      plugin: 'native-pet.codex-surfaces',
      target: 'native-pet.codex-surfaces',
      holds: {
        overview: { 'petId?': 'mossbell' },
        'install-and-activate': { petId: 'mossbell' },
        restore: { petId: 'mossbell' },
        confirm: { petId: 'mossbell', surface: 'codex_cli' },
        'export-web-asset': { petId: 'mossbell', destinationGrantId: 'a file' },
        'local-package-directory': { petId: 'mossbell' },
        'suggested-web-file-name': { petId: 'mossbell' },
      },
    },
    desktopArchive: {
      plugin: 'builtin.desktop-archive',
      target: 'desktop.archive',
      holds: { activate: {}, deactivate: {}, archive: { folderName: 'box', sourceGrantIds: ['a file', 'a file'] } },
    },
    restScreen: {
      plugin: 'builtin.rest-screen',
      target: 'rest-screen.runtime',
      holds: { activate: {}, deactivate: {}, toggle: {}, exit: {} },
    },
    interactionPacks: {
      plugin: 'builtin.interaction-packs',
      target: 'interaction-packs.runtime',
      holds: { activate: {}, deactivate: {}, 'get-enabled': {} },
    },
    conversation: {
      plugin: 'builtin.conversation-center',
      target: 'conversation-center.runtime',
      holds: {
        activate: {},
        deactivate: {},
        'open-window': {},
        'get-snapshot': {},
        list: { 'input?': { 'limit?': 50 } },
        'get-messages': { input: { conversationId: id, 'beforeOrdinal?': 3 } },
        'get-storage-status': {},
        'set-mode': { input: { mode: 'encrypted', 'importCurrentSession?': true } },
        'create-draft': {},
        send: { text: 'hello', 'conversationId?': id },
        'send-channel': { text: 'hello', source: 'wechat', 'conversationId?': id },
        introduce: { prompt: 'who are you' },
        cancel: { requestId: id },
        'get-title': { conversationId: id },
        delete: { conversationId: id },
        'clear-all': {},
        'export-metadata': { conversationId: id },
        'export-markdown': { conversationId: id, destinationGrantId: 'a file' },
        'temporary-fallback': {},
        disable: {},
        'disable-and-clear': {},
      },
    },
    wechatExperiment: {
      plugin: 'integration.wechat-experiment',
      target: 'wechat-experiment.runtime',
      holds: {
        activate: {},
        deactivate: {},
        'get-status': {},
        'begin-pairing': { input: { consentVersion: 2 } },
        'restart-pairing': { input: { consentVersion: 2 } },
        'poll-pairing': { 'input?': { 'verifyCode?': '1234' } },
        'stop-local-connection': {},
      },
    },
    personalReminders: {
      plugin: 'builtin.personal-reminders',
      target: 'personal-reminders.runtime',
      holds: {
        activate: {},
        deactivate: {},
        interpret: { text: 'tea at nine', owner: 'pet' },
        'update-proposal': { input: { proposalId: id, expectedRevision: 1, fields }, owner: 'chat' },
        confirm: { proposalId: id, owner: 'pet' },
        'discard-proposal': { proposalId: id, owner: 'pet' },
        'grant-bypass': { proposalId: id, owner: 'pet' },
        'authorize-chat-send': { text: 'tea at nine', owner: 'chat', 'bypassToken?': id },
        list: { 'input?': { 'status?': 'scheduled' } },
        create: { input: { ...fields, locale: 'en' } },
        update: { input: { ...fields, id, expectedRevision: 2 } },
        cancel: { input: { id, expectedRevision: 2 } },
        delete: { input: { id, expectedRevision: 2 } },
        'list-deliveries': {},
        'complete-delivery': { occurrenceId },
        'snooze-delivery': { occurrenceId },
        'cancel-delivery': { occurrenceId },
        'has-conflict': {},
      },
    },
  };

const familyNames = Object.keys(families) as FamilyName[];

/** A broker whose adapters record every call in `arrived`, or do what the test says. */
function host(given: { adapters?: CapabilityAdapters; without?: PluginPermission; grants?: boolean } = {}) {
  // Filled in place by the adapters. Each entry is `[method, arguments]`, because `slice(1)` cuts
  // off the target that a `FamilyAdapter` gets first.
  const arrived: unknown[] = [];
  const adapters = Object.fromEntries(
    familyNames.map((family) => [family, (...call: unknown[]) => void arrived.push(call.slice(1))]),
  );
  // Without `given.without` this filter keeps every permission, since none equals undefined. The
  // built-in manifests are copied, not changed, so other tests still see them whole.
  const manifests = builtinPluginManifests.map((manifest) => ({
    ...manifest,
    permissions: manifest.permissions.filter((permission) => permission !== given.without),
  }));
  // Handed to the broker and also returned, so that a test can block a plugin on the very tracker
  // that its requests go through.
  const operationTracker = new PluginOperationTracker();
  const broker = new CapabilityBroker({ manifests, adapters: { ...adapters, ...given.adapters }, operationTracker });
  // Withholding a permission also turns off the usual target grants, because granting a right
  // whose permission is undeclared throws. A test that sets `without` has to grant what it needs
  // itself.
  if (given.grants ?? !given.without) grantHostTargets(broker, manifests);
  // Scopes are taken while no plugin is revoked, since `broker.scope` throws for a revoked one.
  // `ask` normally uses the plugin of the family; its third argument sends the request as another
  // plugin.
  const scopes = new Map(manifests.map(({ id }) => [id, broker.scope(id)]));
  const ask = (family: FamilyName, request: unknown, pluginId = requests[family].plugin) =>
    scopes.get(pluginId)![named('invoke', family)](request as FamilyRequest);
  return { broker, arrived, ask, operationTracker };
}

/** Removes the question marks, and puts a new grant in place of each file. */
function filled(value: unknown, lend: () => string): unknown {
  // Every occurrence gets its own grant. The two files of the "archive" entry therefore carry
  // different ids, which matters because `readRequest` refuses a request that names one grant
  // twice.
  if (value === 'a file') return lend();
  if (Array.isArray(value)) return value.map((entry) => filled(entry, lend));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key.replace('?', ''), filled(entry, lend)]));
}

// Keeps the `requests` table complete: an operation added to a family with `asks`, but not to the
// table, fails here instead of silently escaping the random test below. Families with `switching`
// also need "activate" and "deactivate", which no row lists. Both sides are sorted because order
// has no meaning.
test('every operation of the families can be asked for', () => {
  for (const family of familyNames) {
    const { operations, ...rest } = families[family];
    const asks = Object.values(operations).flatMap((row) => ('asks' in row && row.asks ? [row.asks] : []));
    const switches = 'switching' in rest ? ['activate', 'deactivate'] : [];
    expect(Object.keys(requests[family].holds).sort(), family).toEqual([...asks, ...switches].sort());
  }
});

// Sends valid and spoiled requests in turn and compares the number of recorded calls with the
// number of valid ones after every round. One valid request lost or one spoiled request let
// through therefore fails at once, with that request in the message.
test('no request with a wrong key or value reaches a feature', async () => {
  const { broker, arrived, ask } = host();
  // A fixed seed makes each run draw the same sequence, so a failure can be repeated.
  let seed = 20270101;
  const pick = <Value>(from: readonly Value[]): Value => {
    // `Math.imul` keeps the product exact in 32 bits, and the mask clears the sign, so the index
    // below is never negative. The shift by 8 drops the low bits, which repeat after short periods
    // in a generator of this kind.
    seed = (Math.imul(seed, 1103515245) + 12345) & 0x7fffffff;
    return from[(seed >> 8) % from.length] as Value;
  };
  // None of these may be valid for any field in the table, or a spoiled request would rightly be
  // accepted and the count would be off. Check this list when a new kind of field is added to
  // `requests`.
  const rubbish = [{ nonsense: 1 }, [], -1.5, Number.NaN, () => 'x', 'x'.repeat(200_000), new Date(0)];

  /** Removes, replaces or adds one field somewhere in the record. */
  const spoil = (record: Record<string, unknown>): Record<string, unknown> => {
    const keys = Object.keys(record);
    // An empty record has nothing to remove or replace, so it can only gain a key. For others this
    // happens in about one case of three.
    if (keys.length === 0 || pick([0, 1, 2]) === 0)
      return { ...record, [pick(['extra', 'path', '__proto_', 'target2'])]: 1 };
    const key = pick(keys);
    const { [key]: value, ...others } = record;
    // Only required fields are removed, as a request without an optional one is still valid.
    if (!key.endsWith('?') && pick([0, 1]) === 0) return others;
    // Nested records are spoiled inside instead of being replaced. For "list" with `{ 'input?': {
    // 'limit?': 50 } }`, the outer key stays and `limit` may become -1.5, or `input` may gain
    // `extra`. Arrays are replaced whole.
    const isRecord = typeof value === 'object' && !Array.isArray(value);
    return { ...others, [key]: isRecord ? spoil(value as Record<string, unknown>) : pick(rubbish) };
  };

  const all = familyNames.flatMap((family) =>
    Object.entries(requests[family].holds).map(([operation, holds]) => ({ family, operation, holds })),
  );
  let goodOnes = 0;
  for (let round = 0; round < 100_000; round++) {
    const { family, operation, holds } = pick(all);
    const { plugin, target } = requests[family];
    // Even rounds are valid and odd ones spoiled, so 100,000 rounds give 50,000 calls that must
    // arrive.
    const isGood = round % 2 === 0;
    if (isGood) goodOnes++;
    // The grant is "read-write" so that it serves both for files that are read and for files that
    // are written; a spoiled request then fails for its fields and not for the mode of its grant.
    const request = filled({ target, operation, ...(isGood ? holds : spoil(holds)) }, () =>
      broker.grantFile(plugin, '/home/me/a file', 'read-write'),
    );
    // The adapters answer nothing, so requests with a checked answer fail afterwards.
    await ask(family, request).catch(() => {});
    if (arrived.length !== goodOnes) expect.fail(`${isGood ? 'Lost' : 'Let through'}: ${JSON.stringify(request)}`);
  }
}, 60_000);

// Each row names a permission that its operation cannot do without. The test asks three brokers:
// one without target grants, one with a wrong target, and one whose manifests lack the permission.
test.each<[FamilyName, string, PluginPermission]>([
  ['agentRuntime', 'install', 'host-config.write'],
  ['nativePet', 'overview', 'native-pet.control'],
  ['desktopArchive', 'activate', 'desktop.files'],
  ['restScreen', 'toggle', 'global-shortcut'],
  ['interactionPacks', 'get-enabled', 'pointer.observe'],
  ['conversation', 'send', 'model.invoke'],
  ['wechatExperiment', 'get-status', 'conversation.bridge'],
  ['personalReminders', 'interpret', 'safe-storage'],
])('a plugin without its permission or its target gets nothing of %s', async (family, operation, permission) => {
  const { plugin, target, holds } = requests[family];
  // No operation listed above takes a file, so the lender given to `filled` is never called.
  const request = { target, operation, ...(filled(holds[operation], () => '') as object) };
  const ungranted = host({ grants: false });
  await expect(ungranted.ask(family, request)).rejects.toMatchObject({ code: 'TARGET_NOT_ALLOWED', pluginId: plugin });
  // Everything is granted here, and any string is a well-formed target, so the refusal comes from
  // the target check alone.
  const other = host();
  await expect(other.ask(family, { ...request, target: 'somebody.else' })).rejects.toThrow('host target 未授权');

  // The broker gives a right only for declared permissions, so the plugin gets the rights for all others.
  const { broker, ask, arrived } = host({ without: permission });
  const name = named('control', family);
  // The grant may succeed or throw, depending on whether the right itself rests on the permission
  // left out. The request must end in PERMISSION_DENIED either way, and not in TARGET_NOT_ALLOWED,
  // which holds because the permissions of the family are checked before the target.
  try {
    broker.grantHostTarget(plugin, target, { [name]: true });
  } catch (error) {
    expect(error).toMatchObject({ code: 'PERMISSION_DENIED', message: `插件未声明权限：${permission}` });
  }
  await expect(ask(family, request)).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
  expect([...arrived, ...ungranted.arrived, ...other.arrived]).toEqual([]);
});

test('a file that was lent serves once, and only its own plugin', async () => {
  const { broker, ask, arrived } = host();
  const [archive, chat] = [requests.desktopArchive, requests.conversation];
  // The limit of one byte does not affect archiving: a family request takes only the path from the
  // grant and leaves the reading to the feature.
  const lend = (name: string) => broker.grantFile(archive.plugin, `/desktop/${name}`, 'read', 1);
  const archiving = (...sourceGrantIds: string[]) => {
    const request = { target: archive.target, operation: 'archive', folderName: 'box', sourceGrantIds };
    return ask('desktopArchive', request);
  };
  const notGranted = { code: 'RESOURCE_NOT_GRANTED', message: '文件 grant 不可用' };
  // Follows the grants through the test: `one` and `two` survive the refused requests and are
  // spent by the first that reaches the adapter, while `foreign` belongs to the other plugin and
  // is spent by its export.
  const [one, two] = [lend('one'), lend('two')];
  const foreign = broker.grantFile(chat.plugin, '/desktop/three', 'read-write');
  // All grants are looked up before the first is used up. If `one` were consumed while `foreign`
  // is refused, the later request with `two` and `one` would fail.
  await expect(archiving(one, foreign)).rejects.toMatchObject(notGranted);
  await expect(archiving(one, one)).rejects.toThrow('Desktop archive 请求无效');
  expect(arrived).toEqual([]);

  // The call goes through and only the answer of the recording adapter is refused. The paths
  // arrive in the order of the grant ids, two before one.
  await expect(archiving(two, one)).rejects.toThrow('Desktop archive adapter 返回无效');
  expect(arrived).toEqual([
    ['archiveDroppedItems', [{ folderName: 'box', sourcePaths: ['/desktop/two', '/desktop/one'] }]],
  ]);
  // Spent although the answer before was refused: grants are consumed ahead of the call and are
  // not given back when it fails.
  await expect(archiving(two)).rejects.toMatchObject(notGranted);

  const exporting = { target: chat.target, operation: 'export-markdown', conversationId: id };
  const readOnly = broker.grantFile(chat.plugin, '/home/talk.md', 'read');
  // The export writes to its file, so a grant for reading does not do, even for the right plugin.
  await expect(ask('conversation', { ...exporting, destinationGrantId: readOnly })).rejects.toMatchObject(notGranted);
  expect(await ask('conversation', { ...exporting, destinationGrantId: foreign })).toBeNull();
  await expect(ask('conversation', { ...exporting, destinationGrantId: foreign })).rejects.toMatchObject(notGranted);
});

test('only an answer that is one comes back, as a copy', async () => {
  const title = { target: requests.conversation.target, operation: 'get-title', conversationId: id };
  // Builds a new broker whose adapter returns the given answer, then asks with the valid form from
  // `requests`, so an error can only concern the answer.
  const answers = async (family: FamilyName, operation: string, answer: unknown) => {
    const { target, holds } = requests[family];
    const { broker, ask } = host({ adapters: { [family]: () => answer } });
    const lend = () => broker.grantFile(requests[family].plugin, '/desktop/one', 'read');
    return ask(family, { target, operation, ...(filled(holds[operation], lend) as object) });
  };
  const page = { items: [], nextCursor: null };
  const copy = await answers('conversation', 'list', page);
  expect(copy).toEqual(page);
  expect(copy).not.toBe(page);
  // Undefined members are dropped.
  expect(await answers('conversation', 'list', { ...page, more: undefined })).toEqual(page);
  // Answers that are not objects skip the copying and go straight to the schema, which allows null
  // for a title.
  expect(await answers('conversation', 'get-title', null)).toBeNull();
  // The schema decides what happens to unknown keys: `path` is silently dropped from this answer,
  // while an extra key in a conversation page is refused below.
  expect(await answers('agentRuntime', 'install', { version: '1', connected: true, path: '/x' })).toEqual({
    version: '1',
    connected: true,
  });
  // Fits the request, which names the folder "box" and lends two files: 1 moved and 1 failed make
  // 2. Below, `movedCount: 2` would account for 3 files, and `renamedCount: 2` would exceed the 1
  // that was moved.
  const moved = { folderName: 'box', movedCount: 1, renamedCount: 0, failedCount: 1, errorCode: 'MOVE_FAILED' };
  expect(await answers('desktopArchive', 'archive', moved)).toEqual(moved);

  // The message shows which step refused. The bigint and the string of 5,000,000 characters fail
  // while the answer is copied, before the schema sees them, so they carry the payload message
  // instead of that of the family.
  const refused: [FamilyName, string, unknown, string][] = [
    ['conversation', 'list', { ...page, extra: 1 }, 'Conversation adapter返回无效'],
    ['conversation', 'get-title', 'x'.repeat(32_001), 'Conversation title返回无效'],
    ['conversation', 'list', { ...page, items: [new Date()] }, 'Conversation adapter返回无效'],
    ['conversation', 'list', { ...page, items: [1n] }, 'capability payload 无效'],
    ['personalReminders', 'has-conflict', 1, 'Personal reminders boolean返回无效'],
    ['personalReminders', 'list', { ok: true, page: 'x'.repeat(5_000_000) }, 'capability payload 无效'],
    ['desktopArchive', 'archive', { ...moved, folderName: 'bag' }, 'Desktop archive adapter 返回无效'],
    ['desktopArchive', 'archive', { ...moved, movedCount: 2 }, 'Desktop archive adapter 返回无效'],
    ['desktopArchive', 'archive', { ...moved, renamedCount: 2 }, 'Desktop archive adapter 返回无效'],
    ['restScreen', 'toggle', 'asleep', 'Rest screen action返回无效'],
    ['agentRuntime', 'probe', { integration: 'installed' }, 'Agent runtime probe返回无效'],
  ];
  for (const [family, operation, answer, message] of refused) {
    await expect(answers(family, operation, answer), message).rejects.toThrow(message);
  }
  // The request is well formed but comes from the wrong plugin. Its undeclared permission is
  // noticed first, before fields and target.
  await expect(host().ask('conversation', title, 'builtin.rest-screen')).rejects.toThrow(
    '插件未声明权限：storage.namespaced',
  );
});

test('a revoked plugin gets nothing until it was looked at, and then needs its rights anew', async () => {
  const { broker } = host();
  const { plugin, target } = requests.restScreen;
  // Taken before the revocation and used to the end of the test: the same scope fails, then works
  // again, because its calls check the rights each time.
  const scope = broker.scope(plugin);
  broker.revokePlugin(plugin);
  // Revoking an unknown plugin does nothing, whereas asking for its scope throws.
  broker.revokePlugin('unknown.plugin');
  const request: FamilyRequest = { target, operation: 'activate' };
  await expect(scope.invokeRestScreen(request)).rejects.toMatchObject({ code: 'BROKER_REVOKED', pluginId: plugin });
  expect(() => broker.scope(plugin)).toThrow(`插件 capability 已撤销：${plugin}`);
  broker.restorePluginAfterReview(plugin);
  // The review lifts the revocation, but the target grants are gone, so the error changes from
  // BROKER_REVOKED to TARGET_NOT_ALLOWED until the host grants the target again.
  await expect(scope.invokeRestScreen(request)).rejects.toMatchObject({ code: 'TARGET_NOT_ALLOWED' });
  broker.grantHostTarget(plugin, target, { controlRestScreen: true });
  expect(await scope.invokeRestScreen(request)).toBeNull();
  expect(() => broker.scope('unknown.plugin')).toThrow(
    expect.objectContaining({ code: 'UNKNOWN_PLUGIN', pluginId: null }),
  );
});

test('a plugin that is being switched off is still looked at, and can end its work', async () => {
  const { ask, arrived, operationTracker } = host();
  const { plugin, target } = requests.agentRuntime;
  // From here the tracker refuses new work of the plugin. "resume" is such work; "pause" passes
  // because its row has `ends`, and "probe" never enters the tracker because its row has `looks`.
  operationTracker.tryBlock(plugin);
  await expect(ask('agentRuntime', { target, operation: 'resume' })).rejects.toThrow('blocked during lifecycle change');
  await ask('agentRuntime', { target, operation: 'pause' });
  // The probe does reach the adapter, but undefined is no valid probe answer, so the error is
  // swallowed and `arrived` is checked instead.
  await ask('agentRuntime', { target, operation: 'probe' }).catch(() => {});
  expect(arrived).toEqual([
    ['pause', []],
    ['probePlugin', []],
  ]);
});

test('files, the network, notifications and settings have their limits', async () => {
  const files = new Map([['/home/long', new Uint8Array(9)]]);
  const wrote: unknown[] = [];
  const adapters: CapabilityAdapters = {
    filesystem: { read: (path) => files.get(path), write: (...given) => void wrote.push(given) },
    network: {
      // Plays a redirect for addresses that contain "moved": the answer then claims to come from
      // "elsewhere", an origin that was not granted. Other addresses come back unchanged and so
      // show what the adapter was given.
      request: ({ url }) => ({ status: 200, body: new Uint8Array(1), finalUrl: url.replace('moved', 'elsewhere') }),
    },
    notification: { show: (notice) => void wrote.push(notice) },
    hostConfiguration: { write: (...given) => void wrote.push(given) },
  };
  const { broker } = host({ adapters });
  const chat = broker.scope('builtin.conversation-center');
  const grant = broker.grantFile('builtin.conversation-center', '/home/long', 'read-write', 8);
  await expect(chat.readGrantedFile(grant)).rejects.toThrow('读取文件超过 grant 上限');
  await expect(chat.writeGrantedFile(grant, new Uint8Array(9))).rejects.toThrow('写入文件超过 grant 上限');
  // The limit of 8 bytes counts for each write and not for their sum: 8 and then 1 both pass.
  // Unlike in family requests, the grant is not used up by the first use.
  await chat.writeGrantedFile(grant, new Uint8Array(8));
  await chat.writeGrantedFile(grant, new Uint8Array(1));

  const get = (url: string, body: unknown = null) => chat.request({ url, method: 'GET', body });
  await expect(get('https://pet.example/a')).rejects.toMatchObject({ code: 'ORIGIN_NOT_ALLOWED' });
  // Only the origin of this address counts, so the path `/a` is allowed below. Upper case and the
  // default port 443 also lead to the same origin.
  broker.grantNetworkOrigin('builtin.conversation-center', 'https://pet.example/anything');
  expect(await get('https://PET.example:443/a')).toMatchObject({ finalUrl: 'https://pet.example/a' });
  broker.grantNetworkOrigin('builtin.conversation-center', 'https://moved.example');
  await expect(get('https://moved.example')).rejects.toThrow('网络重定向 origin 未授权');
  // Refused for the user name in the address, although the origin itself is granted.
  await expect(get('https://me@pet.example')).rejects.toThrow('网络 origin 无效');
  await expect(get('https://pet.example', 'x'.repeat(2 ** 20))).rejects.toMatchObject({ code: 'DATA_TOO_LARGE' });

  const reminders = broker.scope('builtin.personal-reminders');
  await expect(reminders.showNotification({ title: 'x'.repeat(121), body: '' })).rejects.toThrow('通知字段无效');
  await reminders.showNotification({ title: 'x', body: '' });
  const settings = 'personal-reminders.settings';
  await reminders.writeHostConfiguration(settings, { notificationPreviewEnabled: true });
  await expect(reminders.writeHostConfiguration('rest-screen.settings', {})).rejects.toThrow('host target 未授权');
  // Holds the accepted calls in order. The file of 9 bytes, the title of 121 characters and the
  // settings of another plugin must not appear here.
  expect(wrote).toEqual([
    ['/home/long', new Uint8Array(8)],
    ['/home/long', new Uint8Array(1)],
    { title: 'x', body: '' },
    [settings, { notificationPreviewEnabled: true }],
  ]);
  const dsh = broker.scope('agent.dsh');
  await expect(dsh.launchProcess('agent.dsh')).rejects.toThrow('capability adapter 不可用：process');
});
