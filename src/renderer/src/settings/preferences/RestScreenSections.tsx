/*
 * Renders the rest screen settings: which scenes play, and whether the keyboard shortcut works.
 * The scene choices are read from the stored config, and a change is sent as a complete set of
 * preferences before the stored copy is updated. The shortcut section depends on the state of the
 * same plugin slot that holds the scenes, and asks separately whether the shortcut can be used.
 */
import { type RestSceneId, type RestScreenPreferences, restSceneIds } from '../../../../shared/values.ts';
import { useLive } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { formatRestScreenShortcut } from '../../kit/restScreenShortcut.ts';
import { Choice } from '../Choice.tsx';
import { useSurfaces } from '../plugins/useSurfaces.ts';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { feedback, stored, useStored, useTexts } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';

export function RestScreenSections() {
  const texts = useTexts();
  // The shortcut section stands outside the slot, so its visibility has to be decided here: it
  // appears only while the slot's surface is `active`.
  const surfaceOf = useSurfaces();
  return (
    <>
      <Slot id="settings.rest-screen" title={texts.restScreenHeading}>
        <ScenesSection />
      </Slot>
      {surfaceOf('settings.rest-screen').state === 'active' && <ShortcutSection />}
    </>
  );
}

function ScenesSection() {
  const texts = useTexts();
  const chosen = useStored(({ config }) => config.restScreenPreferences);
  const { mode, fixedSceneId, enabledSceneIds } = chosen;
  // Typed as a full record, so a new scene id does not compile until it has a label here.
  const scenes: Readonly<Record<RestSceneId, string>> = {
    'playground-walk': texts.restScreenSceneWalk,
    'desktop-football': texts.restScreenSceneFootball,
  };

  const save = async (part: Partial<RestScreenPreferences>) => {
    // The API takes all preferences at once, so the part is laid over the current ones: `{ mode:
    // 'fixed' }` keeps `fixedSceneId` and `enabledSceneIds` as they are.
    const restScreenPreferences = { ...chosen, ...part };
    await settingsApi.setRestScreenPreferences(restScreenPreferences);
    // Reached only when the call succeeded. After a rejection the controls go on showing the
    // stored values, and there is no flash.
    stored.changeConfig({ restScreenPreferences });
    feedback.flash(texts.restScreenChangedFlash);
  };
  // Used for switching on as well: removing the id before appending it rules out duplicates. With
  // only `playground-walk` enabled, switching on `desktop-football` gives both, the new one last.
  const without = (scene: RestSceneId) => enabledSceneIds.filter((id) => id !== scene);

  return (
    <Section heading={texts.restScreenHeading} hint={texts.restScreenHint}>
      <Choice
        label={texts.restScreenModeLabel}
        isLabelShown
        value={mode}
        options={{ rotate: texts.restScreenModeRotate, fixed: texts.restScreenModeFixed }}
        onChoose={(next) => save({ mode: next })}
      />
      {mode === 'fixed' ? (
        <Choice
          label={texts.restScreenFixedSceneLabel}
          isLabelShown
          value={fixedSceneId}
          options={scenes}
          onChoose={(scene) => save({ fixedSceneId: scene })}
        />
      ) : (
        <fieldset>
          <legend>{texts.restScreenEnabledScenesLabel}</legend>
          {restSceneIds.map((id) => (
            <Toggle
              key={id}
              label={scenes[id]}
              checked={enabledSceneIds.includes(id)}
              // The last enabled scene cannot be switched off.
              disabled={enabledSceneIds.includes(id) && enabledSceneIds.length === 1}
              onChange={(checked) => save({ enabledSceneIds: checked ? [...without(id), id] : without(id) })}
            />
          ))}
        </fieldset>
      )}
    </Section>
  );
}

function ShortcutSection() {
  const texts = useTexts();
  const { display } = formatRestScreenShortcut();
  // Until there is an answer the shortcut counts as working, so the section starts with the key
  // shown and no warning.
  const works = useLive(() => new MainValue({ ask: settingsApi.restScreenShortcutWorks })).state ?? 'always';
  // Hints differ for all three answers, but the row below knows two cases: with `sometimes` and
  // `never` the key is hidden and the menu is described instead.
  const hints = {
    always: texts.shortcutsHint,
    sometimes: texts.shortcutSometimesHint(display),
    never: texts.shortcutTakenHint(display),
  };
  return (
    <Section heading={texts.shortcutsHeading} hint={hints[works]}>
      <div className="row">
        <div>
          <strong>{texts.restScreenShortcutLabel}</strong>
          <p className="soft">
            {works === 'always' ? texts.restScreenShortcutDescription : texts.restScreenMenuDescription}
          </p>
        </div>
        {works === 'always' && (
          <span className="key" role="img" aria-label={texts.restScreenShortcutAriaLabel(display)}>
            {display}
          </span>
        )}
      </div>
    </Section>
  );
}
