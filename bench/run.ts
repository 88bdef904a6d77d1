/** `npm run bench`: what the pet costs, beside a bare page that shows the same. */
import type { Figure } from './figure.ts';
import { memory } from './figures/memory.ts';
import { eventLoopDelay, windowMoves } from './figures/moves.ts';
import { quietMinute } from './figures/quietMinute.ts';
import { roundTrip } from './figures/roundTrip.ts';
import { start } from './figures/start.ts';
import { chooseBarePage, choosePet, type Subject } from './subject.ts';

const figures: Figure[] = [start, memory, quietMinute, roundTrip, windowMoves, eventLoopDelay];

const pet = await choosePet();
let barePage: Subject | undefined;
try {
  await pet.start();
  barePage = await chooseBarePage(pet.pet);
  await barePage.start();
  const row = (...cells: string[]) =>
    console.log(cells.map((cell, column) => (column ? cell.padStart(11) : cell.padEnd(24))).join(''));
  row('', 'pet', 'bare page', 'ratio', 'goal', '');
  for (const { name, unit, goal, measure } of figures) {
    const own = await measure(pet);
    const bare = await measure(barePage);
    const ratio = own / bare;
    const met = 'ratio' in goal ? ratio <= goal.ratio : own <= goal.value;
    const say = (value: number) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`;
    const limit = 'ratio' in goal ? `${goal.ratio} ×` : `${goal.value} ${unit}`;
    row(name, say(own), say(bare), `${ratio.toFixed(2)} ×`, limit, met ? '' : 'missed');
    if (!met) process.exitCode = 1;
  }
} finally {
  for (const subject of [pet, barePage]) {
    await subject?.pet.end();
    await subject?.screen.close();
  }
}
