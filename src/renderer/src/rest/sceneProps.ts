import type { Language } from '../../../shared/values.ts';

export interface SceneProps {
  /** Only there the characters are seen. */
  host: boolean;
  language: Language;
  /** How far the scene had come when this window first showed it. */
  elapsedMs: number;
  /** No other scene follows: what ends begins anew. */
  isOnly: boolean;
  /** It fades away, and nothing in it moves any more. */
  isStill: boolean;
}
