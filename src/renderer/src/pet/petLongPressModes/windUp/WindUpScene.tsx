import type { SceneProps } from '../sceneMode.ts';
import type { WindUpVisual } from './windUpModel.ts';

export function WindUpScene({ visual }: SceneProps<WindUpVisual>) {
  return <div data-phase={visual.phase} />;
}
