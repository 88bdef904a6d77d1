import type { SceneProps } from '../sceneMode.ts';
import type { PaperPlaneVisual } from './paperPlaneModel.ts';

export function PaperPlaneScene({ visual }: SceneProps<PaperPlaneVisual>) {
  return <div data-phase={visual.phase} />;
}
