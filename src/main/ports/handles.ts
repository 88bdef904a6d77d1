import type { Off } from '../../shared/emitter.ts';
import { featureFailures } from '../../shared/i18n/failures.ts';
import type { Method, Operation } from './row.ts';
import { type FeatureHandles, type FeatureName, operations, type Port } from './table.ts';

/** A feature, as the application switches it and calls it. Most are a `SwitchableFeature`. */
export interface Feature<Name extends FeatureName> {
  /** The operations that work at the moment: all of them while it runs, few or none otherwise. */
  readonly answers: Partial<Port<Name>> | undefined;
  /** Thrown by all other operations that have no `missing` answer in the table. */
  readonly unavailable?: Error;
  /** Switches the feature on or off. The first call may come before any window exists. */
  setActive(active: boolean): unknown;
  /** Called once the pet's window is open: slow work begins here. */
  setReady?(): unknown;
  /** Waits for a start or stop that is under way. */
  whenSettled?(): Promise<void>;
  /** Without these two it runs whenever it is active. */
  readonly isRunning?: boolean;
  onRunningChanged?(listener: (isRunning: boolean) => void): Off;
}
export type Features = { readonly [Name in FeatureName]?: Feature<Name> };

/** What `ask` needs of a feature. */
export type Answering<Name extends FeatureName> = Pick<Feature<Name>, 'answers' | 'unavailable'>;
export type AnsweringFeatures = { [Name in FeatureName]?: Answering<Name> };

/** The code tells callers that the feature is off, not broken. */
class FeatureUnavailableError extends Error {
  readonly runtimeCode = 'DEPENDENCY_UNAVAILABLE';
}

/** Calls one operation of the table. While the feature cannot do it, returns the row's `missing` answer or throws. */
export function ask<Name extends FeatureName>(
  name: Name,
  feature: Answering<Name> | undefined,
  operation: string,
  given: readonly unknown[],
): unknown {
  const answers = feature?.answers as Record<string, Method> | undefined;
  if (answers?.[operation]) return answers[operation](...given);
  const rows: Readonly<Record<string, Operation>> = operations[name];
  if ('missing' in rows[operation]!) return rows[operation].missing;
  throw feature?.unavailable ?? new FeatureUnavailableError(featureFailures[name].said);
}

/** A copy, so that a caller who changes an argument afterwards changes nothing in the feature. */
const copied = (given: unknown) => (typeof given === 'object' ? structuredClone(given) : given);

/**
 * A method for each operation of the table. It looks up the feature in `features` at each call, so that entries may
 * change.
 */
export function createFeatureHandles(features: AnsweringFeatures): FeatureHandles {
  const names = Object.keys(operations) as FeatureName[];
  const handles = names.map((name) => {
    const methods = Object.keys(operations[name]).map((operation): [string, Method] => [
      operation,
      (...given) => ask(name, features[name], operation, given.map(copied)),
    ]);
    return [name, Object.fromEntries(methods)];
  });
  return Object.fromEntries(handles);
}
