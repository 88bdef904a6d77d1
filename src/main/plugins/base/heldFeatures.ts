import type { Off } from '../../../shared/emitter.ts';
import type { PluginFeatureName } from '../../ports/families.ts';
import type { Answering } from '../../ports/handles.ts';
import type { Port } from '../../ports/table.ts';

/** A feature itself, behind its plugin. */
export interface HeldFeature<Name extends PluginFeatureName> extends Answering<Port<Name>> {
  setActive(active: boolean): unknown;
  /** Without these two it runs whenever it is active. */
  readonly isRunning?: boolean;
  onRunningChanged?(listener: (isRunning: boolean) => void): Off;
}
export type HeldFeatures = { readonly [Name in PluginFeatureName]?: HeldFeature<Name> };
