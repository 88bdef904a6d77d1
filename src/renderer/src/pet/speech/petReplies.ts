import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { AppErrorPayload } from '../../../../shared/errors.ts';
import type { PetTexts } from '../../../../shared/i18n/pet.ts';
import type { DesktopArchiveResult } from '../../../../shared/petWindow.ts';
import type { TapReply } from '../../../../shared/proactive.ts';
import { maxArchiveItems } from '../../../../shared/values.ts';
import type { BubbleTopics, Words } from '../bubbles/bubbleKinds.tsx';
import type { BubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import type { Composer } from '../composer/composer.ts';
import type { DesktopConversation } from '../conversation/desktopConversation.ts';

export const archiveKeyStart = 'desktop-archive:';

export interface PetRepliesGiven {
  api: Pick<PetApi, 'nextTapReply'>;
  bubbles: BubbleLifecycle;
  conversation: DesktopConversation;
}

/** Bubbles that answer something at once: the start, a new pet, a tap, dropped files, a failed text. */
export class PetReplies {
  readonly #given: PetRepliesGiven;
  #taps = 0;
  #archived = 0;
  #identities = 0;
  #failures = 0;
  #nextTapReply: Promise<TapReply | null> | null = null;

  constructor(given: PetRepliesGiven) {
    this.#given = given;
  }

  greetAtStart(identity: BubbleTopics['startup']): void {
    this.#greet('startup:launch', identity);
  }

  greetAs(identity: BubbleTopics['startup']): void {
    this.#identities += 1;
    this.#greet(`identity:${identity.characterId}:${this.#identities}`, identity);
  }

  /** A tap first closes or unfolds what is there. Only when there is nothing, the pet talks. */
  answerTap(composer: Pick<Composer, 'isOpened' | 'close'>): void {
    const { bubbles, conversation } = this.#given;
    const kind = bubbles.active?.descriptor.kind;
    if (kind === 'personalReminder') return;
    if (composer.isOpened) composer.close();
    else if (conversation.state.status !== 'idle') return;
    else if (kind === 'proactiveAmbient' || kind === 'proactiveSeed') bubbles.dismissActive();
    else if (bubbles.compactProactive) bubbles.expandCompact();
    else void this.#smallTalk();
  }

  /** Taps in quick succession share one reply. */
  async #smallTalk(): Promise<void> {
    const { api, bubbles, conversation } = this.#given;
    bubbles.dismissActive();
    conversation.reset();
    this.#taps += 1;
    const tap = this.#taps;
    this.#nextTapReply ??= api
      .nextTapReply()
      .catch(() => null)
      .finally(() => {
        this.#nextTapReply = null;
      });
    const reply = await this.#nextTapReply;
    if (tap !== this.#taps) return;
    bubbles.show({ sourceKey: `tap:${tap}`, kind: 'tap', about: reply });
  }

  reportArchive(result: DesktopArchiveResult): void {
    const isDone = result.movedCount > 0 && result.failedCount === 0;
    this.#sayOfArchive(isDone ? 'result' : 'error', (texts) => archiveText(result, texts));
  }

  reportFailedArchive(): void {
    this.#sayOfArchive('error', ({ desktopArchiveMoveFailed }) => desktopArchiveMoveFailed);
  }

  /** A text could neither be sent nor read as a reminder. */
  reportFailure(error: AppErrorPayload): void {
    this.#failures += 1;
    this.#given.bubbles.show({ sourceKey: `composer-error:${this.#failures}`, kind: 'error', about: error });
  }

  #sayOfArchive(kind: 'result' | 'error', about: Words): void {
    const { bubbles } = this.#given;
    // An error about something earlier would outlast the news that these files are filed.
    if (bubbles.active?.descriptor.kind === 'error') bubbles.dismissActive();
    this.#archived += 1;
    bubbles.show({ sourceKey: archiveKeyStart + this.#archived, kind, about });
  }

  #greet(sourceKey: string, about: BubbleTopics['startup']): void {
    this.#given.bubbles.show({ sourceKey, kind: 'startup', about });
  }
}

function archiveText(
  { folderName, movedCount, renamedCount, failedCount, errorCode }: DesktopArchiveResult,
  texts: PetTexts,
) {
  if (movedCount > 0 && failedCount === 0) return texts.desktopArchiveSuccess(movedCount, folderName, renamedCount);
  if (movedCount > 0) return texts.desktopArchivePartial(movedCount, failedCount, folderName);
  switch (errorCode) {
    case 'TOO_MANY_ITEMS':
      return texts.desktopArchiveTooManyItems(maxArchiveItems);
    case 'DESTINATION_UNAVAILABLE':
      return texts.desktopArchiveDestinationUnavailable(folderName);
    case 'MOVE_FAILED':
      return texts.desktopArchiveMoveFailed;
    default:
      return texts.desktopArchiveInvalidSource;
  }
}
