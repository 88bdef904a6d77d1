import type { ReactNode } from 'react';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { usePart } from '../../kit/live.ts';
import { Section } from '../Section.tsx';
import { NativePetStatusChip } from './NativePetStatusChip.tsx';
import { verificationText } from './NativePetSurfaces.tsx';
import type { NativePetPartProps } from './nativePets.ts';
import { nativePetTexts, withName } from './nativePetTexts.ts';
import { Outcome } from './Outcome.tsx';

/** ChatGPT Web takes pets only by hand, so three steps guide the user. */
export function WebPetSection({ natives, pets }: NativePetPartProps) {
  const { language } = useLanguage();
  const texts = nativePetTexts[language];
  const isBusy = usePart(natives.actions, ({ running }) => running !== null);
  const { webStep } = natives.state;
  const surface = pets.surfaces.chatgpt_web;
  const { available } = pets.webAsset;
  const isSeen = surface.verification === 'verified' || webStep > 2;

  const step = (index: number, label: string, button: ReactNode, isDone = webStep > index) => (
    <li
      data-state={isDone ? 'done' : webStep === index ? 'current' : undefined}
      aria-current={webStep === index && !isDone ? 'step' : undefined}
    >
      <span>{label}</span>
      {button}
    </li>
  );
  const look = (index: number) => (webStep === index ? 'primary' : undefined);
  return (
    <Section kicker="Web" heading={texts.web} hint={withName(texts.webHint, pets.package.displayName)}>
      <p className="soft small">{texts.webStepsHint}</p>
      <ol className="web-steps">
        {step(
          0,
          texts.webStepExport,
          <Button look={look(0)} disabled={isBusy || !available} onClick={natives.exportWeb}>
            {texts.exportWeb}
          </Button>,
        )}
        {step(
          1,
          texts.webStepOpen,
          <Button look={look(1)} disabled={isBusy} onClick={natives.openWeb}>
            {texts.openWeb}
          </Button>,
        )}
        {step(
          2,
          texts.webStepConfirm,
          isSeen ? (
            <NativePetStatusChip text={texts.verified} tone="success" />
          ) : (
            <Button
              look={look(2)}
              disabled={isBusy || !available || webStep < 2}
              onClick={() => natives.confirm('chatgpt_web')}
            >
              {texts.confirmVisible}
            </Button>
          ),
          isSeen,
        )}
      </ol>
      <details className="fold">
        <summary>{texts.surfaceDetails}</summary>
        <div className="cluster">
          <NativePetStatusChip text={texts.remoteUnknown} />
          <NativePetStatusChip text={texts[verificationText(surface)]} />
          {available && <NativePetStatusChip text={texts.exportReady} />}
        </div>
      </details>
      <Outcome natives={natives} section="web" />
    </Section>
  );
}
