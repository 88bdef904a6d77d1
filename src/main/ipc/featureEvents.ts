/*
 * Subscribes to the features at hand and pushes each report unchanged to the windows, on a channel
 * fixed for that kind of report.
 */
import type { Push } from '../../shared/channels/calls.ts';
import type { FeatureHandles } from '../featurePorts.ts';

/** Tells the windows whatever the features report. */
export function forwardFeatureEvents(features: FeatureHandles, push: Push): void {
  const { conversation, personalReminders, agentRuntime, applicationRuntime, plugins } = features;
  // The optional chaining lets a feature be absent: its channels then stay silent, and the
  // subscriptions after it are still made.
  conversation?.subscribe((event) => push('conversation:event', event));
  conversation?.subscribeAvailability((available) => push('conversation:availability', available));
  personalReminders?.subscribeReminderEvents((event) => push('reminders:event', event));
  personalReminders?.subscribeDeliveryEvents((event) => push('reminders:deliveryEvent', event));
  agentRuntime?.subscribe((overview) => push('agentRuntime:overview', overview));
  applicationRuntime?.subscribe((overview) => push('applicationRuntime:overview', overview));
  plugins?.subscribe((overview) => push('plugins:overview', overview));
}
