import type { JsonRecord } from '#shared/checks.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { MusicService } from '#shared/turns/request.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';

/**
 * What a task may do with pages. Nothing touches a page but through these, so that no two tasks, and no task and
 * the user's own request, act on one page at once.
 */
export interface BrowserLocks {
  /** Runs work that needs every other page operation of the browser to stand still, such as opening a page. */
  withBrowserProfileLock<Result>(work: () => Promise<Result>): Promise<Result>;
  withBrowserPageLock: WithBrowserPageLock;
  /** Reads a page and takes the result only when the page did not change meanwhile. */
  captureStableBrowserPage<Result>(page: BrowserPage, read: () => Promise<Result>): Promise<Result>;
}

export type WithBrowserPageLock = <Result>(page: BrowserPage, work: () => Promise<Result>) => Promise<Result>;

/** On whose account the browser works; its progress is shown beside that task. */
export interface BrowserExecutionOwner {
  readonly taskId: string;
  readonly turnId: string;
  readonly surfaceId: string;
}

/** Reads a page that the user has open, without changing it. Why a page could not be read, the result says. */
export type ReadBrowserPageSource = (source: {
  readonly lockedPage: BrowserPage;
  readonly requestedUrl: string;
  readonly rootDir?: string;
}) => Promise<TaskExecution>;

/** What was said, told to whoever carries out a browser task. */
export interface BrowserTaskContext {
  readonly relationship: 'continue_pending' | 'related_request' | 'new_task' | null;
  readonly latestUserMessage: string;
  readonly conversation: readonly { readonly role: 'user' | 'assistant'; readonly text: string }[];
  readonly service?: string | null;
}

/** What the browser does for other areas than the turn itself. */
export interface BrowserWork {
  /** The address that a step of the browser is about. */
  browserOperationTargetUrl(step: { readonly action: string; readonly task: JsonRecord }): string | null;
  collectInteractivePageContext(page: BrowserPage): Promise<JsonRecord>;
  capturePageContentAtUrl(
    runtime: BrowserRuntime,
    source: { readonly url: string; readonly browserPage?: BrowserPage | null },
  ): Promise<PageContent>;
  /** Goes on from where a recording no longer fits its page. */
  adaptRecordedWorkflowReplay(
    runtime: BrowserRuntime,
    page: BrowserPage,
    replay: {
      readonly goal: string;
      readonly recordedWorkflow: JsonRecord;
      readonly failure: unknown;
      readonly attempt: number;
    },
  ): Promise<{ ok: boolean; message: string; trace: unknown[]; recordedSteps: JsonRecord[] }>;
  controlMediaPlayback(
    runtime: BrowserRuntime,
    action: 'play' | 'pause' | 'previoustrack' | 'nexttrack',
    options: { readonly withBrowserPageLock: WithBrowserPageLock; readonly service: MusicService | null },
  ): Promise<TaskExecution>;
  playMusicInBackground(
    runtime: BrowserRuntime,
    music: { readonly music_query: string; readonly music_service?: MusicService },
    options: { readonly withBrowserPageLock: WithBrowserPageLock },
  ): Promise<TaskExecution>;
  getOrCreateCalendarPage(
    runtime: BrowserRuntime,
    options: { readonly background: boolean },
  ): Promise<BrowserPage>;
  openGoogleCalendarLogin(runtime: BrowserRuntime): Promise<JsonRecord>;
  checkGoogleCalendarConnection(
    runtime: BrowserRuntime,
    options: { readonly probeSession: boolean },
  ): Promise<JsonRecord & { readonly connected: boolean }>;
}

export interface PageContent extends Pick<EvidenceCache, 'url' | 'title' | 'visibleText'> {
  readonly ok: boolean;
  readonly documentText?: string;
}
