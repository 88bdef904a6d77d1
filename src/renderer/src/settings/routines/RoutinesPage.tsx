/*
 * Draws the settings page that switches daily check-ins on or off and lists the moments at which
 * they may come. The switch shows what `stored` holds, so a click goes to main through
 * `settingsApi` first and comes back as a change of the stored config. The list is built from the
 * shared moment tables, with labels in the language that `useTexts` reports.
 */
import './routines.css';
import { useState } from 'react';
import { routineSceneFor } from '../../../../shared/i18n/proactive.ts';
import { clockTimeOf, proactiveMoments, proactiveMomentWindows } from '../../../../shared/proactive.ts';
import { describeFailure } from '../../kit/errorMessages.ts';
import { Section } from '../Section.tsx';
import { Slot } from '../Slot.tsx';
import { settingsApi } from '../settingsApi.ts';
import { feedback, stored, useStored, useTexts } from '../shell.ts';
import { Toggle } from '../Toggle.tsx';

export function RoutinesPage() {
  const { heading } = useTexts().routines;
  return (
    <Slot id="settings.proactive-companion" title={heading}>
      <DailyCheckIns />
    </Slot>
  );
}

/** The times of day at which the pet may speak up, and their switch. */
function DailyCheckIns() {
  const { language, routines: texts } = useTexts();
  const isOn = useStored(({ config }) => config.proactivePromptsEnabled);
  const [isSaving, setSaving] = useState(false);

  const toggle = async (enabled: boolean) => {
    setSaving(true);
    // The first function words a failure: `saveFailed` steps in when `describeFailure` returns an
    // empty text. The second does the work and returns the text for success.
    await feedback.attempt(
      (error) => describeFailure(error, language) || texts.saveFailed,
      async () => {
        await settingsApi.setProactivePromptsEnabled(enabled);
        // Follows the awaited call, so a rejected save skips it and the switch keeps its old
        // position.
        stored.changeConfig({ proactivePromptsEnabled: enabled });
        return enabled ? texts.enabledFlash : texts.disabledFlash;
      },
    );
    setSaving(false);
  };

  // React drops undefined attributes, so `data-off` is absent while the switch is on and present
  // while it is off. The moments are listed either way.
  return (
    <Section heading={texts.heading} hint={texts.intro}>
      <Toggle
        label={isSaving ? texts.switchSaving : texts.switchEnable}
        checked={isOn}
        disabled={isSaving}
        onChange={toggle}
      />
      <p>{texts.summary}</p>
      <ul className="moments" data-off={!isOn || undefined}>
        {proactiveMoments.map((moment) => {
          const { startMinute, endMinute } = proactiveMomentWindows[moment];
          const { label, description } = routineSceneFor(moment, language);
          return (
            <li key={moment}>
              <span className="soft">{`${clockTimeOf(startMinute)}–${clockTimeOf(endMinute)}`}</span>
              <strong>{label}</strong>
              <span className="soft small">{description}</span>
            </li>
          );
        })}
      </ul>
      <p className="soft small">{texts.footnote}</p>
    </Section>
  );
}
