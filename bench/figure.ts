import type { Subject } from './subject.ts';

/** One line of the table. Each has a small file of its own in `figures`. */
export interface Figure {
  name: string;
  unit: string;
  /** At most so much, or so many times what the bare page takes. */
  goal: { value: number } | { ratio: number };
  measure(subject: Subject): Promise<number>;
}

/** A line about one feature by itself, for which no bare page has anything to show. */
export interface FeatureFigure {
  name: string;
  unit: string;
  goal: { value: number };
  measure(): Promise<number>;
}
