import { isWebUrl } from '#shared/tabs/addresses.ts';
import { keepTypingUntilShown } from '../../page/start/early-typing.ts';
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
  // Until the field has the keyboard, the button has it.
  const isAskField = (field: Element) => field.id === 'command' || field === page.askPanel.field;
  await keepTypingUntilShown('ask', open(page), isAskField);
}

async function open(page: PageParts): Promise<void> {
  const refusal = await prepareConversation(page);
  if (refusal) return feature('toast').show(refusal);
  page.assistant.setBrowserComposerOpen(true);
  // The field gets the keyboard in the next frame.
  await new Promise(requestAnimationFrame);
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
  const taskId = stores.taskTabs.ownerOfNative(viewId);
  if (!taskId) return undefined;
  await assistant.restoreWorkspaceTaskForBrowserView(viewId);
  return assistant.taskConversationIsProjected(taskId, viewId);
}
