import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { UpdateStatus } from '../../../../shared/config.ts';
import type { Off } from '../../../../shared/emitter.ts';
import { Live } from '../../kit/live.ts';

/** How far the newest version of the application has come; unknown until main has told. */
export class NewestUpdate extends Live<UpdateStatus | null> {
  readonly #api: Pick<PetApi, 'getUpdateStatus' | 'onUpdateStatus'>;

  constructor(api: Pick<PetApi, 'getUpdateStatus' | 'onUpdateStatus'>) {
    super(null);
    this.#api = api;
  }

  start(): Off {
    const end = this.#api.onUpdateStatus((status) => this.become(status));
    this.#api.getUpdateStatus().then(
      (status) => this.state ?? this.become(status),
      () => {},
    );
    return end;
  }
}
