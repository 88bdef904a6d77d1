/*
 * Turns the error state of a plugin into a sentence that names a button. Plugins that are bundled
 * or have no installation are judged by their lifecycle, the others by their last failed
 * operation. Either way the error code picks the sentence through byCode, with a general one as
 * fallback.
 */
import type { PluginCenterItem } from '../../../../shared/plugins.ts';
import type { Language } from '../../../../shared/values.ts';
import { type PluginCenterTexts, pluginCenterTexts } from './pluginCenterTexts.ts';
import { distributionLabels } from './pluginLabels.ts';

/**
 * The last two have whole sentences of their own. The others are reasons that get set into the
 * hasFailed sentence.
 */
type Failure = keyof PluginCenterTexts['failures'] | 'diskFull' | 'doesNotFit';

const byCode: Readonly<Record<string, Failure>> = {
  SAFE_MODE: 'safeMode',
  DEPENDENCY_UNAVAILABLE: 'dependency',
  DISK_FULL: 'diskFull',
  PROCESS_EXITED: 'stopped',
  PROTOCOL_INVALID: 'stopped',
  PROTOCOL_TIMEOUT: 'stopped',
  DOWNLOAD_FAILED: 'download',
  HTTP_ERROR: 'download',
  RESPONSE_TOO_LARGE: 'download',
  RESPONSE_SIZE_MISMATCH: 'download',
  RESPONSE_ORIGIN_MISMATCH: 'download',
  HASH_MISMATCH: 'download',
  PLUGIN_INCOMPATIBLE: 'doesNotFit',
  PACKAGE_PROFILE_CHANGED: 'doesNotFit',
  MANIFEST_PROFILE_CHANGED: 'doesNotFit',
  WRONG_SIGNER: 'doesNotFit',
};

/** One sentence about what is wrong with a plugin and which button helps. Null when nothing is wrong. */
export function pluginFailure(item: PluginCenterItem, language: Language): string | null {
  const texts = pluginCenterTexts[language];
  const { lifecycleState, runtimeErrorCode, installation, bundled } = item;
  const say = (failure: Failure, button: string) =>
    failure === 'diskFull' || failure === 'doesNotFit'
      ? texts[failure](button)
      : texts.hasFailed(texts.failures[failure], button);

  // Other lifecycle states count as nothing wrong here. A missing or unlisted code falls back to
  // the 'enable' reason.
  if (bundled || !installation) {
    if (lifecycleState !== 'failed' && lifecycleState !== 'disabled') return null;
    return say(byCode[runtimeErrorCode ?? ''] ?? 'enable', texts.retry);
  }
  const { state, errorCode, failedOperation, canUpdate, canDisable } = installation;
  const labels = distributionLabels(installation, language);
  // A failed install or uninstall is explained below by its own reason. In this state
  // labels.install reads as reinstall.
  if (state === 'damaged' && failedOperation !== 'install' && failedOperation !== 'uninstall') {
    return texts.filesDamaged(labels.install);
  }
  if (!failedOperation) return null;
  // HASH_MISMATCH during an update gives 'download' with the update button; an unlisted code gives
  // 'update' with the same button.
  const failure = byCode[errorCode ?? ''] ?? failedOperation;
  if (failure === 'doesNotFit') {
    // Repeating the operation would not make the plugin fit, so the button is a newer version,
    // else switching it off, else a fresh catalog.
    return say(failure, canUpdate ? labels.update : canDisable ? labels.disable : texts.refreshCatalog);
  }
  // When the installation's state is unknown, the card has no buttons of its own, only the general retry.
  return say(failure, failedOperation === 'enable' && !installation.canEnable ? texts.retry : labels[failedOperation]);
}
