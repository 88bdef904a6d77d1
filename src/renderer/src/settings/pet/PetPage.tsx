import { getDefaultPetName, petNameIn, petNameToStore } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { Choice } from '../Choice.tsx';
import { SavedField } from '../SavedField.tsx';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { feedback, stored, useStored, useTexts } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';
import { CharacterSection } from './CharacterSection.tsx';

export function PetPage() {
  const texts = useTexts();
  const personaMode = useStored(({ config }) => config.personaMode);
  return (
    <>
      <CharacterSection />
      <NameSection />
      {personaMode === 'legacy-custom' && <LegacyPersonaSection />}
      <Slot id="settings.interaction-packs" title={texts.petTossHeading}>
        <PlaySection />
      </Slot>
      <ActionBarSection />
    </>
  );
}

function NameSection() {
  const texts = useTexts();
  const { language } = useLanguage();
  const petNameText = useStored((state) => state.petNameText);
  const characterId = useStored(({ config }) => config.activeCharacterId);
  const shown = (name: string) => petNameIn(language, characterId, name);

  const save = async () => {
    const petName = petNameToStore(language, characterId, petNameText.trim());
    stored.change({ petNameText: petName });
    await settingsApi.setPetName(petName);
    stored.changeConfig({ petName });
    feedback.flash(texts.renamedFlash(shown(petName)));
  };

  return (
    <Section heading={texts.petNameHeading} hint={texts.petNameHint}>
      <SavedField
        label={texts.petNameLabel}
        value={shown(petNameText)}
        placeholder={shown(getDefaultPetName(characterId))}
        saveLabel={texts.saveNameButton}
        onEdit={(text) => stored.change({ petNameText: text })}
        onSave={save}
      />
    </Section>
  );
}

/** Shown to users who wrote their own persona in an earlier version. */
function LegacyPersonaSection() {
  const texts = useTexts();

  const reset = async () => {
    if (!(await settingsApi.resetLegacyPersona())) return;
    stored.changeConfig(await settingsApi.getConfig());
    feedback.flash(texts.resetLegacyPersonaFlash);
  };

  return (
    <Section heading={texts.legacyPersonaHeading} hint={texts.legacyPersonaHint}>
      <div className="cluster">
        <Button onClick={reset}>{texts.resetLegacyPersonaButton}</Button>
      </div>
    </Section>
  );
}

function PlaySection() {
  const texts = useTexts();
  const isOn = useStored(({ config }) => config.petTossEnabled);

  const toggle = (petTossEnabled: boolean) =>
    feedback.attempt(texts.genericError, async () => {
      await settingsApi.setPetTossEnabled(petTossEnabled);
      stored.changeConfig({ petTossEnabled });
      return petTossEnabled ? texts.petTossOnFlash : texts.petTossOffFlash;
    });

  return (
    <Section heading={texts.petTossHeading} hint={texts.petTossHint}>
      <Toggle label={texts.petTossLabel} checked={isOn} onChange={toggle}>
        {texts.petTossDescription}
      </Toggle>
    </Section>
  );
}

function ActionBarSection() {
  const texts = useTexts();
  const dockMode = useStored(({ config }) => config.dockMode);
  return (
    <Section heading={texts.dockHeading} hint={texts.dockHint}>
      <Choice
        label={texts.dockHeading}
        value={dockMode}
        options={{ compact: texts.dockOptionCompact, always: texts.dockOptionAlways }}
        onChoose={async (chosen) => {
          await settingsApi.setDockMode(chosen);
          stored.changeConfig({ dockMode: chosen });
          feedback.flash(texts.dockChangedFlash);
        }}
      />
    </Section>
  );
}
