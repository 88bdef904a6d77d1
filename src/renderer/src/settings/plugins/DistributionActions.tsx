import { useState } from 'react';
import type { DistributionOperation, PluginCenterItem, PluginInstallation } from '../../../../shared/plugins.ts';
import type { Language } from '../../../../shared/values.ts';
import {
  type PluginAction,
  PluginManagementActions,
  PluginManagementDanger,
} from '../management/PluginManagementActions.tsx';
import { pluginCenterTexts } from './pluginCenterTexts.ts';
import { distributionLabels } from './pluginLabels.ts';

interface DistributionActionsProps {
  item: PluginCenterItem;
  installation: PluginInstallation;
  language: Language;
  actionsDisabled: boolean;
  /** A plugin that it depends on is off. */
  enableDisabled: boolean;
  onAction: (action: DistributionOperation, clearData: boolean) => void;
}

const busyLabels = {
  install: 'installing',
  update: 'updating',
  rollback: 'rollingBack',
  enable: 'enabling',
  disable: 'disabling',
} as const;

/** The buttons of a plugin from the official catalog. */
export function DistributionActions(props: DistributionActionsProps) {
  const { item, installation, language, actionsDisabled, enableDisabled, onAction } = props;
  const { operation, canInstall, canEnable, canDisable, canUpdate, canRollback, canUninstall, canClearData } =
    installation;
  const texts = pluginCenterTexts[language];
  // `operation` also covers what was started before this window opened.
  const isDisabled = actionsDisabled || operation !== null;
  const [isClearing, setIsClearing] = useState(false);

  const labels = distributionLabels(installation, language);
  const offers = [
    canInstall && 'install',
    canEnable && 'enable',
    canDisable && 'disable',
    canUpdate && 'update',
    canRollback && 'rollback',
  ] as const;
  const actions = offers.flatMap((action): PluginAction[] =>
    action
      ? [
          {
            id: action,
            semantic: action,
            label: labels[action],
            ariaLabel: `${labels[action]}: ${item.displayName[language]}`,
            busyLabel: texts[busyLabels[action]],
            busy: operation === action,
            disabled: isDisabled || (action === 'enable' && enableDisabled),
            onAction: () => onAction(action, false),
          },
        ]
      : [],
  );
  return (
    <>
      {actions.length > 0 && <PluginManagementActions actions={actions} />}
      {canUninstall && (
        <PluginManagementDanger
          summary={texts.uninstallSummary}
          detail={
            <>
              <p>{texts.uninstallDetail}</p>
              {canClearData && (
                <label>
                  <input
                    type="checkbox"
                    checked={isClearing}
                    onChange={({ target }) => setIsClearing(target.checked)}
                  />{' '}
                  {texts.clearData}
                </label>
              )}
            </>
          }
          label={texts.uninstall}
          busyLabel={texts.uninstalling}
          busy={operation === 'uninstall'}
          disabled={isDisabled}
          onAction={() => onAction('uninstall', isClearing)}
        />
      )}
      {item.userEnabled && item.disableBlockedByDependents && <p className="soft small">{texts.controlBlocked}</p>}
    </>
  );
}
