import type { RestScreenState } from '../../shared/restScreen.ts';

export type RestScreenEvent =
  | 'enter-requested'
  | 'enter-completed'
  | 'enter-failed'
  | 'exit-requested'
  | 'exit-completed'
  | 'system-locked'
  | 'system-unlocked';

const transitions: Record<RestScreenState, Partial<Record<RestScreenEvent, RestScreenState>>> = {
  inactive: { 'enter-requested': 'entering' },
  entering: { 'enter-completed': 'active', 'enter-failed': 'inactive' },
  active: { 'exit-requested': 'exiting', 'system-locked': 'suspended' },
  suspended: { 'exit-requested': 'exiting', 'system-unlocked': 'active' },
  exiting: { 'exit-completed': 'inactive' },
};

/** An event that does not fit the state changes nothing. */
export const restScreenTransition = (state: RestScreenState, event: RestScreenEvent): RestScreenState =>
  transitions[state][event] ?? state;

export interface RestScreenControllerGiven {
  /** Returns whether the pet was visible. */
  captureAndHidePet(): boolean;
  restorePet(wasVisible: boolean): void;
  createWindows(onWindowLost: () => void): Promise<void>;
  destroyWindows(): Promise<void>;
  hideWindows(): void;
  showWindows(): void;
  reportError?(error: unknown): void;
}

/** Shows the rest screen and takes it away. Whatever fails, no window stays and the pet comes back. */
export class RestScreenController {
  readonly #given: RestScreenControllerGiven;
  #state: RestScreenState = 'inactive';
  #petWasVisible = false;
  /** Something that happened during the opening, after which the windows are of no use. */
  #mishap: Error | undefined;

  constructor(given: RestScreenControllerGiven) {
    this.#given = given;
  }

  getState(): RestScreenState {
    return this.#state;
  }

  async toggle(): Promise<RestScreenState> {
    return this.#state === 'inactive' ? this.enter() : this.exit();
  }

  async enter(): Promise<RestScreenState> {
    if (this.#state !== 'inactive') return this.#state;
    this.#apply('enter-requested');
    this.#mishap = undefined;
    // If hiding the pet fails halfway, it must come back.
    this.#petWasVisible = true;
    try {
      this.#petWasVisible = this.#given.captureAndHidePet();
      await this.#given.createWindows(() => void this.handleWindowFailure());
      if (this.#mishap) throw this.#mishap;
      this.#apply('enter-completed');
    } catch (error) {
      this.#report(this.#mishap ?? error);
      await this.#clearAway();
      this.#apply('enter-failed');
    }
    return this.#state;
  }

  async exit(): Promise<RestScreenState> {
    if (this.#state !== 'active' && this.#state !== 'suspended') return this.#state;
    this.#apply('exit-requested');
    await this.#clearAway();
    return this.#apply('exit-completed');
  }

  async systemLocked(): Promise<RestScreenState> {
    if (this.#state !== 'active') return this.#state;
    return this.#change('system-locked', () => this.#given.hideWindows());
  }

  async systemUnlocked(): Promise<RestScreenState> {
    if (this.#state !== 'suspended') return this.#state;
    return this.#change('system-unlocked', () => this.#given.showWindows());
  }

  async handleWindowFailure(): Promise<RestScreenState> {
    const failure = new Error('陪伴休息屏窗口异常退出');
    if (this.#state === 'entering') this.#mishap = failure;
    if (this.#state !== 'active' && this.#state !== 'suspended') return this.#state;
    this.#report(failure);
    return this.exit();
  }

  /** The windows no longer fit the displays: the way out could lie outside them. */
  async handleDisplayChange(): Promise<RestScreenState> {
    if (this.#state === 'entering') this.#mishap = new Error('The displays changed while the rest screen opened');
    return this.exit();
  }

  #apply(event: RestScreenEvent): RestScreenState {
    this.#state = restScreenTransition(this.#state, event);
    return this.#state;
  }

  async #change(event: RestScreenEvent, change: () => void): Promise<RestScreenState> {
    try {
      change();
      return this.#apply(event);
    } catch (error) {
      this.#report(error);
      return this.exit();
    }
  }

  async #clearAway(): Promise<void> {
    const wasVisible = this.#petWasVisible;
    this.#petWasVisible = false;
    for (const step of [this.#given.destroyWindows, () => this.#given.restorePet(wasVisible)]) {
      try {
        await step();
      } catch (error) {
        this.#report(error);
      }
    }
  }

  #report(error: unknown): void {
    this.#given.reportError?.(error);
  }
}
