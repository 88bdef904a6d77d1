import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { dshPluginName, legacyDshPluginName } from '../../../shared/dshBridge.ts';
import { asRecord } from '../../../shared/json.ts';
import type { PluginProbe } from '../adapter.ts';
import { integrations } from '../integrations.ts';
import { brokenPluginProbe, pluginProbe } from './scanner.ts';

const legacyVersion = '0.0.0-legacy';

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);

/** Turns anything that cannot be read into "broken". */
function reading(read: () => PluginProbe): PluginProbe {
  try {
    return read();
  } catch {
    return brokenPluginProbe;
  }
}

export const parseCodexPluginList = (output: string): PluginProbe =>
  reading(() => {
    const { installed } = asRecord(JSON.parse(output)) ?? {};
    const ours = (Array.isArray(installed) ? (installed as unknown[]) : [])
      .flatMap((entry): Record<string, unknown>[] => [asRecord(entry) ?? {}])
      .filter(({ name }) => name === 'vantrel-pal');
    const entry =
      ours.find(({ marketplaceName }) => marketplaceName === 'vantrel-pal') ??
      ours.find(({ marketplaceName }) => marketplaceName === undefined);
    if (entry?.installed !== true) return pluginProbe('not_configured');
    const installedVersion = textOrNull(entry.version);
    if (entry.enabled !== true) return { ...pluginProbe('disabled'), installedVersion };
    const { pluginVersion, capabilityDigest } = integrations.codex;
    // The list tells no digest: the version stands for it.
    return {
      ...pluginProbe('installed'),
      installedVersion,
      capabilityDigest: installedVersion === pluginVersion ? capabilityDigest : null,
    };
  });

export const parseDshPluginList = (output: string): PluginProbe =>
  reading(() => {
    const list: unknown = JSON.parse(output);
    if (!Array.isArray(list)) return brokenPluginProbe;
    const profile = list.map(asRecord).find((entry) => entry !== undefined);
    const dependencies = asRecord(profile?.dependencies) ?? {};
    const isLegacy = legacyDshPluginName in { ...dependencies, ...asRecord(profile?.unsavedDependencies) };
    const entry = asRecord(dependencies[dshPluginName]);
    if (!entry) {
      return isLegacy
        ? { ...pluginProbe('installed'), installedVersion: legacyVersion }
        : pluginProbe('not_configured');
    }
    if (typeof entry.path !== 'string') return brokenPluginProbe;
    const manifest = asRecord(JSON.parse(readFileSync(join(entry.path, 'package.json'), 'utf8')));
    const version = textOrNull(manifest?.version);
    const isCurrent = version === integrations.dsh.pluginVersion;
    return {
      ...pluginProbe('installed'),
      installedVersion: isLegacy && isCurrent ? legacyVersion : version,
      capabilityDigest:
        textOrNull(asRecord(manifest?.vantrel)?.capabilityDigest) ??
        (isCurrent ? integrations.dsh.capabilityDigest : null),
      installationPath: entry.path,
    };
  });
