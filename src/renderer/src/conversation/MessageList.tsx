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
  // The pet sits on its latest message.
  const seat = messages.findLast(
    (message) => message.role === 'assistant' && (message.content || isUnfinished(message)),
  );

  const loadEarlier = async () => {
    await center.loadEarlierMessages();
    // The button disappears once the first message is loaded. Then the list takes the focus.
    if (document.activeElement === document.body) place.ref.current?.focus({ preventScroll: true });
  };

  return (
    <div
      {...place}
      className="messages"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: focusable, so that the keyboard can scroll it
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

/** Only the newest reply's copy button is a Tab stop; the arrow keys move to the others. */
function walkCopyButtons(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step || !(event.target instanceof HTMLButtonElement)) return;
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>('.copy')];
  const next = buttons[buttons.indexOf(event.target) + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
}
