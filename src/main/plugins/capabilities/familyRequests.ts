import { isPlainRecord } from '../../../shared/json.ts';
import { type FamilyName, families, familyOf, named } from '../../ports/families.ts';
import { checksOf, exchangeFiles, readArguments } from '../../ports/requests.ts';
import type { Operation } from '../../ports/row.ts';
import type { PluginOperationTracker } from '../base/operationTracker.ts';
import { copyBounded } from '../base/plainJson.ts';
import { requireAdapter, toCapabilityJson } from './plainCapabilities.ts';
import type { PluginRights } from './pluginRights.ts';

/** `target` names a service of the host, `operation` what it shall do. */
export interface FamilyRequest {
  target: string;
  operation: string;
  [field: string]: unknown;
}

/** Calls the feature or agent behind a target. `method` is an operation of its port, or `setActive`. */
export type FamilyAdapter = (target: string, method: string, given: readonly unknown[]) => unknown;

interface Known {
  method: string;
  row: Operation;
  checks: ReturnType<typeof checksOf>;
  /** Fixed arguments of "activate" and "deactivate". */
  given?: readonly unknown[];
}

/** The requests of a family by `operation`, with the method that each one calls. */
function knownRequests(family: FamilyName): ReadonlyMap<unknown, Known> {
  const { operations, switching } = familyOf(family);
  const known = new Map<unknown, Known>();
  for (const [method, row] of Object.entries(operations)) {
    if (row.asks) known.set(row.asks, { method, row, checks: checksOf(row) });
  }
  for (const isActive of switching ? [true, false] : []) {
    const row: Operation = { needs: switching };
    known.set(isActive ? 'activate' : 'deactivate', { method: 'setActive', row, checks: {}, given: [isActive] });
  }
  return known;
}

/** Made once, since they are the same for all plugins. */
const known = Object.fromEntries(
  (Object.keys(families) as FamilyName[]).map((family) => [family, knownRequests(family)]),
);

const isGrantId = (id: unknown): id is string => typeof id === 'string' && id.length > 0 && id.length <= 80;

/** The operation and its arguments. Undefined for an invalid request. */
function readRequest(requests: ReadonlyMap<unknown, Known>, request: unknown) {
  const { target, operation, ...held } = isPlainRecord(request) ? request : {};
  const asked = requests.get(operation);
  if (!asked || typeof target !== 'string') return undefined;
  const { lends } = asked.row;
  const grantIds = lends ? [held[lends.grant]].flat() : [];
  if (!grantIds.every(isGrantId) || new Set(grantIds).size < grantIds.length) return undefined;
  if (lends && lends.path in held) return undefined;

  const givenWith = (pathOf: (grantId: string) => string) => {
    const whole = lends ? exchangeFiles(held, lends.grant, lends.path, pathOf) : held;
    const given = readArguments(asked.checks, whole);
    return given && (asked.given ?? given);
  };
  // Checked with a stand-in path: the real ones are looked up after the plugin's rights are checked.
  const given = givenWith(() => '/');
  return given && { ...asked, target, given, givenWith, grantIds };
}

/**
 * The call for all requests of a family. It checks the plugin's permissions, the fields of the request, the right to
 * the target, and that the files in it were lent to this plugin.
 */
export function familyCapability(
  name: FamilyName,
  services: { rights: PluginRights; adapter: FamilyAdapter | undefined; tracker: PluginOperationTracker },
): (request: FamilyRequest) => Promise<unknown> {
  const { rights, adapter, tracker } = services;
  const family = familyOf(name);

  return async (request) => {
    rights.require(family.needs);
    const asked = readRequest(known[name]!, request);
    const refusal = () => rights.refusal('INVALID_REQUEST', `${family.label} 请求无效`);
    if (!asked) throw refusal();
    const { target, method, row, grantIds } = asked;
    const { needs = [], lends, answers, fits } = row;

    rights.requireTarget(target, named('control', name));
    rights.require(needs);
    if (needs.includes('host-config.write')) rights.requireTarget(target, 'writeConfiguration');
    const ask = requireAdapter(rights, name, adapter);
    const given = lends ? asked.givenWith((id) => rights.grantedFile(id, lends.mode).path) : asked.given;
    if (!given) throw refusal();
    for (const id of grantIds) rights.consumeFile(id);

    const run = () => ask(target, method, given);
    const answer = await (family.isTracked && !row.looks ? tracker.run(rights.pluginId, run, row.ends) : run());
    if (!answers) return null;
    const isRecord = typeof answer === 'object' && answer !== null;
    const copy = isRecord ? toCapabilityJson(rights, answer, family.maxAnswerBytes, copyBounded) : answer;
    const { success, data } = answers.safeParse(copy);
    if (success && (fits?.(data, given[0]) ?? true)) return data;
    throw rights.refusal('INVALID_REQUEST', family.wrongAnswer[request.operation] ?? family.wrongAnswer.any);
  };
}
