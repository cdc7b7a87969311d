import type { TestApplication, TestWindow } from '../tests/fixture/application.ts';

/** A line of `npm run bench`. Each file of `bench/` exports its own as `measurements`. */
export interface Measurement {
  readonly name: string;
  readonly goal?: string;
  /** The figures, ready to print. Those of one file share an application that has just started. */
  readonly measure: (subject: Subject) => Promise<string>;
}

export interface Subject {
  readonly application: TestApplication;
  /** The application's first one, with the UI in it. */
  readonly window: TestWindow;
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN;
}
