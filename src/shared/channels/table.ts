/** All calls between pages and main. Any other is rejected. */

import { proactiveChannels, reminderChannels, restScreenChannels } from './companion.ts';
import { configChannels } from './config.ts';
import { conversationChannels } from './conversation.ts';
import { agentRuntimeChannels, applicationRuntimeChannels, nativePetChannels, wechatChannels } from './integrations.ts';
import { archiveChannels, petChannels, windowChannels } from './pet.ts';
import { pluginChannels, updateChannels } from './plugins.ts';
import type { AnyRow, Shaping, WindowRole } from './row.ts';

export const channels = {
  ...configChannels,
  ...petChannels,
  ...windowChannels,
  ...archiveChannels,
  ...conversationChannels,
  ...proactiveChannels,
  ...reminderChannels,
  ...restScreenChannels,
  ...wechatChannels,
  ...agentRuntimeChannels,
  ...applicationRuntimeChannels,
  ...nativePetChannels,
  ...pluginChannels,
  ...updateChannels,
};

export type Channels = typeof channels;
export type Channel = keyof Channels;

export const channelRows: readonly (readonly [channel: string, row: AnyRow])[] = Object.entries(channels);

/** The windows whose bridge has the method. */
export const bridgesOf = (row: AnyRow): readonly WindowRole[] => row.bridges ?? row.roles;

export interface BridgeMethod {
  name: string;
  channel: string;
  kind: AnyRow['kind'];
  shape?: Shaping;
}

/** What a window's bridge needs of the table. The build writes it into the bridge script. */
export const bridgeMethods = (role: WindowRole): BridgeMethod[] =>
  channelRows
    .filter(([, row]) => bridgesOf(row).includes(role))
    .map(([channel, row]) => ({
      name: row.method,
      channel,
      kind: row.kind,
      ...('shape' in row && { shape: row.shape }),
    }));
