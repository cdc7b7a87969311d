// A line of the resource log: figures, flags and origins, and nothing of what a page shows.
import { pause } from '#common/schedule.ts';
import type { RuntimeResourceSample } from '#shared/processes/messages.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { ProcessFigures } from '#shell/types/index.ts';
import type { MinimizedTabRecord, Tab } from '../tab.ts';
import type { TabListeners } from '../tab-listeners.ts';
import type { TabStore } from '../tab-store.ts';
import type { ResourcePressure } from './memory-pressure.ts';

const MOST_PROCESSES = 128;
const MOST_PAGES = 64;
const LONGEST_ID = 80;
const RUNTIME_LIMIT_MS = 500;

const RUNTIME_FIGURES = [
  'pid',
  'rssBytes',
  'heapUsedBytes',
  'heapTotalBytes',
  'externalBytes',
  'arrayBuffersBytes',
  'cpuUserMicros',
  'cpuSystemMicros',
] as const;

export function createResourceSampler(parts: {
  readonly store: Pick<TabStore, 'ordered' | 'selectedIn' | 'windowOf'>;
  readonly listeners: Pick<TabListeners, 'ask'>;
  readonly readProcesses: () => Promise<readonly ProcessFigures[]>;
  /** False when no runtime can hear it. Its answer goes to `runtimeAnswered`. */
  readonly askRuntime: () => boolean;
}) {
  const { store } = parts;
  let runtimeAnswer: PromiseWithResolvers<RuntimeResourceSample> | undefined;
  let previous = { at: 0, cpuMs: new Map<number, number>() };

  async function sampleRuntime() {
    runtimeAnswer = Promise.withResolvers();
    const answer =
      parts.askRuntime() && (await Promise.race([runtimeAnswer.promise, pause(RUNTIME_LIMIT_MS)]));
    return answer ? Object.fromEntries(RUNTIME_FIGURES.map((name) => [name, figure(answer[name])])) : null;
  }

  /** The share of a core is that since the last sample, so a new process has none yet. */
  function describeProcesses(processes: readonly ProcessFigures[]) {
    const before = previous;
    previous = { at: performance.now(), cpuMs: new Map(processes.map(({ pid, cpuMs }) => [pid, cpuMs])) };
    return processes.slice(0, MOST_PROCESSES).map(({ pid, kind, cpuMs, residentBytes }) => {
      const share = (cpuMs - (before.cpuMs.get(pid) ?? Number.NaN)) / (previous.at - before.at);
      return {
        pid,
        type: kind,
        cpuPercent: figure(Math.round(share * 10_000) / 100),
        workingSetKiB: figure(residentBytes / 1_024),
        peakWorkingSetKiB: null,
      };
    });
  }

  function describePage(page: Tab | MinimizedTabRecord, processes: readonly ProcessFigures[]) {
    const [tab, record] = 'view' in page ? [page, undefined] : [undefined, page];
    return {
      id: page.id.slice(0, LONGEST_ID),
      pid: (tab && processes.find(({ viewIds }) => viewIds.includes(tab.view.id))?.pid) ?? null,
      origin: parseWebUrl(tab?.currentUrl ?? record?.url)?.origin ?? null,
      active: store.selectedIn(store.windowOf(page)) === page,
      minimized: tab?.minimized ?? record?.waiting?.minimized ?? true,
      capturing: (tab && parts.listeners.ask('needsPage', tab)) ?? false,
      audible: tab?.view.state.audible ?? false,
      taskOwned: page.taskOwnerId !== null,
      captureProtected: tab?.resourceCaptureRequested ?? false,
      discarded: tab?.discardedPage !== null,
    };
  }

  async function resourceSample(pressure: ResourcePressure, reclaimed: readonly string[]) {
    const [processes, runtime] = await Promise.all([parts.readProcesses(), sampleRuntime()]);
    const pages = store.ordered();
    return {
      event: 'browser_resource_sample',
      pressure: pressure.level,
      system: {
        totalKiB: figure(pressure.total),
        freeKiB: figure(pressure.free),
        availableKiB: figure(pressure.available),
        swapTotalKiB: figure(pressure.swapTotal),
        swapFreeKiB: figure(pressure.swapFree),
        diskAvailableBytes: figure(pressure.diskAvailableBytes),
      },
      processes: describeProcesses(processes),
      pages: pages
        .filter(({ incognito }) => !incognito)
        .slice(0, MOST_PAGES)
        .map((page) => describePage(page, processes)),
      runtime,
      reclaimed: reclaimed.map((id) => id.slice(0, LONGEST_ID)),
      truncated: processes.length > MOST_PROCESSES || pages.length > MOST_PAGES,
    };
  }

  return Object.freeze({
    resourceSample,
    runtimeAnswered: (answer: RuntimeResourceSample) => runtimeAnswer?.resolve(answer),
  });
}

function figure(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null;
}
