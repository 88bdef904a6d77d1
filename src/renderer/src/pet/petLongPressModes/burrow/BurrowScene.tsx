import type { SceneProps } from '../sceneMode.ts';
import type { BurrowVisual } from './burrowModel.ts';

export function BurrowScene({ visual }: SceneProps<BurrowVisual>) {
  return <div data-phase={visual.phase} />;
}
