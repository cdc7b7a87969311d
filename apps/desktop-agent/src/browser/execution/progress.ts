import type { Page } from 'playwright-core';

import type { BrowserExecutionNotice } from '#shared/processes/messages.ts';
import type { BrowserActionTraceEntry } from '#shared/tasks/browser-action-trace.ts';
import {
  type BrowserStage,
  type BrowserTaskProgress,
  browserStageLabels,
} from '#shared/tasks/browser-progress.ts';
import { executionProgress } from '../../execution/scope.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { currentBrowserExecutionOwner } from '../execution-owner.ts';
import { nativeBrowserTargetId } from '../native/page-targets.ts';

/** How far a browser execution is, as the window of its page shows it. */
export interface BrowserExecutionProgress {
  readonly phase?: string;
  readonly status?: string;
  readonly title?: string;
  readonly browserProgress?: BrowserTaskProgress;
  readonly browserActionTrace?: readonly BrowserActionTraceEntry[];
}

/** Tells the watchdog that the work moves, and the host which of its pages is worked on. */
export async function sendBrowserExecution(
  browserRuntime: BrowserRuntime | null,
  page: Page | null,
  title?: string,
  progress: BrowserExecutionProgress | null = null,
  transport = browserRuntime?.host,
): Promise<void> {
  executionProgress(progress?.browserProgress?.stage ?? 'browser_execution');
  if (browserRuntime?.sessionMode !== 'native_cdp' || !transport?.present || !page || page.isClosed()) return;
  const event = browserExecutionEvent(page.url(), title, progress, browserRuntime.privateSession);
  if (!event) return;
  const targetId = await nativeBrowserTargetId(page);
  if (targetId && !page.isClosed()) transport.send({ ...event, targetId });
}

/** The notice for the host, or null for work that belongs to no task. */
export function browserExecutionEvent(
  url: string,
  title: string | undefined,
  progress: BrowserExecutionProgress | null,
  incognito = false,
  owner = currentBrowserExecutionOwner(),
): BrowserExecutionNotice | null {
  if (!owner?.taskId) return null;
  const type = 'orvan-browser:show-execution';
  return { type, url, title: title || 'Browser execution', progress, ...owner, incognito };
}

/** The progress of an execution that has not taken its first step. */
export function browserPreparationProgress(stage: BrowserStage, startedAt = Date.now()) {
  const now = Date.now();
  return {
    phase: 'planning',
    status: 'running',
    title: browserStageLabels[stage],
    browserProgress: { stage, startedAt, stageStartedAt: now, updatedAt: now, step: 0 },
  } as const satisfies BrowserExecutionProgress;
}
