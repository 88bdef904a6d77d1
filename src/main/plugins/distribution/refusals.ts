import { ProductPluginDistributionError } from '../base/productDistribution.ts';

/** Turns errors of fetched plugins into those that the plugin center can explain. */

export const refusal = (code: string, message: string, cause?: unknown) =>
  new ProductPluginDistributionError(code, message, cause);

/** Errors with codes that the plugin center knows. The codes of all others are not shown. */
const explainedErrors = [
  'ProductPluginDistributionError',
  'FirstPartyRemoteDistributionError',
  'LocalPluginLifecycleV1Error',
  'PluginInstallV1Error',
];

/** The code that the plugin center shows with the plugin. */
export function codeOf(error: unknown): string {
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (['ENOSPC', 'EDQUOT'].includes((cause as NodeJS.ErrnoException).code ?? '')) return 'DISK_FULL';
  }
  const { name, code } = (error ?? {}) as { name?: unknown; code?: unknown };
  return typeof code === 'string' && explainedErrors.includes(String(name)) ? code : 'DISTRIBUTION_FAILED';
}

const knownOfLifecycle: Readonly<Record<string, string>> = {
  PLUGIN_RUNNING: 'PLUGIN_RUNNING',
  ALREADY_ENABLED: 'PLUGIN_RUNNING',
  NOT_INSTALLED: 'PLUGIN_NOT_INSTALLED',
  ROLLBACK_UNAVAILABLE: 'ROLLBACK_UNAVAILABLE',
};

/** The error that the caller of a failed operation gets. */
export function refusalFor(error: unknown): ProductPluginDistributionError {
  if (error instanceof ProductPluginDistributionError) return error;
  const known =
    error instanceof Error && error.name === 'LocalPluginLifecycleV1Error' && knownOfLifecycle[codeOf(error)];
  return known
    ? refusal(known, (error as Error).message, error)
    : refusal('DISTRIBUTION_FAILED', '官方插件操作失败', error);
}
