import { isNumberWithin, membersOf } from '#shared/checks.ts';
import {
  CHARTMOGUL_METRIC_KEYS,
  type ChartmogulLabelFormat,
  validateChartmogulLabelFormat,
} from '#shared/providers/chartmogul-format.ts';
import type { ChartmogulResultGlobal } from '../../contracts/globals/chartmogul-result.ts';

const LONGEST_SUMMARY = 1200;
const VALUE = String.raw`[+-]?[$€£₹]?\d[\d,]*(?:\.\d+)?`;
const SHAPE = new RegExp(`^(?:[^:]*: ?${VALUE}(?= |$)){${CHARTMOGUL_METRIC_KEYS.length}}$`);

interface ActiveFormat {
  readonly labels: ChartmogulLabelFormat['labels'];
  readonly expiresAt: number;
  readonly refreshAfter: number;
}

/** Reads revenue summaries out of text. The hosted service names the five figures; the rules stay here. */
export function createMetricSummaries(load: () => Promise<unknown>, now = Date.now): ChartmogulResultGlobal {
  let active: ActiveFormat | null = null;
  let loading: Promise<ActiveFormat['labels'] | null> | null = null;

  function accept(answer: unknown): ActiveFormat | null {
    const { ok, format, expiresAt, refreshAfter } = membersOf(answer);
    if (ok !== true || !isNumberWithin(expiresAt, now() + 1, Number.MAX_VALUE)) return null;
    if (!isNumberWithin(refreshAfter, -Number.MAX_VALUE, expiresAt)) return null;
    return { labels: validateChartmogulLabelFormat(format).labels, expiresAt, refreshAfter };
  }

  async function refresh() {
    active = await load()
      .then(accept)
      .catch(() => null);
    loading = null;
    return active?.labels ?? null;
  }

  return Object.freeze({
    mayBeMetricSummary: (text) => SHAPE.test(summaryText(text)),
    async ensureSummaryFormat() {
      if (active && now() < active.refreshAfter) return active.labels;
      loading ??= refresh();
      return loading;
    },
    parseMetricSummary(text) {
      if (!active || now() >= active.expiresAt) return null;
      const { labels } = active;
      const pairs = CHARTMOGUL_METRIC_KEYS.map((key) => `${RegExp.escape(labels[key])} ?: ?(${VALUE})`);
      const found = new RegExp(`^${pairs.join(' ?')}$`, 'i').exec(summaryText(text));
      if (!found) return null;
      return CHARTMOGUL_METRIC_KEYS.map((key, at) => ({
        key,
        label: labels[key],
        value: found[at + 1] ?? '',
      }));
    },
  } satisfies ChartmogulResultGlobal);
}

/** Empty for a text that is too long to be a summary. */
function summaryText(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > LONGEST_SUMMARY ? '' : line;
}
