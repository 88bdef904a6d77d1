import { getCharacterResources, resolveBundledAssetUrl } from '../kit/characterResources.ts';
import type { SceneProps } from './sceneProps.ts';

const texts = {
  zh: { both: '绒绒团和莓果果并肩向前散步', mossbell: '绒绒团', brindel: '莓果果' },
  en: { both: 'Tuftling and Brindel walking forward side by side', mossbell: 'Tuftling', brindel: 'Brindel' },
};

export function PlaygroundWalkScene({ host, language }: SceneProps) {
  const names = texts[language];
  return (
    <div className="playground">
      {host && (
        <div className="walkers" role="img" aria-label={names.both}>
          {(['mossbell', 'brindel'] as const).map((id) => {
            const { side, sideRight = side } = getCharacterResources(id).restScreen;
            return <img key={id} className={id} src={resolveBundledAssetUrl(sideRight)} alt={names[id]} />;
          })}
        </div>
      )}
    </div>
  );
}
