import type { RefObject } from 'react';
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
  const tabFor = (id: string) => ({
    isSelected: id === viewedConversationId,
    'aria-controls': 'messages',
    onClick: () => void center.selectConversation(id),
  });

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
            <Tab {...tabFor(draftId)} className="draft">
              <strong>{texts.newConversationTitle}</strong>
              <span className="cluster">
                <span className="tag">{texts.draft}</span>
                <span className="tag good">{texts.current}</span>
              </span>
            </Tab>
          )}
          {conversations.map((conversation) => (
            <Tab key={conversation.id} {...tabFor(conversation.id)}>
              <strong>{titleOf(conversation, texts)}</strong>
              <span className="cluster">
                <time className="soft small">{momentText(conversation.updatedAt, texts.language)}</time>
                {conversation.source === 'wechat' && <span className="tag">{texts.wechatSource}</span>}
                {conversation.id === snapshot?.activeConversationId && (
                  <span className="tag good">{texts.current}</span>
                )}
              </span>
            </Tab>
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
