import { membersOf, textOf, type Unread } from '../checks.ts';
import { actionFrom } from '../turns/action-names.ts';
import type { TaskExecution } from '../turns/execution.ts';

/** The page that shows where a task's evidence came from, or the empty text. */
export function executionBrowserEvidenceUrl(execution: unknown): string {
  const { evidenceCache, action, source, url } = membersOf(execution as Unread<TaskExecution>);
  const evidence = membersOf(evidenceCache);
  // What an API answered is no page to open. Older tasks don't say that it came from one.
  const isFromApi =
    evidence.kind === 'api' ||
    source === 'jira_api' ||
    [action, evidence.action].map(actionFrom).includes('dynamic_api_code');
  return isFromApi ? '' : textOf(evidence.url || url);
}
