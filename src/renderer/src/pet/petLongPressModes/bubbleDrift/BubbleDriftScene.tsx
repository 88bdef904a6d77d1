import type { SceneProps } from '../sceneMode.ts';
import type { BubbleDriftVisual } from './bubbleDriftModel.ts';

export function BubbleDriftScene({ visual }: SceneProps<BubbleDriftVisual>) {
  return <div data-phase={visual.phase} />;
}
