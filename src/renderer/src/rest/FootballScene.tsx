import { FootballCast } from './football/FootballCast.tsx';
import { Picture } from './Picture.tsx';
import type { SceneProps } from './sceneProps.ts';
import { sceneryUrl } from './scenery.ts';
import { useWindowSize } from './useWindowSize.ts';

export function FootballScene({ host, ...performance }: SceneProps) {
  const { width, height } = useWindowSize();
  return (
    <div className="football" data-host={host}>
      <Picture src={sceneryUrl('pitch')} width={width} height={height} scale={height / 1080} />
      {host && <FootballCast {...performance} />}
    </div>
  );
}
