/*
 * Renders the general preferences: the desktop archive folder, opening at login, the rest screen
 * and the language. The sections read their values from the shared `stored` state, send a change
 * through `settingsApi` and then write the result back to `stored`. Archive name and language are
 * written back only after the call has succeeded, whereas the login switch moves first and is put
 * back on failure.
 */
import './preferences.css';
import { defaultArchiveFolderName } from '../../../../shared/values.ts';
import { isRefusal } from '../../kit/errorMessages.ts';
import { useLanguage } from '../../kit/language.tsx';
import { Choice } from '../Choice.tsx';
import { SavedField } from '../SavedField.tsx';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { feedback, stored, useStored, useTexts } from '../shell.ts';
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
      <RestScreenSections />
      <LanguageSection />
    </>
  );
}

function DesktopArchiveSection() {
  const texts = useTexts();
  const archiveFolderText = useStored((state) => state.archiveFolderText);

  // A refusal gets the message about the folder name; other failures get the general one.
  const describe = (reason: unknown) => (isRefusal(reason) ? texts.desktopArchiveNameRefused : texts.genericError);
  const save = () =>
    feedback.attempt(describe, async () => {
      // The trimmed name is both sent and put back into the field: " Box " is stored as "Box" and
      // the field then shows "Box" too.
      const desktopArchiveFolderName = archiveFolderText.trim();
      await settingsApi.setDesktopArchiveFolderName(desktopArchiveFolderName);
      stored.change({ archiveFolderText: desktopArchiveFolderName });
      // The field's text and the config hold the name separately, as the text also changes with
      // unsaved typing. Both must be updated here to agree after saving.
      stored.changeConfig({ desktopArchiveFolderName });
      return texts.desktopArchiveSavedFlash(desktopArchiveFolderName);
    });

  return (
    <Section heading={texts.desktopArchiveHeading} hint={texts.desktopArchiveHint}>
      <SavedField
        label={texts.desktopArchiveLabel}
        value={archiveFolderText}
        placeholder={defaultArchiveFolderName}
        maxLength={64}
        saveLabel={texts.desktopArchiveSaveButton}
        onEdit={(text) => stored.change({ archiveFolderText: text })}
        onSave={save}
      />
    </Section>
  );
}

function StartupSection() {
  const texts = useTexts();
  const opensAtLogin = useStored((state) => state.opensAtLogin);

  const toggle = async (enabled: boolean) => {
    // Moves the switch at once, without waiting for the call.
    stored.change({ opensAtLogin: enabled });
    try {
      await settingsApi.setAutoLaunch(enabled);
    } catch (error) {
      // Undoes the early change. The error is thrown on so that the caller of `onChange` learns of
      // it, and the flash below is skipped.
      stored.change({ opensAtLogin: !enabled });
      throw error;
    }
    feedback.flash(enabled ? texts.autoLaunchOnFlash : texts.autoLaunchOffFlash);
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
  const chosen = useStored(({ config }) => config.languagePreference);
  return (
    <Section heading={texts.languageHeading} hint={texts.languageHint}>
      <Choice
        label={texts.languageHeading}
        value={chosen}
        options={{
          system: texts.languageOptionSystem,
          zh: texts.languageOptionZh,
          en: texts.languageOptionEn,
        }}
        onChoose={async (preference) => {
          const { effective } = await settingsApi.setLanguagePreference(preference);
          // The preference can be `system`, which is no language to show texts in; `effective` is
          // the language that it comes down to.
          setLanguage(effective);
          // Reads the whole config anew instead of patching the preference into it.
          stored.changeConfig(await settingsApi.getConfig());
          // In the newly chosen language.
          feedback.flash(settingsTexts[effective].languageChangedFlash);
        }}
      />
    </Section>
  );
}
