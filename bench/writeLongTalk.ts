/** Writes a conversation of 10,000 messages into the user data of the screen on which it is started. */
import { randomUUID } from 'node:crypto';
import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { openEncryptedHistory } from '../src/main/conversation/encryptedHistory.ts';
import { createLinuxDesktop } from '../src/shell/linux/index.ts';
import { appendTurn, fastFolder, sentence } from './longHistory.ts';

/**
 * The overall count of messages comes to twice this number.
 */
const turns = 5_000;

const { app, safeStorage } = createLinuxDesktop({ appPath: join(import.meta.dirname, '..') });
await app.whenReady();
/**
 * The history grows here and reaches the user data only as one finished copy.
 */
const folder = mkdtempSync(join(fastFolder, 'long-talk-'));
const onLateFailure = (error: unknown) => {
  throw error;
};
const { repository } = await openEncryptedHistory({
  directory: folder,
  storage: safeStorage,
  now: Date.now,
  onLateFailure,
});
const talk = randomUUID();
// The length repeats every nine turns: turn 0 has one sentence, turn 8 has nine, turn 9 has one
// again.
for (let turn = 0; turn < turns; turn++) appendTurn(repository, talk, turn, sentence.repeat(1 + (turn % 9)));
// Must come before the copy, so that the repository no longer writes to the folder while it is
// copied and removed.
repository.close();
cpSync(folder, join(process.env.VANTREL_USER_DATA_DIR!, 'chat'), { recursive: true });
rmSync(folder, { recursive: true });
process.exit();
