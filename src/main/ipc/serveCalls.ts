import type { Handlers } from '../../shared/channels/calls.ts';
import type { OneWayRow, RequestRow, Rows } from '../../shared/channels/row.ts';
import { type Channels, channelRows } from '../../shared/channels/table.ts';
import type { Off } from '../../shared/emitter.ts';
import type { Ipc, MessageEvent } from '../../shell/desktop.ts';
import { assertSenderRole, parseIpcArgument, type Sender, type SenderOf } from './guard.ts';

/** The handlers of one group of the table. */
export type HandlersOf<Group extends Rows> = Handlers<Group, Sender>;

/** What a page is told that asks for a feature which this run does not have. */
export const notRunning = (): Error => new Error('此功能未运行');

type Handler = (sender: Sender, ...args: unknown[]) => unknown;

/**
 * Answers every call of the table. No message reaches a handler before its
 * sender and then each argument has been checked.
 */
export function serveCalls(given: { ipc: Ipc; senderOf: SenderOf; handlers: Partial<HandlersOf<Channels>> }): Off {
  // The types of `handlers` come from the same rows as the schemas that its arguments pass here.
  const handlers = new Map(Object.entries(given.handlers) as [string, Handler][]);

  const checked = (row: RequestRow | OneWayRow, event: MessageEvent, args: unknown[]): Parameters<Handler> => {
    const sender = assertSenderRole(given.senderOf(event), row.roles);
    return [sender, ...(row.takes ?? []).map((schema, index) => parseIpcArgument(schema, args[index]))];
  };

  const ends = channelRows.flatMap(([channel, row]) => {
    const handler = handlers.get(channel);
    if (row.kind === 'push') return [];
    if (row.kind === 'request') {
      return given.ipc.handle(channel, (event, ...args) => {
        const call = checked(row, event, args);
        if (!handler) throw notRunning();
        return handler(...call);
      });
    }
    return given.ipc.on(channel, (event, ...args) => {
      let call: Parameters<Handler>;
      try {
        call = checked(row, event, args);
      } catch {
        // Nobody waits for an answer, and no page may fill the log.
        return;
      }
      handler?.(...call);
    });
  });
  return () => {
    for (const end of ends) end();
  };
}
