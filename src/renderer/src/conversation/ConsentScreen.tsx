import { useState } from 'react';
import type { CharacterId } from '../../../shared/values.ts';
import { Button } from '../kit/Button.tsx';
import { formatErrorMessage } from '../kit/errorMessages.ts';
import { ProductAvatar } from '../kit/ProductAvatar.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import type { ConversationCenter } from './conversationCenter.ts';
import { useTexts } from './conversationCenterTexts.ts';

interface ConsentScreenProps {
  center: ConversationCenter;
  characterId: CharacterId;
}

/** Asked once, before the first look into the history: whether there shall be one. */
export function ConsentScreen({ center, characterId }: ConsentScreenProps) {
  const texts = useTexts();
  const [asksForImport, setAsksForImport] = useState(false);
  const { loading, error, storage } = center.state;
  const save = () => {
    if (storage?.hasSessionHistory) setAsksForImport(true);
    else void center.setMode('encrypted');
  };

  return (
    <main className="consent">
      <section className="card" aria-labelledby="consent-title">
        <ProductAvatar size="large" characterId={characterId} />
        {asksForImport ? (
          <>
            <h1 id="consent-title">{texts.importTitle}</h1>
            <p>{texts.importBody}</p>
          </>
        ) : (
          <>
            <p className="soft small">{texts.consentEyebrow}</p>
            <h1 id="consent-title">{texts.consentTitle}</h1>
            <p>{texts.consentBody}</p>
            <ul>
              {texts.consentPoints.map((point) => (
                <li key={point}>
                  <UiIcon name="check" size={16} />
                  {point}
                </li>
              ))}
            </ul>
          </>
        )}
        {error && (
          <p className="notice bad" role="alert">
            {formatErrorMessage(error, texts.language)}
          </p>
        )}
        {asksForImport ? (
          <div className="cluster">
            <Button
              look="primary"
              busy={loading}
              disabled={loading}
              onClick={() => void center.setMode('encrypted', true)}
            >
              {loading ? texts.enabling : texts.importCurrent}
            </Button>
            <Button disabled={loading} onClick={() => void center.setMode('encrypted')}>
              {texts.startFresh}
            </Button>
            <Button look="quiet" onClick={() => setAsksForImport(false)}>
              {texts.back}
            </Button>
          </div>
        ) : (
          <div className="cluster">
            <Button look="primary" busy={loading} disabled={loading} onClick={save}>
              {loading ? texts.enabling : texts.enableEncrypted}
            </Button>
            <Button disabled={loading} onClick={() => void center.setMode('session')}>
              {texts.useSession}
            </Button>
          </div>
        )}
        {!asksForImport && <p className="soft small">{texts.privacyFootnote}</p>}
      </section>
    </main>
  );
}
