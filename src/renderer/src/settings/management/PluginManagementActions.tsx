/*
 * Draws the buttons that manage a plugin or an application: a row made from a list of actions, and
 * a fold for uninstalling. Neither keeps state; the caller decides what is busy or disabled, and a
 * click goes to its `onAction`.
 */
import type { ReactNode } from 'react';
import { Button } from '../../kit/Button.tsx';

export interface PluginAction {
  /**
   * Serves as the React key, so it must be unique within a row, while `semantic` may repeat.
   */
  id: string;
  /** Decides the look. "open" also covers links to other pages. */
  semantic:
    | 'install'
    | 'update'
    | 'repair'
    | 'enable'
    | 'resume'
    | 'disable'
    | 'rollback'
    | 'open'
    | 'self-test'
    | 'preview'
    | 'pause';
  label: string;
  /**
   * Falls back to `label`, so the text then stays the same while busy.
   */
  busyLabel?: string;
  /**
   * Does not imply `disabled` here; callers pass that separately.
   */
  busy?: boolean;
  disabled?: boolean;
  ariaLabel?: string;
  onAction: () => void;
}

/**
 * A semantic outside this list, such as 'disable' or 'rollback', gets no `look` and so the default
 * of `Button`.
 */
const primarySemantics: readonly PluginAction['semantic'][] = ['install', 'update', 'repair', 'enable', 'resume'];

export const isPrimaryAction = (semantic: PluginAction['semantic']): boolean => primarySemantics.includes(semantic);

export function PluginManagementActions({ actions, className = '' }: { actions: PluginAction[]; className?: string }) {
  // Without a `className` the template ends in a space, which is trimmed to leave 'cluster'.
  return (
    <div className={`cluster ${className}`.trimEnd()}>
      {actions.map(({ id, semantic, label, busyLabel = label, busy, disabled, ariaLabel, onAction }) => (
        <Button
          key={id}
          look={isPrimaryAction(semantic) ? 'primary' : undefined}
          data-semantic={semantic}
          aria-label={ariaLabel}
          busy={busy}
          disabled={disabled}
          onClick={onAction}
        >
          {busy ? busyLabel : label}
        </Button>
      ))}
    </div>
  );
}

interface PluginManagementDangerProps {
  summary: string;
  detail: ReactNode;
  label: string;
  busyLabel?: string;
  busy?: boolean;
  disabled?: boolean;
  onAction: () => void;
}

/** The uninstall button, folded away below the others. */
export function PluginManagementDanger(props: PluginManagementDangerProps) {
  const { summary, detail, label, busyLabel = label, busy = false, disabled = false, onAction } = props;
  return (
    <details className="fold">
      <summary>{summary}</summary>
      <div className="soft">{detail}</div>
      <Button look="danger" data-semantic="uninstall" busy={busy} disabled={disabled} onClick={onAction}>
        {busy ? busyLabel : label}
      </Button>
    </details>
  );
}
