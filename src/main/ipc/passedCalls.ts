import type { Push } from '../../shared/channels/calls.ts';
import type { Rows, WindowRole } from '../../shared/channels/row.ts';
import { type Channels, channels } from '../../shared/channels/table.ts';
import type { Method, Operation } from '../ports/row.ts';
import { type FeatureHandles, type FeatureName, operations } from '../ports/table.ts';
import type { Sender } from './guard.ts';
import type { HandlersOf } from './registerIpcHandlers.ts';

type Table = typeof operations;
type CallOf<Row> = Row extends { call: infer Call } ? Call : never;
type PassedCall = { [Name in FeatureName]: CallOf<Table[Name][keyof Table[Name]]> }[FeatureName];

/** The handlers of a group that do more than pass a call on to a feature. */
export type OwnHandlersOf<Group extends Rows> = Omit<HandlersOf<Group>, PassedCall>;

/** The table row by row, each with the method that leads to its feature. */
const rowsOf = (features: FeatureHandles) =>
  Object.entries(operations).flatMap(([feature, rows]) => {
    const methods: Record<string, Method> = features[feature as FeatureName];
    return Object.entries<Operation>(rows).map(([operation, row]) => ({ ...row, ask: methods[operation]! }));
  });

/** Every call that the table of operations gives to a feature. */
export function passedCalls(features: FeatureHandles): Pick<HandlersOf<Channels>, PassedCall> {
  const handlers = rowsOf(features).flatMap(({ call, takes, ask }) => {
    if (!call) return [];
    const pick = (name: string, role: WindowRole, input: unknown) =>
      name === 'owner' ? role : name === 'input' ? input : (input as Record<string, unknown>)[name];
    const handler = async ({ role }: Sender, ...args: unknown[]) => {
      const answer = await ask(...(takes?.map((name) => pick(name, role, args[0])) ?? args));
      return 'answers' in channels[call] ? answer : undefined;
    };
    return [[call, handler]];
  });
  return Object.fromEntries(handlers);
}

/** Tells the windows whatever the features report. */
export function forwardFeatureEvents(features: FeatureHandles, push: Push): void {
  for (const { push: channel, ask } of rowsOf(features)) {
    if (channel) ask((event: never) => push(channel, event));
  }
}
