/*
 * Assembles the Ask session from one thread store, one view and one set of tab bindings, shared by
 * the controllers composed at the end. The view reads a fresh browser snapshot on each call, so
 * its answers follow the current tab. Its privacy check also consults the thread store, which must
 * therefore exist first.
 */
import { pageContextUrl } from '#shared/web/page-context-url.ts';
import type { AskSession, AskSessionPage, AskView } from '../../contracts/ask/session.ts';
import { HOME_ADDRESS, HOME_TAB_ID } from '../../page/workspace/tab-document.ts';
import { composeController } from '../core/compose-controller.ts';
import { createPageThreads } from './conversations/page-threads.ts';
import { createTabAssistantBindings } from './conversations/tab-bindings.ts';
import { createThreadStore } from './conversations/thread-store.ts';
import { createAgentBuilderChat } from './turns/agent-builder-chat.ts';
import { createAskTurns } from './turns/ask-turns.ts';

/** The conversations of Ask and their turns, without anything that draws. */
export function createAskSession(page: AskSessionPage): AskSession {
  const { browser } = page.stores;
  const threads = createThreadStore();

  const view: AskView = {
    viewId() {
      const { activeBrowserViewId, currentBrowserUrl } = browser.snapshot();
      return activeBrowserViewId ?? (currentBrowserUrl === HOME_ADDRESS ? HOME_TAB_ID : '');
    },
    // The default goes through `view`, not `this`, so the method still works when handed over
    // detached, as the bindings receive it.
    isPrivate(viewId = view.viewId()) {
      const { activeBrowserViewId, activeBrowserIncognito } = browser.snapshot();
      // A listed page's own flag wins even when false; the active tab's flag counts only if the
      // list gives none.
      const isOfPage =
        browser.listedPage(viewId)?.incognito ??
        (viewId === (activeBrowserViewId ?? '') && activeBrowserIncognito);
      // A private task keeps its tab private whatever the page says.
      return isOfPage || threads.get(viewId).task?.privateSession === true;
    },
    readablePageUrl(viewId = view.viewId()) {
      // Panel visibility matters only for the current tab; another tab is judged by its listed
      // address.
      if (viewId !== view.viewId()) return pageContextUrl(browser.listedPage(viewId)?.url ?? '');
      const { activeBrowserViewId, browserPanelVisible, currentBrowserUrl } = browser.snapshot();
      return activeBrowserViewId && browserPanelVisible ? pageContextUrl(currentBrowserUrl) : '';
    },
  };
  const bindings = createTabAssistantBindings({
    api: window.OrvanApi,
    storage: localStorage,
    isPrivate: view.isPrivate,
  });

  const sources = { view, threads, bindings };
  return composeController('browser assistant', [
    { threads, thread: () => threads.get(view.viewId()) },
    view,
    createPageThreads(page, sources),
    createAskTurns(page, sources),
    createAgentBuilderChat(sources),
  ]);
}
