import { memo, useEffect, useState } from 'react';
import type { ActiveRequestSummary, ConversationMessage } from '../../../shared/conversation.ts';
import type { CharacterId } from '../../../shared/values.ts';
import { getCharacterRendererProfile } from '../kit/characterResources.ts';
import { GrowingText } from '../kit/GrowingText.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import { chatApi } from './chatApi.ts';
import { type CenterTexts, useTexts } from './conversationCenterTexts.ts';
import { momentText } from './momentText.ts';

interface MessageEntryProps {
  message: ConversationMessage;
  /** The part of the reply that has arrived, as long as main has not stored it. */
  live?: ActiveRequestSummary | null;
  /** The character that sits on this message. */
  sitter?: CharacterId | undefined;
}

export const MessageEntry = memo(function MessageEntry({ message, live, sitter }: MessageEntryProps) {
  const texts = useTexts();
  const { role, status, content, contentUnreadable, createdAt } = message;
  const text = live?.content ?? content;
  const words = contentUnreadable ? texts.unreadableMessage : text || (live && '…');
  const phase = live?.phase ?? status;

  return (
    <article data-role={role} className={sitter && words ? 'seat' : undefined}>
      <header className="soft small">
        <strong>{role === 'user' ? texts.userRole : texts.assistantRole}</strong>
        <time>{momentText(createdAt, texts.language)}</time>
        {phase !== 'complete' && (
          <span className="tag">{phase === 'thinking' ? texts.thinking : texts.status[phase]}</span>
        )}
        {role === 'assistant' && text && <CopyButton text={text} isStop={sitter !== undefined} />}
      </header>
      {sitter && words && <img src={getCharacterRendererProfile(sitter).neutralUrl} alt="" draggable={false} />}
      <SourceContext message={message} texts={texts} />
      {words && (
        <p>
          <GrowingText text={words} />
        </p>
      )}
    </article>
  );
});

/** The pet's own remark that this message answers. */
function SourceContext({ message, texts }: { message: ConversationMessage; texts: CenterTexts }) {
  const { sourceContext, sourceContextUnreadable } = message;
  if (sourceContextUnreadable)
    return <blockquote className="soft small">{texts.proactiveContextUnreadable}</blockquote>;
  if (!sourceContext) return null;
  return (
    <blockquote className="soft small">
      <span>{texts.proactiveContextLabel}</span>
      {sourceContext.text}
    </blockquote>
  );
}

const copiedMs = 1200;

function CopyButton({ text, isStop }: { text: string; isStop: boolean }) {
  const texts = useTexts();
  const [isCopied, setIsCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), copiedMs);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const label = isCopied ? texts.copied : texts.copy;
  return (
    <button
      type="button"
      className="copy"
      title={label}
      aria-label={label}
      tabIndex={isStop ? 0 : -1}
      onClick={() => chatApi.copyText(text).then(() => setIsCopied(true))}
    >
      <UiIcon name={isCopied ? 'check' : 'copy'} size={14} />
    </button>
  );
}
