/** The messages between the application and the process of a plugin. */

export const protocolVersion = 1;
export const maxMessageBytes = 16 * 2 ** 20;

export const lifecycleOperations = ['register', 'activate', 'pause', 'resume', 'deactivate', 'dispose'] as const;
export type LifecycleOperation = (typeof lifecycleOperations)[number];

/** The functions that the code of a plugin can provide. */
export const runtimeHooks = [...lifecycleOperations, 'onUiAction'] as const;
export type RuntimeHook = (typeof runtimeHooks)[number];

/** The calls that the process can make to the application. */
export const capabilityMethods = [
  'readGrantedFile',
  'writeGrantedFile',
  'request',
  'showNotification',
  'writeHostConfiguration',
  'launchProcess',
  'invokeAgentRuntime',
  'invokeNativePet',
  'invokeDesktopArchive',
  'invokeRestScreen',
  'invokeInteractionPacks',
  'invokeConversation',
  'invokeWechatExperiment',
  'invokePersonalReminders',
] as const;
export type CapabilityMethod = (typeof capabilityMethods)[number];

export const hostRequestId = /^h-[1-9]\d*$/;
export const capabilityRequestId = /^c-[1-9]\d*$/;

/** The button that the user has pressed. */
export interface PluginUiActionRequest {
  readonly contributionId: string;
  readonly actionId: string;
}

export interface ExternalHostInitializeMessage {
  readonly type: 'initialize';
  readonly plugin: {
    readonly id: string;
    readonly version: string;
    /** The real, absolute path. */
    readonly packageDirectory: string;
    readonly mainEntry: string;
  };
}

export interface ExternalHostInvokeMessage {
  readonly type: 'invoke';
  readonly operation: LifecycleOperation | 'ui-action';
  readonly action?: PluginUiActionRequest;
}

export interface ExternalHostShutdownMessage {
  readonly type: 'shutdown';
}

export type HostRequest = ExternalHostInitializeMessage | ExternalHostInvokeMessage | ExternalHostShutdownMessage;
