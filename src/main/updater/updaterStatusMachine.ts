import type { UpdateStatus } from '../../shared/config.ts';

type UpdateState = UpdateStatus['state'];

const allowedUpdateTransitions: Readonly<Record<UpdateState, readonly UpdateState[]>> = {
  idle: ['checking', 'error'],
  checking: ['available', 'not-available', 'error'],
  available: ['downloading', 'downloaded', 'error'],
  'not-available': ['checking', 'error'],
  downloading: ['downloading', 'downloaded', 'error'],
  downloaded: ['error'],
  error: ['checking', 'error'],
};

export class UpdaterStatusMachine {
  #status: UpdateStatus = { state: 'idle' };

  get current(): UpdateStatus {
    return this.#status;
  }

  get canCheck(): boolean {
    return allowedUpdateTransitions[this.#status.state].includes('checking');
  }

  get canInstall(): boolean {
    return this.#status.state === 'downloaded';
  }

  /** Returns false, and changes nothing, when the new status cannot follow the current one. */
  transition(next: UpdateStatus): boolean {
    if (!allowedUpdateTransitions[this.#status.state].includes(next.state)) return false;
    this.#status = next;
    return true;
  }
}
