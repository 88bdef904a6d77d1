/*
 * Draws the support page: a card with a QR code for each of three contacts that is configured,
 * then the version and update controls. The cards are plain output of the shared `contacts`. The
 * update section reads `appVersion` and `updateStatus` from the shell, while its buttons just send
 * requests through `settingsApi`. The result of a check or download therefore shows up as a new
 * `updateStatus`, not as a return value used here.
 */
import './support.css';
import type { ReactNode } from 'react';
import { contacts } from '../../../../shared/support.ts';
import { Button } from '../../kit/Button.tsx';
import { usePart } from '../../kit/live.ts';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import { appVersion, updateStatus, useTexts } from '../shell.ts';
import { updateStatusText } from './updateStatusText.ts';

/** Contacts, version and updates. */
export function SupportPage() {
  const { support: texts } = useTexts();
  // Any of the three may be empty, and its card is then left out; `VersionSection` is drawn
  // regardless.
  const { stickers, videoChannel, support } = contacts;
  return (
    <>
      {stickers && (
        <ContactCard
          kicker={texts.stickerKicker}
          heading={texts.stickerHeading}
          description={texts.stickerDesc}
          code={{ path: stickers.qrPath, alt: texts.stickerQrAlt, caption: texts.stickerQrCaption }}
        >
          <Button onClick={() => settingsApi.openExternal(stickers.link)}>{texts.stickerPcEntryButton}</Button>
        </ContactCard>
      )}
      {videoChannel && (
        <ContactCard
          kicker={texts.channelsKicker}
          heading={texts.channelsHeading}
          description={texts.channelsDesc}
          code={{ path: videoChannel.qrPath, alt: texts.channelsQrAlt, caption: texts.channelsQrCaption }}
        />
      )}
      {support && (
        <ContactCard
          kicker={texts.humanSupportKicker}
          heading={texts.wechatHeading}
          description={texts.wechatDesc}
          code={{ path: support.qrPath, alt: texts.wechatQrAlt, caption: texts.wechatQrCaption }}
        >
          <p>
            {texts.emailLabel}
            <span className="selectable">{support.email}</span>
          </p>
          <p className="soft small">{texts.wechatSafety}</p>
        </ContactCard>
      )}
      <VersionSection />
    </>
  );
}

interface ContactCardProps {
  kicker: string;
  heading: string;
  description: string;
  /**
   * The QR image: `path` goes straight into `src`, `alt` describes it and `caption` stands below
   * it.
   */
  code: { path: string; alt: string; caption: string };
  /**
   * Placed under the description, beside the code; the video channel card passes none.
   */
  children?: ReactNode;
}

function ContactCard({ kicker, heading, description, code, children }: ContactCardProps) {
  return (
    <Section kicker={kicker} heading={heading}>
      <div className="contact">
        <div>
          <p>{description}</p>
          {children}
        </div>
        <figure>
          <img src={code.path} alt={code.alt} draggable={false} />
          <figcaption className="soft small">{code.caption}</figcaption>
        </figure>
      </div>
    </Section>
  );
}

/**
 * The buttons follow the update state: checking shows as busy, checking and downloading both block
 * another check, and the install button exists only once the state is 'downloaded'.
 */
function VersionSection() {
  const { support: texts } = useTexts();
  const version = usePart(appVersion, (known) => known);
  // Until a status is known, 'idle' stands in, which gives an empty status text and an enabled
  // check button.
  const update = usePart(updateStatus, (known) => known) ?? { state: 'idle' };
  // Taken from a constant, `state` narrows `update` as well, which is what lets `update.percent`
  // be read in the 'downloading' branch below.
  const { state } = update;
  const status = updateStatusText(update, texts);
  // A dash fills in while the version is unknown. The status paragraph stays mounted even when
  // empty, so that screen readers announce a text that appears in it later. The progress bar
  // rounds as the text does: 41.6 gives 42 in both.
  return (
    <Section heading={texts.versionDiagHeading}>
      <div className="cluster">
        <span>{texts.currentVersion(version || '—')}</span>
        <Button
          busy={state === 'checking'}
          disabled={state === 'checking' || state === 'downloading'}
          onClick={() => settingsApi.checkForUpdate()}
        >
          {state === 'checking' ? texts.checkingButton : texts.checkUpdateButton}
        </Button>
        <Button onClick={() => settingsApi.openLogs()}>{texts.openLogsButton}</Button>
        {state === 'downloaded' && (
          <Button look="primary" className="apart" onClick={() => settingsApi.installUpdate()}>
            {texts.restartUpdateButton}
          </Button>
        )}
      </div>
      <p role="status">{status}</p>
      {state === 'downloading' && <progress max={100} value={Math.round(update.percent)} aria-label={status} />}
    </Section>
  );
}
