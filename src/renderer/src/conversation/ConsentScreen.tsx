import { type ReactNode, useId, useState } from 'react';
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

/** Asks once, before the history is opened for the first time, whether chats may be stored. */
export function ConsentScreen({ center, characterId }: ConsentScreenProps) {
  const texts = useTexts();
  const [asksForImport, setAsksForImport] = useState(false);
  const { loading, storage } = center.state;
  const shared = { center, characterId };

  if (asksForImport) {
    return (
      <Question {...shared} title={texts.importTitle} body={<p>{texts.importBody}</p>} footnote={texts.startFreshHint}>
        <Button look="primary" busy={loading} disabled={loading} onClick={() => void center.setMode('encrypted', true)}>
          {loading ? texts.enabling : texts.importCurrent}
        </Button>
        <Button disabled={loading} onClick={() => void center.setMode('encrypted')}>
          {texts.startFresh}
        </Button>
        <Button look="quiet" onClick={() => setAsksForImport(false)}>
          {texts.back}
        </Button>
      </Question>
    );
  }

  const save = () => {
    if (storage?.hasSessionHistory) setAsksForImport(true);
    else void center.setMode('encrypted');
  };
  const body = (
    <>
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
  );
  return (
    <Question
      {...shared}
      eyebrow={texts.consentEyebrow}
      title={texts.consentTitle}
      body={body}
      footnote={texts.privacyFootnote}
    >
      <Button look="primary" busy={loading} disabled={loading} onClick={save}>
        {loading ? texts.enabling : texts.enableEncrypted}
      </Button>
      <Button disabled={loading} onClick={() => void center.setMode('session')}>
        {texts.useSession}
      </Button>
    </Question>
  );
}

interface QuestionProps extends ConsentScreenProps {
  eyebrow?: string;
  title: string;
  body: ReactNode;
  footnote?: string;
  /** The buttons. */
  children: ReactNode;
}

function Question({ center, characterId, eyebrow, title, body, footnote, children }: QuestionProps) {
  const { language } = useTexts();
  const { error } = center.state;
  const titleId = useId();
  return (
    <main className="consent">
      <section className="card" aria-labelledby={titleId}>
        <ProductAvatar size="large" characterId={characterId} />
        {eyebrow && <p className="soft small">{eyebrow}</p>}
        <h1 id={titleId}>{title}</h1>
        {body}
        {error && (
          <p className="notice bad" role="alert">
            {formatErrorMessage(error, language)}
          </p>
        )}
        <div className="cluster">{children}</div>
        {footnote && <p className="soft small">{footnote}</p>}
      </section>
    </main>
  );
}
