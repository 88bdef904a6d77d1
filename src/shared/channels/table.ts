/** Every call between a page and main. What is not in this table does not exist. */

import { proactiveChannels, reminderChannels, restScreenChannels } from './companion.ts';
import { configChannels } from './config.ts';
import { conversationChannels } from './conversation.ts';
import { agentRuntimeChannels, applicationRuntimeChannels, nativePetChannels, wechatChannels } from './integrations.ts';
import { archiveChannels, petChannels, windowChannels } from './pet.ts';
import { pluginChannels, updateChannels } from './plugins.ts';
import type { AnyRow, WindowRole } from './row.ts';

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

/** The windows whose bridge offers a row. */
export const bridgesOf = (row: AnyRow): readonly WindowRole[] => row.bridges ?? row.roles;
