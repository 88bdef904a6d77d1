import fc from 'fast-check';
import { expect, test } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import type { UpdateStatus } from '../../../../shared/config.ts';
import { idleTossVisual } from '../../../../shared/petWindow.ts';
import type { ProactivePrompt } from '../../../../shared/proactive.ts';
import type { ReminderDelivery, ReminderListItem } from '../../../../shared/reminders.ts';
import type { CharacterId, DockEdge, GuideId } from '../../../../shared/values.ts';
import { Live } from '../../kit/live.ts';
import type { ReminderProposalState } from '../../kit/reminders/reminderProposalFlow.ts';
import { NoticeTeller } from '../agentNotices/noticeTeller.ts';
import { PendingNotices } from '../agentNotices/pendingNotices.ts';
import { BubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import { DesktopConversation } from '../conversation/desktopConversation.ts';
import { SemanticReactions } from '../reactions/semanticReactions.ts';
import { PetReplies } from './petReplies.ts';
import { PetSpeech } from './petSpeech.ts';
import { ReminderDeliveries } from './reminderDeliveries.ts';
import { StandInMain } from './standInMain.fixture.ts';

const delivery = (occurrenceId: string) => ({ occurrenceId, text: occurrenceId }) as ReminderDelivery;

const prompt = (id: string, kind: ProactivePrompt['kind'], expires: number) =>
  ({ id, kind, text: id, expiresAt: new Date(expires).toISOString() }) as ProactivePrompt;

/** A state that the test sets. */
class Told<State> extends Live<State> {
  start = () => () => {};
  tell = (state: State) => this.become(state);
}

class Profile extends Told<{ isLoaded: boolean; petName: string; characterId: CharacterId }> {
  readonly guides: GuideId[] = [];
  get dueGuide() {
    return this.guides[0] ?? null;
  }
  acknowledgeGuide = (guide: GuideId) => {
    this.guides.splice(this.guides.indexOf(guide), 1);
    this.tell({ ...this.state });
  };
}

class Card extends Told<ReminderProposalState> {
  get isOpen() {
    return this.state.interpretation !== null;
  }
  closeCreated = () => this.tell({ ...this.state, created: null });
}

/** The page's classes without its components. */
class Page {
  readonly main = new StandInMain();
  readonly clock = new ManualClock(1_000_000);
  readonly bubbles = new BubbleLifecycle(this.clock);
  readonly conversation = new DesktopConversation({ api: this.main.api, clock: this.clock });
  readonly reminders = new ReminderDeliveries({ api: this.main.api, onCreated() {}, onCompleted() {} });
  readonly replies = new PetReplies({ api: this.main.api, bubbles: this.bubbles, conversation: this.conversation });
  readonly notices = new PendingNotices(this.clock);
  readonly reactions = new SemanticReactions();
  readonly profile = new Profile({ isLoaded: true, petName: 'Moss', characterId: 'mossbell' });
  readonly place = new Told<{ edge: DockEdge }>({ edge: 'free' });
  readonly update = new Told<UpdateStatus | null>({ state: 'idle' });
  readonly card = new Card({ interpretation: null, created: null, openedAt: 0, busy: false, error: null });
  /** Keys of bubbles that were closed or ran out. */
  readonly over = new Set<string>();

  constructor() {
    const { bubbles, conversation, reminders, replies, notices, reactions, profile, place, update, card } = this;
    const pet = new Told({ scene: null, tossVisual: idleTossVisual });
    const speech = new PetSpeech(
      { bubbles, conversation, reminders, notices, reactions, profile, place, update, card, pet },
      { replies, teller: new NoticeTeller(notices, bubbles) },
    );
    for (const machine of [speech, conversation, bubbles, reminders]) machine.start();
  }

  get shown(): string | undefined {
    return this.bubbles.active?.descriptor.sourceKey;
  }

  async settle(): Promise<void> {
    for (let turn = 0; turn < 20; turn++) await Promise.resolve();
  }

  /** One answer of main arrives. */
  async hear(index = 0): Promise<void> {
    this.main.waiting.splice(index % Math.max(1, this.main.waiting.length), 1)[0]?.();
    await this.settle();
  }

  async hearAll(): Promise<void> {
    while (this.main.waiting.length) await this.hear();
  }

  close(): void {
    if (this.shown) this.over.add(this.shown);
    this.bubbles.dismissActive();
  }

  wait(milliseconds: number): void {
    const before = this.shown;
    this.clock.advance(milliseconds);
    if (before && this.shown !== before && this.bubbles.compactProactive?.descriptor.sourceKey !== before) {
      this.over.add(before);
    }
  }
}

const composer = { isOpened: false, close() {} };
let names = 0;
const unique = () => `n${++names}`;

const steps: Record<string, (page: Page) => void | Promise<void>> = {
  say: ({ conversation }) => void conversation.send('hi'),
  stop: ({ conversation }) => conversation.cancel(),
  introduce: ({ conversation }) => conversation.introduce(),
  tap: ({ replies }) => replies.answerTap(composer),
  close: (page) => {
    const kind = page.bubbles.active?.descriptor.kind;
    if (kind && !['thinking', 'streaming', 'personalReminder'].includes(kind)) page.close();
  },
  unfold: ({ bubbles }) => bubbles.expandCompact(),
  read: ({ bubbles }) => bubbles.pause(),
  look: ({ bubbles }) => bubbles.resume(),
  done: ({ reminders }) => void (reminders.first && reminders.answer(reminders.first.occurrenceId, 'complete')),
  grow: ({ main }) => main.grow('word '),
  complete: ({ main }) => void main.end('request-completed'),
  fail: ({ main }) => void main.end('request-failed'),
  chatElsewhere: ({ main }) => void main.begin('desktop'),
  chatOnPhone: ({ main }) => void main.begin('wechat'),
  loseTouch: ({ main }) => void Object.assign(main, { loses: !main.loses }),
  switchOff: ({ main }) => main.switch(false),
  switchOn: ({ main }) => main.switch(true),
  ask: ({ main, clock }) => main.tell('prompt', prompt(unique(), 'conversation_seed', clock.now() + 90_000)),
  muse: ({ main, clock }) => main.tell('prompt', prompt(unique(), 'ambient_line', clock.now() + 60_000)),
  withdraw: ({ main }) => main.tell('prompt', null),
  remind: ({ main }) => {
    main.reminders.push(delivery(unique()));
    main.tell('delivery', { type: 'queue-changed' });
  },
  agent: ({ notices }) =>
    notices.add([{ runtime: 'codex', source: null, session: null, activity: 'ready', eventKey: unique() }]),
  wait: (page) => page.wait(3000),
  waitLong: (page) => page.wait(50_000),
  moveAway: ({ place }) => place.tell({ edge: place.state.edge === 'free' ? 'left' : 'free' }),
};
const step = fc.oneof(
  { weight: 3, arbitrary: fc.constantFrom(...Object.keys(steps)) },
  { weight: 2, arbitrary: fc.nat({ max: 5 }) },
);

test.each([
  ['remind', 'personalReminder'],
  ['tap', 'tap'],
])('what the pet says next takes the place of the news that a reminder was saved: %s', async (step, kind) => {
  const page = new Page();
  await page.hearAll();
  page.card.tell({ ...page.card.state, created: {} as ReminderListItem, openedAt: page.clock.now() });
  await page.settle();
  expect(page.card.state.created).toBeTruthy();
  page.wait(1);
  await steps[step]!(page);
  await page.hearAll();
  expect([page.bubbles.active?.descriptor.kind, page.card.state.created]).toEqual([kind, null]);
});

test('files that are filed are told of also while the pet tells of an earlier error', () => {
  const { replies, bubbles } = new Page();
  for (const fail of [() => replies.reportFailedArchive(), () => replies.reportFailure({ code: 'CHAT_FAILED' })]) {
    fail();
    replies.reportArchive({ folderName: 'Inbox', movedCount: 1, renamedCount: 0, failedCount: 0 });
    expect(bubbles.active?.descriptor.kind).toBe('result');
  }
});

test('what agents have to say waits for the end of a card that would cover it', async () => {
  const page = new Page();
  await page.hearAll();
  page.close();
  const { state } = page.card;
  page.card.tell({ ...state, interpretation: {} as ReminderProposalState['interpretation'] });
  await steps.agent!(page);
  page.wait(3000);
  await page.settle();
  expect(page.shown).toBe(undefined);
  page.card.tell(state);
  await page.settle();
  expect(page.bubbles.active?.descriptor.kind).toBe('agentStatus');
});

test('a newcomer is greeted and shown around, one thing after the other, unless there is something else', async () => {
  const page = new Page();
  const { bubbles, update, profile } = page;
  const shown: unknown[] = [];
  const note = async () => {
    await page.settle();
    shown.push(page.shown ?? null);
  };
  update.tell(null);
  profile.guides.push('first-run', 'brindel-announcement');
  await note();
  update.tell({ state: 'downloaded', version: '2.0' });
  await note();
  for (const _ of ['later', 'close', 'close']) {
    bubbles.dismissActive();
    await note();
  }
  expect(shown).toEqual(['startup:launch', 'update:2.0', 'guide:first-run:1', 'guide:brindel-announcement:1', null]);

  const docked = new Page();
  docked.place.tell({ edge: 'top' });
  docked.update.tell({ state: 'downloaded', version: '2.0' });
  await docked.settle();
  docked.place.tell({ edge: 'free' });
  await docked.settle();
  expect(docked.shown).toBe(undefined);
});

test('whatever happens in whatever order, nothing closed comes back and the chat goes on', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { maxLength: 60, size: 'max' }), async (story) => {
      const page = new Page();
      const { main, conversation, bubbles } = page;
      await page.hear();
      for (const happened of story) {
        if (typeof happened === 'number') await page.hear(happened);
        else await steps[happened]!(page);
        await page.settle();
        const { active, compactProactive, suspendedUpdate } = bubbles.state;
        const keys = [active, compactProactive, suspendedUpdate].flatMap((entry) => entry?.descriptor.sourceKey ?? []);
        expect(new Set(keys).size).toBe(keys.length);
        for (const key of keys) expect(page.over, key).not.toContain(key);
        const { status } = conversation.state;
        const kind = active?.descriptor.kind;
        if (status === 'error' && page.place.state.edge === 'free')
          expect(['error', 'personalReminder']).toContain(kind);
        if (kind === 'thinking' || kind === 'streaming') expect(kind).toBe(status);
        if (status === 'idle' && page.reminders.first) expect(kind).toBe('personalReminder');
      }

      // In the end the user speaks to the pet.
      main.loses = false;
      main.switch(true);
      page.place.tell({ edge: 'free' });
      await page.hearAll();
      main.end('request-completed');
      main.noteSomething();
      await page.hearAll();
      // The pet may learn only now that it has to introduce itself again.
      main.end('request-completed');
      await page.hearAll();
      while (page.reminders.first) {
        void page.reminders.answer(page.reminders.first.occurrenceId, 'complete');
        await page.hearAll();
      }
      const isTaken = conversation.send('Are you there?');
      await page.settle();
      expect(bubbles.active?.descriptor.kind).toBe('thinking');
      await page.hearAll();
      expect(await isTaken).toBe(true);
      main.grow('Always');
      steps.remind!(page);
      await page.hearAll();
      main.end('request-completed');
      await page.settle();
      expect(bubbles.active?.descriptor.kind).toBe('personalReminder');
      steps.done!(page);
      await page.hearAll();
      expect(bubbles.active?.descriptor).toMatchObject({ kind: 'result', about: 'Always' });
    }),
    // The end of a request was lost, and only the first event of the next one shows it.
    { numRuns: 1000, examples: [[['loseTouch', 0, 0, 'say', 0, 'stop', 'loseTouch', 'chatOnPhone']]] },
  );
}, 600_000);
