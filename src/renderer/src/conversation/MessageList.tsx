import type { KeyboardEvent } from 'react';
import type { CharacterId } from '../../../shared/values.ts';
import { Button } from '../kit/Button.tsx';
import { ProductAvatar } from '../kit/ProductAvatar.tsx';
import type { ConversationCenter } from './conversationCenter.ts';
import { useTexts } from './conversationCenterTexts.ts';
import { MessageEntry } from './MessageEntry.tsx';
import { MessageGroups } from './MessageGroups.tsx';
import { isUnfinished } from './shownMessages.ts';
import { useReadingPlace } from './useReadingPlace.ts';

interface MessageListProps {
  label: string;
  center: ConversationCenter;
  characterId: CharacterId;
}

export function MessageList({ label, center, characterId }: MessageListProps) {
  const texts = useTexts();
  const { messages, conversations, viewedConversationId, nextBeforeOrdinal } = center.state;
  const live = center.liveReply;
  const place = useReadingPlace(center.state);
  const isEmpty = viewedConversationId === null || (center.isDraftViewed && !messages.length);
  const nothingViewed = conversations.length ? texts.selectConversation : texts.emptyList;
  const newest = messages.at(-1);
  // The pet sits on what it said last.
  const seat = messages.findLast(
    (message) => message.role === 'assistant' && (message.content || isUnfinished(message)),
  );

  const loadEarlier = async () => {
    await center.loadEarlierMessages();
    // With the first message the button goes, and the keyboard stays in the list.
    if (document.activeElement === document.body) place.ref.current?.focus({ preventScroll: true });
  };

  return (
    <div
      {...place}
      className="messages"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls here
      tabIndex={0}
      role="log"
      aria-label={label}
      aria-busy={live !== null}
      onKeyDown={walkCopyButtons}
    >
      <div>
        {nextBeforeOrdinal !== null && (
          <Button look="quiet" className="small" onClick={loadEarlier}>
            {texts.loadEarlier}
          </Button>
        )}
        {isEmpty && (
          <div className="empty soft">
            <ProductAvatar size="large" characterId={characterId} />
            <p>{viewedConversationId === null ? nothingViewed : texts.emptyMessages}</p>
          </div>
        )}
        <MessageGroups messages={messages} seat={seat} characterId={characterId} />
        {newest && (
          <MessageEntry
            key={newest.id}
            message={newest}
            live={isUnfinished(newest) ? live : null}
            sitter={newest === seat ? characterId : undefined}
          />
        )}
      </div>
    </div>
  );
}

/** The keyboard stops at the newest reply's button; from there the arrow keys lead to the others. */
function walkCopyButtons(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step || !(event.target instanceof HTMLButtonElement)) return;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('.copy')];
  const next = buttons[buttons.indexOf(event.target) + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
