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
}

/** One conversation, which can be continued. */
export function MessagePanel({ center, characterId }: MessagePanelProps) {
  const texts = useTexts();
  const { conversations, viewedConversationId, snapshot, mutating } = center.state;
  const conversation = conversations.find(({ id }) => id === viewedConversationId);
  const title = conversation ? titleOf(conversation, texts) : texts.selectConversation;

  return (
    <section id="messages" className="panel" role="tabpanel" aria-labelledby="messages-title">
      <header className="row">
        <div>
          <h1 id="messages-title">{center.isDraftViewed ? texts.newConversationTitle : title}</h1>
          <p className="cluster soft small">
            {conversation?.source === 'wechat' && <span className="tag">{texts.wechatSource}</span>}
            {center.isDraftViewed && texts.draft}
            {conversation && texts.messageCount(conversation.messageCount)}
          </p>
        </div>
        {conversation && (
          <div className="cluster">
            <Button
              className="small"
              disabled={center.isBusy}
              onClick={() => void center.exportMarkdown(conversation.id)}
            >
              {texts.exportConversation}
            </Button>
            <Button
              look="danger"
              className="small"
              disabled={mutating || snapshot?.activeRequest?.conversationId === conversation.id}
              onClick={() => void center.deleteConversation(conversation.id)}
            >
              {texts.deleteConversation}
            </Button>
          </div>
        )}
      </header>
      <MessageList center={center} characterId={characterId} />
      <Composer center={center} />
    </section>
  );
}
