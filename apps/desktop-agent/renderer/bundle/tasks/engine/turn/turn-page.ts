import { hasUserInfo, parseWebUrl } from '#shared/web/web-url.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/features/task-execution-collaborators.ts';
import type { TaskTurnOptions } from '../../../../contracts/features/task-turn.ts';

/** How a turn uses the page beside the conversation. */
export interface TurnPage {
  /** The page stays open, whether or not the turn is about it. */
  readonly keepsBrowser: boolean;
  /** The page that the turn works on; the empty text for none. */
  readonly url: string;
  readonly pageId: string | null;
}

/** The one rule for pages that a turn may work on: websites, and PDF files of this machine. */
export function openableResultUrl(address: string): string {
  return isOpenWebsite(address) || isLocalPdf(address) ? address : '';
}

export function turnPage(
  { browserSessionState, view }: Pick<TaskExecutionCollaborators, 'browserSessionState' | 'view'>,
  { preserveBrowser, activePageContext }: TaskTurnOptions,
): TurnPage {
  const { currentBrowserUrl, activeBrowserViewId } = browserSessionState.snapshot();
  const keepsBrowser = preserveBrowser === true && browserSessionState.isBrowserPanelVisible();
  const address = currentBrowserUrl || view.browserAddress?.value.trim() || '';
  const url = activePageContext && keepsBrowser ? openableResultUrl(address) : '';
  return { keepsBrowser, url, pageId: url ? activeBrowserViewId : null };
}

function isOpenWebsite(address: string): boolean {
  const url = parseWebUrl(address);
  return url !== null && !hasUserInfo(url);
}

function isLocalPdf(address: string): boolean {
  const url = URL.parse(address);
  if (url?.protocol !== 'file:' || url.host || hasUserInfo(url)) return false;
  try {
    return decodeURIComponent(url.pathname).toLowerCase().endsWith('.pdf');
  } catch {
    return false;
  }
}
