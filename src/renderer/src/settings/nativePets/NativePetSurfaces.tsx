/*
 * Shows how far the pet has got in each program that can display it: two local programs with one
 * row each, and the DeepSeek Harness web page. Each status combines what `NativePets` knows about
 * the software with what is known about the pet there. The local rows lead through a sequence:
 * open the program, select the pet in it, then confirm that it is visible. All buttons are
 * disabled while any action in the shared `natives.actions` runs.
 */
import type { AgentSoftwareAvailability } from '../../../../shared/agentRuntime.ts';
import type { NativePetSurfaceStatus } from '../../../../shared/nativePets.ts';
import type { NativePetSelectionState } from '../../../../shared/values.ts';
import { Button } from '../../kit/Button.tsx';
import { useLanguage } from '../../kit/language.tsx';
import { usePart } from '../../kit/live.ts';
import { Section } from '../Section.tsx';
import { NativePetStatusChip } from './NativePetStatusChip.tsx';
import type { NativePetPartProps } from './nativePets.ts';
import { type NativePetTextKey, nativePetTexts, withName } from './nativePetTexts.ts';
import { Outcome } from './Outcome.tsx';

/**
 * One text for each availability. Both sections use "unknown" for a program that has no target, so
 * that entry also covers missing information.
 */
const softwareTexts: Readonly<Record<AgentSoftwareAvailability, NativePetTextKey>> = {
  detected: 'softwareDetected',
  not_found: 'softwareMissing',
  multiple: 'softwareMultiple',
  incompatible: 'softwareIncompatible',
  policy_blocked: 'softwareBlocked',
  unknown: 'softwareUnknown',
};
const selectionTexts: Readonly<Record<NativePetSelectionState, NativePetTextKey>> = {
  selected: 'selected',
  not_selected: 'notSelected',
  unknown: 'remoteUnknown',
};
/**
 * Anything other than "verified" reads as unverified, whatever the reason.
 */
export const verificationText = ({ verification }: NativePetSurfaceStatus): NativePetTextKey =>
  verification === 'verified' ? 'verified' : 'unverified';

/** The two local programs that share one installation. */
export function LocalSurfaces({ natives, pets: { surfaces } }: NativePetPartProps) {
  const { language } = useLanguage();
  const texts = nativePetTexts[language];
  // Only whether something runs matters here, since these rows show no progress of their own.
  const isBusy = usePart(natives.actions, ({ running }) => running !== null);
  const shared = { language, busy: isBusy };
  // The app goes by two ids: "codex_app" finds and opens the program, while "chatgpt_app" names
  // the surface whose status is shown and confirmed. The command line tool uses "codex_cli" for
  // both.
  return (
    <Section heading={texts.localSurfaces} hint={texts.localSurfacesHint}>
      <NativePetSurfaceRow
        {...shared}
        title={texts.app}
        brand="ChatGPT"
        hint={texts.appHint}
        software={natives.agentTarget('codex_app')?.availability ?? 'unknown'}
        surface={surfaces.chatgpt_app}
        openLabel={texts.openApp}
        onOpen={() => natives.open('codex_app')}
        onConfirm={() => natives.confirm('chatgpt_app')}
      />
      <NativePetSurfaceRow
        {...shared}
        title={texts.cli}
        brand=">_"
        hint={texts.cliHint}
        software={natives.agentTarget('codex_cli')?.availability ?? 'unknown'}
        surface={surfaces.codex_cli}
        openLabel={texts.openCli}
        onOpen={() => natives.open('codex_cli')}
        onConfirm={() => natives.confirm('codex_cli')}
      />
      <Outcome natives={natives} section="local" />
    </Section>
  );
}

interface NativePetSurfaceRowProps {
  title: string;
  brand: string;
  hint: string;
  software: AgentSoftwareAvailability;
  surface: NativePetSurfaceStatus;
  language: keyof typeof nativePetTexts;
  busy: boolean;
  openLabel: string;
  onOpen: () => void;
  /**
   * Called when the user says that the pet can be seen. The row offers it only while the surface
   * is unverified, and enables it once the pet is selected.
   */
  onConfirm: () => void;
}

function NativePetSurfaceRow(props: NativePetSurfaceRowProps) {
  const { title, brand, hint, software, surface, language, busy, openLabel, onOpen, onConfirm } = props;
  const texts = nativePetTexts[language];
  const isSelected = surface.selection === 'selected';
  const isVerified = surface.verification === 'verified';
  // Text keys for the three facts. The heading shows one of them, and the details at the bottom
  // show all three.
  const [softwareText, selectionText, seenText] = [
    softwareTexts[software],
    selectionTexts[surface.selection],
    verificationText(surface),
  ];
  // Names the first step that is still open. Software "multiple" gives "softwareMultiple" even if
  // the pet is verified; "detected" with "not_selected" gives "notSelected"; "detected" and
  // "selected" give "verified" or "unverified". Only "verified" is shown as a success.
  const status = software !== 'detected' ? softwareText : isSelected ? seenText : selectionText;
  // The primary look marks the next step. It is on the open button, moves to the confirm button
  // once the pet is selected but unverified, and returns when confirmation is done and that button
  // disappears. Opening is blocked only for "not_found", so an unknown program can still be tried.
  return (
    <div className="pet-surface">
      <div className="row">
        <h3>
          <span className="brand-mark">{brand}</span> {title}
        </h3>
        <NativePetStatusChip text={texts[status]} tone={status === 'verified' ? 'success' : 'neutral'} />
      </div>
      <p className="soft">{hint}</p>
      <div className="cluster">
        <Button
          look={isSelected && !isVerified ? undefined : 'primary'}
          disabled={busy || software === 'not_found'}
          onClick={onOpen}
        >
          {openLabel}
        </Button>
        {!isVerified && (
          <Button look={isSelected ? 'primary' : undefined} disabled={busy || !isSelected} onClick={onConfirm}>
            {texts.confirmVisible}
          </Button>
        )}
      </div>
      <details className="fold">
        <summary>{texts.surfaceDetails}</summary>
        <div className="cluster">
          <NativePetStatusChip text={texts[softwareText]} />
          <NativePetStatusChip text={texts[selectionText]} />
          <NativePetStatusChip text={texts[seenText]} />
        </div>
      </details>
    </div>
  );
}

/**
 * Follows the pet on the web page, where the plugin, the running instance and the loaded page are
 * reported separately. Nothing is confirmed by hand here.
 */
export function DshPetSection({ natives, pets }: NativePetPartProps) {
  const { language } = useLanguage();
  const texts = nativePetTexts[language];
  const running = usePart(natives.actions, (state) => state.running);
  const target = natives.agentTarget('dsh_web');
  // Missing while there is no report about the agents, and the chips on loading and visibility
  // then show their negative texts.
  const pet = natives.state.agents?.dshWebPet;
  const isOnline = target?.instance === 'online';
  // A loaded page counts only if it shows the pet selected here. After another pet is chosen, this
  // is false until the report names the new one.
  const isLoaded = pet?.petId === pets.selectedPetId && pet.clientLoaded;
  // Each row holds a condition, the text when it is met and the text when it is not. Visibility
  // depends on loading: a visible page with a different pet gives both "dshClientNotLoaded" and
  // "dshPageHidden". The middle text is also the React key, so it must differ from row to row.
  const chips: [isGood: boolean | undefined, good: NativePetTextKey, other: NativePetTextKey][] = [
    [natives.isDshPluginReady, 'dshPluginReady', 'dshPluginNeedsInstall'],
    [isOnline, 'dshInstanceRunning', 'dshInstanceStopped'],
    [isLoaded, 'dshClientLoaded', 'dshClientNotLoaded'],
    [isLoaded && pet.visible, 'dshPageVisible', 'dshPageHidden'],
  ];
  // Installing is possible unless the software was not found, even while its instance is stopped.
  // The open button appears only while an instance is online.
  return (
    <Section kicker="Web" heading={texts.dshWeb} hint={withName(texts.dshWebHint, pets.package.displayName)}>
      <div className="cluster">
        <NativePetStatusChip text={texts[softwareTexts[target?.availability ?? 'unknown']]} />
        {chips.map(([isGood, good, other]) => (
          <NativePetStatusChip key={good} text={texts[isGood ? good : other]} tone={isGood ? 'success' : 'neutral'} />
        ))}
      </div>
      <div className="cluster">
        <Button
          look="primary"
          busy={running === 'install-dsh-pet'}
          disabled={running !== null || target?.availability === 'not_found'}
          onClick={natives.installDshPet}
        >
          {running === 'install-dsh-pet' ? texts.installing : texts.installDshWeb}
        </Button>
        {isOnline && (
          <Button disabled={running !== null} onClick={() => natives.open('dsh_web')}>
            {texts.openDshWeb}
          </Button>
        )}
      </div>
      <Outcome natives={natives} section="dsh" />
    </Section>
  );
}
