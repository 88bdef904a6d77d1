import type { SceneProps } from './sceneProps.ts';

export function FootballScene({ host }: SceneProps) {
  return <div className="football" data-host={host} />;
}
