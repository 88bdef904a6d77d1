import { getDefaultPetName } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { Choice } from '../Choice.tsx';
import { SavedField } from '../SavedField.tsx';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { useShell, useTexts } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';
import { CharacterSection } from './CharacterSection.tsx';

export function PetPage() {
  const texts = useTexts();
  const { config } = useShell();
  return (
    <>
      <CharacterSection />
      <NameSection />
      {config.personaMode === 'legacy-custom' && <LegacyPersonaSection />}
      <Slot id="settings.interaction-packs" title={texts.petTossHeading}>
        <PlaySection />
      </Slot>
      <ActionBarSection />
    </>
  );
}

function NameSection() {
  const texts = useTexts();
  const { config, petNameText, change, changeConfig, flash } = useShell();
  const placeholder = getDefaultPetName(config.activeCharacterId);

  const save = async () => {
    const petName = petNameText.trim() || placeholder;
    change({ petNameText: petName });
    await settingsApi.setPetName(petName);
    changeConfig({ petName });
    flash(texts.renamedFlash(petName));
  };

  return (
    <Section heading={texts.petNameHeading} hint={texts.petNameHint}>
      <SavedField
        label={texts.petNameLabel}
        value={petNameText}
        placeholder={placeholder}
        saveLabel={texts.saveNameButton}
        onEdit={(text) => change({ petNameText: text })}
        onSave={save}
      />
    </Section>
  );
}

/** A persona from the time when users wrote their own. */
function LegacyPersonaSection() {
  const texts = useTexts();
  const { changeConfig, flash } = useShell();

  const reset = async () => {
    if (!(await settingsApi.resetLegacyPersona())) return;
    changeConfig(await settingsApi.getConfig());
    flash(texts.resetLegacyPersonaFlash);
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
  const { config, changeConfig, flash, setError } = useShell();

  const toggle = async (petTossEnabled: boolean) => {
    setError('');
    try {
      await settingsApi.setPetTossEnabled(petTossEnabled);
      changeConfig({ petTossEnabled });
      flash(petTossEnabled ? texts.petTossOnFlash : texts.petTossOffFlash);
    } catch {
      setError(texts.genericError);
    }
  };

  return (
    <Section heading={texts.petTossHeading} hint={texts.petTossHint}>
      <Toggle label={texts.petTossLabel} checked={config.petTossEnabled} onChange={toggle}>
        {texts.petTossDescription}
      </Toggle>
    </Section>
  );
}

function ActionBarSection() {
  const texts = useTexts();
  const { config, changeConfig, flash } = useShell();
  return (
    <Section heading={texts.dockHeading} hint={texts.dockHint}>
      <Choice
        label={texts.dockHeading}
        value={config.dockMode}
        options={{ compact: texts.dockOptionCompact, always: texts.dockOptionAlways }}
        onChoose={async (dockMode) => {
          await settingsApi.setDockMode(dockMode);
          changeConfig({ dockMode });
          flash(texts.dockChangedFlash);
        }}
      />
    </Section>
  );
}
