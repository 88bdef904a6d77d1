/*
 * Shows the settings page for chat history, choosing by the state of one plugin slot between
 * nothing, the storage card, a way to the plugin's card and the general slot view. The storage
 * card follows the status from main as a live value, has `describeStorage` put it into words and
 * picks its buttons from the same status. Buttons that change the storage go through `run`, which
 * disables the buttons, reports through the shared `feedback` and reloads `stored` and the status
 * before a success is told.
 */
import { useState } from 'react';
import type { ConversationFailure } from '../../../../shared/conversation.ts';
import { Button } from '../../kit/Button.tsx';
import { formatErrorMessage } from '../../kit/errorMessages.ts';
import { useLive } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { useSurfaces } from '../plugins/useSurfaces.ts';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { currentTab, feedback, stored, useTexts } from '../shell.ts';
import { describeStorage, type StorageText } from './storageText.ts';

const slotId = 'settings.conversation-center';

export function HistoryPage() {
  const { history: texts } = useTexts();
  const { state, definition } = useSurfaces()(slotId);
  // Nothing is drawn until the slot settles, so neither the card nor the switched-off notice
  // flickers past.
  if (state === 'loading' || state === 'changing') return null;
  // The card talks to `settingsApi` itself and takes nothing from the slot, so it also serves
  // while the slot is 'unavailable'.
  if (state === 'active' || state === 'unavailable') return <LocalHistory />;
  if (state === 'disabled' || state === 'missing') return <ChatOff pluginId={definition.pluginId} />;
  return (
    <Slot id={slotId} title={texts.heading}>
      {null}
    </Slot>
  );
}

/** The history belongs to the chat's plugin: while that is off, there is only the way to switch it on. */
function ChatOff({ pluginId }: { pluginId: string }) {
  const { history: texts } = useTexts();
  return (
    <Section heading={texts.chatOffHeading} hint={texts.chatOffHint}>
      <div className="cluster">
        <Button onClick={() => currentTab.showPlugin(pluginId)}>{texts.openPluginCenter}</Button>
      </div>
    </Section>
  );
}

/** Asks again on chat events: free chat starts last, and may wait until the user has unlocked the keyring. */
const followStorage = () =>
  new MainValue({
    ask: settingsApi.getConversationStorageStatus,
    listen: (_, askAgain) =>
      settingsApi.onConversationEvent(({ type }) => {
        // These two types are left out, so a streamed answer does not ask main for the status
        // again with each chunk.
        if (type !== 'request-chunk' && type !== 'active-conversation-changed') askAgain();
      }),
  });

function LocalHistory() {
  const { history: texts, genericError, language } = useTexts();
  const storage = useLive(followStorage);
  const known = storage.state ?? null;
  // One flag for the whole card: while an action runs, all of its buttons are disabled.
  const [isBusy, setIsBusy] = useState(false);
  const { status, detail, stats, badge, look } = describeStorage(known, texts);
  // While `known` is still null, both flags are false, so the card starts with the plain enable
  // button and without the offer to import.
  const isSaving = known?.mode === 'encrypted';
  const hasSessionHistory = known?.hasSessionHistory ?? false;

  /** Runs an action and flashes its text, or none when `success` returns false because the user has cancelled. */
  const run = async <Answer extends { ok: true }>(
    action: () => Promise<Answer | ConversationFailure>,
    success: (answer: Answer) => string | false,
  ) => {
    setIsBusy(true);
    // `attempt` catches what the action throws, so the busy flag is also cleared after a failure.
    await feedback.attempt(genericError, async () => {
      const answer = await action();
      if (answer.ok) {
        // Awaited before the text is returned, so the toast comes after both have been asked
        // again. A rejection here would show `genericError`, although the action itself had
        // succeeded.
        await Promise.all([stored.reload(), storage.ask()]);
        return success(answer);
      }
      // A refusal comes back as an answer and is not thrown, so its message is set here. Returning
      // false then keeps `attempt` from flashing, which would clear this error.
      feedback.setError(formatErrorMessage(answer.error, language));
      return false;
    });
    setIsBusy(false);
  };

  // The main button passes `hasSessionHistory`, so an import is requested only when there is
  // something to import; the second button passes false to start without it.
  const enable = (importCurrentSession: boolean) =>
    run(
      () => settingsApi.setConversationMode({ mode: 'encrypted', importCurrentSession }),
      () => texts.enabledFlash,
    );
  // `isSaving` is the value from the render that was clicked, so it still tells the earlier mode
  // after `run` has refreshed the status. The text appears only for a change from saving to
  // session.
  const stop = () =>
    run(
      settingsApi.disableConversationHistory,
      (answer) => isSaving && answer.storage.mode === 'session' && texts.disabledFlash,
    );
  // An answer with another status ends without a text, since `attempt` flashes nothing for false.
  const clear = () =>
    run(
      settingsApi.disableAndClearConversationHistory,
      (answer) => answer.status === 'disabled-and-cleared' && texts.clearedFlash,
    );

  return (
    <Section heading={texts.heading} hint={texts.privacySummary}>
      <div className="storage" data-state={look}>
        <div className="row">
          <div>
            <span className="soft small">{texts.statusLabel}</span>
            <p>
              <strong>{status}</strong>
            </p>
          </div>
          <span className={`tag ${looks[look]}`}>{badge}</span>
        </div>
        <p>{detail}</p>
        {stats && <p className="soft small">{stats}</p>}
      </div>
      <div className="cluster">
        {!isSaving && (
          <Button look="primary" busy={isBusy} disabled={isBusy} onClick={() => enable(hasSessionHistory)}>
            {isBusy ? texts.saving : hasSessionHistory ? texts.enableAndImportButton : texts.enableButton}
          </Button>
        )}
        {!isSaving && hasSessionHistory && (
          <Button disabled={isBusy} onClick={() => enable(false)}>
            {texts.enableFreshButton}
          </Button>
        )}
        {isSaving && (
          <Button busy={isBusy} disabled={isBusy} onClick={stop}>
            {isBusy ? texts.saving : texts.stopSavingButton}
          </Button>
        )}
        {(isSaving || known?.archiveState !== 'none') && (
          <Button look="danger" disabled={isBusy} onClick={clear}>
            {isSaving ? texts.stopAndClearButton : texts.clearAllHistoryButton}
          </Button>
        )}
        <Button className="apart" disabled={isBusy} onClick={() => settingsApi.openConversation()}>
          {texts.openCenterButton}
        </Button>
      </div>
      {!isSaving && hasSessionHistory && <p className="soft small">{texts.enableFreshHint}</p>}
    </Section>
  );
}

/**
 * Class added to the badge: 'locked' gives `tag bad`, while 'plain' leaves just `tag`.
 */
const looks: Readonly<Record<StorageText['look'], string>> = { ready: 'good', locked: 'bad', plain: '' };
