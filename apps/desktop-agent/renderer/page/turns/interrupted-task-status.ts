import type { Reason } from '#shared/turns/reasons.ts';
import type { TurnStatus } from '#shared/turns/result.ts';
import type { BrowserFallbackFeature } from '../../contracts/tabs/pages/browser-fallback.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { brandText } from '../utilities/brand-text.ts';

/** What the browser panel shows at the moment, and its texts. */
export interface InterruptedTaskView {
  readonly getActiveBrowserViewId: () => string | null;
  readonly getBrowserPanelHidden: () => boolean;
  readonly hasHistoryTaskChrome: () => boolean;
  readonly setBrowserPanelTitle: (title: string) => void;
  readonly setBrowserPanelUrl: (url: string, shownText: string) => void;
  readonly getBrowserFallbackFeature: () => Pick<BrowserFallbackFeature, 'render' | 'clear'>;
}

type EarlierReason = 'aborted' | 'credentials_required' | 'user_cancelled';

/** Also by reasons of earlier versions, which the history has kept. */
const LABELS: Readonly<Record<string, readonly unknown[]>> = Object.freeze({
  Cancelled: ['cancelled', 'user_cancelled', 'request_cancelled', 'aborted'],
  'Needs setup': [
    'jira_api_required',
    'jira_login_required',
    'browser_login_required',
    'credentials_required',
    'integration_setup_required',
  ],
} satisfies Record<string, readonly (Reason | TurnStatus | EarlierReason)[]>);

/** Says in the place of a page why there is none: the task ended without a usable result. */
export function showInterruptedTaskStatus(result: TaskResult, view: InterruptedTaskView): void {
  const fallback = view.getBrowserFallbackFeature();
  if (result.ok === true || result.status === 'needs_input' || result.status === 'completed') {
    fallback.clear();
    return;
  }
  if (view.getActiveBrowserViewId() || view.getBrowserPanelHidden()) return;

  const label = interruptedTaskStatusLabel(result);
  const detail = result.assistantMessage || result.execution?.message || result.message;
  if (view.hasHistoryTaskChrome()) view.setBrowserPanelTitle(label);
  else view.setBrowserPanelUrl('', label);
  fallback.render({
    kind: 'status',
    state: 'interrupted',
    label,
    title: label,
    detail: detail || brandText('{{BRAND_NAME}} could not complete this task.'),
  });
}

function interruptedTaskStatusLabel({ execution, reason, status }: TaskResult): string {
  const cause = execution?.reason || reason || status;
  const found = Object.entries(LABELS).find(([, causes]) => causes.includes(cause));
  return found?.[0] ?? 'Couldn’t complete';
}
