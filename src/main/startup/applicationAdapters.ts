import { isAbsolute, join } from 'node:path';
import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import { findTerminal } from '../agentRuntime/terminal.ts';
import type { ApplicationRuntimeAdapter } from '../applicationRuntime/adapter.ts';
import { BlenderAdapter } from '../applicationRuntime/blenderAdapter.ts';
import { BrowserAdapter } from '../applicationRuntime/browserAdapter.ts';
import { JetbrainsAdapter } from '../applicationRuntime/jetbrains/jetbrainsAdapter.ts';
import { ObsidianAdapter } from '../applicationRuntime/obsidianAdapter.ts';
import { TerminalAdapter } from '../applicationRuntime/terminalAdapter.ts';
import { VscodeAdapter } from '../applicationRuntime/vscodeAdapter.ts';
import { WpsAdapter } from '../applicationRuntime/wpsAdapter.ts';
import type { OutsideTools } from '../base/outsideTools.ts';
import { userEnvironment } from '../base/userEnvironment.ts';
import type { Application } from './application.ts';

/** The adapter of each application. In a test run they leave the user's home folder alone. */
export function applicationAdapters(
  { desktop: { app, dialog }, run, windows, resources }: Application,
  { tools, outboxDirectory }: { tools: OutsideTools; outboxDirectory: string },
): Record<ApplicationRuntimeId, ApplicationRuntimeAdapter> & { wps: WpsAdapter } {
  const inUserData = (name: string) => join(app.getPath('userData'), name);
  const environment = userEnvironment(run.environment, Object.keys(app.scriptModeEnvironment));
  const homeDirectory = run.isTest ? inUserData('agent-runtime-home') : app.getPath('home');
  const shared = { homeDirectory, outboxDirectory, platform: process.platform, environment, tools };
  const { VANTREL_E2E_BROWSER_APP_PATH: browserOfTest } = run.testSwitches;
  const pathFromTest = (name: string, refusal: string) => {
    const path = run.testSwitches[name]?.trim() || undefined;
    if (path && !isAbsolute(path)) throw new Error(refusal);
    return path;
  };
  const vaultOfTest = pathFromTest('VANTREL_E2E_OBSIDIAN_VAULT_PATH', 'Obsidian E2E paths must be absolute');

  return {
    vscode: new VscodeAdapter({
      ...shared,
      resource: resources.packageFor('vscode'),
      integrationDirectory: inUserData('integrations/vscode'),
      command: pathFromTest('VANTREL_E2E_VSCODE_COMMAND', 'VANTREL_E2E_VSCODE_COMMAND 必须是绝对路径'),
      ...(run.isTest && {
        environment: { ...environment, VANTREL_APPLICATION_RUNTIME_OUTBOX: outboxDirectory },
        userDataDirectory: inUserData('vscode-profile'),
        extensionsDirectory: inUserData('vscode-extensions'),
      }),
    }),

    jetbrains: new JetbrainsAdapter({
      ...shared,
      resource: resources.packageFor('jetbrains'),
      idePath: pathFromTest('VANTREL_E2E_JETBRAINS_IDE_PATH', 'VANTREL_E2E_JETBRAINS_IDE_PATH 必须是绝对路径'),
      ...(run.isTest && {
        pluginsDirectory: inUserData('jetbrains-plugins'),
        environment: { ...environment, VANTREL_APPLICATION_RUNTIME_OUTBOX: outboxDirectory },
      }),
    }),

    terminal: new TerminalAdapter({
      ...shared,
      resource: resources.packageFor('terminal'),
      // A getter, since searching takes time and the pet's page waits for this function.
      get openCommand() {
        return process.platform === 'linux' ? findTerminal(environment.PATH ?? '')?.command : undefined;
      },
      ...(run.isTest && {
        shellPath: '/bin/zsh',
        rcPath: join(homeDirectory, '.zshrc'),
        integrationDirectory: inUserData('shell-integration-profile'),
      }),
    }),

    browser: new BrowserAdapter({
      ...shared,
      resource: resources.packageFor('browser'),
      nativeHostExecutablePath: app.getPath('exe'),
      nativeHostAppPath: app.isPackaged ? undefined : app.getAppPath(),
      ...(run.isTest && {
        integrationDirectory: inUserData('browser-integration-profile'),
        nativeHostEnvironment: {
          VANTREL_BROWSER_NATIVE_INTEGRATION_DIR: inUserData('browser-integration-profile'),
          VANTREL_BROWSER_NATIVE_OUTBOX_DIR: outboxDirectory,
        },
      }),
      // The adapter looks for browsers on macOS only.
      ...(browserOfTest && { platform: 'darwin', browserAppPaths: [browserOfTest] }),
    }),

    obsidian: new ObsidianAdapter({
      ...shared,
      resource: resources.packageFor('obsidian'),
      appPath: pathFromTest('VANTREL_E2E_OBSIDIAN_APP_PATH', 'Obsidian E2E paths must be absolute'),
      selectVault: async () =>
        vaultOfTest ??
        dialog.showOpenFolderDialog(windows.find('settings') ?? null, {
          title: '选择要接入 Vantrel Pal 的 Obsidian vault',
          message: '只会在你选择的 vault 中安装仅元数据插件',
          createDirectory: true,
        }),
      ...(run.isTest && { integrationDirectory: inUserData('obsidian-integration-profile') }),
    }),

    blender: new BlenderAdapter({
      ...shared,
      resource: resources.packageFor('blender'),
      appPath: pathFromTest('VANTREL_E2E_BLENDER_APP_PATH', 'Blender E2E app path must be absolute'),
      ...(run.isTest && {
        integrationDirectory: inUserData('blender-integration-profile'),
        environment: {
          VANTREL_BLENDER_INTEGRATION_DIR: inUserData('blender-integration-profile'),
          VANTREL_APPLICATION_RUNTIME_OUTBOX: outboxDirectory,
        },
      }),
    }),

    wps: new WpsAdapter({
      ...shared,
      resource: resources.packageFor('wps'),
      appPath: pathFromTest('VANTREL_E2E_WPS_APP_PATH', 'WPS E2E app path must be absolute'),
      runtimeHomeDirectory:
        pathFromTest('VANTREL_E2E_WPS_RUNTIME_HOME', 'WPS E2E runtime home must be absolute') ??
        (run.isTest ? inUserData('wps-runtime-home') : undefined),
    }),
  };
}
