import { execFileSync } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'vitest';
import { startPet } from '../harness/startPet.ts';
import { until } from '../harness/until.ts';
import { desktop, RealScreen } from './realScreen.ts';

/** Evaluates JavaScript in the GNOME Shell, which has to run in unsafe mode. */
function askShell(expression: string): string {
  const shell = ['--dest', 'org.gnome.Shell', '--object-path', '/org/gnome/Shell'];
  const call = ['call', '--session', ...shell, '--method', 'org.gnome.Shell.Eval', expression];
  return execFileSync('gdbus', call, { encoding: 'utf8' });
}

test.runIf(desktop.startsWith('gnome'))('the switcher shows its name and picture', async () => {
  const pet = await startPet({ screen: new RealScreen() });
  // The shell notices the pet's new desktop file only after some seconds.
  await sleep(8000);
  await pet.chooseInTray('Settings…');
  await pet.window('settings');
  await until('the name', () =>
    askShell(`imports.gi.Shell.AppSystem.get_default().get_running()
      .map((app) => app.get_name() + ' ' + app.get_icon().to_string())`).includes('Vantrel Pal /'),
  );
});
