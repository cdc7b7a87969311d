/*
 * Works out whether the chat beside a page is open, and puts the result on the Ask button, the
 * panel and the app's classes. The open state changes through show() or hidePageChat(), and both
 * then run syncBrowserComposerOverlay(), which derives everything anew from the stores by way of
 * presentation(). A state that taskTabs keeps for a task goes before isOpen. What the user chooses
 * by hand comes in through setBrowserComposerOpen(), which also stores it by site; navigation to
 * another site reads it back. The collapse buttons and the workspace store feed into the same
 * methods.
 */
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { ChatPane } from '../../../contracts/tabs/beside-tasks/operations.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { LAYOUT_MOTION_MS } from '../pages/layout.ts';
import { saveSiteChoice, siteChoice, siteKey } from './site-choices.ts';

/** Decides which conversation is open beside the page: its task's, the page's own chat, or none. */
export function createChatPane(page: PageParts): ChatPane {
  const { browser, task, taskTabs, workspace, view } = page.stores;
  const { OrvanPreferenceStorage: preferences } = window;
  const panel = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  // The fallback wherever taskTabs.chatOpen() gives null or undefined. Setting it alone doesn't
  // move a task that has a stored state.
  let isOpen = false;
  /** Counts what the user has opened and closed. */
  let choices = 0;
  // Key of the site that was handled last. While it stays the same, a navigation leaves the pane
  // as the user has put it.
  let shownSite = '';

  /** The task whose conversation stands beside the page; the empty text for none. */
  function paneTask(): string {
    // A current task alone isn't enough: unless it owns the browser's document, the pane is the
    // page's own.
    if (!page.browser.taskOwnsBrowserDocument()) return '';
    return (
      taskTabs.ownerOfNative(browser.snapshot().activeBrowserViewId) || task.snapshot().currentTaskId || ''
    );
  }

  function presentation() {
    const access = feature('browserPageSession').browserComposerAccess({
      workspace: workspace.snapshot(),
      browser: browser.snapshot(),
      internalDocumentKind: page.document.kind,
      panelVisible: browser.isBrowserPanelVisible(),
      embeddedBrowserAvailable: page.browser.canUseEmbeddedBrowser(),
    });
    const taskId = paneTask();
    const { available } = access;
    // A stored false counts: with chatOpen() false and isOpen true this is false, as ?? passes
    // over null and undefined only.
    const requestedOpen = taskTabs.chatOpen(taskId) ?? isOpen;
    const visible = available && requestedOpen;
    return { taskId, toolbarVisible: access.visible, available, requestedOpen, visible };
  }

  function syncBrowserComposerOverlay(): void {
    // Must come first. The settings use the same button and panel, and the steps below would
    // overwrite what was set for them.
    if (showsSettingsConversation()) return;
    const { taskId, toolbarVisible, available, requestedOpen, visible } = presentation();
    const { activeBrowserViewId, currentBrowserUrl } = browser.snapshot();
    // With a task, visible can be true while this panel stays hidden, since the panel is for the
    // page's own chat.
    const showsPanel = visible && !taskId;
    const floats = showsPanel && document.documentElement.dataset.askLayout === 'floating';
    const isCrowded = visible && !floats && !page.document.isInternal && isWebUrl(currentBrowserUrl);
    page.sidebar.setAutoCollapse('browser-assistant', isCrowded);
    feature('browserAskControl').setPresentation({
      toolbarVisible,
      available,
      visible,
      authentication: browser.listedPage(activeBrowserViewId)?.authentication === true,
      home: workspace.snapshot().selectedTabDocumentKind === 'home',
    });
    panel.patch('browser-assistant-panel', { hidden: !showsPanel });
    if (view.app) view.app.dataset.browserAskAvailable = String(available);
    // Not by `visible`: while its page is being attached, the task keeps its width.
    const isChatClosed = taskId !== '' && !requestedOpen;
    view.app?.classList.toggle('is-browser-task-chat-closed', isChatClosed);
    feature('browserExecutionStatus').setFlags({ isChatClosed });
    view.app?.classList.toggle('is-browser-assistant-open', showsPanel);
    if (showsPanel) page.pageChat.renderBrowserAssistantPanel();
    const googleAccess = feature('workspaceAsk');
    googleAccess.project(taskId !== '');
    // While the pane isn't visible, the page's address is withheld.
    googleAccess.update(visible ? currentBrowserUrl : '', browser.snapshot().activeBrowserIncognito);
  }

  /** Whether the settings of an agent have the Ask button and its panel to themselves. */
  function showsSettingsConversation(): boolean {
    const settingsAsk = feature('settingsAsk');
    const isOpen = settingsAsk.isActive();
    const isBrowsing = view.app?.classList.contains('is-browsing');
    // An active settings conversation wins even while browsing. A merely available one counts only
    // when the app isn't browsing, and then shows the button with the pane closed.
    if (!isOpen && (isBrowsing || !feature('agentPreferences').conversationAvailable())) return false;
    const shown = { toolbarVisible: true, available: true, visible: isOpen, settings: true };
    feature('browserAskControl').setPresentation(shown);
    if (isOpen) settingsAsk.refresh();
    else {
      // The caller returns early after this, so its own lines that hide the panel don't run.
      panel.patch('browser-assistant-panel', { hidden: true });
      view.app?.classList.remove('is-browser-assistant-open');
    }
    return true;
  }

  /**
   * Opens or closes the pane. The host's page lies above everything, and must be out of the way before that
   * is first painted.
   */
  function show(open: boolean, surfaceSyncDuration: number): void {
    // Has to precede the sync, which reads it through presentation().
    isOpen = open;
    syncBrowserComposerOverlay();
    page.browser.syncEmbeddedBrowserBounds();
    page.browser.scheduleBrowserSurfaceSync(surfaceSyncDuration, {
      replaceDeadline: surfaceSyncDuration === 0,
    });
  }

  function setBrowserComposerOpen(
    open: boolean,
    { focus = true, surfaceSyncDuration = LAYOUT_MOTION_MS } = {},
  ): void {
    if (!open && page.voice.isTalkingToAsk()) page.voiceMode.leaveVoiceMode();
    const { activeBrowserIncognito, currentBrowserUrl } = browser.snapshot();
    const taskId = paneTask();
    // Counted here and nowhere else, so that watchPageChatChoice() can tell a choice by hand from
    // a change by navigation.
    choices++;
    // Stored before show(), because presentation() prefers the task's state to isOpen and would
    // paint the old one.
    if (taskId) taskTabs.setChatOpen(taskId, open);
    if (!activeBrowserIncognito) saveSiteChoice(preferences, currentBrowserUrl, open);
    if (!taskId) page.pageChat.rememberPanelOpen(open);
    show(open, surfaceSyncDuration);
    const focusField = taskId
      ? () => document.getElementById('command')?.focus()
      : page.pageChat.focusComposer;
    if (open && focus) requestAnimationFrame(focusField);
  }

  /** What the person has chosen for a site. A private page neither leaves a choice nor follows one. */
  const choiceFor = (url: string) =>
    browser.snapshot().activeBrowserIncognito ? undefined : siteChoice(preferences, url);

  function syncBrowserAssistantVisibility(url: string, { navigationViewId = '' } = {}): void {
    const isOfTask = paneTask() !== '';
    const hasGoneAlong =
      navigationViewId && !isOfTask && page.pageChat.followNavigation(navigationViewId, url);
    const site = siteKey(url);
    // Comes after followNavigation(), which thus hears of moves within a site too.
    if (site === shownSite) return;
    shownSite = site;
    // No choice counts as closed here, whereas presentPageChat() falls back to wasOpen.
    const open = choiceFor(url) === true;
    if (!isOfTask && !hasGoneAlong && open !== isOpen) show(open, 0);
  }

  return {
    syncBrowserComposerOverlay,
    syncBrowserAssistantVisibility,
    presentPageChat({
      url,
      openOverride,
      forceOpen,
      wasOpen = false,
      surfaceSyncDuration = LAYOUT_MOTION_MS,
    }) {
      shownSite = siteKey(url);
      // An override decides even when it is false, then forceOpen, then the site's choice, then
      // wasOpen. Without the first two, a choice of false and wasOpen true give false.
      const open = openOverride ?? (forceOpen || (choiceFor(url) ?? wasOpen));
      if (open !== isOpen) show(open, surfaceSyncDuration);
    },
    setBrowserComposerOpen,
    isBrowserComposerOpen: () => presentation().visible,
    canOpenBrowserComposer: () => presentation().available,
    // A task without a stored state starts with its chat open.
    projectTaskBrowserComposer: (taskId, { surfaceSyncDuration }) =>
      show(taskTabs.chatOpen(taskId) ?? true, surfaceSyncDuration),
    hidePageChat() {
      isOpen = false;
      shownSite = '';
      syncBrowserComposerOverlay();
    },
    watchPageChatChoice() {
      // With 3 choices now, a later close makes it 4 and the returned function gives false;
      // without one it gives undefined.
      const before = choices;
      return () => (choices === before ? undefined : isOpen);
    },
  };
}

export function wireChatButtons(page: PageParts): void {
  const { lifetime, stores } = page;
  const { surfaceState } = window.OrvanRenderer;

  function closeBrowserChat(): void {
    // A settings conversation that closes takes the whole click, and the state of the page's chat
    // stays as it was.
    if (feature('settingsAsk').close()) return;
    page.assistant.setBrowserComposerOpen(false);
    document.getElementById('browser-ask-orvan')?.focus({ preventScroll: true });
  }

  lifetime.add(surfaceState('taskHeader').on('task-chat-collapse', 'click', closeBrowserChat));
  lifetime.add(
    surfaceState('browserAssistantPanel').on('browser-assistant-collapse', 'click', closeBrowserChat),
  );
  lifetime.add(stores.workspace.subscribe(() => page.assistant.syncBrowserComposerOverlay()));
}
