import { expect, test } from 'vitest';
import { Draft } from './draft.ts';

test('who types on keeps every letter, whatever becomes of the text before', async () => {
  const draft = new Draft();
  const send = (text: string) => {
    const answer = Promise.withResolvers<boolean>();
    draft.write(text);
    const sent = draft.send(() => answer.promise);
    return async (isTaken: boolean) => {
      answer.resolve(isTaken);
      await sent;
    };
  };
  const take = send('hi');
  draft.write('how are');
  await take(true);
  expect(draft.state).toBe('how are');

  const refuse = send('how are you?');
  expect(draft.state).toBe('');
  draft.setComposing(true);
  draft.write('ni');
  await refuse(false);
  expect(draft.state).toBe('ni');
  draft.write('你');
  draft.setComposing(false);
  expect(draft.state).toBe('how are you? 你');
});
