import { type ReactNode, useLayoutEffect, useRef } from 'react';
import type { PhaseCounts } from '../../../shared/dshBridge.ts';
import { petActions } from '../../../shared/values.ts';
import { backgroundCounts, canAct } from './overlayStatus.ts';
import type { Place, PlaceState } from './place.ts';
import { activityLevels } from './preferences.ts';
import type { SmallPet } from './smallPet.ts';
import type { PetTexts } from './texts.ts';

interface PanelProps {
  pet: SmallPet;
  place: Place;
  texts: PetTexts;
  room: PlaceState['panel'];
}

/** Buttons that play an action on the pets, and the user's preferences. */
export function Panel({ pet, place, texts, room }: PanelProps) {
  const panel = useRef<HTMLElement>(null);
  const { position } = place.state;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the position and the language change the panel's room
  useLayoutEffect(() => {
    const { offsetWidth = 0, scrollHeight = 0 } = panel.current ?? {};
    place.makeRoom({ width: offsetWidth, height: scrollHeight });
  }, [place, position, texts]);

  const { status, background, localInteraction, crossActions, hidden, level, isBusy } = pet.state;
  const isBehind = status.vantrelConnected === true && !canAct(status);
  const feedback =
    pet.state.feedback ?? (isBehind && !localInteraction ? { text: 'upgrade', isError: true } : undefined);
  const others = background ? describeOthers(backgroundCounts(status), texts) : '';
  const onOff = (name: 'background' | 'localInteraction' | 'crossActions', isOn: boolean) => (
    <Row label={texts.preferences[name]}>
      <Choice isPressed={isOn} choose={() => pet.prefer({ [name]: !isOn })} label={texts.preferences[name]}>
        {isOn ? texts.preferences.on : texts.preferences.off}
      </Choice>
    </Row>
  );
  return (
    <section
      className="vantrelPalPanel"
      ref={panel}
      aria-label={texts.title}
      data-side={room.side}
      data-align={room.align}
      style={{ maxHeight: `min(100vh - 16px, ${Math.max(0, room.height)}px)` }}
    >
      <strong className="vantrelPalTitle">{texts.title}</strong>
      <p className="vantrelPalHint">{isBehind ? texts.upgradeHint : texts.hint}</p>
      {others && <p className="vantrelPalOthers">{others}</p>}
      <div className="vantrelPalActions">
        {petActions.map((action) => (
          <button
            type="button"
            key={action}
            className="vantrelPalAction"
            disabled={isBusy || !pet.canPlay}
            onClick={() => void pet.play(action)}
          >
            {texts.actions[action]}
          </button>
        ))}
      </div>
      <p className="vantrelPalFeedback" aria-live="polite" data-error={feedback?.isError}>
        {feedback && texts[feedback.text as 'sent']}
      </p>
      <Row label={texts.preferences.activity}>
        {activityLevels.map((one) => (
          <Choice key={one} isPressed={one === level} choose={() => pet.prefer({ level: one })}>
            {texts.preferences[one]}
          </Choice>
        ))}
      </Row>
      {onOff('background', background)}
      {onOff('localInteraction', localInteraction)}
      {onOff('crossActions', crossActions)}
      <div className="vantrelPalPlaces">
        <Quiet choose={() => place.moveToCorner('left')}>{texts.moveLeft}</Quiet>
        <Quiet choose={() => place.moveToCorner('right')}>{texts.moveRight}</Quiet>
        <Quiet choose={() => place.reset()}>{texts.resetPosition}</Quiet>
        <Quiet choose={() => pet.prefer({ hidden: !hidden })}>{hidden ? texts.showPet : texts.hidePet}</Quiet>
      </div>
    </section>
  );
}

function describeOthers(counts: PhaseCounts, { background }: PetTexts): string {
  const parts = Object.entries(background).map(([name, text]) => [counts[name as keyof PhaseCounts], text] as const);
  return parts
    .filter(([count]) => count > 0)
    .map((part) => part.join(''))
    .join(' · ');
}

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/useSemanticElements: not every browser lays out a fieldset as a flex row
  <div className="vantrelPalRow" role="group" aria-label={label}>
    <span>{label}</span>
    <span className="vantrelPalChoices">{children}</span>
  </div>
);

interface ButtonProps {
  choose: () => void;
  children: ReactNode;
}

const Choice = ({ isPressed, choose, label, children }: ButtonProps & { isPressed: boolean; label?: string }) => (
  <button type="button" className="vantrelPalChoice" aria-pressed={isPressed} aria-label={label} onClick={choose}>
    {children}
  </button>
);

const Quiet = ({ choose, children }: ButtonProps) => (
  <button type="button" className="vantrelPalQuiet" onClick={choose}>
    {children}
  </button>
);
