import { scheduleQuietly } from '#common/schedule.ts';
import { isNumberWithin } from '#shared/checks.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { PageView } from '#shell/types/index.ts';
import { ABORTED_LOAD, type LoadState, WAITING_AFTER_MS } from './load-state.ts';
import { readNavigationTiming } from './navigation-timing.in-page.ts';

const DAY_MS = 86_400_000;
const TIMING_LIMIT_MS = 2_000;

const TIMING_FIELDS = [
  'workerStart',
  'fetchStart',
  'domainLookupStart',
  'domainLookupEnd',
  'connectStart',
  'secureConnectionStart',
  'connectEnd',
  'requestStart',
  'responseStart',
  'responseEnd',
  'domContentLoadedEventEnd',
  'loadEventEnd',
] as const;

type Step = 'started' | 'waiting' | 'committed' | 'finished' | 'timing' | 'unresponsive' | 'responsive';
type FinalPhase = 'superseded' | 'complete' | 'failed' | 'stopped' | 'renderer_exited' | 'closed';

interface NavigationRecord {
  readonly navigation: number;
  readonly origin: string;
  readonly startedAt: number;
  phase: 'awaiting_document' | 'document_committed' | 'dom_ready' | FinalPhase;
}

/** A line of the log. It names the site, and never the page or anything on it. */
export interface LoadDiagnostic extends Omit<NavigationRecord, 'startedAt'> {
  readonly event: `browser_navigation_${Step}`;
  readonly pageId: number;
  readonly elapsedMs: number;
  readonly code?: number;
  readonly timing?: Readonly<Record<string, number>>;
}

/** Logs how the navigations of a page went and how long they took. It never influences them. */
export function observeBrowserLoad(
  view: Pick<PageView, 'id' | 'on' | 'call'>,
  loadState: Pick<LoadState, 'acceptsCommit' | 'isCurrentDocument'>,
  record: (entry: LoadDiagnostic) => Promise<unknown>,
): void {
  let sequence = 0;
  let current: NavigationRecord | undefined;
  /** The navigation that has stopped without a document. The engine may tell only afterwards that it failed. */
  let unexplained: NavigationRecord | undefined;
  let cancelWaiting = () => {};

  function report(step: Step, about = current, more: Pick<LoadDiagnostic, 'code' | 'timing'> = {}): void {
    if (!about) return;
    const { navigation, origin, phase } = about;
    const elapsedMs = Math.round(performance.now() - about.startedAt);
    const event = `browser_navigation_${step}` as const;
    const entry = { event, pageId: view.id, navigation, origin, phase, elapsedMs, ...more };
    console.debug(JSON.stringify(entry));
    record(entry).catch(() => {});
  }

  function finish(phase: FinalPhase, more?: Pick<LoadDiagnostic, 'code'>): NavigationRecord | undefined {
    const finished = current;
    current = undefined;
    unexplained = undefined;
    cancelWaiting();
    if (finished) report('finished', Object.assign(finished, { phase }), more);
    return finished;
  }

  async function reportTiming(finished: NavigationRecord): Promise<void> {
    const values = await view.call(readNavigationTiming, [TIMING_FIELDS], { timeoutMs: TIMING_LIMIT_MS });
    if (!values || sequence !== finished.navigation) return;
    const timing = TIMING_FIELDS.flatMap((field, index) => {
      const value = values[index];
      return isNumberWithin(value, 0, DAY_MS) ? [[field, Math.round(value)] as const] : [];
    });
    report('timing', finished, { timing: Object.fromEntries(timing) });
  }

  view.on('navigation-started', ({ url, mainFrame, inPage }) => {
    if (!mainFrame || inPage) return;
    finish('superseded');
    sequence++;
    // The address of a local file is one of our file server's, and is shown as another.
    const origin = shownPageUrl(url) === url ? parseWebUrl(url)?.origin : 'file://';
    if (!origin) return;
    current = { navigation: sequence, origin, startedAt: performance.now(), phase: 'awaiting_document' };
    report('started');
    cancelWaiting = scheduleQuietly(() => report('waiting'), WAITING_AFTER_MS);
  });
  view.on('committed', ({ url, mainFrame }) => {
    if (!current || !mainFrame || !loadState.acceptsCommit(url)) return;
    current.phase = 'document_committed';
    report('committed');
  });
  view.on('dom-ready', ({ mainFrame }) => {
    if (current && mainFrame && loadState.isCurrentDocument()) current.phase = 'dom_ready';
  });
  view.on('loaded', ({ mainFrame }) => {
    const finished = mainFrame && loadState.isCurrentDocument() && finish('complete');
    if (finished) reportTiming(finished).catch(() => {});
  });
  view.on('load-failed', ({ mainFrame, code }) => {
    if (!mainFrame || code === ABORTED_LOAD) return;
    current ??= unexplained;
    finish('failed', { code });
  });
  view.on('loading', (loading) => {
    if (loading) return;
    const withoutDocument = current?.phase === 'awaiting_document';
    const stopped = finish('stopped');
    if (withoutDocument) unexplained = stopped;
  });
  view.on('unresponsive', () => report('unresponsive'));
  view.on('responsive', () => report('responsive'));
  view.on('crashed', () => finish('renderer_exited'));
  view.on('closed', () => {
    finish('closed');
    sequence++;
  });
}
