import { UiIcon } from '../../kit/UiIcon.tsx';

interface CompactProactiveBubbleProps {
  label: string;
  dismissLabel: string;
  onExpand(): void;
  onDismiss(): void;
}

/** An unanswered question of the pet, folded into a button. */
export function CompactProactiveBubble({ label, dismissLabel, onExpand, onDismiss }: CompactProactiveBubbleProps) {
  return (
    <div className="bubble-compact-wrap" data-bubble-kind="proactive-compact">
      <button type="button" className="bubble-compact" title={label} aria-label={label} onClick={onExpand}>
        <UiIcon name="sparkle" size={17} />
      </button>
      <button
        type="button"
        className="bubble-compact-close"
        title={dismissLabel}
        aria-label={dismissLabel}
        onClick={onDismiss}
      >
        ×
      </button>
    </div>
  );
}
