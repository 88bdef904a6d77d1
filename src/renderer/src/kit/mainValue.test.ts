import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import { MainValue } from './mainValue.ts';

type Answer = { resolve(value: string): void; reject(): void };

async function follow() {
  const clock = new ManualClock();
  const asked: Answer[] = [];
  const heard: string[] = [];
  let main = { take(_: string) {}, askAgain() {} };
  const value = new MainValue<string>(
    {
      ask: () => new Promise((resolve, reject) => asked.push({ resolve, reject })),
      listen(take, askAgain) {
        main = { take, askAgain };
        return () => {};
      },
    },
    clock,
  );
  const end = value.follow((next) => heard.push(next));
  const answer = async (index: number, text: string | null) => {
    if (text === null) asked[index]?.reject();
    else asked[index]?.resolve(text);
    for (let turn = 0; turn < 5; turn++) await Promise.resolve();
  };
  return { clock, asked, heard, main, value, end, answer };
}

test('the newest wins, however late an older answer comes', async () => {
  const { main, value, heard, answer } = await follow();
  main.take('pushed');
  await answer(0, 'old');
  main.askAgain();
  main.askAgain();
  await answer(2, 'third');
  await answer(1, null);
  expect([value.state, heard]).toEqual(['third', ['pushed', 'third']]);
});

test('what is missing is asked for again, ever more rarely, until it is there or nobody follows it', async () => {
  const { clock, asked, value, heard, end, answer } = await follow();
  expect(value.state).toBe(undefined);
  for (const [index, wait] of [1000, 2000, 4000].entries()) {
    await answer(index, null);
    expect(value.state).toBe(null);
    clock.advance(wait - 1);
    expect(asked.length).toBe(index + 1);
    clock.advance(1);
  }
  await answer(3, 'there');
  void value.ask();
  await answer(4, null);
  expect(value.state).toBe(null);
  end();
  clock.advance(100_000);
  expect([asked.length, heard]).toEqual([5, ['there']]);
});

test('whoever draws one part of a value is not disturbed when another changes', () => {
  const cards = (...names: string[]) => ({ items: names.map((name) => ({ name, tags: [] })) });
  const value = new MainValue<ReturnType<typeof cards>>({ ask: () => new Promise(() => {}) });
  value.take(cards('tea', 'rain'));
  const before = value.state;
  value.take(cards('tea', 'rain'));
  expect(value.state).toBe(before);
  value.take(cards('tea', 'boat', 'moon'));
  expect(value.state).toEqual(cards('tea', 'boat', 'moon'));
  expect(value.state?.items[0]).toBe(before?.items[0]);
  value.take(cards('tea'));
  expect(value.state).toEqual(cards('tea'));
});
