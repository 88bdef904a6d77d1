import { join } from 'node:path';
import { isBrowserNativeHostLaunch } from './applicationRuntime/browser/identity.ts';
import { userEnvironment } from './base/userEnvironment.ts';

if (isBrowserNativeHostLaunch(process.argv)) {
  // A browser started us and reads what we print. It gets neither a pet nor a word.
  const { runBrowserNativeHost } = await import('./applicationRuntime/browser/nativeHost.ts');
  // Electron sets `defaultApp` when it was told which folder to run. The desktop, which knows better, takes too long.
  const isFromSources = !process.versions.electron || process.defaultApp;
  const { VANTREL_BROWSER_NATIVE_INTEGRATION_DIR, VANTREL_BROWSER_NATIVE_OUTBOX_DIR } = isFromSources
    ? process.env
    : {};
  await runBrowserNativeHost({
    integrationDirectory: VANTREL_BROWSER_NATIVE_INTEGRATION_DIR || undefined,
    outboxDirectory: VANTREL_BROWSER_NATIVE_OUTBOX_DIR || undefined,
  }).then(
    () => process.exit(0),
    () => process.exit(1),
  );
}

// The terminal that we print to may be closed while the pet goes on. Without a listener each line would then be an
// uncaught error, whose report is one more line.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

// By this signal any program of the user could have Node open its debugger, and then do all that we can.
process.on('SIGUSR1', () => {});

const appPath = join(import.meta.dirname, '../..');
// The desktop needs a while to come up. The rest of the program is read meanwhile.
const desktop = process.versions.electron
  ? await (await import('../shell/electron/index.ts')).createElectronDesktop({ appPath })
  : (await import('../shell/linux/index.ts')).createLinuxDesktop({
      appPath,
      environment: userEnvironment(process.env),
    });
const { launch } = await import('./startup/launch.ts');
// Electron is ready only when this script has been read to its end, so it must not wait for that.
void launch(desktop, process.env, process);
