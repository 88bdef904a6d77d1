/*
 * Shows the totals of the run and the numbers of the latest cycle, each only when the status has
 * them, and then a card for pairing again. Both blocks of numbers go through Counts, which leaves
 * out tags with nothing to tell. The card works in two steps: its first button only sets
 * isAskingToPairAgain on the channel, and the confirm button that then appears starts the new
 * pairing.
 */
import type { Language } from '../../../../shared/values.ts';
import type { WechatCycleSummary, WechatExperimentStatus } from '../../../../shared/wechat.ts';
import { Button } from '../../kit/Button.tsx';
import { Section } from '../Section.tsx';
import { useTexts } from '../shell.ts';
import type { WechatChannel } from './wechatChannel.ts';

/** Message counts, and the button to pair with another WeChat account. */
export function ConnectedSections({ channel, status }: { channel: WechatChannel; status: WechatExperimentStatus }) {
  const { wechat: texts, language } = useTexts();
  const { runTotals, lastCycle } = status;
  return (
    <>
      <Section heading={texts.heading} hint={texts.connectedHint} />
      <Section heading={texts.probeHeading} hint={texts.probeHint}>
        {runTotals && (
          <div className="counts">
            <h3>{texts.probeRunHeading}</h3>
            <p className="soft small">{texts.probeRunHint}</p>
            <Counts summary={runTotals} hasModelReplies />
          </div>
        )}
        {lastCycle && (
          <div className="counts">
            <h3>{texts.probeLatestHeading}</h3>
            <time className="soft small" dateTime={lastCycle.completedAt}>
              {texts.probeCompletedAt(formatTime(lastCycle.completedAt, language))}
            </time>
            <Counts summary={lastCycle} hasModelReplies={lastCycle.modelReplies > 0} />
          </div>
        )}
      </Section>
      <PairAgain channel={channel} />
    </>
  );
}

/**
 * Received and replied are shown even at 0, guidance replies and uncertain deliveries from 1 on.
 * Model replies are up to the caller: the run totals show them even at 0, the latest cycle only
 * when there were some.
 */
function Counts({ summary, hasModelReplies }: { summary: WechatCycleSummary; hasModelReplies: boolean }) {
  const { wechat: texts } = useTexts();
  const { received, replied, modelReplies, guidanceReplies, deliveryUncertain } = summary;
  return (
    <p className="cluster">
      <span className="tag">{texts.probeReceived(received)}</span>
      <span className="tag">{texts.probeReplied(replied)}</span>
      {hasModelReplies && <span className="tag">{texts.probeModel(modelReplies)}</span>}
      {guidanceReplies > 0 && <span className="tag">{texts.probeGuidance(guidanceReplies)}</span>}
      {deliveryUncertain > 0 && <span className="tag fair">{texts.probeUncertain(deliveryUncertain)}</span>}
    </p>
  );
}

/**
 * The channel holds the open question, not this component. It is closed by cancelling, by a new
 * code that has arrived, or by a successful stop. When pairing again fails it stays open, so the
 * user can confirm once more.
 */
function PairAgain({ channel }: { channel: WechatChannel }) {
  const { wechat: texts } = useTexts();
  const { isAskingToPairAgain, isBusy } = channel.state;
  if (!isAskingToPairAgain) {
    return (
      <section className="card">
        <div className="cluster">
          <Button onClick={() => channel.askToPairAgain(true)}>{texts.rePairButton}</Button>
        </div>
      </section>
    );
  }
  return (
    <Section heading={texts.rePairHeading} hint={texts.rePairExplanation}>
      <div className="cluster">
        <Button look="danger" busy={isBusy} disabled={isBusy} onClick={channel.pairAgain}>
          {texts.rePairConfirmButton}
        </Button>
        <Button disabled={isBusy} onClick={() => channel.askToPairAgain(false)}>
          {texts.rePairCancelButton}
        </Button>
      </div>
    </Section>
  );
}

/**
 * Gives the time of day in the local time zone, without the date: five past nine and three seconds
 * reads 09:05:03 in Chinese. A text that Date cannot parse comes back unchanged instead of as
 * "Invalid Date".
 */
function formatTime(moment: string, language: Language): string {
  const time = new Date(moment);
  if (Number.isNaN(time.getTime())) return moment;
  const twoDigits = { hour: '2-digit', minute: '2-digit', second: '2-digit' } as const;
  return time.toLocaleTimeString(language === 'zh' ? 'zh-CN' : 'en', twoDigits);
}
