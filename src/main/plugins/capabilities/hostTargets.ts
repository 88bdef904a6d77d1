/*
 * Tells the broker which host targets each plugin may use, going through the agent runtimes first
 * and the plugin features after. The rights of a family follow from the permissions its operations
 * need, so a new need in one operation widens the grant.
 */
import { agentRuntimeIds } from '../../../shared/values.ts';
import { type FamilyName, familyOf, named, pluginFeatures, pluginOf } from '../../ports/families.ts';
import type { PluginManifest } from '../base/manifest.ts';
import type { CapabilityBroker } from './capabilityBroker.ts';
import type { HostTargetRights } from './pluginRights.ts';

/** The rights that the requests of a family need. */
function rightsFor(family: FamilyName): HostTargetRights {
  // One operation with a need is enough to give the right for the whole family; operations without
  // `needs` add nothing.
  const needs = Object.values(familyOf(family).operations).flatMap((row) => row.needs ?? []);
  return {
    [named('control', family)]: true,
    writeConfiguration: needs.includes('host-config.write'),
    launchProcess: needs.includes('process.launch'),
  };
}

/** Lets each plugin reach its own feature or agent. */
export function grantHostTargets(broker: CapabilityBroker, manifests: readonly PluginManifest[]): void {
  const grant = (pluginId: string, target: string, rights: HostTargetRights) => {
    // Ids without a manifest in the list are skipped.
    if (manifests.some(({ id }) => id === pluginId)) broker.grantHostTarget(pluginId, target, rights);
  };
  for (const agent of agentRuntimeIds) grant(`agent.${agent}`, `agent.${agent}`, rightsFor('agentRuntime'));
  for (const feature of pluginFeatures) {
    const { id, family, target, settings } = pluginOf(feature);
    grant(id, target, family ? rightsFor(family) : { writeConfiguration: true });
    if (settings) grant(id, settings, { writeConfiguration: true });
  }
}
