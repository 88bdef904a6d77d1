import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { defaultArchiveFolderName } from '../src/shared/values.ts';
import { drag, offerFiles } from './harness/fileDrop.ts';
import { reachFor } from './harness/livingPet.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

const resting = (edge: string) => ({ layout: 'compact', edge, patrolling: false });

test('the pet docks on each edge of the screen, comes off again, and is found there the next day', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const { width, height } = await window.evaluate<{ width: number; height: number }>(
    '({ width: screen.availWidth, height: screen.availHeight })',
  );
  const middle: [number, number] = [400, 300];
  await drag(window, middle);
  for (const [edge, wanted, place] of [
    ['left', [10, 300], [0, 300]],
    ['top', [400, -50], [400, 0]],
    ['right', [width - 330, 300], [width - 320, 300]],
    ['bottom', [400, height - 230], [400, height - 220]],
  ] as const) {
    expect(await drag(window, [...wanted])).toEqual({ state: resting(edge), place });
    expect(await drag(window, middle)).toEqual({ state: resting('free'), place: middle });
  }
  const docked = await drag(window, [width - 325, 300]);
  expect(await window.evaluate('api.setPetWindowExpanded(true)')).toBe('expanded-left');
  await pet.quit();
  await pet.start();
  const next = await pet.window('pet');
  expect(await next.evaluate('api.getPetWindowState()')).toEqual(docked.state);
  expect(await next.bounds()).toEqual({ x: width - 320, y: 300, width: 320, height: 220 });
});

test('a pet is within reach when the screen gets smaller, and back in its place when it is large again', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const isAt = async ([x, y]: number[]) =>
    isDeepStrictEqual([(await window.bounds()).x, (await window.bounds()).y], [x, y]);
  for (const [wanted, meanwhile] of [
    [
      [1280 - 325, 500],
      [480, 328],
    ],
    [
      [900, 400],
      [456, 356],
    ],
  ] as const) {
    const { place } = await drag(window, [...wanted]);
    await pet.screen.resize({ width: 800, height: 600 });
    await until('the pet on the small screen', () => isAt([...meanwhile]));
    // Long enough for late moves of the window, which the pet must not take for its new place.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    await pet.screen.resize({ width: 1280, height: 800 });
    await until('the pet where it was', () => isAt(place));
  }
});

test('the pet grows with the scale of the display, and is dragged, clicked and seen where it is', async () => {
  const pet = await startPet({ screen: { width: 1920, height: 1200 } });
  const window = await pet.window('pet');
  const home = await window.bounds();
  for (const density of [1.5, 2, 1.25, 1]) {
    await pet.screen.setScale(density);
    pet.hand.density = density;
    await until(`the pet at ${density}`, () =>
      window.evaluate(`devicePixelRatio === ${density} && innerWidth === 320 && innerHeight === 220`),
    );
    // After a change of the scale, the window is moved back onto the screen.
    await sleep(1500);
    const picture = join(pet.screen.runtime, 'page.png');
    await window.savePicture(picture);
    const header = await readFile(picture);
    expect([header.readUInt32BE(16), header.readUInt32BE(20)]).toEqual([320 * density, 220 * density]);

    const body = await window.see({ css: '.pet-drag' });
    const from = { x: body.x + body.width / 2, y: body.y + body.height / 2 };
    // Another place each time: a press without a way is a tap, which the pet answers.
    const to = { x: density % 1 ? 350 : 600, y: 300 };
    await pet.hand.drag(from, to, 600);
    const { x, y } = await window.see({ css: '.pet-drag' });
    expect(Math.abs(x + body.width / 2 - to.x), `${density}`).toBeLessThan(2);
    expect(Math.abs(y + body.height / 2 - to.y), `${density}`).toBeLessThan(2);
    await window.click({ css: '.dock-launcher' });
    await window.see({ css: '.dock input' });
    await pet.hand.key('Escape');
  }
  expect(await window.bounds()).toMatchObject({ width: home.width, height: home.height });
});

test('settings that are open stay on the screen when its scale changes', async () => {
  const pet = await startPet({ screen: { width: 1920, height: 1080 } });
  const settings = await pet.openSettings();
  await pet.screen.setScale(1.5);
  await until('the settings to fit', async () => {
    const { x, y, width, height } = await settings.bounds();
    const isZoomed = await settings.evaluate('devicePixelRatio === 1.5 && innerWidth === 900');
    return isZoomed && x >= 0 && y >= 0 && x + width <= 1280 && y + height <= 720;
  });
});

test('a pet that is hidden while it speaks or plays comes back where it stood', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const home = await window.bounds();
  const isSeen = async () => {
    const { width, pixels } = await pet.screen.look();
    const middle = 3 * ((home.y + 110) * width + home.x + 160);
    // The pixel in the corner of the screen is plain background.
    return pixels.subarray(middle, middle + 3).some((part, index) => part !== pixels[index]);
  };
  for (const [begin, end] of [
    ['api.setPetWindowExpanded(true)', 'api.setPetWindowExpanded(false)'],
    [`api.beginPetTossLift({ mode: 'burrow' })`, 'null'],
  ] as const) {
    await window.evaluate(begin);
    await until('the window to have its size', async () => {
      const { width, height } = await window.bounds();
      return width + height > 540 && (await window.evaluate(`innerWidth === ${width} && innerHeight === ${height}`));
    });
    await pet.chooseInTray('Show / Hide Pet');
    await until('the pet to hide', async () => !(await isSeen()));
    await window.evaluate(end);
    await pet.chooseInTray('Show / Hide Pet');
    await until('the pet to be seen where it stood', isSeen);
    expect(await window.bounds()).toEqual(home);
  }
  await pet.quit();
  await pet.start();
  await pet.hush();
  expect(await (await pet.window('pet')).bounds()).toEqual(home);
});

test('a docked pet that comes out to the pointer is there for a click', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  const width = await window.evaluate<number>('screen.availWidth');
  await drag(window, [width - 325, 300]);
  await until('the pet to peek out of its edge', () =>
    window.evaluate(`document.querySelector('.pet-drag').getBoundingClientRect().x > 260`),
  );
  // Close to the part of the pet that shows.
  await pet.hand.move({ x: width - 50, y: 420 }, 20);
  await until('the pet to take the mouse', async () => !(await window.report()).clickThrough);
});

test('a pet that is put down at an edge while it speaks is quiet at once, and gets no room for words there', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  await drag(window, [600, 300]);
  await window.click({ css: '.pet-drag' });
  await window.see({ css: '.bubble' });
  await reachFor(pet, window);
  await pet.hand.press();
  await pet.hand.move({ x: pet.screen.width - 83, y: 400 }, 300);
  await until('the pet to follow', async () => (await window.bounds()).x === pet.screen.width - 320);
  await window.evaluate(`void (window.layouts = [],
    api.onPetWindowStateChanged(({ edge, layout }) => layouts.push([edge, layout].join(' '))))`);
  // A busy main tells the page late where the pet has come to rest.
  process.kill(pet.pid, 'SIGSTOP');
  await pet.hand.release();
  await sleep(300);
  process.kill(pet.pid, 'SIGCONT');
  await window.miss({ css: '.bubble' });
  await until('the pet to be settled', () => window.evaluate(`layouts.length > 1`));
  expect(new Set(await window.evaluate<string[]>('layouts'))).toEqual(new Set(['right compact']));
});

test('a thrown pet flies off the screen and comes home to its edge', async () => {
  const pet = await startPet();
  const window = await pet.window('pet');
  // On a busy machine a throw can be too slow and count as a drop: try again.
  const throwIt = async () => {
    const home = await drag(window, [400, -50]);
    const flight = await window.evaluate<{ phases: string[]; release: { kind: string } }>(`(async () => {
      const phases = [];
      const landed = new Promise((resolve) =>
        api.onPetTossStateChanged(({ phase }) => {
          if (phase !== phases.at(-1)) phases.push(phase);
          if (phase === 'idle') resolve();
        }),
      );
      const { position: [x, y] } = await api.beginPetTossLift({ mode: 'toss' });
      const start = performance.now();
      let hand;
      do {
        await new Promise(requestAnimationFrame);
        const way = performance.now() - start;
        hand = { pivot: { x: x + way, y: y + way }, bodyAngleDeg: 0 };
        api.movePetTossLift({ ...hand, windowPosition: [x + way, y + way], tossEnergyEligible: true });
      } while (performance.now() < start + 250);
      const release = await api.releasePetTossLift({ ...hand, reducedMotion: false });
      await landed;
      return { phases, release };
    })()`);
    return flight.release.kind === 'toss' && { home, flight };
  };
  const { home, flight } = await until('the pet to be thrown', throwIt);
  expect(flight.phases).toEqual(['lifted', 'outbound', 'vanished', 'edge-peek', 'returning', 'settling', 'idle']);
  expect(await window.evaluate('api.getPetWindowState()')).toEqual(home.state);
  const { x, y } = await window.bounds();
  expect([x, y]).toEqual(home.place);
});

test('files that are dragged from another program onto the pet are put into its folder', async () => {
  const pet = await startPet();
  const desktop = join(pet.screen.home, 'Desktop');
  const names = ['购物单.txt', 'plan b'];
  for (const name of names) await writeFile(join(desktop, name), name);

  const drop = await offerFiles(
    pet,
    names.map((name) => join(desktop, name)),
  );
  // During a game the window that takes files is hidden; it must come back.
  const window = await pet.window('pet');
  await window.evaluate(`api.beginPetTossLift({ mode: 'burrow' }).then(() => api.cancelPetTossLift())`);
  await until('the pet to be home', async () => (await window.bounds()).width === 320);
  expect(await drop()).toBe('taken');
  await until('the desktop to be tidy', async () => (await readdir(desktop)).length === 1);
  expect((await readdir(join(desktop, defaultArchiveFolderName))).sort()).toEqual(names.toSorted());

  await pet.hush();
  // A drag without a valid name must be refused, and not file the last one again.
  for (const name of names) await writeFile(join(desktop, name), name);
  const dropNameless = await offerFiles(pet, [`file://${desktop}/%C4%E3`]);
  expect(await dropNameless()).toBe('taken');
  await until('the pet to say no', () => window.evaluate(`document.body.textContent.includes('I can only file')`));
  expect((await readdir(desktop)).length).toBe(3);
});
