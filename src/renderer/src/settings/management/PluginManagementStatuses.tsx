/*
 * Turns raw state names into coloured tags for the settings window. `integrationStatusItems` pairs
 * four states of an application with caller-supplied texts and asks `statusTone` for each colour,
 * `PluginManagementStatuses` lays the resulting items out as a group, and `PluginManagementStatus`
 * draws one tag. The tone comes from the raw state and never from the translated text, so wording
 * can change without changing a colour.
 */
import type { ApplicationRuntimeStatus } from '../../../../shared/applicationRuntime.ts';

export type StatusTone = 'positive' | 'warning' | 'negative' | 'neutral';

export interface StatusItem {
  id: string;
  label?: string;
  value: string;
  tone: StatusTone;
}

/** Colours for the states of plugins, agents and applications. Others are neutral. */
const statusToneSets: Readonly<Record<Exclude<StatusTone, 'neutral'>, readonly string[]>> = {
  positive: [
    'active',
    'configured',
    'connected',
    'current',
    'detected',
    'healthy',
    'installed',
    'online',
    'running',
    'selected',
    'verified',
  ],
  warning: [
    'degraded',
    'delayed',
    'disabled',
    'inactive',
    'multiple',
    'never_seen',
    'not_configured',
    'not_found',
    'not_installed',
    'not_running',
    'paused',
    'restart_required',
    'starting',
    'stale',
    'stopped',
    'trust_required',
    'update_available',
    'updating',
  ],
  negative: [
    'broken',
    'conflict',
    'error',
    'failed',
    'incompatible',
    'invalid',
    'newer_than_client',
    'offline',
    'policy_blocked',
    'protocol_error',
    'silent',
    'unsupported',
    'update_failed',
  ],
};

/**
 * Looks the state up set by set. A state in none of the sets, such as "unknown", falls through to
 * neutral, so a new state stays uncoloured until it is added above.
 */
export function statusTone(state: string): StatusTone {
  const { positive, warning, negative } = statusToneSets;
  if (positive.includes(state)) return 'positive';
  if (warning.includes(state)) return 'warning';
  return negative.includes(state) ? 'negative' : 'neutral';
}

type IntegrationStatus = Pick<ApplicationRuntimeStatus, 'availability' | 'integration' | 'instance' | 'eventHealth'>;

interface IntegrationStatusTexts {
  software: string;
  integration: string;
  instance: string;
  events: string;
  availability: Record<IntegrationStatus['availability'], string>;
  integrationState: Record<IntegrationStatus['integration'], string>;
  instanceState: Record<IntegrationStatus['instance'], string>;
  eventHealth: Record<IntegrationStatus['eventHealth'], string>;
}

export function integrationStatusItems(status: IntegrationStatus, texts: IntegrationStatusTexts): StatusItem[] {
  const { availability, integration, instance, eventHealth } = status;
  // `state` decides the tone and `value` is what is shown: "broken" with the text "torn" gives a
  // negative item that reads "torn". The id doubles as the key of the label in `texts`.
  const item = (id: 'software' | 'integration' | 'instance' | 'events', state: string, value: string): StatusItem => ({
    id,
    label: texts[id],
    value,
    tone: statusTone(state),
  });
  return [
    item('software', availability, texts.availability[availability]),
    item('integration', integration, texts.integrationState[integration]),
    item('instance', instance, texts.instanceState[instance]),
    item('events', eventHealth, texts.eventHealth[eventHealth]),
  ];
}

/** `label` names the group for screen readers. */
export function PluginManagementStatuses({ items, label }: { items: StatusItem[]; label?: string }) {
  // The id is taken out as the React key and must be unique within the group. The remaining fields
  // become the props of the tag.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset holds fields, these are words
    <div className="cluster" role="group" aria-label={label}>
      {items.map(({ id, ...status }) => (
        <PluginManagementStatus key={id} {...status} />
      ))}
    </div>
  );
}

/**
 * Class names of the tones. The empty one for neutral leaves the plain "tag" class.
 */
const looks: Readonly<Record<StatusTone, string>> = { positive: 'good', warning: 'fair', negative: 'bad', neutral: '' };

interface PluginManagementStatusProps {
  label?: string;
  value: string;
  tone?: StatusTone;
  className?: string;
}

export function PluginManagementStatus(props: PluginManagementStatusProps) {
  const { label, value, tone = 'neutral', className = '' } = props;
  // Trimming removes the spaces left by an empty look and class name, so a neutral tag gets
  // exactly "tag".
  return <span className={`tag ${looks[tone]} ${className}`.trimEnd()}>{label ? `${label} · ${value}` : value}</span>;
}
