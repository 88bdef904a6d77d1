import { defaultArchiveFolderName } from '../../../../shared/values.ts';
import { useLanguage } from '../../kit/language.tsx';
import { Choice } from '../Choice.tsx';
import { hasRestScreen } from '../comingFeatures.ts';
import { SavedField } from '../SavedField.tsx';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { useShell, useTexts } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';
import { settingsTexts } from '../texts/settingsTexts.ts';
import { RestScreenSections } from './RestScreenSections.tsx';

export function PreferencesPage() {
  const texts = useTexts();
  return (
    <>
      <Slot id="settings.desktop-archive" title={texts.desktopArchiveHeading}>
        <DesktopArchiveSection />
      </Slot>
      <StartupSection />
      {hasRestScreen && <RestScreenSections />}
      <LanguageSection />
    </>
  );
}

function DesktopArchiveSection() {
  const texts = useTexts();
  const { archiveFolderText, change, changeConfig, flash, setError } = useShell();

  const save = async () => {
    const desktopArchiveFolderName = archiveFolderText.trim();
    setError('');
    try {
      await settingsApi.setDesktopArchiveFolderName(desktopArchiveFolderName);
      change({ archiveFolderText: desktopArchiveFolderName });
      changeConfig({ desktopArchiveFolderName });
      flash(texts.desktopArchiveSavedFlash(desktopArchiveFolderName));
    } catch {
      setError(texts.genericError);
    }
  };

  return (
    <Section heading={texts.desktopArchiveHeading} hint={texts.desktopArchiveHint}>
      <SavedField
        label={texts.desktopArchiveLabel}
        value={archiveFolderText}
        placeholder={defaultArchiveFolderName}
        maxLength={64}
        saveLabel={texts.desktopArchiveSaveButton}
        onEdit={(text) => change({ archiveFolderText: text })}
        onSave={save}
      />
    </Section>
  );
}

function StartupSection() {
  const texts = useTexts();
  const { opensAtLogin, change, flash } = useShell();

  const toggle = async (enabled: boolean) => {
    change({ opensAtLogin: enabled });
    try {
      await settingsApi.setAutoLaunch(enabled);
    } catch (error) {
      change({ opensAtLogin: !enabled });
      throw error;
    }
    flash(enabled ? texts.autoLaunchOnFlash : texts.autoLaunchOffFlash);
  };

  return (
    <Section heading={texts.startupHeading}>
      <Toggle label={texts.autoLaunchLabel} checked={opensAtLogin} onChange={toggle} />
    </Section>
  );
}

function LanguageSection() {
  const texts = useTexts();
  const { setLanguage } = useLanguage();
  const { config, changeConfig, flash } = useShell();
  return (
    <Section heading={texts.languageHeading} hint={texts.languageHint}>
      <Choice
        label={texts.languageHeading}
        value={config.languagePreference}
        options={{
          system: texts.languageOptionSystem,
          zh: texts.languageOptionZh,
          en: texts.languageOptionEn,
        }}
        onChoose={async (preference) => {
          const { effective } = await settingsApi.setLanguagePreference(preference);
          setLanguage(effective);
          changeConfig(await settingsApi.getConfig());
          // In the words that the user has just asked for.
          flash(settingsTexts[effective].languageChangedFlash);
        }}
      />
    </Section>
  );
}
