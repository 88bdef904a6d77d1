/*
 * Holds the pet's identity, settings and guide progress as live state. It begins with a new pet's
 * values; start subscribes to four kinds of change and loads the stored config and guides, and
 * each answer or event is patched into the same state. Changes of name or character are also
 * passed on with the whole profile.
 */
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
  /** While false, the other values are those of a new pet. */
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

/** The field that holds the last version seen, and the current version. A new version shows the guide again. */
const guideVersions = {
  'first-run': ['onboardingVersion', onboardingGuideVersion],
  'brindel-announcement': ['brindelAnnouncementVersion', announcementGuideVersion],
} as const satisfies Record<GuideId, [keyof PetGuideState, number]>;

interface PetProfileGiven {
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
  /** The user has chosen another name or character. */
  onNewIdentity(profile: PetProfileState): void;
}

export class PetProfile extends Live<PetProfileState> {
  readonly #given: PetProfileGiven;

  constructor(given: PetProfileGiven) {
    super(newPet);
    this.#given = given;
  }

  start(): Off {
    const { api, onNewIdentity } = this.#given;
    // Both answers are needed before loading, and if either request fails the pair fails with it.
    const stored = new MainValue({ ask: () => Promise.all([api.getConfig(), api.getPetGuideState()]) });
    // Applies an event at once, even before loading; isLoaded stays false until the stored values
    // arrive.
    const follow = (changes: Partial<PetProfileState>) => {
      // The pending answer may hold the value from before this change.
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

  /** A guide whose current version the user has not seen. */
  get dueGuide(): GuideId | null {
    const { guides } = this.state;
    if (!guides) return null;
    // Key order decides when both are due: first-run comes before the announcement.
    const ids = Object.keys(guideVersions) as GuideId[];
    // A guide seen at the version before the current one is due; an equal or higher one is not.
    return ids.find((id) => guides[guideVersions[id][0]] < guideVersions[id][1]) ?? null;
  }

  readonly acknowledgeGuide = (guide: GuideId): void => {
    const { guides } = this.state;
    const [field, version] = guideVersions[guide];
    // Marked before the api answers, so that dueGuide moves on at once; the answer then replaces
    // the whole guide state, and a failed call leaves this mark standing.
    if (guides) this.#change({ guides: { ...guides, [field]: version } });
    this.#given.api.acknowledgePetGuide(guide).then(
      (known) => this.#change({ guides: known }),
      () => {},
    );
  };

  /**
   * An empty name gives way to the active character's default, while the packs fall back only when
   * null or undefined.
   */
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

  /**
   * Returns the state after the patch, so that onNewIdentity gets the full profile and not just
   * the change.
   */
  #change(changes: Partial<PetProfileState>): PetProfileState {
    this.patch(changes);
    return this.state;
  }
}
