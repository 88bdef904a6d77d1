import { type FocusEvent, type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { onFirstClick } from '../../kit/firstClick.ts';
import { AgentStatusPanel } from './AgentStatusPanel.tsx';
import type { AgentStatusPresentation } from './agentStatus.ts';
import { BubbleContent } from './BubbleContent.tsx';
import type { BubbleKind } from './bubbleKinds.tsx';
import type { BubbleEntry } from './bubbleLifecycleState.ts';

interface SpeechBubbleProps {
  kind: BubbleKind;
  mode: BubbleEntry['mode'];
  text: string;
  dismissLabel: string;
  dismissible?: boolean;
  heading?: ReactNode;
  agentStatus?: AgentStatusPresentation;
  /** Buttons below the words. */
  actions?: ReactNode;
  onPause(): void;
  onResume(): void;
  onDismiss(): void;
}

const announcements: Partial<Record<BubbleKind, 'off' | 'assertive'>> = { streaming: 'off', error: 'assertive' };

export function SpeechBubble(props: SpeechBubbleProps) {
  const { kind, mode, text, dismissLabel, dismissible = true, heading, agentStatus, actions } = props;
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
  // When a reply is complete, its new deadline waits too if somebody is reading.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind has new deadlines
  useEffect(() => {
    if (isRead.current) onPause();
  }, [kind, onPause]);

  const bubble = useRef<HTMLDivElement>(null);
  const isGrowing = kind === 'streaming';
  useLayoutEffect(() => {
    if (bubble.current && !heading && !agentStatus) fitToLines(bubble.current, isGrowing);
  });

  return (
    <div
      ref={bubble}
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
      {heading}
      {agentStatus && <AgentStatusPanel presentation={agentStatus} />}
      <ScrolledWords isGrowing={isGrowing} isRead={isRead} text={text}>
        <BubbleContent kind={kind} text={text} />
      </ScrolledWords>
      {actions && <div className="bubble-actions">{actions}</div>}
    </div>
  );
}

interface ScrolledWordsProps {
  /** Whether more words are still coming. */
  isGrowing: boolean;
  isRead: RefObject<boolean>;
  text: string;
  children: ReactNode;
}

/**
 * Keeps the newest words in sight while they come, and shows the first ones when all are there. Whoever has scrolled, or
 * has the pointer on the bubble, stays where they read.
 */
function ScrolledWords({ isGrowing, isRead, text, children }: ScrolledWordsProps) {
  const element = useRef<HTMLDivElement>(null);
  const height = useRef(0);
  const hasGrown = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new word may need more room
  useEffect(() => {
    const { current } = element;
    if (!current) return;
    // The last line goes when nothing but the caret stood there.
    const wasAtEnd = current.scrollTop + current.clientHeight >= Math.min(height.current, current.scrollHeight) - 4;
    height.current = current.scrollHeight;
    // Focusable when there is something to scroll, for those who use the keyboard.
    current.tabIndex = current.scrollHeight > current.clientHeight ? 0 : -1;
    if (isGrowing && wasAtEnd) current.scrollTop = current.scrollHeight;
    else if (hasGrown.current && wasAtEnd && !isRead.current) current.scrollTop = 0;
    hasGrown.current = isGrowing;
  }, [isGrowing, text]);
  return (
    <div ref={element} className="bubble-scroll">
      {children}
    </div>
  );
}

/** Makes a bubble as wide as its longest line. CSS alone gives it the maximum width once the text wraps. */
function fitToLines(bubble: HTMLElement, isGrowing: boolean): void {
  bubble.style.width = '';
  if (isGrowing) return;
  const [scroll, actions] = ['.bubble-scroll', '.bubble-actions'].map((part) =>
    bubble.querySelector<HTMLElement>(part),
  );
  if (!scroll) return;
  const answers = Array.from(actions?.children ?? [], (answer) =>
    answer.matches('p') ? linesOf(answer) : [answer.getBoundingClientRect()],
  );
  const scrollBar = scroll.offsetWidth - scroll.clientWidth;
  const width = Math.max(widthOf(linesOf(scroll)) + scrollBar, widthOf(answers.flat()));
  // At a scale like 150 % the two sizes are rounded, together by up to one pixel.
  const rounded = Number.isInteger(devicePixelRatio) ? 0 : 1;
  bubble.style.width = `${bubble.offsetWidth - scroll.offsetWidth + Math.ceil(width) + rounded}px`;
}

function linesOf(element: Element): DOMRect[] {
  const words = new Range();
  words.selectNodeContents(element.querySelector('.bubble-text') ?? element);
  return Array.from(words.getClientRects());
}

const widthOf = (boxes: DOMRect[]): number =>
  Math.max(...boxes.map(({ right }) => right)) - Math.min(...boxes.map(({ left }) => left));
