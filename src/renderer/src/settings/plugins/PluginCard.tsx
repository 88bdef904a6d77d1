import { useId } from 'react';
import type { DistributionOperation, PluginCenterItem, PluginLifecycleState } from '../../../../shared/plugins.ts';
import type { Language } from '../../../../shared/values.ts';
import { type PluginAction, PluginManagementActions } from '../management/PluginManagementActions.tsx';
import { PluginManagementStatuses, type StatusItem, type StatusTone } from '../management/PluginManagementStatuses.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import { type PluginNotice, pluginCenterMode } from './accessCenter.ts';
import { DistributionActions } from './DistributionActions.tsx';
import { NoticeLine } from './NoticeLine.tsx';
import { pluginCenterTexts } from './pluginCenterTexts.ts';
import { pluginDescriptions } from './pluginDescriptions.ts';
import { pluginFailure } from './pluginFailure.ts';
import {
  installationStateText,
  lifecycleStateText,
  permissionLabels,
  pluginImplementationText,
  privacyLevelText,
} from './pluginLabels.ts';

interface PluginCardProps {
  item: PluginCenterItem;
  language: Language;
  /** Plugins that it depends on and that are off. */
  needs: readonly PluginCenterItem[];
  /** Result of the last action on this plugin. */
  notice: PluginNotice | null;
  /** An action on this plugin runs. */
  changing: boolean;
  actionsDisabled: boolean;
  onSetEnabled: (enabled: boolean) => void;
  onDistributionAction: (action: DistributionOperation, clearData: boolean) => void;
  onManage?: () => void;
}

export function PluginCard(props: PluginCardProps) {
  const { item, language, needs, notice, onManage } = props;
  const texts = pluginCenterTexts[language];
  const headingId = useId();
  const focus = useKeptFocus<HTMLElement>();
  const name = item.displayName[language];
  const failure = pluginFailure(item, language);
  const manage: PluginAction[] = onManage
    ? [{ id: 'manage', semantic: 'open', label: texts.manage, ariaLabel: texts.manageAria(name), onAction: onManage }]
    : [];
  const actions = [...manage, ...switchOf(props)];
  return (
    <section className="card plugin" aria-labelledby={headingId} {...focus}>
      <div className="row">
        <div>
          <p className="soft small">{texts.modes[pluginCenterMode(item.category)]}</p>
          <h2 id={headingId}>{name}</h2>
          <span className="soft small">v{item.version}</span>
        </div>
        {actions.length > 0 && <PluginManagementActions actions={actions} />}
      </div>
      <NoticeLine notice={failure && !notice?.hasFailed ? null : notice} language={language} />
      {failure && <p className="notice fair">{failure}</p>}
      <p>{pluginDescriptions[item.id]?.[language] ?? item.id}</p>
      <PluginManagementStatuses label={texts.frameworkState} items={statesOf(item, language)} />
      <Controls {...props} />
      {!item.userEnabled && needs.length > 0 && (
        <p className="soft small">{texts.needsFirst(needs.map(({ displayName }) => displayName[language]))}</p>
      )}
      <Details item={item} language={language} />
      <p className="plugin-foot soft small">
        <span>
          {texts.privacy}: {privacyLevelText(item.privacyLevel, language)}
        </span>
        <code>{item.id}</code>
      </p>
    </section>
  );
}

const isRemote = ({ bundled, installation }: PluginCenterItem): boolean => !bundled && installation !== undefined;

const lifecycleTones: Readonly<Partial<Record<PluginLifecycleState, StatusTone>>> = {
  active: 'positive',
  failed: 'negative',
  incompatible: 'negative',
  disabled: 'warning',
};

function statesOf(item: PluginCenterItem, language: Language): StatusItem[] {
  const texts = pluginCenterTexts[language];
  const { lifecycleState, installation } = item;
  const keys = [
    item.bundled && 'bundled',
    isRemote(item) && 'remote',
    item.required ? 'required' : 'optional',
    !item.disableable && 'locked',
    item.userControllable && !item.userEnabled && 'userDisabled',
  ] as const;
  return [
    ...keys.flatMap((key) => (key ? [{ id: key, value: texts[key], tone: 'neutral' as const }] : [])),
    {
      id: 'state',
      value:
        installation && isRemote(item)
          ? installation.state === 'failed' && installation.canDisable
            ? texts.notRunning
            : installationStateText(installation.state, language)
          : lifecycleStateText(lifecycleState, language),
      tone: lifecycleTones[lifecycleState] ?? 'neutral',
    },
  ];
}

/** The on/off button of a plugin that is bundled with the application. */
function switchOf({ item, language, needs, changing, actionsDisabled, onSetEnabled }: PluginCardProps): PluginAction[] {
  if (isRemote(item) || !item.userControllable) return [];
  const texts = pluginCenterTexts[language];
  const verb = item.userEnabled ? 'disable' : 'enable';
  return [
    {
      id: verb,
      semantic: verb,
      label: texts[verb],
      busyLabel: item.userEnabled ? texts.disabling : texts.enabling,
      busy: changing,
      disabled: actionsDisabled || (verb === 'enable' && needs.length > 0),
      ariaLabel: texts.switchAria(texts[verb], item.displayName[language]),
      onAction: () => onSetEnabled(!item.userEnabled),
    },
  ];
}

function Controls({ item, language, needs, actionsDisabled, onDistributionAction }: PluginCardProps) {
  const texts = pluginCenterTexts[language];
  const { installation, userEnabled } = item;
  if (installation && isRemote(item)) {
    return (
      <DistributionActions
        item={item}
        installation={installation}
        language={language}
        actionsDisabled={actionsDisabled}
        enableDisabled={needs.length > 0}
        onAction={onDistributionAction}
      />
    );
  }
  if (!item.userControllable) {
    const isStillToCome = item.kind === 'builtin-optional' && item.disableable && item.implementation === 'legacy';
    return isStillToCome && <p className="soft small">{texts.controlUnavailable}</p>;
  }
  if (userEnabled && pluginFailure(item, language)) return null;
  return (
    <>
      <p className="soft small">
        <strong>{userEnabled ? texts.userEnabled : texts.userDisabled}</strong>{' '}
        {userEnabled ? texts.userEnabledDetail : texts.userDisabledDetail}
      </p>
      {userEnabled && item.disableBlockedByDependents && <p className="soft small">{texts.controlBlocked}</p>}
    </>
  );
}

/** Technical details, folded up. */
function Details({ item, language }: { item: PluginCenterItem; language: Language }) {
  const texts = pluginCenterTexts[language];
  const { permissions, dependencies, capabilities } = item;
  const implementation = pluginImplementationText(item, language);
  const listed = (names: readonly string[]) => names.join(', ') || texts.none;
  return (
    <div className="plugin-details soft small">
      <details>
        <summary>{texts.permissions}</summary>
        {permissions.length === 0 && <p>{texts.noPermissions}</p>}
        <ul>
          {permissions.map((permission) => (
            <li key={permission}>
              {permissionLabels[permission][language]} <code>{permission}</code>
            </li>
          ))}
        </ul>
      </details>
      <details>
        <summary>{texts.dependencies}</summary>
        <p>{listed(dependencies.required)}</p>
      </details>
      <details>
        <summary>{texts.capabilities}</summary>
        <p>
          {texts.provides} · {listed(capabilities.provides)}
        </p>
        <p>
          {texts.requires} · {listed(capabilities.requires)}
        </p>
      </details>
      <details>
        <summary>{implementation.label}</summary>
        <p>{implementation.detail}</p>
      </details>
    </div>
  );
}
