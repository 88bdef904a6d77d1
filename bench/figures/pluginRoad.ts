/*
 * Times a call that goes through the plugin system to a feature and back. The same bridge is given
 * to the plugin host and to the handles, so a call on the handle reaches the prepared chat by way
 * of the bridge once the host is initialized. The chat returns a ready page, which leaves the road
 * itself as the thing that is timed.
 */
import type { HeldFeature } from '../../src/main/plugins/base/heldFeatures.ts';
import { PluginOperationTracker } from '../../src/main/plugins/base/operationTracker.ts';
import { createBuiltinPluginRegistry } from '../../src/main/plugins/base/registry.ts';
import { CharacterResourcesBridge } from '../../src/main/plugins/bridges/characterResources.ts';
import { FeatureBridge } from '../../src/main/plugins/bridges/featureBridge.ts';
import { createPluginHost } from '../../src/main/plugins/platform.ts';
import { createFeatureHandles } from '../../src/main/ports/handles.ts';
import { ManualClock } from '../../src/shared/clock.ts';
import type { ConversationListPage } from '../../src/shared/conversation.ts';
import type { FeatureFigure } from '../figure.ts';
import { percentile } from '../repeat.ts';

/**
 * Fifty items match the limit that is asked for below, and no cursor means that there is no
 * further page. The padded index gives each item a valid and distinct id.
 */
const page: ConversationListPage = {
  items: Array.from({ length: 50 }, (_, index) => ({
    id: `00000000-0000-4000-8000-${String(index).padStart(12, '0')}`,
    title: `What the tea said on day ${index}`,
    titleUnreadable: false,
    source: 'desktop',
    updatedAt: index,
    messageCount: 2,
  })),
  nextCursor: null,
};

/** Only the way there and back: the chat has its answer ready. */
export const pluginRoad: FeatureFigure = {
  name: 'List through its plugin',
  unit: 'ms',
  goal: { value: 0.3 },
  async measure() {
    // The answer is the same object each time and needs no database.
    const chat: HeldFeature<'conversation'> = { answers: { listConversations: () => page }, setActive() {} };
    const bridge = new FeatureBridge('conversation', chat);
    // The manual clock stands still unless it is moved, so no time passes for the host. The timing
    // below uses the real clock.
    const host = createPluginHost({
      registry: createBuiltinPluginRegistry('0.5.0', 'linux', {}),
      userDataDirectory: '/nowhere',
      features: { conversation: bridge },
      ...{ agents: {}, applications: {}, characters: new CharacterResourcesBridge() },
      tracker: new PluginOperationTracker(),
      clock: new ManualClock(),
      log: { logInfo() {}, logError() {} },
    });
    await host.initialize();
    const { conversation } = createFeatureHandles({ conversation: bridge });
    const times: number[] = [];
    // Each call is awaited before the next begins, so calls never queue up behind one another.
    for (let run = 0; run < 1000; run++) {
      const started = performance.now();
      await conversation.listConversations({ limit: 50 });
      times.push(performance.now() - started);
    }
    await host.shutdown();
    // The median keeps slow first calls and single interruptions out of the result.
    return percentile(times, 0.5);
  },
};
