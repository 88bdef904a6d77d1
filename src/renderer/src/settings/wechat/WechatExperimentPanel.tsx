/*
 * Builds the WeChat settings page and picks its sections by the state that main reports. One
 * WechatChannel is handed to all sections, so the consent, the QR code, the typed number and the
 * last error have a single owner. Buttons call its methods, and the changed channel state or
 * status decides what is shown next. Until a status is known, a disconnected one stands in, which
 * shows the consent section.
 */
import './wechat.css';
import { systemClock } from '../../../../shared/clock.ts';
import { wechatConsentVersion } from '../../../../shared/values.ts';
import type { WechatExperimentStatus } from '../../../../shared/wechat.ts';
import { Button } from '../../kit/Button.tsx';
import { useLive, usePart } from '../../kit/live.ts';
import { UiIcon, type UiIconName } from '../../kit/UiIcon.tsx';
import { bringIntoView } from '../bringIntoView.ts';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { currentTab, feedback, useTexts } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';
import { useKeptFocus } from '../useKeptFocus.ts';
import { ConnectedSections } from './ConnectedSections.tsx';
import { PairingSection } from './PairingSection.tsx';
import { WechatChannel } from './wechatChannel.ts';

export function WechatPage() {
  const { tabs } = useTexts();
  return (
    <Slot id="settings.wechat-experiment" title={tabs.experiments.label}>
      <WechatExperimentPanel />
    </Slot>
  );
}

/** Shown until main has answered. */
const unknown: WechatExperimentStatus = { state: 'disconnected', consentVersion: null, modelReady: false };

/**
 * A state without an entry gets the shield icon and, in the looks below, a plain tag. So a locked
 * connection has the shield on a bad tag, and a pairing looks neutral.
 */
const icons: Partial<Record<WechatExperimentStatus['state'], UiIconName>> = { connected: 'check', error: 'warning' };
const looks: Partial<Record<WechatExperimentStatus['state'], string>> = {
  connected: 'good',
  error: 'bad',
  locked: 'bad',
};

function WechatExperimentPanel() {
  const { wechat: texts } = useTexts();
  const channel = useLive(() => new WechatChannel(settingsApi, systemClock));
  const known = usePart(channel.status, (status) => status);
  // Sections come and go with the state. When the start button has the focus and its section gives
  // way to the QR code, the focus moves to the page's div.
  const focus = useKeptFocus<HTMLDivElement>();
  const { isBusy } = channel.state;
  const status = known ?? unknown;
  const { state, pairingState, connectedAt, modelReady } = status;
  const errorCode = channel.state.errorCode ?? (known === null ? 'UNKNOWN' : !isBusy && status.errorCode);
  // An error splits on connectedAt. Without it there is no connection to end, so the user may
  // agree and try again; with it, the stop button is offered instead.
  const canAgree = state === 'disconnected' || (state === 'error' && !connectedAt);
  // This may hold the text of connectedAt rather than a boolean, and is only tested for being
  // truthy. During a first pairing neither this nor canAgree holds.
  const canStop = state === 'connected' || state === 'locked' || state === 'consent-required' || connectedAt;

  const stop = async () => {
    // A failed stop resolves to false and leaves STOP_FAILED in the channel, which the notice on
    // the page then shows.
    if (await channel.stop()) feedback.flash(texts.stoppedFlash);
  };

  return (
    <div className="page" {...focus}>
      <p className="soft">
        <span className="tag fair">{texts.experimentBadge}</span> {texts.intro}
      </p>
      <Section heading={texts.statusHeading}>
        <p className="cluster" role="status">
          <span className={`tag ${looks[state] ?? ''}`}>
            <UiIcon name={icons[state] ?? 'shield'} size={16} />
            {texts.stateLabels[state]}
          </span>
          {pairingState && texts.pairingLabels[pairingState]}
        </p>
        <div>
          <strong>{texts.modelHeading}</strong>
          <p className="soft">{modelReady ? texts.modelReady : texts.modelMissing}</p>
        </div>
        {!modelReady && (
          <div className="cluster">
            <Button onClick={() => currentTab.select('models')}>{texts.configureModelButton}</Button>
          </div>
        )}
      </Section>
      {errorCode && (
        <p ref={bringIntoView} className="notice bad" role="alert">
          {texts.errors[errorCode]}
        </p>
      )}
      {canAgree && <ConsentSection channel={channel} isRetry={state === 'error'} />}
      {state === 'pairing' && <PairingSection channel={channel} wantsNumber={pairingState === 'verify-required'} />}
      {state === 'connected' && <ConnectedSections channel={channel} status={status} />}
      {canStop && (
        <section className="card">
          <p>{texts.stopExplanation}</p>
          <div className="cluster">
            <Button look="danger" busy={isBusy} disabled={isBusy} onClick={stop}>
              {isBusy ? texts.stoppingButton : texts.stopButton}
            </Button>
          </div>
        </section>
      )}
    </div>
  );
}

/**
 * The button needs the toggle, and pair checks the consent again by itself. Changing the toggle
 * also clears the last error. isRetry changes only the label, and the label for a running action
 * goes before it.
 */
function ConsentSection({ channel, isRetry }: { channel: WechatChannel; isRetry: boolean }) {
  const { wechat: texts } = useTexts();
  const { hasAgreed, isBusy } = channel.state;
  return (
    <Section heading={texts.boundariesHeading}>
      <ul className="steps">
        {texts.boundaries.map((boundary) => (
          <li key={boundary}>{boundary}</li>
        ))}
      </ul>
      <Toggle label={texts.consentLabel} checked={hasAgreed} disabled={isBusy} onChange={channel.agree}>
        {texts.consentVersion(wechatConsentVersion)}
      </Toggle>
      <div className="cluster">
        <Button look="primary" busy={isBusy} disabled={!hasAgreed || isBusy} onClick={channel.pair}>
          {isBusy ? texts.startingButton : isRetry ? texts.retryButton : texts.startButton}
        </Button>
      </div>
    </Section>
  );
}
