import type { ChartmogulLabelFormat, ChartmogulMetric } from '#shared/providers/chartmogul-format.ts';

export interface SummaryMetric {
  readonly key: ChartmogulMetric;
  readonly label: string;
  readonly value: string;
}

/** Reads figures of revenue out of an answer's text. Nothing for any other text. */
export interface ChartmogulResultGlobal {
  /** Null while the labels are not loaded. */
  parseMetricSummary(text: string): readonly SummaryMetric[] | null;
  /** Whether the text has the shape of a summary, whatever its labels are. */
  mayBeMetricSummary(text: string): boolean;
  ensureSummaryFormat(): Promise<ChartmogulLabelFormat['labels'] | null>;
}
