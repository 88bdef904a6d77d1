import { useEffect, useRef, useState } from 'react';
import { type CharacterId, defaultCharacterId } from '../../../shared/values.ts';
import { formatErrorMessage } from '../kit/errorMessages.ts';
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
  const characterId = useActiveCharacter();
  const composer = useRef<HTMLTextAreaElement>(null);
  const { loading, storage, snapshot, error } = center.state;

  if (!storage || !snapshot) {
    const problem = error ? formatErrorMessage(error, texts.language) : texts.genericError;
    return (
      <Opening loading={texts.loading} error={loading ? '' : problem} retry={texts.retry} onRetry={center.refresh} />
    );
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

function useActiveCharacter(): CharacterId {
  const [active, setActive] = useState<CharacterId>(defaultCharacterId);
  useEffect(() => {
    const off = chatApi.onActiveCharacterChanged(({ characterId }) => setActive(characterId));
    chatApi.getActiveCharacter().then(
      ({ characterId }) => setActive(characterId),
      () => {},
    );
    return off;
  }, []);
  return active;
}
