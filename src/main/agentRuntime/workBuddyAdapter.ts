/*
 * Links WorkBuddy by merging hooks into the user's settings and checks afterwards that they are
 * really there. `link` hands this merging to the writing of the marketplace folder as its `settle`
 * step, together with a callback that collects failures of undoing. Probing and linking judge the
 * result by the same `#look`, which compares the settings with the one command built in the
 * constructor.
 */
import { join } from 'node:path';
import { isMissing } from '../base/realFile.ts';
import { brokenPluginProbe, type PluginProbe, pluginProbe } from './adapter.ts';
import { DesktopHookPluginAdapter, type DesktopHookPluginGiven } from './desktopHookPlugin.ts';
import { type HookPluginDefinition, hookScriptPath, hooksFor, lifecycleHookEvents } from './hookMarketplace.ts';
import { integrations } from './integrations.ts';
import {
  hasOwnHooks,
  mergeWorkBuddyHooks,
  parseWorkBuddySettings,
  removeWorkBuddyHooks,
  runsAt,
  WorkBuddySettingsFile,
} from './workBuddySettings.ts';

const workBuddyDefinition: HookPluginDefinition = {
  runtime: 'workbuddy',
  provider: 'tencent',
  surface: 'workbuddy_desktop',
  integration: integrations.workbuddy,
  displayName: 'WorkBuddy',
  marketplaceMetadataDirectory: '.codebuddy-plugin',
  pluginMetadataDirectory: '.codebuddy-plugin',
};

/** Links WorkBuddy by hooks in its settings, which run the hook program in our marketplace folder. */
export class WorkBuddyAdapter extends DesktopHookPluginAdapter {
  readonly #settings: WorkBuddySettingsFile;
  readonly #command: string;

  constructor(given: DesktopHookPluginGiven) {
    super(given, workBuddyDefinition, 'WORKBUDDY_HOOK_INSTALL_NOT_VERIFIED');
    this.#settings = new WorkBuddySettingsFile(join(given.home, '.workbuddy/settings.json'), this.disk);
    this.#command = this.hookCommand({ path: join(this.pluginRoot, hookScriptPath) });
  }

  async probePlugin(): Promise<PluginProbe> {
    try {
      // `#look` is synchronous, so its errors are thrown inside this `try` without an `await`.
      return this.#look();
    } catch (error) {
      // Settings that are missing do not lead here, since `read` returns undefined for them.
      // Settings that are no JSON object do, and count as broken.
      return isMissing(error) ? pluginProbe('not_configured') : brokenPluginProbe;
    }
  }

  /** Removes the hooks before the program that they run. */
  async uninstall(): Promise<void> {
    const settings = parseWorkBuddySettings(this.#settings.read());
    // Without hooks of ours the file is not written, so the user's own formatting stays.
    if (hasOwnHooks(settings)) this.#settings.write(removeWorkBuddyHooks(settings));
    this.removeMarketplace();
  }

  protected async link(): Promise<void> {
    const failedUndoing: unknown[] = [];
    const onUndoFailed = (error: unknown) => void failedUndoing.push(error);
    try {
      await this.writeMarketplace(
        { rootVariable: 'CODEBUDDY_PLUGIN_ROOT', inPlugin: hookScriptPath },
        { settle: () => this.#putHooks(onUndoFailed), onUndoFailed },
      );
    } catch (error) {
      // When all could be undone, the caller gets the first error as it is. Otherwise that error
      // leads the list, before the failures of undoing.
      if (failedUndoing.length === 0) throw error;
      throw new AggregateError([error, ...failedUndoing], 'WORKBUDDY_HOOK_UPDATE_ROLLBACK_FAILED');
    }
  }

  /** Synchronous, so that there is hardly time for others to change the settings between reading and writing. */
  #putHooks(onUndoFailed: (error: unknown) => void): void {
    const earlier = this.#settings.read();
    // Merging drops our earlier hooks first, so linking twice does not double them.
    const settings = mergeWorkBuddyHooks(parseWorkBuddySettings(earlier), hooksFor(this.#command, this.given.platform));
    try {
      this.#settings.write(settings);
      this.assertInstalled(this.#look());
    } catch (error) {
      try {
        // `earlier` is undefined if there was no file, and restoring then removes the new one. If
        // the writing had changed nothing, this does nothing.
        this.#settings.restore(earlier);
      } catch (failure) {
        onUndoFailed(failure);
      }
      throw error;
    }
  }

  #look(): PluginProbe {
    const settings = parseWorkBuddySettings(this.#settings.read());
    if (!hasOwnHooks(settings)) return pluginProbe('not_configured');
    // Hooks that run another copy's program, or that cover only some of the events, are ours but
    // do not suffice.
    if (!runsAt(settings, lifecycleHookEvents, this.#command)) return brokenPluginProbe;
    return { integration: 'installed', ...this.readManifest(this.pluginRoot) };
  }
}
