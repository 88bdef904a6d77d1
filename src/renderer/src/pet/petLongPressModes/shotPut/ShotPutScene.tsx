import type { SceneProps } from '../sceneMode.ts';
import type { ShotPutVisual } from './shotPutModel.ts';

export function ShotPutScene({ visual }: SceneProps<ShotPutVisual>) {
  return <div data-phase={visual.phase} />;
}
