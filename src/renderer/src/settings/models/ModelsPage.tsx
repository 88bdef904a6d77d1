/*
 * Shows the provider settings: onboarding steps while no provider has a key, the active provider,
 * the picker and the panel of the selected provider. Providers and presets come from the stored
 * state, and the page itself remembers just the id picked here. The picker sets that id, and the
 * panel reports changes through `onChanged`, which reloads the stored state and so renders
 * everything anew.
 */
import './models.css';
import { useState } from 'react';
import { UiIcon } from '../../kit/UiIcon.tsx';
import { Section } from '../Section.tsx';
import { feedback, stored, useStored, useTexts } from '../shell.ts';
import { ProviderPanel } from './ProviderPanel.tsx';
import { inPickerOrder, ProviderPicker } from './ProviderPicker.tsx';
import { providerDisplayLabel } from './providerCopy.ts';

export function ModelsPage() {
  const { models: texts, language } = useTexts();
  const presets = useStored((state) => state.presets);
  // Null until the user picks a provider or the panel reports a change. Until then the selection
  // follows the suggestion below.
  const [pickedId, setPickedId] = useState<string | null>(null);
  const { providers, activeProviderId } = useStored(({ config }) => config);

  const presetOf = (id: string) => presets.find((preset) => preset.id === id);
  // The configured provider counts as active only while it has a key. Without one the page shows
  // the notice instead, provided another provider has a key.
  const active = providers.find(({ id, hasKey }) => id === activeProviderId && hasKey);
  const firstWithKey = providers.find(({ hasKey }) => hasKey);
  const suggested = active ?? firstWithKey ?? inPickerOrder(providers, presetOf)[0];
  // A picked id that is no longer in the list gives undefined, and then no panel is shown.
  const selected = pickedId === null ? suggested : providers.find(({ id }) => id === pickedId);

  return (
    <>
      <p className="notice privacy">
        <UiIcon name="shield" />
        {texts.privacySummary}
      </p>
      {!firstWithKey && (
        <Section heading={texts.onboardTitle}>
          <ol className="steps">
            {texts.onboardSteps.map((step) => (
              <li key={step}>{step}</li>
            ))}
          </ol>
        </Section>
      )}
      {firstWithKey && !active && <p className="notice fair">{texts.notActiveNotice}</p>}
      <Section heading={texts.providerSectionHeading}>
        {active && (
          <p>
            {texts.activeLabel}
            <strong>{providerDisplayLabel(active, language)}</strong> · {active.model}
          </p>
        )}
        <p className="soft small">{texts.providerSectionHint}</p>
        <ProviderPicker
          providers={providers}
          presetOf={presetOf}
          activeId={active?.id ?? null}
          currentId={selected?.id ?? null}
          onSelect={setPickedId}
        />
        {selected && (
          <ProviderPanel
            key={selected.id}
            provider={selected}
            preset={presetOf(selected.id)}
            active={selected === active}
            onChanged={() => {
              // Stays at this provider when its key is deleted, or the next key would go to another one.
              setPickedId((picked) => picked ?? selected.id);
              return stored.reload();
            }}
            onFlash={feedback.flash}
          />
        )}
      </Section>
    </>
  );
}
