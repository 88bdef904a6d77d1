import { memo, type RefObject } from 'react';
import type { ConversationListItem } from '../../../shared/conversation.ts';
import { Button } from '../kit/Button.tsx';
import { Tab, TabList } from '../kit/TabList.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import type { ConversationCenter } from './conversationCenter.ts';
import { type CenterTexts, useTexts } from './conversationCenterTexts.ts';
import { momentText } from './momentText.ts';

export const titleOf = ({ title, titleUnreadable }: ConversationListItem, texts: CenterTexts): string =>
  titleUnreadable ? texts.unreadableTitle : title?.trim() || texts.untitled;

interface ConversationListProps {
  center: ConversationCenter;
  composer: RefObject<HTMLTextAreaElement | null>;
}

export function ConversationList({ center, composer }: ConversationListProps) {
  const texts = useTexts();
  const { conversations, viewedConversationId, snapshot, storage, nextConversationCursor } = center.state;
  const draftId = snapshot?.draftConversationId;
  const ids = [...(draftId ? [draftId] : []), ...conversations.map(({ id }) => id)];
  const begin = async () => {
    if (await center.createDraft()) composer.current?.focus();
  };

  return (
    <nav className="sidebar">
      <div className="row">
        <h2 className="soft small">{texts.conversations}</h2>
        <Button className="small" disabled={center.isBusy} onClick={begin}>
          <UiIcon name="plus" size={14} />
          {texts.newConversation}
        </Button>
      </div>
      <div className="tabs">
        <TabList
          label={texts.conversations}
          ids={ids}
          selected={viewedConversationId}
          onSelect={center.selectConversation}
        >
          {draftId && (
            <Tab
              className="draft"
              isSelected={draftId === viewedConversationId}
              aria-controls="messages"
              onClick={() => void center.selectConversation(draftId)}
            >
              <strong>{texts.newConversationTitle}</strong>
              <span className="cluster">
                <span className="tag">{texts.draft}</span>
                <span className="tag good">{texts.current}</span>
              </span>
            </Tab>
          )}
          {conversations.map((conversation) => (
            <ConversationTab
              key={conversation.id}
              conversation={conversation}
              isSelected={conversation.id === viewedConversationId}
              isCurrent={conversation.id === snapshot?.activeConversationId}
              onSelect={center.selectConversation}
            />
          ))}
        </TabList>
        {!ids.length && (
          <div className="soft">
            <p>{texts.emptyList}</p>
            <p className="small">{texts.openFromPetHint}</p>
          </div>
        )}
        {nextConversationCursor && (
          <Button look="quiet" className="small" onClick={center.loadMoreConversations}>
            {texts.loadMore}
          </Button>
        )}
      </div>
      <footer>
        <Button
          look="quiet"
          className="small"
          disabled={center.isBusy || (storage?.state !== 'locked' && !ids.length)}
          onClick={center.clearHistory}
        >
          {texts.clearHistory}
        </Button>
        <p className="soft small">{texts.privacyFootnote}</p>
      </footer>
    </nav>
  );
}

interface ConversationTabProps {
  conversation: ConversationListItem;
  isSelected: boolean;
  isCurrent: boolean;
  onSelect: (id: string) => void;
}

const ConversationTab = memo(({ conversation, isSelected, isCurrent, onSelect }: ConversationTabProps) => {
  const texts = useTexts();
  return (
    <Tab isSelected={isSelected} aria-controls="messages" onClick={() => onSelect(conversation.id)}>
      <strong>{titleOf(conversation, texts)}</strong>
      <span className="cluster">
        <time className="soft small">{momentText(conversation.updatedAt, texts.language)}</time>
        {conversation.source === 'wechat' && <span className="tag">{texts.wechatSource}</span>}
        {isCurrent && <span className="tag good">{texts.current}</span>}
      </span>
    </Tab>
  );
});
