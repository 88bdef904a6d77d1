import { join } from 'node:path';

/** Of the extension that this build carries. */
export const browserIntegrationVersion = '0.1.0';

/** Under this name the extension asks its browser for us. */
export const nativeMessagingHostName = 'com.vantrel.pal.browser';

/** The public key in the extension's manifest gives it this identifier, wherever its folder lies. */
export const pinnedBrowserExtensionOrigin = 'chrome-extension://melgjpngdnhejklpoblmgnnkkabcafhl/';

/** Where the adapter keeps its files, and the host finds the installation id. */
export const browserIntegrationFolder = (home: string) => join(home, '.vantrel-pal/browser-integration-v1');

/** A browser names the extension that calls us. Whoever names another one, or several, gets the pet as always. */
export function isBrowserNativeHostLaunch(argv: readonly string[]): boolean {
  const origins = argv.filter((argument) => argument.startsWith('chrome-extension://'));
  return origins.length === 1 && origins[0] === pinnedBrowserExtensionOrigin;
}
