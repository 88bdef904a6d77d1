/*
 * Shows the QR image that the channel holds, or a warning icon while there is none, next to a
 * button that asks for a new code. When a number is wanted, a form is added whose text lives in
 * the channel: typing goes through typeVerifyCode, which cleans it, and submitting calls verify,
 * which sends what is stored.
 */
import { Button } from '../../kit/Button.tsx';
import { UiIcon } from '../../kit/UiIcon.tsx';
import { bringIntoView } from '../bringIntoView.ts';
import { Section } from '../Section.tsx';
import { useTexts } from '../shell.ts';
import type { WechatChannel } from './wechatChannel.ts';

/** The QR code for the phone, and the field for the number that WeChat may ask for afterwards. */
export function PairingSection({ channel, wantsNumber }: { channel: WechatChannel; wantsNumber: boolean }) {
  const { wechat: texts } = useTexts();
  // The image is null while a new code is being fetched, and also when the page was opened during
  // a running pairing, because it comes only with the answer to a pairing request and not with the
  // status.
  const { qrImage, isBusy } = channel.state;
  return (
    <Section heading={texts.qrHeading}>
      <div className="pairing">
        {qrImage ? (
          <img ref={bringIntoView} src={qrImage} alt={texts.qrAlt} draggable={false} />
        ) : (
          <div className="no-code">
            <UiIcon name="warning" size={40} />
          </div>
        )}
        <div>
          <p className="soft">{texts.qrHint}</p>
          {wantsNumber && <VerifyForm channel={channel} />}
          <Button disabled={isBusy} onClick={channel.pair}>
            {texts.regenerateButton}
          </Button>
        </div>
      </div>
    </Section>
  );
}

function VerifyForm({ channel }: { channel: WechatChannel }) {
  const { wechat: texts } = useTexts();
  const { verifyCode, isWaitingForPhone } = channel.state;
  // While the channel still polls, verify would return without sending the number, so sending has
  // to wait until the polling has ended.
  const canVerify = verifyCode !== '' && !isWaitingForPhone;
  return (
    <form
      ref={bringIntoView}
      className="verify"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and reload the page.
        event.preventDefault();
        if (canVerify) void channel.verify();
      }}
    >
      <label className="field">
        {texts.verifyHeading}
        <input
          className="input"
          inputMode="numeric"
          autoComplete="one-time-code"
          placeholder={texts.verifyPlaceholder}
          value={verifyCode}
          onChange={({ target }) => channel.typeVerifyCode(target.value)}
        />
        <span className="hint">{texts.verifyHint}</span>
      </label>
      <Button type="submit" look="primary" disabled={!canVerify}>
        {texts.verifyButton}
      </Button>
    </form>
  );
}
