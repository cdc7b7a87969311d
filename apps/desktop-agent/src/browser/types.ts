import type { Locator } from 'playwright-core';

import type { ComputerAction } from '#shared/browser/computer-action.ts';
import type { BrowserPlanStep } from '#shared/browser/plan.ts';
import type { RecordedWorkflowFacts } from '#shared/skills/browser-skill-facts.ts';
import type { EvidenceCache, TaskExecution } from '#shared/turns/execution.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { CompactBrowserEvidence } from './execution/compact-evidence.ts';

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

/** What the open page gives to answer a question with, or why it gives nothing. */
export type AskedPage =
  | {
      readonly ok: true;
      readonly evidence: EvidenceCache;
      /** The browser could not load it, and the evidence says only that. */
      readonly isUnread?: boolean;
    }
  | (TaskExecution & { readonly ok: false });

export interface PageReading {
  readonly readBrowserPageSource: ReadBrowserPageSource;
  /** Reads the page, which must still show the address. Of a long PDF it takes the pages that the question needs. */
  readPageForQuestion(page: BrowserPage, url: string, question: string): Promise<AskedPage>;
  /** Reads the text of a page alone, which takes a moment: no document is fetched. */
  readPageText(page: BrowserPage, url: string): Promise<AskedPage>;
  /** Notes what the person writes on the page from now on, while their request is planned. */
  watchOpenDocuments(page: BrowserPage): Promise<void>;
}

/** What the browser does for other areas than the turn itself. */
export interface BrowserWork {
  /** What a page shows and which controls it has, without the values of its fields. */
  collectInteractivePageContext(page: BrowserPage): Promise<CompactBrowserEvidence>;
  /**
   * The text at an address: in the given page, whose lock the caller holds, else in the one that the person looks at, else in
   * one that is opened for it.
   */
  capturePageContentAtUrl(
    browserRuntime: BrowserRuntime,
    source: {
      readonly url: string;
      readonly browserPage?: BrowserPage | null;
      readonly shownPage?: BrowserPage | null | undefined;
    },
  ): Promise<PageContent>;
  /** Tries to reach what a recording no longer reaches, on a page whose lock the caller holds. It sends nothing. */
  adaptRecordedWorkflowReplay(
    browserRuntime: BrowserRuntime,
    page: BrowserPage,
    request: ReplayRecoveryRequest,
  ): Promise<ReplayRecovery>;
}

export interface ReplayRecoveryRequest {
  readonly goal: string;
  readonly recordedWorkflow: RecordedWorkflowFacts;
  /** What went wrong so far. */
  readonly failure: string;
  /** What the step that failed was to enter, in words. Empty where that is nothing, or a secret. */
  readonly missing: string;
  /** What stands in the fields of the page, but for secrets. */
  readonly formState: readonly object[] | null;
  readonly attempt: number;
  /** What the replay fills in, by which a request is known that takes it along. */
  readonly entered: readonly string[];
  readonly witness: RecoveryWitness;
  /** Waits until the page has answered to an action. */
  comeToRest(): Promise<void>;
  /** Whether the recorded steps can be taken up again. They know all that was typed. */
  isWayFree(): Promise<boolean>;
  /**
   * The text that another step than the failed one has put into a field, or is to put there. Nobody enters anything else:
   * it would be a guess. Null for all other fields.
   */
  recordedText(field: Locator): Promise<string | null>;
}

/** Is told of each action of a recovery beforehand. What it returns is called once the action is done. */
export interface RecoveryWitness {
  recordAction(page: BrowserPage, action: ComputerAction): Promise<(() => Promise<void>) | undefined>;
  captureSandboxReplayStep(
    page: BrowserPage,
    step: BrowserPlanStep,
    element: Locator | null,
  ): Promise<(() => Promise<void>) | undefined>;
}

export interface ReplayRecovery {
  /** Something was done. */
  readonly ok: boolean;
  /** An entry for each action. */
  readonly trace: readonly unknown[];
  /** The action that would have sent something, for the user. That was held back. */
  readonly held?: string;
}

export interface PageContent extends TaskExecution {
  readonly visibleText?: string;
  /** In its place, where the address is that of a file. */
  readonly documentText?: string;
}
