import { featureFailures } from '../../shared/i18n/failures.ts';
import type { Method, Operation } from './row.ts';
import { type FeatureHandles, type FeatureName, operations, type Port } from './table.ts';

/** A feature by what it can do at the moment: everything while it runs, less or nothing otherwise. */
export interface Answering<Port> {
  readonly answers: Partial<Port> | undefined;
  /** What callers are told when they ask for more. */
  readonly unavailable?: Error;
}
export type AnsweringFeatures = { [Name in FeatureName]?: Answering<Port<Name>> };

/** By its code, callers tell it from a failure of the feature. */
class FeatureUnavailableError extends Error {
  readonly runtimeCode = 'DEPENDENCY_UNAVAILABLE';
}

/** A caller that changes afterwards what it handed over changes nothing in the feature. */
const copied = (given: unknown) => (typeof given === 'object' ? structuredClone(given) : given);

/** Leads every operation of the table to whoever answers at the moment of the call. */
export function createFeatureHandles(answering: AnsweringFeatures): FeatureHandles {
  const reach = (name: FeatureName, operation: string, row: Operation): Method => {
    return (...given) => {
      const answers = answering[name]?.answers as Record<string, Method> | undefined;
      if (answers?.[operation]) return answers[operation](...given.map(copied));
      if ('missing' in row) return row.missing;
      throw answering[name]?.unavailable ?? new FeatureUnavailableError(featureFailures[name].said);
    };
  };
  const handles = Object.entries(operations).map(([name, rows]) => [
    name,
    Object.fromEntries(
      Object.entries(rows).map(([operation, row]) => [operation, reach(name as FeatureName, operation, row)]),
    ),
  ]);
  return Object.fromEntries(handles);
}
