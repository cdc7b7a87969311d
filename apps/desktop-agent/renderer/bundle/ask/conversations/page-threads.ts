import { parseJson } from '#shared/parse-json.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import {
  type QueuedBesidePage,
  type TextBesidePage,
  withFilesNamed,
  withTakenBack,
} from '#shared/tasks/unsent-text.ts';
import type { AskPages, AskSessionPage, AskThread, AskView } from '../../../contracts/ask/session.ts';
import type { PageChatActivation, SavedPageChat } from '../../../contracts/tabs/beside-tasks/operations.ts';
import type { WithAttachments } from '../../../contracts/tasks/composer/chat-attachments.ts';
import { HOME_ADDRESS, HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { createClosedChats } from './closed-chats.ts';
import { createSavedChats, readSavedChat } from './saved-chats.ts';
import type { TabAssistantBindings } from './tab-bindings.ts';
import { belongsToPage, latestChatOfPage, loadSiteChats, threadKeyForUrl } from './thread-keys.ts';
import { conversationOf, type ThreadStore } from './thread-store.ts';
import { allUnsent, attachments, conversationIdOf, takeBackAll, waitingIn } from './waiting-texts.ts';

/** The id under which is kept what is typed while a page is being opened, until that page has an id. */
const OPENING_VIEW_ID = '';

export interface PageThreadSources {
  readonly view: AskView;
  readonly threads: ThreadStore;
  readonly bindings: TabAssistantBindings;
}

/** Keeps each page's conversation with it while pages come, go and move on. */
export function createPageThreads(page: AskSessionPage, sources: PageThreadSources): AskPages {
  const { view, threads, bindings } = sources;
  const { browser, taskTabs } = page.stores;
  const saved = createSavedChats(page, threads);
  const closedChats = createClosedChats(view, threads);
  /**
   * The search for each view's saved conversation: the chat key that it was last made for, and when it is
   * done.
   */
  const searches = new Map<string, { readonly chatKey: string; readonly done: Promise<void> }>();
  /** Views whose text may outlive this page. */
  const notPrivate = new Set<string>();

  const currentUrl = () => browser.snapshot().currentBrowserUrl;

  function spaceOf(viewId: string): string | null | undefined {
    if (viewId === HOME_TAB_ID) return page.stores.workspace.snapshot().activeSpaceId;
    const listed = browser.listedPage(viewId);
    return listed && (listed.spaceId ?? listed.launchContextSpaceId);
  }

  function forget(viewId: string, allowRecovery: boolean): void {
    const { threadId } = threads.get(viewId);
    threads.delete(viewId);
    searches.delete(viewId);
    if (viewId === HOME_TAB_ID) return;
    if (!allowRecovery) void bindings.startNew(viewId);
    else if (threadId) void bindings.delete(viewId, { allowRecovery });
  }

  /** Leaves the view a conversation only if it is of this address and Space. Tells whether one has moved along. */
  function fitToPage(viewId: string, url: string, fresh = false): boolean {
    const thread = threads.get(viewId);
    const [chatKey, spaceId] = [threadKeyForUrl(url), spaceOf(viewId)];
    const isOtherSpace = thread.spaceId !== undefined && spaceId !== undefined && thread.spaceId !== spaceId;
    const isOtherPage = thread.chatKey !== chatKey;
    const movesAlong = isOtherPage && goesAlong(thread, viewId);
    const leavesConversation = fresh || isOtherSpace || (isOtherPage && !movesAlong);
    if (leavesConversation) forget(viewId, !fresh && !isOtherSpace);
    else if (!isOtherPage && thread.spaceId === spaceId) return false;
    threads.patch(viewId, {
      chatKey,
      spaceId,
      ...(leavesConversation && { draft: leaveWithConversation(viewId, thread) }),
    });
    if (fresh && chatKey && !view.isPrivate(viewId)) {
      const isOfNewChat = (left: AskThread) =>
        !left.threadId && left.chatKey === chatKey && left.spaceId === spaceId;
      closedChats.takeSetAside(viewId, isOfNewChat);
    }
    if (movesAlong && thread.task && chatKey) {
      const browserContext = { siteUrl: url, ...thread.task.browserContext, kind: 'page_chat', url } as const;
      threads.updateTurn(thread.task, { browserContext });
    }
    return movesAlong;
  }

  function restoreBrowserAssistantThread(pageId: string | null, activation: PageChatActivation = {}): void {
    const url = activation.url ?? currentUrl();
    const viewId = pageId ?? (url === HOME_ADDRESS ? HOME_TAB_ID : OPENING_VIEW_ID);
    const { draft, open } = threads.get(OPENING_VIEW_ID);
    threads.delete(OPENING_VIEW_ID);
    if (viewId) fitToPage(viewId, url, activation.fresh);
    if (pageId !== null) {
      const there = threads.get(pageId);
      if (there.open === undefined && !there.draft) threads.patch(pageId, { draft, open });
      // The address has led to a tab that was open already.
      else if (draft) threads.patch(pageId, { draft: withTakenBack([there.draft], draft) });
    }
    page.assistant.presentPageChat({ ...activation, url, wasOpen: threads.get(viewId).open });
  }

  function activateTaskConversationView(pageId: string): void {
    browser.patch({ activeBrowserViewId: pageId });
  }

  function shareConversation(fromViewId: string, toViewId: string): void {
    const conversation = conversationOf(threads.get(fromViewId));
    threads.patch(toViewId, conversation);
    void bindings.set(toViewId, conversation.threadId);
  }

  function showSavedChat(viewId: string, entry: SavedPageChat, url: string): void {
    // What a view holds is never older than what was saved.
    const [holder] = threads.viewsShowing(entry.id);
    if (holder === undefined) saved.show(viewId, entry, url);
    else threads.patch(viewId, conversationOf(threads.get(holder)));
    void bindings.set(viewId, entry.id);
    if (!view.isPrivate(viewId)) closedChats.takeSetAside(viewId, ({ threadId }) => threadId === entry.id);
  }

  function findConversation(): Promise<void> {
    const [viewId, url] = [view.viewId(), currentUrl()];
    const chatKey = threadKeyForUrl(url);
    const latest = searches.get(viewId);
    if (latest?.chatKey === chatKey) return latest.done;
    const { chatKey: own, threadId } = threads.get(viewId);
    if (!chatKey || view.isPrivate() || own !== chatKey || threadId) return Promise.resolve();
    const done = restoreConversation(viewId, url, chatKey);
    searches.set(viewId, { chatKey, done });
    return done;
  }

  async function restoreConversation(viewId: string, url: string, chatKey: string): Promise<void> {
    function isWanted(): boolean {
      const thread = threads.get(viewId);
      return thread.chatKey === chatKey && !thread.threadId;
    }

    async function findLatest(): Promise<string | undefined> {
      // Beside a document on this machine there is no "New chat": opened in another tab, it begins one.
      if (!isWebUrl(url)) return undefined;
      // A task that has a tab of its own goes on there.
      const chats = (await loadSiteChats(url)).filter(({ id }) => !taskTabs.get(id));
      return isWanted() ? latestChatOfPage(chats, url)?.id : undefined;
    }

    /** Shows the conversation that the tab was bound to. False when that was another page's. */
    async function restoreBound(): Promise<boolean> {
      const id = await bindings.hydrate(viewId, findLatest);
      const entry = id && isWanted() ? await readSavedChat(id).catch(() => null) : null;
      if (!entry || !isWanted() || bindings.get(viewId) !== id) return true;
      if (!belongsToPage(entry, url)) return false;
      showSavedChat(viewId, entry, url);
      return true;
    }

    if (await restoreBound()) return;
    void bindings.delete(viewId, { allowRecovery: true });
    await restoreBound();
  }

  /**
   * Leaves with a conversation what was written in it: that waits there, not beside the next page or in a new
   * chat. Gives what stays in the field: the text that no conversation has yet, or one that can't be found
   * again.
   */
  function leaveWithConversation(viewId: string, thread: AskThread): string {
    const isFound = thread.threadId && isWebUrl(thread.task?.browserContext?.url ?? '');
    return isFound ? closedChats.setAside(viewId, thread) : takeBackAll(viewId, thread);
  }

  function unsentIn(viewId: string): WithAttachments<TextBesidePage>[] {
    const thread = threads.get(viewId);
    const incognito = viewId === HOME_TAB_ID ? false : browser.listedPage(viewId)?.incognito;
    if (incognito === false) notPrivate.add(viewId);
    if (notPrivate.has(viewId) && !view.isPrivate(viewId)) return allUnsent(viewId, thread);
    // A private page that closes leaves the list before its text is gone.
    if (!incognito) return [];
    const { attachments: files = [], ...unsent } = waitingIn(viewId, thread);
    const names = files.map(({ filename }) => filename);
    const text = withFilesNamed(unsent.text, names);
    const entry = saved.privateEntry(thread);
    const conversation = entry && JSON.stringify(entry);
    return text || conversation ? [{ ...unsent, text, conversation, isPrivate: true }] : [];
  }

  function putBackText(unsent: WithAttachments<TextBesidePage>): void {
    if (unsent.closed) {
      closedChats.putBack(unsent, unsent.closed);
      return;
    }
    const { viewId, chatKey, spaceId, threadId: leftIn, text, isPrivate, attachments: files = [] } = unsent;
    const thread = threads.get(viewId);
    const isNew = !threads.views().includes(viewId);
    // One that has just come from another window may not have its address yet.
    if (!isNew && thread.chatKey && thread.chatKey !== chatKey) return;
    if (!isPrivate) notPrivate.add(viewId);
    const said = parseJson(unsent.conversation ?? '') as SavedPageChat | undefined;
    if (said) saved.show(viewId, said, said.browserContext?.url ?? '');
    attachments()?.putBack(files, viewId);
    const draft = [text, thread.draft].filter(Boolean).join('\n\n');
    const place = said ? { chatKey, spaceId: spaceOf(viewId) } : isNew && { chatKey, spaceId };
    threads.patch(viewId, { draft, leftIn, ...place });
    if (unsent.queued) goOnWaiting(viewId, unsent.queued).catch(reportError);
  }

  /** Puts questions that have come into the field with their page behind the turn that they waited for. */
  async function goOnWaiting(viewId: string, { threadId, texts }: QueuedBesidePage): Promise<void> {
    const entry = await readSavedChat(threadId).catch(() => null);
    const url = browser.listedPage(viewId)?.url ?? '';
    if (!entry || !belongsToPage(entry, url)) return;
    if (threads.get(viewId).threadId !== threadId) showSavedChat(viewId, entry, url);
    const { draft, queue } = threads.get(viewId);
    const asked = withTakenBack(texts, '');
    // Whoever has changed them meanwhile sends them, too.
    if (!draft.startsWith(asked)) return;
    const options = { activePageContext: true, assistantPane: true };
    const waiting = texts.map((command) => ({ command, options, url: view.readablePageUrl(viewId) }));
    threads.patch(viewId, { draft: draft.slice(asked.length).trimStart(), queue: [...waiting, ...queue] });
  }

  function isWrittenBeside(viewId: string): boolean {
    return threads.get(viewId).draft !== '' || attachments()?.hasAttachments(viewId) === true;
  }

  /** Whether this window has text or files of a page that was closed with another, under the id that the page had. */
  const isLeft = (viewId: string) => isWrittenBeside(viewId) && !browser.listedPage(viewId);

  function takeLeftText(pageId: string, goneId: string): void {
    closedChats.putBefore(pageId, threads.get(goneId).draft, goneId);
    leaveText(goneId);
  }

  /** Takes what was written in a conversation that is opened again by itself, and not with the tab that was closed. */
  function takeTextOfClosed(pageId: string, threadId: string, url: string): void {
    if (view.isPrivate(pageId)) return;
    if (closedChats.takeTextsOf(pageId, threadId)) return;
    const chatKey = threadKeyForUrl(url);
    const leftId = threads.views().find((viewId) => {
      const { leftIn = threadId, chatKey: own } = threads.get(viewId);
      return viewId !== pageId && own === chatKey && leftIn === threadId && isLeft(viewId);
    });
    if (chatKey && leftId) takeLeftText(pageId, leftId);
  }

  /** Binds a page to the conversation that it is to show; to a new chat without one. */
  function bind(pageId: string, threadId: string): void {
    void (threadId ? bindings.set(pageId, threadId) : bindings.startNew(pageId));
  }

  function leaveText(viewId: string): void {
    attachments()?.forget(viewId);
    // A turn at work still answers here, and is saved from here.
    if (threads.get(viewId).task?.status === 'working') {
      threads.patch(viewId, { draft: '', queue: [] });
      return;
    }
    threads.delete(viewId);
    searches.delete(viewId);
  }

  return {
    findConversation,
    shareConversation,
    unsentTexts: () => [...threads.views().flatMap(unsentIn), ...closedChats.unsent()],
    isWrittenBeside,
    putBackText,
    leaveText,
    canMove(viewId) {
      const isFileLeft = view.isPrivate(viewId) && attachments()?.hasAttachments(viewId);
      return threads.get(viewId).queue.length === 0 && !isFileLeft;
    },
    besideItsPage(turn, text) {
      const viewId = threads.viewOf(turn);
      if (viewId === undefined || viewId === HOME_TAB_ID) return undefined;
      const { chatKey, spaceId } = threads.get(viewId);
      return { viewId, chatKey, spaceId, text };
    },
    restoreBrowserAssistantThread,
    activateTaskConversationView,
    showFinishedTurn: saved.showFinishedTurn,
    isOlderThan: saved.isOlderThan,
    catchUp: saved.catchUp,

    activateBrowserAssistantThread(pageId, activation = {}) {
      const isOfTask = pageId && page.assistant.browserConversationOwner(pageId).kind === 'task';
      if (isOfTask) return activateTaskConversationView(pageId);
      browser.patch({ activeBrowserViewId: pageId });
      restoreBrowserAssistantThread(pageId, {
        ...activation,
        url: activation.url ?? browser.listedPage(pageId)?.url,
      });
    },

    followNavigation: (pageId, url) => fitToPage(pageId, url),

    pageOfChat(taskId) {
      const pages = threads.viewsShowing(taskId).flatMap((viewId) => browser.listedPage(viewId) ?? []);
      return pages.find(({ id }) => id === browser.snapshot().activeBrowserViewId) ?? pages[0];
    },

    showPageChat(pageId, entry, { url, duration, wasOpen }) {
      fitToPage(pageId, url);
      const before = threads.get(pageId);
      if ((before.threadId || wasOpen) && conversationIdOf(before) !== entry.id)
        threads.patch(pageId, { draft: closedChats.setAside(pageId, before), queue: [] });
      showSavedChat(pageId, entry, url);
      takeTextOfClosed(pageId, entry.id, url);
      page.assistant.presentPageChat({ url, forceOpen: true, surfaceSyncDuration: duration });
    },

    carryPageChatTo({ id, url, incognito }) {
      const from = view.viewId();
      const { task, chatKey, open, draft } = threads.get(from);
      const isAlike =
        chatKey === threadKeyForUrl(url) && incognito === view.isPrivate() && spaceOf(id) === spaceOf(from);
      if (!task || task.status === 'working' || !chatKey || !isAlike || threads.get(id).threadId)
        return false;
      threads.patch(id, { chatKey, open, draft, spaceId: spaceOf(id) });
      shareConversation(from, id);
      return true;
    },

    releasePageChat(pageId, { keepForUrl } = {}) {
      const thread = threads.get(pageId);
      const threadId = conversationIdOf(thread);
      const isPrivate = view.isPrivate(pageId);
      // What waited behind a turn stands in the field again when the tab does.
      const draft = takeBackAll(pageId, thread);
      const hasFiles = attachments()?.hasAttachments(pageId);
      if (keepForUrl && !isPrivate && (thread.threadId || draft || hasFiles))
        closedChats.keep(keepForUrl, { ...thread, threadId, draft, queue: [] }, pageId);
      else attachments()?.forget(pageId);
      // For a tab that is reopened the runtime knows it still, also when nobody has looked at it here.
      if (!keepForUrl) void bindings.delete(pageId);
      threads.delete(pageId);
      searches.delete(pageId);
      return isPrivate && threads.viewsShowing(thread.threadId).length === 0 ? thread.threadId : '';
    },

    reopenPageChat(pageId, url, formerId = '') {
      const closed = closedChats.take(url);
      if (!closed) {
        if (!isLeft(formerId)) return bindings.reopen(pageId, formerId);
        const { chatKey, leftIn } = threads.get(formerId);
        takeLeftText(pageId, formerId);
        threads.patch(pageId, { chatKey });
        if (leftIn !== undefined) bind(pageId, leftIn);
        return;
      }
      const { thread: kept, pageId: closedId } = closed;
      attachments()?.handOver(closedId, pageId);
      threads.patch(pageId, { chatKey: kept.chatKey, draft: kept.draft, open: kept.open });
      const [holder] = threads.viewsShowing(kept.threadId);
      if (holder !== undefined) return shareConversation(holder, pageId);
      bind(pageId, kept.threadId);
      // The history knows how a turn ended that worked then, and all that was said before a restart.
      const isWhole = kept.messages.length > 0 && kept.task?.status !== 'working';
      if (isWhole) threads.patch(pageId, conversationOf(kept));
    },
  };
}

/**
 * Whether a conversation stays with a page that moves to another site: while the agent leads it there, while the user
 * signs in for the agent, and when a blank tab was opened for its question.
 */
function goesAlong({ task, chatKey }: AskThread, viewId: string): boolean {
  if (task?.status === 'needs_input' && chatKey === '') return true;
  if (task?.browserState?.id !== viewId) return false;
  const waitsForSignIn = task.result?.execution?.needsLogin === true;
  return task.status === 'working' || task.browserState.isApplyingApproval || waitsForSignIn;
}
