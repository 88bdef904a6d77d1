import type { PetApi } from '../../../shared/channels/pages.ts';
import type { PetGuideState, PublicConfig } from '../../../shared/config.ts';
import { type Off, together } from '../../../shared/emitter.ts';
import { defaultInteractionPackRegistry, type InteractionPackRegistry } from '../../../shared/interactionPacks.ts';
import {
  announcementGuideVersion,
  type CharacterId,
  type DockMode,
  defaultCharacterId,
  type GuideId,
  getDefaultPetName,
  onboardingGuideVersion,
} from '../../../shared/values.ts';
import { Live } from '../kit/live.ts';
import { MainValue } from '../kit/mainValue.ts';

/** Who the pet is, and what the user has chosen for it. */
export interface PetProfileState {
  /** Until then these are the values of a new pet. */
  isLoaded: boolean;
  characterId: CharacterId;
  petName: string;
  dockMode: DockMode;
  tossEnabled: boolean;
  interactionPacks: InteractionPackRegistry;
  guides: PetGuideState | null;
}

const newPet: PetProfileState = {
  isLoaded: false,
  characterId: defaultCharacterId,
  petName: getDefaultPetName(defaultCharacterId),
  dockMode: 'compact',
  tossEnabled: false,
  interactionPacks: defaultInteractionPackRegistry,
  guides: null,
};

/** Each guide is seen once in each of its versions. */
const guideVersions = {
  'first-run': ['onboardingVersion', onboardingGuideVersion],
  'brindel-announcement': ['brindelAnnouncementVersion', announcementGuideVersion],
} as const satisfies Record<GuideId, [keyof PetGuideState, number]>;

interface Surroundings {
  api: Pick<
    PetApi,
    | 'getConfig'
    | 'getPetGuideState'
    | 'acknowledgePetGuide'
    | 'onPetNameChanged'
    | 'onActiveCharacterChanged'
    | 'onDockModeChanged'
    | 'onPetTossEnabledChanged'
  >;
  /** The pet has another name, or is another one. */
  onNewIdentity(profile: PetProfileState): void;
}

export class PetProfile extends Live<PetProfileState> {
  readonly #around: Surroundings;

  constructor(around: Surroundings) {
    super(newPet);
    this.#around = around;
  }

  start(): Off {
    const { api, onNewIdentity } = this.#around;
    const stored = new MainValue({ ask: () => Promise.all([api.getConfig(), api.getPetGuideState()]) });
    const follow = (changes: Partial<PetProfileState>) => {
      // An answer that is on its way may still say what held before.
      if (!this.state.isLoaded) void stored.ask();
      return this.#change(changes);
    };
    return together(
      api.onPetNameChanged((petName) => onNewIdentity(follow({ petName }))),
      api.onActiveCharacterChanged((character) => onNewIdentity(follow(character))),
      api.onDockModeChanged((dockMode) => follow({ dockMode })),
      api.onPetTossEnabledChanged((tossEnabled) => follow({ tossEnabled })),
      stored.follow(([config, guides]) => this.#load(config, guides)),
    );
  }

  /** What the user has not been told yet. */
  get dueGuide(): GuideId | null {
    const { guides } = this.state;
    if (!guides) return null;
    const ids = Object.keys(guideVersions) as GuideId[];
    return ids.find((id) => guides[guideVersions[id][0]] < guideVersions[id][1]) ?? null;
  }

  readonly acknowledgeGuide = (guide: GuideId): void => {
    const { guides } = this.state;
    const [field, version] = guideVersions[guide];
    if (guides) this.#change({ guides: { ...guides, [field]: version } });
    this.#around.api.acknowledgePetGuide(guide).then(
      (known) => this.#change({ guides: known }),
      () => {},
    );
  };

  #load(config: PublicConfig, guides: PetGuideState): void {
    const { activeCharacterId, petName, dockMode, petTossEnabled, interactionPacks } = config;
    this.#change({
      isLoaded: true,
      characterId: activeCharacterId,
      petName: petName || getDefaultPetName(activeCharacterId),
      dockMode,
      tossEnabled: petTossEnabled,
      interactionPacks: interactionPacks ?? defaultInteractionPackRegistry,
      guides,
    });
  }

  #change(changes: Partial<PetProfileState>): PetProfileState {
    this.patch(changes);
    return this.state;
  }
}
