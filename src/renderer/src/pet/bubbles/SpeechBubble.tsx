import { type FocusEvent, type ReactNode, useEffect, useRef } from 'react';
import { onFirstClick } from '../../kit/firstClick.ts';
import { AgentStatusPanel } from './AgentStatusPanel.tsx';
import type { AgentStatusPresentation } from './agentStatus.ts';
import { BubbleContent } from './BubbleContent.tsx';
import type { BubbleKind } from './bubbleKinds.tsx';
import type { BubbleEntry } from './bubbleLifecycle.ts';

interface SpeechBubbleProps {
  kind: BubbleKind;
  mode: BubbleEntry['mode'];
  text: string;
  dismissLabel: string;
  dismissible?: boolean;
  agentStatus?: AgentStatusPresentation;
  /** The answers that the user can give. */
  actions?: ReactNode;
  onPause(): void;
  onResume(): void;
  onDismiss(): void;
}

const announcements: Partial<Record<BubbleKind, 'off' | 'assertive'>> = { streaming: 'off', error: 'assertive' };

export function SpeechBubble(props: SpeechBubbleProps) {
  const { kind, mode, text, dismissLabel, dismissible = true, agentStatus, actions } = props;
  const { onPause, onResume, onDismiss } = props;
  const isRead = useRef(false);
  const read = () => {
    isRead.current = true;
    onPause();
  };
  const leave = () => {
    isRead.current = false;
    onResume();
  };
  const attention = {
    onPointerEnter: read,
    onPointerLeave: leave,
    onWheel: read,
    onFocus: read,
    onBlur: ({ currentTarget, relatedTarget }: FocusEvent) => {
      if (!currentTarget.contains(relatedTarget)) leave();
    },
  };
  // Whoever reads along goes on reading when the reply is complete.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind has new deadlines
  useEffect(() => {
    if (isRead.current) onPause();
  }, [kind, onPause]);

  return (
    <div
      className={`bubble bubble-${kind}${mode === 'paused' ? ' bubble-paused' : ''}`}
      data-bubble-kind={kind}
      data-bubble-mode={mode}
      role={kind === 'error' ? 'alert' : 'status'}
      aria-live={announcements[kind] ?? 'polite'}
      {...attention}
    >
      {dismissible && (
        <button
          type="button"
          className="bubble-close"
          title={dismissLabel}
          aria-label={dismissLabel}
          onClick={onFirstClick(onDismiss)}
        >
          ×
        </button>
      )}
      {agentStatus && <AgentStatusPanel presentation={agentStatus} />}
      <ScrolledToEnd follows={kind === 'streaming'} text={text}>
        <BubbleContent kind={kind} text={text} />
      </ScrolledToEnd>
      {actions && <div className="bubble-actions">{actions}</div>}
    </div>
  );
}

/** Keeps the newest words in sight, unless the user has scrolled back to older ones. */
function ScrolledToEnd({ follows, text, children }: { follows: boolean; text: string; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  const height = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new word may need more room
  useEffect(() => {
    const { current } = element;
    if (!current) return;
    const wasAtEnd = current.scrollTop + current.clientHeight >= height.current - 4;
    height.current = current.scrollHeight;
    // With the keyboard, too, everything can be read.
    current.tabIndex = current.scrollHeight > current.clientHeight ? 0 : -1;
    if (follows && wasAtEnd) current.scrollTop = current.scrollHeight;
  }, [follows, text]);
  return (
    <div ref={element} className="bubble-scroll">
      {children}
    </div>
  );
}
