import { useEffect } from 'react';
import type { ProactivePrompt } from '../../../../shared/proactive.ts';
import type { SemanticEventKind } from './reactionQueue.ts';
import type { SemanticReactions } from './semanticReactions.ts';

function eventOf(prompt: ProactivePrompt): SemanticEventKind {
  const isBedtime =
    prompt.origin === 'routine-reminder' && prompt.moment === 'night' && prompt.reminderType === 'sleep';
  return isBedtime ? 'bedtime-routine-presented' : 'proactive-prompt-received';
}

/** Plays a sticker with what the pet says by itself, while that is shown. */
export function usePromptReaction({ offer, withdraw }: SemanticReactions, shown: ProactivePrompt | null): void {
  const kind = shown && eventOf(shown);
  const key = shown?.id;
  useEffect(() => {
    if (!kind || !key) return;
    offer({ kind, key });
    return () => withdraw({ kind, key });
  }, [offer, withdraw, kind, key]);
}
