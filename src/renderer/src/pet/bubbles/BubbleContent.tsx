import { GrowingText } from '../../kit/GrowingText.tsx';
import type { BubbleKind } from './bubbleKinds.tsx';
import { useBeat } from './useBeat.ts';

const loopMs = 1050;
const effects: Partial<Record<BubbleKind, string>> = {
  thinking: 'thinking',
  streaming: 'streaming',
  result: 'settled',
  error: 'static',
};

/** The words of a bubble, with the animation of its kind. */
export function BubbleContent({ kind, text }: { kind: BubbleKind; text: string }) {
  return (
    <div className="bubble-text" data-bubble-text-effect={effects[kind] ?? 'enter'}>
      <GrowingText text={kind === 'thinking' ? withoutDots(text) : text} />
      {kind === 'thinking' && <ThinkingDots />}
      {kind === 'streaming' && <Caret />}
    </div>
  );
}

const withoutDots = (text: string): string => text.replace(/(…|\.\.\.)\s*$/, '').trimEnd() || text;

const dots = [0, 1, 2];

/** Each dot lights up a little after the one before it. */
function ThinkingDots() {
  const beat = useBeat(9, loopMs);
  return (
    <span className="thinking-dots" aria-hidden="true">
      {dots.map((dot) => (
        <i key={dot} data-lit={beat !== null && beat >= dot && beat < dot + 3} />
      ))}
    </span>
  );
}

function Caret() {
  return <span className="caret" aria-hidden="true" data-lit={useBeat(2, loopMs) === 0} />;
}
