/*
 * Starts Codex in a pseudo-terminal and checks that an installed pet is drawn and listed by name.
 * The manager installs the pet into a temporary home, and Codex then starts with that home. Its
 * output is collected as one growing string, which the test polls for words and for a picture. The
 * installation has to be finished before the start.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { startCodex } from '../../../test/harness/agentTools.ts';
import { until } from '../../../test/harness/until.ts';
import { systemClock } from '../../shared/clock.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { NativePetManager } from './manager.ts';

/** Answers of a terminal that can show pictures to the queries of a program. */
const terminalAnswers = [
  ['\x1b[6n', '\x1b[1;1R'],
  ['\x1b[c', '\x1b[?62;c'],
  ['\x1b[?u', '\x1b[?0u'],
  ['\x1b]10;?', '\x1b]10;rgb:ffff/ffff/ffff\x1b\\'],
  ['\x1b]11;?', '\x1b]11;rgb:0000/0000/0000\x1b\\'],
] as const;

/** Plays such a terminal, and keeps all that was written to it. */
function openTerminal(command: string, home: string): { program: ChildProcess; written(): string } {
  // The command is passed to `sh` as `$0`, and `exec` puts it in the place of the shell. This text
  // is placed between single quotes below, so it must not contain one.
  const options = 'stty rows 50 cols 160; exec "$0" --disable daemon_auto_start';
  // `script` provides the pseudo-terminal, and its own record goes to `/dev/null`. The environment
  // is given in full, so settings of the person who runs the test do not reach Codex.
  const program = spawn('script', ['-qfec', `sh -c '${options}' '${command}'`, '/dev/null'], {
    cwd: join(home, 'work'),
    env: { PATH: process.env.PATH, HOME: home, TERM: 'xterm-kitty', KITTY_WINDOW_ID: '1', COLORTERM: 'truecolor' },
  });
  let written = '';
  // Latin-1 maps each byte to one character, so a UTF-8 character split between two chunks
  // survives. `wordsIn` turns the bytes back into UTF-8.
  program.stdout.setEncoding('latin1').on('data', (text: string) => {
    written += text;
    for (const [question, answer] of terminalAnswers) if (text.includes(question)) program.stdin.write(answer);
  });
  return { program, written: () => written };
}

/** Makes control characters visible. */
const readable = (text: string) => text.replaceAll('\x1b', '␛').replaceAll('\x07', '␛\\');

/** The words on the screen, without gaps. */
const wordsIn = (written: string) =>
  readable(Buffer.from(written, 'latin1').toString('utf8')).replace(/␛([_\]].*?␛\\|\[[0-9;?]*[a-zA-Z])|\s/gs, '');

/** The first complete picture. */
function pictureIn(written: string): Buffer | null {
  // A picture comes as several escape sequences, and `m=0` marks the last. Until that one has
  // arrived there is no match and the result is null, so the caller keeps waiting.
  const parts = readable(written)
    .match(/␛_Ga=T.*?␛_Gm=0.*?␛\\/s)?.[0]
    .matchAll(/␛_G[^;]*;([^␛]*)/g);
  // The parts are joined before decoding, since they are pieces of one base64 text.
  return parts ? Buffer.from([...parts].map(([, part]) => part).join(''), 'base64') : null;
}

test.for([
  ['mossbell', '绒绒团', 'bdf2a8'],
  ['brindelkit', '莓果果', 'a698bf'],
] as const)('Codex shows %s and calls it by its name', async ([petId, name, colour]) => {
  const codex = await startCodex();
  const home = temporaryFolder();
  const config = `${codex.home['.codex/config.toml']}[projects."${home}/work"]\ntrust_level = "trusted"\n`;
  for (const folder of ['work', '.codex']) mkdirSync(join(home, folder));
  // Replaces the whole file, so it has to come before the manager runs.
  writeFileSync(join(home, '.codex/config.toml'), config);
  const manager = new NativePetManager({
    userDataDirectory: join(home, 'data'),
    homeDirectory: home,
    resourceRootDirectory: join(import.meta.dirname, '../../../resources/native-pets'),
    clock: systemClock,
    log: { logInfo() {}, logError() {} },
  });
  expect((await manager.installAndActivate(petId)).ok).toBe(true);

  const { program, written } = openTerminal(codex.command, home);
  onTestFinished(() => void program.kill());
  // Searches all output since the start, not just the current screen. A text to wait for must
  // therefore not have appeared earlier. It is written without spaces because `wordsIn` removes
  // them.
  const see = (words: string) => until(`"${words}"`, () => wordsIn(written()).includes(words));
  await see('AskCodextodoanything');
  const picture = await until('the pet', () => pictureIn(written()));
  const pixels = await sharp(picture).ensureAlpha().raw().toBuffer();
  // With alpha a pixel has four bytes, so `bdf2a8` is searched as `bd f2 a8 ff`, an opaque pixel
  // of exactly that colour.
  expect(pixels.includes(Buffer.from(`${colour}ff`, 'hex'))).toBe(true);
  program.stdin?.write('/pets');
  await see('/petschooseorhide');
  // Enter is sent only once the menu shows the command.
  program.stdin?.write('\r');
  await see(`${name}(current)`);
});
