import { chmodSync, mkdirSync } from 'node:fs';
import { basename, isAbsolute } from 'node:path';
import {
  type ApplicationActionResult,
  type ApplicationActivitySignal,
  type ApplicationRuntimeErrorCode,
  type ApplicationRuntimeId,
  type ApplicationRuntimeOverview,
  applicationRuntimeIds,
} from '../../shared/applicationRuntime.ts';
import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { Inbox } from '../base/inbox.ts';
import type { Log } from '../base/log.ts';
import { statusOf } from '../base/realFile.ts';
import type { ApplicationAdapterAction, ApplicationEventRouter, ApplicationRuntimeAdapter } from './adapter.ts';
import { loggedReasonOf, mendableCauseOf } from './adapterError.ts';
import { ApplicationLink } from './applicationLink.ts';
import { type ApplicationRuntimeEvent, ApplicationRuntimeEventSchema } from './events.ts';
import { applicationEventActivity, applicationOutboxFileName } from './eventTypes.ts';

const applicationProbeIntervalMs = 30_000;
const patienceMs = 5000;

export interface ApplicationRuntimeManagerGiven {
  adapters: Readonly<Record<ApplicationRuntimeId, ApplicationRuntimeAdapter>>;
  /** For applications whose events pass through a plugin first. */
  eventRouters?: Partial<Record<ApplicationRuntimeId, ApplicationEventRouter>>;
  outboxDirectory: string;
  /** Outboxes of applications that can write only to folders of their own. */
  additionalOutboxDirectories?: readonly string[];
  clock: Clock;
  log: Log;
  /** Resolves when the pet is on the screen and the plugins run. Tools are started and events read only after that. */
  mayBegin?: () => Promise<void>;
}

/** Links the user's applications, takes their events and publishes one overview of all. */
export class ApplicationRuntimeManager {
  readonly #given: ApplicationRuntimeManagerGiven;
  readonly #links: Readonly<Record<ApplicationRuntimeId, ApplicationLink>>;
  readonly #outboxes: readonly string[];
  readonly #inbox: Inbox<ApplicationRuntimeEvent>;
  readonly #listeners = new Emitter<{ overview: [ApplicationRuntimeOverview] }>();
  /** Applications whose plugin runs. */
  readonly #ingressRequested = new Set<ApplicationRuntimeId>();
  #activitySignal: ApplicationActivitySignal | null = null;
  #lastPublishedState = '';
  #starting: Promise<void> | undefined;
  #isReady = false;
  #hasFailed = false;
  #hasEnded = false;
  #stopDiscovery: Off | undefined;

  constructor(given: ApplicationRuntimeManagerGiven) {
    const { adapters, clock, log, outboxDirectory, additionalOutboxDirectories = [] } = given;
    this.#given = given;
    this.#outboxes = [...new Set([outboxDirectory, ...additionalOutboxDirectories])];
    if (!this.#outboxes.every(isAbsolute)) throw new Error('Application runtime outbox paths must be absolute');
    const links = applicationRuntimeIds.map((id) => [id, new ApplicationLink(adapters[id], () => clock.now())]);
    this.#links = Object.fromEntries(links);
    this.#inbox = new Inbox({
      folders: this.#outboxes,
      names: applicationOutboxFileName,
      parse: (record) => ApplicationRuntimeEventSchema.parse(record),
      oldestFirst: true,
      refusesLinks: true,
      writtenInPlace: additionalOutboxDirectories,
      onUnusable: (folder, error) =>
        log.logError('applicationRuntime.outboxUnusable', error, { folder: basename(folder) }),
      clock,
      take: (event) => this.#routers[event.source.application]?.routeEvent(event) ?? this.#apply(event),
      onApplied: (event) => this.#setSignal(event),
      onNews: () => this.#emit(),
      onOldNews: () => this.#emit(),
      onInvalid: () => this.#rejectEvent(),
      // Some states change by time alone, for example to "stale".
      onLooked: () => {
        if (this.#isReady && healthStateKey(this.overview()) !== this.#lastPublishedState) this.#emit();
      },
    });
    for (const [application, router] of this.#eachRouter()) {
      router.setEventConsumer((event) => this.#apply(event));
      router.setIngressConsumer((isActive) => this.#setIngressActive(application, isActive));
    }
  }

  /** Resolves after the first discovery. Can be called again after a failure. */
  async initialize(): Promise<ApplicationRuntimeOverview> {
    if (!this.#isReady) {
      this.#hasFailed = false;
      this.#starting ??= this.#start().finally(() => {
        this.#starting = undefined;
        this.#hasFailed = !this.#isReady && !this.#hasEnded;
      });
      await this.#starting;
    }
    return this.overview();
  }

  overview(): ApplicationRuntimeOverview {
    const now = this.#given.clock.now();
    const statuses = applicationRuntimeIds.map((id) => [id, this.#links[id].state.status(now)]);
    return {
      schemaVersion: 1,
      ...(Object.fromEntries(statuses) as Omit<ApplicationRuntimeOverview, 'schemaVersion' | 'activitySignal'>),
      activitySignal: this.#activitySignal && { ...this.#activitySignal },
    };
  }

  subscribe(listener: (overview: ApplicationRuntimeOverview) => void): Off {
    return this.#listeners.on('overview', listener);
  }

  /** Probes all applications again. During the start it returns what is known so far. */
  async refreshDiscovery(emit = true): Promise<ApplicationRuntimeOverview> {
    // Without a usable outbox there are no events, but discovery still works.
    if (this.#hasFailed) await this.initialize().catch(() => this.#probeAll());
    else if (this.#isReady) await this.#probeAll();
    if (emit) this.#emit();
    return this.overview();
  }

  // ------------------------------------------------------------------ what the user can do

  install(application: ApplicationRuntimeId): Promise<ApplicationActionResult> {
    return this.#perform(application, 'install', 'INSTALL_FAILED');
  }

  update(application: ApplicationRuntimeId): Promise<ApplicationActionResult> {
    return this.#perform(application, 'update', 'UPDATE_FAILED');
  }

  uninstall(application: ApplicationRuntimeId): Promise<ApplicationActionResult> {
    return this.#perform(application, 'uninstall', 'UNINSTALL_FAILED');
  }

  selfTest(application: ApplicationRuntimeId): Promise<ApplicationActionResult> {
    return this.#perform(application, 'self-test', 'SELF_TEST_FAILED');
  }

  open(application: ApplicationRuntimeId): Promise<ApplicationActionResult> {
    return this.#perform(application, 'open', 'OPEN_FAILED');
  }

  async shutdown(): Promise<void> {
    this.#isReady = false;
    this.#hasEnded = true;
    this.#stopDiscovery?.();
    await this.#inbox.close();
    for (const [, router] of this.#eachRouter()) {
      router.setEventConsumer(null);
      router.setIngressConsumer(null);
    }
  }

  // -------------------------------------------------------------------------------- the start

  async #start(): Promise<void> {
    await this.#given.mayBegin?.();
    if (this.#hasEnded) return;
    this.#prepareOutboxes();
    await this.#inbox.open();
    await this.#probeAll();
    if (this.#hasEnded) return;
    this.#isReady = true;
    if (!this.#given.eventRouters || this.#ingressRequested.size > 0) this.#startDiscovery();
    this.#emit();
  }

  /** Creates only our own outbox. The others lie among the files of applications, and the inbox skips missing ones. */
  #prepareOutboxes(): void {
    const [own = '', ...others] = this.#outboxes;
    mkdirSync(own, { recursive: true, mode: 0o700 });
    if (!statusOf(own)?.isDirectory()) throw new Error('Application runtime outbox must be a real directory');
    for (const folder of others) {
      try {
        if (statusOf(folder)?.isDirectory()) chmodSync(folder, 0o700);
      } catch {
        // The inbox reports a folder that cannot be used.
      }
    }
  }

  #startDiscovery(): void {
    const { clock } = this.#given;
    this.#stopDiscovery ??= clock.every(applicationProbeIntervalMs, () => void this.refreshDiscovery());
  }

  #setIngressActive(application: ApplicationRuntimeId, isActive: boolean): void {
    if (isActive) this.#ingressRequested.add(application);
    else this.#ingressRequested.delete(application);
    if (!this.#isReady) return;
    // While its plugin was off, probes found nothing.
    if (isActive) void this.#links[application].probe().then(() => this.#emit());
    if (this.#ingressRequested.size > 0) this.#startDiscovery();
    else {
      this.#stopDiscovery?.();
      this.#stopDiscovery = undefined;
    }
  }

  /** Does not wait longer than `patienceMs` for a tool that hangs. Its answer is published when it comes. */
  async #probeAll(): Promise<void> {
    const answers = Promise.all(Object.values(this.#links).map((link) => link.probe()));
    await new Promise<void>((resolve) => {
      let isLate = false;
      const calm = this.#given.clock.after(patienceMs, () => {
        isLate = true;
        resolve();
      });
      void answers.then(() => {
        calm();
        resolve();
        if (isLate) this.#emit();
      });
    });
  }

  // ----------------------------------------------------------------------- events and actions

  get #routers(): Partial<Record<ApplicationRuntimeId, ApplicationEventRouter>> {
    return this.#given.eventRouters ?? {};
  }

  #eachRouter() {
    return Object.entries(this.#routers) as [ApplicationRuntimeId, ApplicationEventRouter][];
  }

  #apply(event: ApplicationRuntimeEvent): boolean {
    return this.#links[event.source.application].state.apply(event);
  }

  /** Each event is published with its own signal, also when several come together. */
  #setSignal({ eventId, source, session, type, outcome }: ApplicationRuntimeEvent): void {
    if (type.startsWith('runtime.')) return;
    this.#activitySignal = {
      eventId,
      application: source.application,
      sessionId: session.sessionId,
      eventType: type,
      outcome,
      activity: applicationEventActivity(type),
    };
  }

  /** Marks all applications, since an invalid file does not tell whose it is. Only the first one is published. */
  #rejectEvent(): void {
    const isNews = Object.values(this.#links).map(({ state }) => state.markInvalid());
    if (isNews.includes(true)) this.#emit();
  }

  async #perform(
    application: ApplicationRuntimeId,
    action: Exclude<ApplicationAdapterAction, 'probe'>,
    errorCode: ApplicationRuntimeErrorCode,
  ): Promise<ApplicationActionResult> {
    try {
      await this.#links[application].perform(action, errorCode);
    } catch (error) {
      const reason = loggedReasonOf(error);
      this.#given.log.logInfo('applicationRuntime.actionFailed', { application, action, reason });
      this.#emit();
      return { ok: false, overview: this.overview(), errorCode: mendableCauseOf(error) ?? errorCode };
    }
    this.#emit();
    return { ok: true, overview: this.overview() };
  }

  #emit(): void {
    if (this.#hasEnded) return;
    const overview = this.overview();
    this.#lastPublishedState = healthStateKey(overview);
    this.#listeners.emit('overview', overview);
  }
}

/** The parts of the overview that change by time alone. */
function healthStateKey(overview: ApplicationRuntimeOverview): string {
  const keys = applicationRuntimeIds.map((id) => {
    const { instance, eventHealth, restartRequired } = overview[id];
    return [id, instance, eventHealth, restartRequired].join(':');
  });
  return keys.join('|');
}
