import type { Handlers } from '../../shared/channels/calls.ts';
import type { OneWayRow, RequestRow, Rows } from '../../shared/channels/row.ts';
import { type Channels, channelRows } from '../../shared/channels/table.ts';
import type { Ipc, MessageEvent } from '../../shell/desktop.ts';
import { assertSenderRole, parseIpcArgument, type Sender, type SenderOf } from './guard.ts';

/** The handlers of one group of the table. */
export type HandlersOf<Group extends Rows> = Handlers<Group, Sender>;

type Handler = (sender: Sender, ...args: unknown[]) => unknown;

/**
 * Answers every call of the table. No message reaches a handler before its
 * sender and then each argument has been checked.
 */
export function registerIpcHandlers(given: {
  ipc: Ipc;
  senderOf: SenderOf;
  handlers: HandlersOf<Channels>;
  /** Calls wait until this resolves. */
  ready?: Promise<void>;
}): void {
  let isReady = !given.ready;
  void given.ready?.then(() => {
    isReady = true;
  });
  // The types of `handlers` come from the same rows as the schemas that its arguments pass here.
  const handlers = new Map(Object.entries(given.handlers) as [string, Handler][]);

  const checked = (row: RequestRow | OneWayRow, event: MessageEvent, args: unknown[]): Parameters<Handler> => {
    const sender = assertSenderRole(given.senderOf(event), row.roles);
    return [sender, ...(row.takes ?? []).map((schema, index) => parseIpcArgument(schema, args[index]))];
  };

  for (const [channel, row] of channelRows) {
    const handler = handlers.get(channel);
    if (row.kind === 'push' || !handler) continue;
    if (row.kind === 'request') {
      given.ipc.handle(channel, (event, ...args) => {
        const call = checked(row, event, args);
        return isReady ? handler(...call) : given.ready?.then(() => handler(...call));
      });
      continue;
    }
    given.ipc.on(channel, (event, ...args) => {
      let call: Parameters<Handler>;
      try {
        call = checked(row, event, args);
      } catch {
        // Nobody waits for an answer, and no page may fill the log.
        return;
      }
      if (isReady) handler(...call);
      else void given.ready?.then(() => handler(...call));
    });
  }
}
