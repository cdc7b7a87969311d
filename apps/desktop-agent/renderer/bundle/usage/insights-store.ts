import { isOneOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import type { BrowsingInsightSummary } from '#shared/usage/browsing-insights.ts';
import { createObservableStore } from '../core/observable-store.ts';

export const SHOWN_RANGES = ['today', 'week', 'month'] as const;
export type ShownRange = (typeof SHOWN_RANGES)[number];

export interface InsightSpace {
  readonly key: string;
  readonly name: string;
  readonly color: string;
}

export interface BrowsingInsightsState {
  readonly active: boolean;
  readonly enabled: boolean;
  readonly loading: boolean;
  readonly range: ShownRange;
  /** Empty for all Spaces. */
  readonly spaceKey: string;
  /** The last change of the switch was not saved. */
  readonly preferenceError: boolean;
  readonly spaces: readonly InsightSpace[];
  readonly status: 'idle' | 'loading' | 'ready' | 'error';
  readonly summary: BrowsingInsightSummary | null;
}

const MOST_SITES = 500;

/** What the Browsing time page shows. Only the newest of several loads counts. */
export function createBrowsingInsightsController() {
  const store = createObservableStore<BrowsingInsightsState>({
    active: false,
    enabled: true,
    loading: false,
    range: 'week',
    spaceKey: '',
    preferenceError: false,
    spaces: [],
    status: 'idle',
    summary: null,
  });
  const loads = createEpoch();

  async function reload({ preserveSummary = true } = {}): Promise<boolean> {
    const isNewest = loads.begin();
    const { range, spaceKey, summary } = store.snapshot();
    store.patch({ loading: true, status: 'loading', summary: preserveSummary ? summary : null });
    const [answer, spaces] = await Promise.all([
      window.orvanBrowser
        ?.getBrowsingInsights?.({ range, spaceKey: spaceKey || null, siteLimit: MOST_SITES })
        .catch(() => undefined),
      listInsightSpaces().catch(() => undefined),
    ]);
    if (!isNewest()) return false;
    if (!answer?.ok || !answer.summary || typeof answer.enabled !== 'boolean') {
      store.patch({ loading: false, status: 'error' });
      return false;
    }
    store.patch({
      loading: false,
      status: 'ready',
      enabled: answer.enabled,
      summary: answer.summary,
      ...(spaces && { spaces }),
    });
    return true;
  }

  return Object.freeze({
    subscribe: store.subscribe,
    snapshot: store.snapshot,
    reload,

    setActive(active: boolean): void {
      if (!active) loads.begin();
      store.patch({ active, loading: false });
      if (active) void reload();
    },
    setRange(range: string): void {
      if (!isOneOf(range, SHOWN_RANGES) || range === store.snapshot().range) return;
      store.patch({ range });
      void reload({ preserveSummary: false });
    },
    setSpace(spaceKey: string): void {
      if (spaceKey === store.snapshot().spaceKey) return;
      store.patch({ spaceKey });
      void reload({ preserveSummary: false });
    },
    setEnabled(enabled: boolean): void {
      const isSaved = attempt(() => window.orvanBrowser?.setBrowsingActivityEnabled?.(enabled));
      if (isSaved === true) {
        store.patch({ enabled, preferenceError: false });
        return void reload();
      }
      const stored = attempt(() => window.orvanBrowser?.getBrowsingActivityEnabled?.());
      store.patch({ preferenceError: true, ...(typeof stored === 'boolean' && { enabled: stored }) });
    },
  });
}

export type BrowsingInsightsController = ReturnType<typeof createBrowsingInsightsController>;

function attempt<Result>(ask: () => Result): Result | undefined {
  try {
    return ask();
  } catch {
    return undefined;
  }
}

async function listInsightSpaces(): Promise<readonly InsightSpace[]> {
  const { generalSpace, spaces } = await window.OrvanApi.json('/api/spaces?includeArchived=1');
  const general = {
    key: GENERAL_SPACE_KEY,
    name: generalSpace?.name || 'Work',
    color: generalSpace?.color || 'indigo',
  };
  return [general, ...spaces.map(({ id: key, name, color }) => ({ key, name, color }))];
}
