/** Reads figures of revenue out of an answer's text. Nothing for any other text. */
export interface ChartmogulResultGlobal {
  parseMetricSummary(text: string): unknown;
  mayBeMetricSummary(text: string): boolean | undefined;
  ensureSummaryFormat(): Promise<unknown> | undefined;
}
