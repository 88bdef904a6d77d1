/*
 * Answers the conversation requests that need more than a plain hand-over to the feature, such as
 * a check, a confirmation or a save dialog. Where a handler asks the user, the feature is told to
 * change or write something only after a yes, and a declined question counts as a success with
 * nothing changed. Failures foreseen here come back as `ok: false` with a code instead of being
 * thrown. Dialog texts and the state of the conversation are read anew during each call, as
 * nothing is kept between calls.
 */
import type { conversationChannels } from '../../shared/channels/conversation.ts';
import type { ConversationFailure } from '../../shared/conversation.ts';
import type { AppErrorCode } from '../../shared/errors.ts';
import { type AppTexts, appTexts } from '../../shared/i18n/app.ts';
import { petTexts } from '../../shared/i18n/pet.ts';
import type { Desktop, DesktopWindow } from '../../shell/desktop.ts';
import { errorCodeOf } from '../base/codedError.ts';
import type { Log } from '../base/log.ts';
import type { ConfigStore } from '../config/configStore.ts';
import type { FeatureHandles } from '../ports/table.ts';
import { confirmDialog } from '../windows/confirmDialog.ts';
import type { OwnHandlersOf } from './passedCalls.ts';

/**
 * Each name is the stem of three texts: `clearHistory` leads to `clearHistoryTitle`,
 * `clearHistoryMessage` and `clearHistoryConfirm`. A new warning therefore needs all three in
 * `AppTexts`.
 */
type Warning =
  | 'clearHistory'
  | 'exportConversation'
  | 'temporaryFallback'
  | 'disableHistory'
  | 'disableAndClearHistory'
  | 'clearAllHistory';

const refusal = (code: AppErrorCode): ConversationFailure => ({ ok: false, error: { code } });

/**
 * A thrown value that is no `Error`, or an `Error` without a `code`, counts as some other failure,
 * so the callers fall back to their general code.
 */
const isNotFound = (error: unknown) => error instanceof Error && 'code' in error && error.code === 'not-found';

export function conversationCalls(given: {
  dialog: Desktop['dialog'];
  config: ConfigStore;
  features: FeatureHandles;
  log: Log;
}): OwnHandlersOf<typeof conversationChannels> {
  const { dialog, config, features, log } = given;
  const { conversation, personalReminders } = features;

  // A function and not a constant, so that a dialog follows a language chosen after the handlers
  // were built.
  const texts = (): AppTexts => appTexts[config.resolveEffectiveLanguage()];
  const confirm = (window: DesktopWindow, title: string, message: string, confirmLabel: string) =>
    confirmDialog(dialog, window, { title, message, confirmLabel, cancelLabel: texts().actionCancel });
  const confirmWarning = (window: DesktopWindow, warning: Warning) =>
    confirm(window, texts()[`${warning}Title`], texts()[`${warning}Message`], texts()[`${warning}Confirm`]);

  /** Some warnings speak of saving, which is done only in the encrypted mode. */
  const warningFor = async (encrypted: Warning): Promise<Warning> =>
    (await conversation.getStorageStatus()).mode === 'encrypted' ? encrypted : 'clearAllHistory';

  /** The answer when the user has declined. */
  const unchanged = async () => ({
    ok: true as const,
    snapshot: await conversation.getSnapshot(),
    storage: await conversation.getStorageStatus(),
  });

  return {
    'conversation:isAvailable': () => conversation.isAvailable(),

    async 'conversation:send'({ role }, { text, conversationId, proactivePromptId, reminderBypassToken }) {
      // The pet speaks in the active conversation, and only the pet answers what it said of its own accord.
      if (role === 'pet' ? conversationId : proactivePromptId) return refusal('REMINDER_INVALID_REQUEST');
      // Reminders must agree before the text goes on, so a refused text never reaches
      // `conversation.send`.
      if (!(await personalReminders.authorizeChatSend(text, role, reminderBypassToken))) {
        return refusal('REMINDER_INVALID_REQUEST');
      }
      // Spreading `undefined` adds no key, so an absent id is left out of the options altogether
      // instead of being passed as `undefined`.
      return conversation.send(text, {
        ...(conversationId && { conversationId }),
        ...(proactivePromptId && { proactivePromptId }),
      });
    },
    'conversation:introduce': () =>
      conversation.introduce(petTexts[config.resolveEffectiveLanguage()].introducePrompt(config.getShownPetName())),

    async 'conversation:delete'({ window }, { conversationId }) {
      // Only a request running in this very conversation blocks its deletion; one running in
      // another does not. The calls that touch the whole history ask `isBusy()` instead.
      const { activeRequest } = await conversation.getSnapshot();
      if (activeRequest?.conversationId === conversationId) return refusal('CHAT_BUSY');
      let title: string | null;
      try {
        // Fetched before the question because the question quotes the title, and so that a
        // conversation that is gone is reported without asking the user first.
        title = await conversation.getConversationTitle(conversationId);
      } catch (error) {
        return refusal(isNotFound(error) ? 'CONVERSATION_NOT_FOUND' : 'HISTORY_DELETE_FAILED');
      }
      const { deleteConversationTitle, deleteConversationMessage, deleteConversationConfirm } = texts();
      // A missing title and a blank one both end as the dash: `'  '` trims to an empty string,
      // which `||` replaces, where `??` would keep it.
      const message = deleteConversationMessage(title?.trim() || '—');
      if (await confirm(window, deleteConversationTitle, message, deleteConversationConfirm)) {
        return conversation.deleteConversation(conversationId);
      }
      return { ok: true, status: 'cancelled', snapshot: await conversation.getSnapshot() };
    },

    async 'conversation:exportMarkdown'({ window }, { conversationId }) {
      let suggestedFileName: string;
      try {
        // The file name is needed for the save dialog, and looking it up first also reports a
        // missing conversation before a dialog opens.
        ({ suggestedFileName } = await conversation.getExportMetadata(conversationId));
      } catch (error) {
        return refusal(isNotFound(error) ? 'CONVERSATION_NOT_FOUND' : 'HISTORY_EXPORT_FAILED');
      }
      if (!(await confirmWarning(window, 'exportConversation'))) return { ok: true, status: 'cancelled' };
      const destination = await dialog.showSaveDialog(window, {
        defaultPath: suggestedFileName,
        filters: [{ name: 'Markdown', extensions: ['md'] }],
      });
      // No destination means that the save dialog was dismissed, which gets the same answer as
      // declining the warning.
      if (!destination) return { ok: true, status: 'cancelled' };
      try {
        await conversation.exportMarkdown(conversationId, destination);
        return { ok: true, status: 'exported' };
      } catch (error) {
        // The error itself may name the file, which is usually called after the user's first message.
        const errorCode = 'HISTORY_EXPORT_FAILED';
        // The logged error is a new one that carries the constant code as its message; of the
        // original, only its code is passed on.
        log.logError('conversation.exportFailed', new Error(errorCode), { code: errorCodeOf(error) });
        return refusal(errorCode);
      }
    },

    async 'conversation:clearAll'({ window }) {
      if (conversation.isBusy()) return refusal('CHAT_BUSY');
      // The storage mode is looked up before the dialog opens: `encrypted` shows the
      // `clearHistory` texts, every other mode those of `clearAllHistory`.
      if (await confirmWarning(window, await warningFor('clearHistory'))) return conversation.clearAll();
      return { ...(await unchanged()), status: 'cancelled' };
    },
    async 'conversation:useTemporaryFallback'({ window }) {
      if (await confirmWarning(window, 'temporaryFallback')) return conversation.useTemporaryFallback();
      return { ok: true, status: 'cancelled' };
    },
    async 'conversation:disable'({ window }) {
      if (conversation.isBusy()) return refusal('CHAT_BUSY');
      if (await confirmWarning(window, 'disableHistory')) return conversation.disablePreservingHistory();
      // There is no `status` here, unlike in the clearing calls; the returned storage status shows
      // the page that saving is as it was.
      return unchanged();
    },
    async 'conversation:disableAndClear'({ window }) {
      if (conversation.isBusy()) return refusal('CHAT_BUSY');
      if (await confirmWarning(window, await warningFor('disableAndClearHistory')))
        return conversation.disableAndClear();
      return { ...(await unchanged()), status: 'cancelled' };
    },
  };
}
