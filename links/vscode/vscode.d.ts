/** The part of VS Code's interface that the extension uses, as in the oldest supported version. */
declare module 'vscode' {
  export const version: string;

  interface Disposable {
    dispose(): unknown;
  }
  type Event<Content> = (listener: (content: Content) => unknown) => Disposable;

  export interface ExtensionContext {
    readonly subscriptions: Disposable[];
    readonly extension: { readonly packageJSON: { readonly version: string } };
    readonly globalState: {
      get<Value>(key: string): Value | undefined;
      update(key: string, value: unknown): Thenable<void>;
    };
  }
  type Thenable<Value> = PromiseLike<Value>;

  /** Start and end of a task are reported with the same object. */
  export interface TaskExecution {
    terminate(): void;
  }
  export const tasks: {
    readonly onDidStartTask: Event<{ readonly execution: TaskExecution }>;
    readonly onDidEndTask: Event<{ readonly execution: TaskExecution }>;
    readonly onDidEndTaskProcess: Event<{
      readonly execution: TaskExecution;
      readonly exitCode: number | undefined;
    }>;
  };

  interface DebugSession {
    readonly id: string;
    readonly parentSession?: DebugSession;
  }
  export const debug: {
    readonly onDidStartDebugSession: Event<DebugSession>;
    readonly onDidTerminateDebugSession: Event<DebugSession>;
  };
}
