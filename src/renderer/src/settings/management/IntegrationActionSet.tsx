/*
 * Builds the row of buttons for an application's card and, once it is installed, the fold for
 * uninstalling below it. It keeps no state: a click goes out through `onAction` with the button's
 * id, and the parent tells through `busyAction` what is running.
 */
import { type PluginAction, PluginManagementActions, PluginManagementDanger } from './PluginManagementActions.tsx';

export type IntegrationActionId = 'install' | 'update' | 'self-test' | 'open' | 'uninstall';

interface IntegrationActionSetProps {
  installed: boolean;
  updateAvailable: boolean;
  /** "refresh" runs from another button of the card, and disables these too. */
  busyAction: IntegrationActionId | 'refresh' | null;
  busyLabel: string;
  installLabel: string;
  updateLabel: string;
  selfTestLabel: string;
  openLabel: string;
  uninstallLabel: string;
  uninstallSummary: string;
  uninstallDetail: string;
  canInstall: boolean;
  /**
   * Left out means true, so only an explicit false blocks the update button.
   */
  canUpdate?: boolean;
  canOpen: boolean;
  onAction: (action: IntegrationActionId) => void;
}

/** The buttons of an application's card. Only one action runs at a time. */
export function IntegrationActionSet(props: IntegrationActionSetProps) {
  const { installed, updateAvailable, busyAction, busyLabel, canInstall, canUpdate = true, canOpen, onAction } = props;
  // 'refresh' matches no button's id, so it disables them all without showing `busyLabel` on one.
  const isBusy = busyAction !== null;
  // `id` doubles as `semantic`, so a new id must also be one of the semantics of `PluginAction`.
  const action = (id: Exclude<IntegrationActionId, 'uninstall'>, label: string, isPossible = true): PluginAction => ({
    id,
    semantic: id,
    label,
    busyLabel,
    busy: busyAction === id,
    disabled: isBusy || !isPossible,
    onAction: () => onAction(id),
  });
  // Read only in the installed branch below, where it puts the update ahead of the self-test.
  const update = updateAvailable ? [action('update', props.updateLabel, canUpdate)] : [];
  const actions = installed
    ? [...update, action('self-test', props.selfTestLabel)]
    : [action('install', props.installLabel, canInstall)];
  return (
    <>
      <PluginManagementActions actions={[...actions, action('open', props.openLabel, canOpen)]} />
      {installed && (
        <PluginManagementDanger
          summary={props.uninstallSummary}
          detail={props.uninstallDetail}
          label={props.uninstallLabel}
          busyLabel={busyLabel}
          busy={busyAction === 'uninstall'}
          disabled={isBusy}
          onAction={() => onAction('uninstall')}
        />
      )}
    </>
  );
}
