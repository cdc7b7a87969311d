import { pageContextUrl } from '#shared/web/page-context-url.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskTurnOptions } from '../../../../contracts/tasks/task-turn.ts';

/** How a turn uses the page beside the conversation. */
export interface TurnPage {
  /** The page stays open, whether or not the turn is about it. */
  readonly keepsBrowser: boolean;
  /** The page that the turn works on; the empty text for none. */
  readonly url: string;
  readonly pageId: string | null;
}

export function turnPage(
  { browserSessionState, view }: Pick<TaskExecutionCollaborators, 'browserSessionState' | 'view'>,
  { preserveBrowser, activePageContext }: TaskTurnOptions,
): TurnPage {
  const { currentBrowserUrl, activeBrowserViewId } = browserSessionState.snapshot();
  const keepsBrowser = preserveBrowser === true && browserSessionState.isBrowserPanelVisible();
  const address = currentBrowserUrl || view.browserAddress?.value.trim() || '';
  const url = activePageContext && keepsBrowser ? pageContextUrl(address) : '';
  return { keepsBrowser, url, pageId: url ? activeBrowserViewId : null };
}
