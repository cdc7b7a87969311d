import { isRecord, membersOf } from '../checks.ts';
import { deepFreeze } from '../deep-freeze.ts';

export const CHARTMOGUL_METRIC_KEYS = Object.freeze([
  'mrr',
  'paid_subscribers',
  'new_business_mrr',
  'net_mrr_movement',
  'new_business_customers',
] as const);
export type ChartmogulMetric = (typeof CHARTMOGUL_METRIC_KEYS)[number];

/** What the revenue metrics are called where they are shown. */
export interface ChartmogulLabelFormat {
  readonly version: 2;
  readonly labels: Readonly<Record<ChartmogulMetric, string>>;
}

const LONGEST_LABEL = 48;

/** The labels that the hosted service chose, if a summary written with them can be read back. */
export function validateChartmogulLabelFormat(hosted: unknown): ChartmogulLabelFormat {
  const { version, labels } = membersOf(hosted);
  if (version !== 2 || !isRecord(labels)) throw new Error('ChartMogul label format is invalid.');
  const isComplete = CHARTMOGUL_METRIC_KEYS.every((metric) => Object.hasOwn(labels, metric));
  if (!isComplete || Object.keys(labels).length !== CHARTMOGUL_METRIC_KEYS.length) {
    throw new Error('ChartMogul label keys are unsupported.');
  }
  const taken = new Set<string>();
  const accepted = CHARTMOGUL_METRIC_KEYS.map((metric) => {
    const label = labels[metric];
    const text = typeof label === 'string' ? label.trim() : '';
    if (!isLabel(text) || taken.has(text.toLowerCase())) {
      throw new Error('ChartMogul metric label is invalid.');
    }
    taken.add(text.toLowerCase());
    return [metric, text];
  });
  return deepFreeze({ version, labels: Object.fromEntries(accepted) as ChartmogulLabelFormat['labels'] });
}

function isLabel(text: string): boolean {
  return text !== '' && text.length <= LONGEST_LABEL && !/:|[^\P{Cc}\u0080-\u009f]/u.test(text);
}
