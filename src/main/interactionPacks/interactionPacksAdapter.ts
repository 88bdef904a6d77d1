import {
  defaultInteractionPackRegistry,
  type InteractionPackRegistry,
  parseInteractionPackRegistry,
} from '../../shared/interactionPacks.ts';
import { SwitchableFeature } from '../base/switchableFeature.ts';
import type { InteractionPacksPort } from '../featurePorts.ts';

export interface TossSwitch {
  isPetTossEnabled(): boolean;
  storePetTossEnabled(enabled: boolean): void;
  cancelPetLift(): void | Promise<void>;
  /** Tells the pet's page whether it may be lifted now. */
  publishTossEnabled(enabled: boolean): void;
}

/** The pet's games and shakes: there while the feature runs and the user has not switched them off. */
export class InteractionPacksAdapter implements InteractionPacksPort {
  readonly #toss: TossSwitch;
  readonly #registry: InteractionPackRegistry;
  readonly #feature: SwitchableFeature<TossSwitch>;

  constructor(given: { toss: TossSwitch; registry?: unknown }) {
    this.#toss = given.toss;
    this.#registry = parseInteractionPackRegistry(given.registry ?? defaultInteractionPackRegistry);
    this.#feature = new SwitchableFeature({
      start: () => this.#toss,
      onStarted: () => this.#toss.publishTossEnabled(this.#toss.isPetTossEnabled()),
      stop: () => this.#putDown(),
      unavailable: '趣味互动运行时不可用',
    });
  }

  setReady(): Promise<void> {
    return this.#feature.setReady();
  }

  setActive(active: boolean): Promise<void> {
    return this.#feature.setActive(active);
  }

  registrySnapshot(): InteractionPackRegistry {
    return this.#registry;
  }

  isEnabled(): boolean {
    return this.#feature.current().isPetTossEnabled();
  }

  setEnabled(enabled: boolean): Promise<void> {
    return this.#feature.inTurn(async () => {
      const toss = this.#feature.current();
      toss.storePetTossEnabled(enabled);
      if (enabled) toss.publishTossEnabled(true);
      else await this.#putDown();
    });
  }

  /** A pet in the air comes home before its page stops offering lifts. */
  async #putDown(): Promise<void> {
    try {
      await this.#toss.cancelPetLift();
    } finally {
      this.#toss.publishTossEnabled(false);
    }
  }
}
