import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import type { ConversationEvent, ConversationSnapshot } from '../../../shared/conversation.ts';
import { ConversationFeed } from './conversationFeed.ts';

test('no word of a reply is lost or heard twice, however late main answers', async () => {
  let main = { revision: 5, activeRequest: { id: 'r', content: 'a' } } as ConversationSnapshot;
  let push = (_: ConversationEvent) => {};
  const answers: (() => void)[] = [];
  const heard: string[] = [];
  const feed = new ConversationFeed({
    api: {
      getConversationSnapshot() {
        const asked = main;
        return new Promise((resolve) => answers.push(() => resolve(asked)));
      },
      onConversationEvent(listener) {
        push = listener;
        return () => {};
      },
    },
    clock: new ManualClock(),
    hear: ({ activeRequest }, event) => heard.push(`${event ? 'then' : 'read'} ${activeRequest?.content}`),
    miss() {},
  });
  const say = (delta: string, isLost = false) => {
    const request = main.activeRequest!;
    main = { ...main, revision: main.revision + 1, activeRequest: { ...request, content: request.content + delta } };
    if (!isLost) push({ type: 'request-chunk', requestId: 'r', delta, revision: main.revision });
  };
  const hear = async () => {
    answers.shift()?.();
    for (let turn = 0; turn < 5; turn++) await Promise.resolve();
  };

  feed.start();
  say('b');
  await hear();
  void feed.ask();
  say('c');
  await hear();
  say('d', true);
  say('e');
  say('f');
  await hear();
  say('g');
  const atStart = ['read a', 'then ab'];
  const overtaken = ['then abc', 'read abc'];
  const afterGap = ['read abcde', 'then abcdef', 'then abcdefg'];
  expect(heard).toEqual([...atStart, ...overtaken, ...afterGap]);
});
