import type { Off } from '../../shared/emitter.ts';
import { featureFailures } from '../../shared/i18n/failures.ts';
import type { Method, Operation } from './row.ts';
import { type FeatureHandles, type FeatureName, operations, type Port } from './table.ts';

/** A feature that is connected with the rest. Most are a `SwitchableFeature`. */
export interface Feature<Name extends FeatureName> {
  /** What it can do at the moment: everything while it runs, less or nothing otherwise. */
  readonly answers: Partial<Port<Name>> | undefined;
  /** What callers are told when they ask for more. */
  readonly unavailable?: Error;
  /** On before any window is there or later, off when the user or the application wants it. */
  setActive(active: boolean): unknown;
  /** From now on it may take its time. */
  setReady?(): unknown;
  /** Waits for a start or stop that is under way. */
  whenSettled?(): Promise<void>;
  /** Without these two it runs whenever it is active. */
  readonly isRunning?: boolean;
  onRunningChanged?(listener: (isRunning: boolean) => void): Off;
}
export type Features = { readonly [Name in FeatureName]?: Feature<Name> };

/** All that callers need of it. */
export type Answering<Name extends FeatureName> = Pick<Feature<Name>, 'answers' | 'unavailable'>;
export type AnsweringFeatures = { [Name in FeatureName]?: Answering<Name> };

/** By its code, callers tell it from a failure of the feature. */
class FeatureUnavailableError extends Error {
  readonly runtimeCode = 'DEPENDENCY_UNAVAILABLE';
}

/** Does one operation of the table, if the feature can do it at the moment. */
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

/** A caller that changes afterwards what it handed over changes nothing in the feature. */
const copied = (given: unknown) => (typeof given === 'object' ? structuredClone(given) : given);

/** Leads every operation of the table to whoever answers at the moment of the call. */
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
