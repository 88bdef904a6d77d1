/*
 * Shows the settings for installing pets in other programs. The panel creates one `NativePets`,
 * waits for its pets and passes both on to four sections, which share its state and its single
 * running action. `PetSection` offers the choice of a pet, then installing, revealing and
 * restoring it, with a question before the two steps that replace files in place. Buttons start
 * methods of `NativePets`, and the sections render again from the state these leave behind.
 */
import './nativePets.css';
import { characterOfNativePet } from '../../../../shared/nativePets.ts';
import type { NativePetInstallState } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { useLive, usePart } from '../../kit/live.ts';
import { ProductAvatar } from '../../kit/ProductAvatar.tsx';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import { NativePetStatusChip } from './NativePetStatusChip.tsx';
import { DshPetSection, LocalSurfaces } from './NativePetSurfaces.tsx';
import { hasNativePetBridge, type NativePetPartProps, NativePets } from './nativePets.ts';
import { type NativePetTextKey, nativePetTexts, petsIn, withName } from './nativePetTexts.ts';
import { Outcome } from './Outcome.tsx';
import { WebPetSection } from './WebPetSection.tsx';

/**
 * Words for the state of an installation, used for the small line under each pet and for the chip
 * of the current one.
 */
const installStates: Readonly<Record<NativePetInstallState, NativePetTextKey>> = {
  current: 'installed',
  not_installed: 'notInstalled',
  update_available: 'updateAvailable',
  invalid: 'invalid',
};
/**
 * Words for the install button in the same states. It is offered in all of them: a current pet can
 * be reinstalled and an invalid one repaired.
 */
const installLabels: Readonly<Record<NativePetInstallState, NativePetTextKey>> = {
  current: 'reinstall',
  not_installed: 'install',
  update_available: 'update',
  invalid: 'repair',
};

/** Installs our characters as pets in other programs (Codex, ChatGPT, DeepSeek Harness). */
export function NativePetPanel() {
  const { language } = useLanguage();
  const texts = nativePetTexts[language];
  const natives = useLive(() => new NativePets(settingsApi));
  // Stays empty until the pets have arrived, and otherwise holds them as `petsIn` gives them for
  // the current language.
  const pets = natives.state.pets && petsIn(language, natives.state.pets);
  // Before the pets arrive, the presence of the bridge decides. Afterwards the data must have
  // schema version 2 and at least one package, since the sections below rely on both.
  const isUsable = pets ? pets.schemaVersion === 2 && pets.packages.length > 0 : hasNativePetBridge(settingsApi);
  // Has to come before the waiting dots, or a window without the bridge would show those in place
  // of the advice to reload.
  if (!isUsable) return <p className="notice fair">{texts.reloadVantrel}</p>;
  if (!pets) return <p className="soft awaited">…</p>;
  return (
    <>
      <PetSection natives={natives} pets={pets} />
      <LocalSurfaces natives={natives} pets={pets} />
      <DshPetSection natives={natives} pets={pets} />
      <WebPetSection natives={natives} pets={pets} />
    </>
  );
}

function PetSection({ natives, pets }: NativePetPartProps) {
  const { language } = useLanguage();
  const texts = nativePetTexts[language];
  // The name of the running action, not just a flag: all buttons here are disabled during any
  // action, but only the one that started it looks busy. While "restore" runs, the install button
  // is disabled yet keeps its normal label.
  const running = usePart(natives.actions, (state) => state.running);
  const isBusy = running !== null;
  const { displayName, description, expectedVersion, installState, backupAvailable } = pets.package;
  // `window.confirm` blocks until it is answered. A refusal gives false, and the `&&` in the click
  // handlers then skips the action.
  const isAgreed = (question: NativePetTextKey) => window.confirm(withName(texts[question], displayName));
  // Reveal is offered for anything but "not_installed", so an invalid installation can be looked
  // at too. Restore needs a backup. Only a current installation gets the success tone.
  return (
    <Section kicker={texts.privacyBadge} heading={texts.title} hint={texts.subtitle}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset holds fields, these are buttons */}
      <div className="native-pets" role="group" aria-label={texts.choosePet}>
        {pets.packages.map((pet) => (
          <Button
            key={pet.id}
            aria-pressed={pet.id === pets.selectedPetId}
            disabled={isBusy}
            onClick={() => natives.choose(pet.id)}
          >
            <ProductAvatar size="small" characterId={characterOfNativePet(pet.id)} />
            <span>
              {pet.displayName}
              <span className="soft small">{texts[installStates[pet.installState]]}</span>
            </span>
          </Button>
        ))}
      </div>
      <div className="native-pet">
        <ProductAvatar size="large" characterId={characterOfNativePet(pets.selectedPetId)} />
        <div>
          <span className="soft small">{texts.currentPet}</span>
          <h3>{displayName}</h3>
          <p>{description}</p>
        </div>
        <NativePetStatusChip
          text={texts[installStates[installState]]}
          tone={installState === 'current' ? 'success' : 'neutral'}
        />
      </div>
      <div className="cluster">
        <Button
          look="primary"
          busy={running === 'install'}
          disabled={isBusy}
          onClick={() => isAgreed('confirmInstall') && void natives.install()}
        >
          {running === 'install' ? texts.installing : texts[installLabels[installState]]}
        </Button>
      </div>
      <details className="fold">
        <summary>{texts.installDetails}</summary>
        <p>{texts.sharedHint}</p>
        <p>{texts.privacy}</p>
        <div className="cluster">
          <NativePetStatusChip text={`v${expectedVersion}`} />
          <NativePetStatusChip text={backupAvailable ? texts.backup : texts.noBackup} />
        </div>
        <div className="cluster">
          {installState !== 'not_installed' && (
            <Button disabled={isBusy} onClick={natives.reveal}>
              {texts.reveal}
            </Button>
          )}
          {backupAvailable && (
            <Button
              busy={running === 'restore'}
              disabled={isBusy}
              onClick={() => isAgreed('confirmRestore') && void natives.restore()}
            >
              {texts.restore}
            </Button>
          )}
        </div>
        <p className="soft small">{texts.restart}</p>
      </details>
      <Outcome natives={natives} section="pet" />
    </Section>
  );
}
