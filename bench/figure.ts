import type { Subject } from './subject.ts';

/** A row of the table, measured for the pet and for the bare page. */
export interface Figure {
  name: string;
  /** `%` stands for the load of one core, which the table converts to the machine that the goals were set for. */
  unit: string;
  /** Highest value, or highest ratio to the bare page. */
  goal: { value: number } | { ratio: number };
  measure(subject: Subject): Promise<number>;
}

/** A row about one feature, which a bare page does not have. */
export interface FeatureFigure {
  name: string;
  unit: string;
  goal: { value: number };
  measure(): Promise<number>;
}
