import { isWebUrl } from '#shared/tabs/addresses.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

export const STILL_LOADING = 'This page is still loading. Try Ask again in a moment.';
const STILL_RESTORING = 'That conversation is still restoring. Try Ask again in a moment.';

/** The toolbar's Ask button: opens the conversation of whatever is on screen, or closes it. It never begins one. */
export async function openAskForCurrentPage(page: PageParts): Promise<void> {
  const { assistant, stores } = page;
  const isBrowsing = stores.view.app?.classList.contains('is-browsing');
  if (!isBrowsing && feature('agentPreferences').toggleConversation()) return;
  if (assistant.isBrowserComposerOpen()) return assistant.setBrowserComposerOpen(false);
  const refusal = await prepareConversation(page);
  if (refusal) feature('toast').show(refusal);
  else assistant.setBrowserComposerOpen(true);
}

async function prepareConversation(page: PageParts): Promise<string | undefined> {
  const { browser } = page.stores;
  const { activeBrowserViewId: viewId, currentBrowserUrl } = browser.snapshot();
  if (page.browser.taskOwnsBrowserDocument() || !isWebUrl(currentBrowserUrl)) return undefined;
  if (!viewId) return STILL_LOADING;
  return (await showOwningTask(page, viewId)) === false ? STILL_RESTORING : undefined;
}

/** Brings up the task that owns a page, so that the page never has two conversations. Undefined when none does. */
export async function showOwningTask(
  { stores, assistant }: PageParts,
  viewId: string,
): Promise<boolean | undefined> {
  const taskId = stores.tabs.ownerOfNative(viewId);
  if (!taskId) return undefined;
  await assistant.restoreWorkspaceTaskForBrowserView(viewId);
  return assistant.taskConversationIsProjected(taskId, viewId);
}
