import type { RefObject } from 'react';
import type { CharacterId } from '../../../shared/values.ts';
import { Button } from '../kit/Button.tsx';
import { Composer } from './Composer.tsx';
import { titleOf } from './ConversationList.tsx';
import type { ConversationCenter } from './conversationCenter.ts';
import { useTexts } from './conversationCenterTexts.ts';
import { MessageList } from './MessageList.tsx';

interface MessagePanelProps {
  center: ConversationCenter;
  characterId: CharacterId;
  composer: RefObject<HTMLTextAreaElement | null>;
}

/** The viewed conversation with its composer. */
export function MessagePanel({ center, characterId, composer }: MessagePanelProps) {
  const texts = useTexts();
  const { conversations, viewedConversationId, snapshot, mutating } = center.state;
  const conversation = conversations.find(({ id }) => id === viewedConversationId);
  const isDraft = center.isDraftViewed;
  // Empty when no conversation is selected.
  const title = conversation ? titleOf(conversation, texts) : isDraft ? texts.newConversationTitle : '';

  return (
    <section id="messages" className="panel" role="tabpanel" aria-label={title || texts.conversations}>
      {title && (
        <header className="row">
          <div>
            <h1 title={title}>{title}</h1>
            <p className="cluster soft small">
              {conversation?.source === 'wechat' && <span className="tag">{texts.wechatSource}</span>}
              {isDraft && texts.draft}
              {conversation && texts.messageCount(conversation.messageCount)}
            </p>
          </div>
          {conversation && (
            <div className="cluster">
              <Button
                look="quiet"
                className="small"
                disabled={center.isBusy}
                onClick={() => void center.exportMarkdown(conversation.id)}
              >
                {texts.exportConversation}
              </Button>
              <Button
                look="quiet"
                className="small"
                disabled={mutating || snapshot?.activeRequest?.conversationId === conversation.id}
                onClick={() => void center.deleteConversation(conversation.id)}
              >
                {texts.deleteConversation}
              </Button>
            </div>
          )}
        </header>
      )}
      <MessageList label={title || texts.conversations} center={center} characterId={characterId} />
      <Composer center={center} field={composer} />
    </section>
  );
}
