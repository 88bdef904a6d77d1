import { connectAgentRuntime } from './agentRuntime.ts';
import { connectApplicationRuntime } from './applicationRuntime.ts';
import { connectConversation } from './conversation.ts';
import { connectDesktopArchive } from './desktopArchive.ts';
import type { FeatureRow } from './featureSteps.ts';
import { connectInteractionPacks } from './interactionPacks.ts';
import { connectNativePet } from './nativePet.ts';
import { connectPersonalReminders } from './personalReminders.ts';
import { connectProactiveCompanion } from './proactiveCompanion.ts';
import { connectRestScreen } from './restScreen.ts';
import { connectWechat } from './wechat.ts';

/** All features, in the order in which they are connected. */
export const featureRows: readonly FeatureRow[] = [
  { name: 'desktopArchive', connect: connectDesktopArchive },
  { name: 'interactionPacks', connect: connectInteractionPacks },
  { name: 'conversation', connect: connectConversation },
  { name: 'personalReminders', connect: connectPersonalReminders },
  { name: 'restScreen', connect: connectRestScreen },
  { name: 'proactiveCompanion', connect: connectProactiveCompanion },
  { name: 'agentRuntime', connect: connectAgentRuntime },
  { name: 'applicationRuntime', connect: connectApplicationRuntime },
  { name: 'wechat', after: ['conversation'], connect: connectWechat },
  { name: 'nativePet', connect: connectNativePet },
];
