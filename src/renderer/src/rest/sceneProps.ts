import type { Language } from '../../../shared/values.ts';

export interface SceneProps {
  /** The characters appear only on this display. */
  host: boolean;
  language: Language;
  /** The scene's age when this window first showed it. */
  elapsedMs: number;
  /** There is only this scene, so it repeats. */
  isOnly: boolean;
  /** The scene fades out and stops moving. */
  isStill: boolean;
}
