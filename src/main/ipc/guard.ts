import type { z } from 'zod';
import type { WindowRole } from '../../shared/channels/row.ts';
import { failures } from '../../shared/i18n/failures.ts';
import type { DesktopWindow, MessageEvent } from '../../shell/desktop.ts';

export interface Sender {
  window: DesktopWindow;
  role: WindowRole;
}

/** Knows which of our windows a message came from, if any. */
export type SenderOf = (event: MessageEvent) => Sender | undefined;

export function assertSenderRole(sender: Sender | undefined, allowed: readonly WindowRole[]): Sender {
  if (!sender || !allowed.includes(sender.role)) throw new Error('未授权的 IPC 调用');
  return sender;
}

/** The page only learns that its argument was refused, not why. */
export function parseIpcArgument<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const { success, data } = schema.safeParse(value);
  if (!success) throw new Error(failures.invalidArguments.said);
  return data;
}
