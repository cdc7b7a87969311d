import { errorMessage } from '#shared/coded-error.ts';
import type { HostAnswers } from '../processes/requests/handle-runtime-message.ts';

const RANGES = Object.freeze(['today', 'yesterday', 'week', 'last_week', 'month', 'last_month'] as const);
const MAXIMUM_SITES = 500;

/** Where the active profile keeps how much time went to which site. */
export interface BrowsingActivity {
  readonly enabled: boolean;
  summarize(range: (typeof RANGES)[number], options: { readonly siteLimit: number }): Promise<unknown>;
}

export function createBrowsingSummaryAnswer(activity: () => BrowsingActivity | undefined) {
  return Object.freeze({
    async 'orvan-browsing-activity:summary'(request) {
      const store = activity();
      if (!store) return { ok: false, error: '' };
      const range = RANGES.find((known) => known === request.range) ?? 'week';
      try {
        const summary = await store.summarize(range, { siteLimit: MAXIMUM_SITES });
        return { ok: true, enabled: store.enabled, summary };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
  } satisfies Partial<HostAnswers>);
}
