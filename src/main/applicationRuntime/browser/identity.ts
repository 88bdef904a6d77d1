import { join } from 'node:path';

/** Version of the extension that comes with this build. */
export const browserIntegrationVersion = '0.1.0';

/** Name by which the extension asks its browser to start our native host. */
export const nativeMessagingHostName = 'com.vantrel.pal.browser';

/** The public key in the extension's manifest gives it this identifier, wherever its folder lies. */
export const pinnedBrowserExtensionOrigin = 'chrome-extension://melgjpngdnhejklpoblmgnnkkabcafhl/';

/** Folder of the adapter's own files. The native host reads the installation id from it. */
export const browserIntegrationFolder = (home: string) => join(home, '.vantrel-pal/browser-integration-v1');

/** Browsers pass the origin of the extension as an argument. With another one, or several, the pet starts as usual. */
export function isBrowserNativeHostLaunch(argv: readonly string[]): boolean {
  const origins = argv.filter((argument) => argument.startsWith('chrome-extension://'));
  return origins.length === 1 && origins[0] === pinnedBrowserExtensionOrigin;
}
