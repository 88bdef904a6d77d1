import { type ReactNode, useId } from 'react';
import type { Language } from '../../../../shared/values.ts';
import { type PluginAction, PluginManagementActions } from '../management/PluginManagementActions.tsx';
import { pluginSurfaceTexts } from './pluginSurfaceTexts.ts';
import type { PluginSurface } from './surfaces.ts';

interface PluginSurfaceGateProps {
  surface: PluginSurface;
  language: Language;
  title: string;
  /** The plugin is being switched on, off or restarted. */
  changing: boolean;
  onEnable: (pluginId: string) => void;
  onOpenPluginCenter: () => void;
  children: ReactNode;
}

/** Shows a plugin's settings while it runs, and otherwise its state and a button that helps. */
export function PluginSurfaceGate(props: PluginSurfaceGateProps) {
  const { surface, language, title, changing, onEnable, onOpenPluginCenter, children } = props;
  const headingId = useId();
  const { definition, state, item } = surface;
  if (state === 'active' && !changing) return children;

  const texts = pluginSurfaceTexts[language];
  const shown = changing || state === 'active' ? 'changing' : state;
  const canEnable = state === 'disabled' && (changing || item?.userControllable);
  const action: PluginAction = canEnable
    ? {
        id: 'enable',
        semantic: 'enable',
        label: texts.enable(item?.displayName[language] ?? title),
        busyLabel: texts.enabling,
        busy: changing,
        disabled: changing,
        onAction: () => onEnable(definition.pluginId),
      }
    : { id: 'open-plugin-center', semantic: 'open', label: texts.openPluginCenter, onAction: onOpenPluginCenter };
  return (
    <section
      className="card"
      aria-labelledby={headingId}
      aria-live="polite"
      data-slot-id={definition.id}
      data-plugin-id={definition.pluginId}
      data-presentation={definition.presentation}
      data-state={shown}
    >
      <div className="row">
        <h2 id={headingId}>{title}</h2>
        <span className="tag">{texts.stateLabel[shown]}</span>
      </div>
      <p className="soft">{texts.stateDescription[shown]}</p>
      <PluginManagementActions actions={[action]} />
    </section>
  );
}
