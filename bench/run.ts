/**
 * `npm run bench`: measures what the pet costs, compared with a bare page, and how quick its features are.
 * `npm run bench -- minute memory` measures only the figures whose names hold one of these words.
 */
import type { FeatureFigure, Figure } from './figure.ts';
import { agentHook, agentNews, linkedMinute } from './figures/agents.ts';
import { applicationsMinute, fullOutbox, waitingBrowserHost } from './figures/applications.ts';
import { chatMemory } from './figures/chatMemory.ts';
import { smallPet } from './figures/dshPet.ts';
import { gameFrames } from './figures/games.ts';
import { historyList } from './figures/historyList.ts';
import { historyOpening } from './figures/historyOpening.ts';
import { historyTurn } from './figures/historyTurn.ts';
import { longTalk } from './figures/longTalk.ts';
import { memory, playedMemory, quietMemory } from './figures/memory.ts';
import { eventLoopDelay, windowMoves } from './figures/moves.ts';
import { pluginInstall } from './figures/pluginInstall.ts';
import { pointerOnPet } from './figures/pointer.ts';
import { quietMinute, sleepingMinute } from './figures/quietMinute.ts';
import { reminderNight } from './figures/reminderNight.ts';
import { replyDelay } from './figures/replyDelay.ts';
import { footballFrames, restScreenDelay, restWalk } from './figures/restScreen.ts';
import { roundTrip } from './figures/roundTrip.ts';
import { shellHooks } from './figures/shellHooks.ts';
import { start } from './figures/start.ts';
import { openBubble, wordInBubble } from './figures/talk.ts';
import { lapFrames, lapLoad, lapWork, tossFrames, tossWork } from './figures/travels.ts';
import { wechatMinute } from './figures/wechatMinute.ts';
import { speedOfMachine } from './processes.ts';
import { chooseBarePage, choosePet, type Subject } from './subject.ts';

const figures: Figure[] = [
  ...[start, memory, quietMinute, roundTrip, windowMoves, eventLoopDelay],
  // In this order: after the ten quiet minutes the pet is asleep already.
  ...[quietMemory, sleepingMinute, playedMemory],
];
const featureFigures: FeatureFigure[] = [
  ...[pointerOnPet, tossFrames, tossWork, lapFrames, lapWork, lapLoad],
  ...[wordInBubble, openBubble],
  ...gameFrames,
  ...[historyList, historyOpening, historyTurn, replyDelay, chatMemory, longTalk],
  wechatMinute,
  reminderNight,
  ...[agentNews, linkedMinute, agentHook, smallPet],
  ...[applicationsMinute, fullOutbox, waitingBrowserHost, ...shellHooks],
  ...[restScreenDelay, restWalk, footballFrames],
  pluginInstall,
];

const row = (...cells: string[]) =>
  console.log(cells.map((cell, column) => (column ? cell.padStart(11) : cell.padEnd(24))).join(''));
const say = (value: number, unit: string) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`;

/** Prints the row of a figure. One that fails counts as missed, and the others go on. */
async function write(
  { name, unit, goal }: Pick<Figure, 'name' | 'unit' | 'goal'>,
  measure: () => Promise<{ own: number; bare?: number }>,
): Promise<boolean> {
  const limit = 'ratio' in goal ? `${goal.ratio} ×` : `${goal.value} ${unit}`;
  try {
    const measured = await measure();
    const scale = unit === '%' ? speed : 1;
    const own = measured.own * scale;
    const bare = measured.bare && measured.bare * scale;
    const ratio = own / (bare ?? Number.NaN);
    const isMet = 'ratio' in goal ? ratio <= goal.ratio : own <= goal.value;
    const beside = bare === undefined ? ['', ''] : [say(bare, unit), `${ratio.toFixed(2)} ×`];
    row(name, say(own, unit), ...beside, limit, isMet ? '' : 'missed');
    if (!isMet) process.exitCode = 1;
    return true;
  } catch (error) {
    row(name, 'none', '', '', limit, 'missed');
    console.log(`  ${error instanceof Error ? error.message : error}`);
    process.exitCode = 1;
    return false;
  }
}

/** Started by the first figure that needs them, and kept for the next. */
let subjects: [pet?: Subject, barePage?: Subject] = [];

async function begin(): Promise<[pet: Subject, barePage: Subject]> {
  const [pet, barePage] = subjects;
  if (pet && barePage) return [pet, barePage];
  const newPet = await choosePet();
  subjects = [newPet];
  await newPet.start();
  const newPage = await chooseBarePage(newPet.pet);
  subjects = [newPet, newPage];
  await newPage.start();
  return [newPet, newPage];
}

async function end(): Promise<void> {
  for (const subject of subjects.splice(0)) {
    await subject?.pet.end();
    await subject?.screen.close();
  }
}

// A failed figure can leave calls to a pet that has ended.
process.on('unhandledRejection', () => {});

const words = process.argv.slice(2).map((word) => word.toLowerCase());
const isWanted = ({ name }: Pick<Figure, 'name'>) =>
  !words.length || words.some((word) => name.toLowerCase().includes(word));

const speed = speedOfMachine();
const percent = Math.round(speed * 100);
console.log(`This machine has ${percent} % of the speed that the goals were set for. Loads are converted to 100 %.`);
row('', 'pet', 'bare page', 'ratio', 'goal', '');
for (const figure of figures.filter(isWanted)) {
  const isMeasured = await write(figure, async () => {
    const [pet, barePage] = await begin();
    return { own: await figure.measure(pet), bare: await figure.measure(barePage) };
  });
  // After a failure their state is unknown: the next figure starts new ones.
  if (!isMeasured) await end();
}
await end();
for (const figure of featureFigures.filter(isWanted))
  await write(figure, async () => ({ own: await figure.measure() }));
