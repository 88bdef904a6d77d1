import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { pinnedBrowserExtensionOrigin } from '../src/main/applicationRuntime/browser/identity.ts';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import type { ApplicationRuntimeOverview } from '../src/shared/applicationRuntime.ts';
import { Browser } from './harness/browser.ts';
import { turn } from './harness/pluginCenter.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

/** Creates a Chrome bundle as macOS has it, with the files that the pet checks. */
function madeUpChrome(): string {
  const app = join(temporaryFolder(), 'Google Chrome.app');
  mkdirSync(join(app, 'Contents/MacOS'), { recursive: true });
  writeFileSync(join(app, 'Contents/MacOS/Google Chrome'), '');
  chmodSync(join(app, 'Contents/MacOS/Google Chrome'), 0o755);
  writeFileSync(join(app, 'Contents/Info.plist'), '<key>CFBundleShortVersionString</key><string>131.0</string>');
  return app;
}

/** Serves a page, and downloads that complete, break off or never end. */
async function startSite(): Promise<string> {
  const server = createServer(({ url }, answer) => {
    if (!url?.startsWith('/treasure')) {
      answer.writeHead(200, { 'content-type': 'text/html' }).end('<title>Treasure island</title>');
      return;
    }
    answer.writeHead(200, { 'content-disposition': 'attachment; filename=treasure.bin', 'content-length': 100_000 });
    if (url.endsWith('whole')) answer.end(Buffer.alloc(100_000));
    else answer.write(Buffer.alloc(50_000));
    if (url.endsWith('broken')) setTimeout(() => answer.destroy(), 500);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test('the pet takes part in downloads, however they end, and in visits to a site that was allowed', async () => {
  const site = await startSite();
  const pet = await startPet({ environment: { VANTREL_E2E_BROWSER_APP_PATH: madeUpChrome() } });
  const inUserData = (name: string) => join(pet.screen.userData, name);
  const settings = await pet.openSettings('Plugin Center', 'App Linking');
  await turn(settings, 'on', 'Chrome / Edge Linking');
  await settings.click('Prepare bridge and extension');
  await settings.see(/Local bridge installed$/);

  const page = await pet.window('pet');
  const overview = () => page.evaluate<ApplicationRuntimeOverview>('api.getApplicationRuntimeOverview()');
  const happens = (type: string) =>
    until(type, async () => (await overview()).activitySignal?.eventType === type, { pause: 300 });

  const browser = await Browser.start({
    screen: pet.screen,
    profile: inUserData('agent-runtime-home/Library/Application Support/Google/Chrome'),
    extension: inUserData('browser-integration-profile/extension'),
  });
  onTestFinished(() => browser.close());
  await settings.see(/Extension online$/);

  await browser.open(`${site}/treasure/whole`);
  await happens('download.succeeded');
  await browser.open(`${site}/treasure/broken`);
  await happens('download.failed');
  await browser.open(`${site}/treasure/endless`);
  await happens('download.started');
  const options = await browser.open(`${pinnedBrowserExtensionOrigin}options.html`);
  await until('the options', () => options.evaluate(`document.readyState === 'complete' && 'downloads' in chrome`));
  await options.evaluate(
    `chrome.downloads.search({ state: 'in_progress' }).then(([{ id }]) => chrome.downloads.cancel(id))`,
  );
  await happens('download.cancelled');

  await options.click('https://example.com');
  await options.type('https://*.example.com');
  await options.click('Allow');
  await until('the browser not to be asked for many sites at once', () =>
    options.evaluate(`document.querySelector('[role=status]').textContent.startsWith('Please enter one exact')`),
  );
  await options.evaluate(`document.querySelector('input').value = ''`);
  await options.click('https://example.com');
  await options.type(`${site}/island`);
  await options.click('Allow');
  await until(
    'the site to be allowed',
    async () => {
      // In the browser's permission dialog the focus is on the refusal; the next button allows it.
      await pet.hand.key('Tab', 'Return');
      return options.evaluate(`document.querySelector('li') !== null`);
    },
    { pause: 1500 },
  );
  const visit = await browser.open(site);
  await happens('site.started');
  await visit.close();
  await happens('site.ended');

  browser.close();
  await settings.see(/Extension not connected$/);
});
