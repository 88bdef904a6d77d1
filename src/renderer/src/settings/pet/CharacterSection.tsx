import './characters.css';
import { useId, useState } from 'react';
import type { CharacterId } from '../../../../shared/values.ts';
import { ProductAvatar } from '../../kit/ProductAvatar.tsx';
import { Section } from '../Section.tsx';
import { settingsApi } from '../settingsApi.ts';
import { feedback, stored, useStored, useTexts } from '../shell.ts';

export function CharacterSection() {
  const texts = useTexts();
  const { activeCharacterId, personaMode } = useStored(({ config }) => config);
  const [isSwitching, setIsSwitching] = useState(false);
  const group = useId();
  const characters: { id: CharacterId; name: string; description: string }[] = [
    { id: 'mossbell', name: texts.characterMossbellName, description: texts.characterMossbellDescription },
    { id: 'brindel', name: texts.characterBrindelName, description: texts.characterBrindelDescription },
  ];

  const choose = async (id: CharacterId, name: string) => {
    if (isSwitching) return;
    setIsSwitching(true);
    await feedback.attempt(texts.genericError, async () => {
      const { characterId, petName } = await settingsApi.setActiveCharacter(id);
      stored.changeConfig({ activeCharacterId: characterId, petName });
      stored.change({ petNameText: petName });
      return texts.characterChangedFlash(name);
    });
    setIsSwitching(false);
  };

  const isLegacy = personaMode === 'legacy-custom';
  return (
    <Section heading={texts.characterHeading} hint={isLegacy ? texts.characterLegacyPersonaHint : texts.characterHint}>
      <div className="characters" role="radiogroup" aria-label={texts.characterPickerLabel}>
        {characters.map(({ id, name, description }) => {
          const isActive = id === activeCharacterId;
          return (
            <label key={id} className="character" aria-disabled={isSwitching || undefined}>
              <input
                type="radio"
                name={group}
                checked={isActive}
                aria-label={name}
                aria-describedby={`${group}-${id}`}
                aria-disabled={isSwitching || undefined}
                onChange={() => choose(id, name)}
              />
              <ProductAvatar characterId={id} size="large" />
              <span>
                <strong>{name}</strong>
                <span id={`${group}-${id}`} className="soft">
                  {description}
                </span>
              </span>
              {isActive && <span className="tag good">{texts.characterCurrentBadge}</span>}
            </label>
          );
        })}
      </div>
    </Section>
  );
}
