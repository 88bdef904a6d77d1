/** `npm run bench`: what the pet costs, beside a bare page that shows the same, and how quick its features are. */
import type { FeatureFigure, Figure } from './figure.ts';
import { chatMemory } from './figures/chatMemory.ts';
import { gameFrames } from './figures/games.ts';
import { historyList } from './figures/historyList.ts';
import { historyOpening } from './figures/historyOpening.ts';
import { historyTurn } from './figures/historyTurn.ts';
import { longTalk } from './figures/longTalk.ts';
import { memory } from './figures/memory.ts';
import { eventLoopDelay, windowMoves } from './figures/moves.ts';
import { quietMinute, sleepingMinute } from './figures/quietMinute.ts';
import { replyDelay } from './figures/replyDelay.ts';
import { roundTrip } from './figures/roundTrip.ts';
import { start } from './figures/start.ts';
import { openBubble, wordInBubble } from './figures/talk.ts';
import { lapFrames, lapWork, tossFrames, tossWork } from './figures/travels.ts';
import { chooseBarePage, choosePet, type Subject } from './subject.ts';

const figures: Figure[] = [start, memory, quietMinute, roundTrip, windowMoves, eventLoopDelay, sleepingMinute];
const featureFigures: FeatureFigure[] = [
  ...[tossFrames, tossWork, lapFrames, lapWork],
  ...[wordInBubble, openBubble],
  ...gameFrames,
  ...[historyList, historyOpening, historyTurn, replyDelay, chatMemory, longTalk],
];

const row = (...cells: string[]) =>
  console.log(cells.map((cell, column) => (column ? cell.padStart(11) : cell.padEnd(24))).join(''));
const say = (value: number, unit: string) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`;
const judge = (isMet: boolean): string => {
  if (!isMet) process.exitCode = 1;
  return isMet ? '' : 'missed';
};

const pet = await choosePet();
let barePage: Subject | undefined;
try {
  await pet.start();
  barePage = await chooseBarePage(pet.pet);
  await barePage.start();
  row('', 'pet', 'bare page', 'ratio', 'goal', '');
  for (const { name, unit, goal, measure } of figures) {
    const own = await measure(pet);
    const bare = await measure(barePage);
    const ratio = own / bare;
    const met = 'ratio' in goal ? ratio <= goal.ratio : own <= goal.value;
    const limit = 'ratio' in goal ? `${goal.ratio} ×` : `${goal.value} ${unit}`;
    row(name, say(own, unit), say(bare, unit), `${ratio.toFixed(2)} ×`, limit, judge(met));
  }
} finally {
  for (const subject of [pet, barePage]) {
    await subject?.pet.end();
    await subject?.screen.close();
  }
}
for (const { name, unit, goal, measure } of featureFigures) {
  const value = await measure();
  row(name, say(value, unit), '', '', `${goal.value} ${unit}`, judge(value <= goal.value));
}
