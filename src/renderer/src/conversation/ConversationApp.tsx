import { useRef } from 'react';
import { defaultCharacterId } from '../../../shared/values.ts';
import { formatErrorMessage } from '../kit/errorMessages.ts';
import { useLive } from '../kit/live.ts';
import { MainValue } from '../kit/mainValue.ts';
import { Opening } from '../kit/Opening.tsx';
import { ProductAvatar } from '../kit/ProductAvatar.tsx';
import { ConsentScreen } from './ConsentScreen.tsx';
import { ConversationList } from './ConversationList.tsx';
import { chatApi } from './chatApi.ts';
import { useTexts } from './conversationCenterTexts.ts';
import { Feedback } from './Feedback.tsx';
import { MessagePanel } from './MessagePanel.tsx';
import { useConversationCenter } from './useConversationCenter.ts';

export function ConversationApp() {
  const texts = useTexts();
  const center = useConversationCenter();
  const character = useLive(
    () => new MainValue({ ask: chatApi.getActiveCharacter, listen: chatApi.onActiveCharacterChanged }),
  );
  const characterId = character.state?.characterId ?? defaultCharacterId;
  const composer = useRef<HTMLTextAreaElement>(null);
  const { storage, snapshot, error } = center.state;

  if (!storage || !snapshot) {
    const problem = error ? formatErrorMessage(error, texts.language) : '';
    return <Opening loading={texts.loading} error={problem} retry={texts.retry} onRetry={center.refresh} />;
  }
  if (storage.mode === 'unasked') return <ConsentScreen center={center} characterId={characterId} />;

  const [status, look] =
    storage.state === 'ready'
      ? [texts.encryptedStatus, 'good']
      : storage.state === 'locked'
        ? [texts.lockedStatus, 'bad']
        : [texts.sessionStatus, ''];
  return (
    <div className="center">
      <header>
        <div className="brand">
          <ProductAvatar characterId={characterId} />
          <div>
            <strong>{texts.brand}</strong>
            <span className="soft small">{texts.subtitle}</span>
          </div>
        </div>
        <span className={`tag ${look}`}>{status}</span>
      </header>
      <ConversationList center={center} composer={composer} />
      <main>
        <Feedback center={center} />
        <MessagePanel center={center} characterId={characterId} composer={composer} />
      </main>
    </div>
  );
}
