import { debug, type ExtensionContext, type TaskExecution, tasks, version } from 'vscode';
import { EventWriter, newEventId } from '../../src/main/applicationRuntime/eventWriter.ts';

let writer: EventWriter | undefined;

/** Tells the pet when tasks and debug sessions start and end, never what they are. */
export function activate({ extension, globalState, subscriptions }: ExtensionContext): void {
  let installationId = globalState.get<string>('installationId');
  if (!installationId) {
    installationId = newEventId();
    void globalState.update('installationId', installationId);
  }
  const extensionVersion: string = extension.packageJSON.version;
  const pet = new EventWriter({
    source: { application: 'vscode', extensionVersion, hostVersion: version, installationId },
  });
  writer = pet;
  pet.start();

  const running = new Map<TaskExecution | string, string>();
  const begin = (activity: TaskExecution | string, type: 'task.started' | 'debug.started') => {
    const sessionId = newEventId();
    running.set(activity, sessionId);
    pet.report(type, sessionId);
  };
  const end = (activity: TaskExecution | string, type: `task.${TaskEnd}` | 'debug.ended') => {
    const sessionId = running.get(activity);
    if (running.delete(activity)) pet.report(type, sessionId);
  };
  subscriptions.push(
    tasks.onDidStartTask(({ execution }) => begin(execution, 'task.started')),
    tasks.onDidEndTaskProcess(({ execution, exitCode }) => end(execution, `task.${howItEnded(exitCode)}`)),
    // Comes after the end of the task's process. Some tasks have no process.
    tasks.onDidEndTask(({ execution }) => end(execution, 'task.ended')),
    // Sessions that a debugger starts by itself belong to the one that the user has started.
    debug.onDidStartDebugSession(({ id, parentSession }) => parentSession || begin(id, 'debug.started')),
    debug.onDidTerminateDebugSession(({ id }) => end(id, 'debug.ended')),
  );
}

/** VS Code waits for the promise. */
export const deactivate = (): Promise<void> | undefined => writer?.end();

type TaskEnd = 'succeeded' | 'failed' | 'cancelled' | 'ended';

/** Undefined when the user has stopped the task. Codes from 128 on mean that a signal has. */
function howItEnded(exitCode: number | undefined): TaskEnd {
  if (exitCode === 0) return 'succeeded';
  return exitCode === undefined || (exitCode >= 128 && exitCode <= 159) ? 'cancelled' : 'failed';
}
