import type { Host, HostArea } from '../area.ts';
import { isFilledIn, type Tab } from '../tabs/contract.ts';
import { type BrowserPages, createBrowserPageAnswers, showExecution } from './browser-page-answers.ts';
import { createBrowserRenderLeases } from './render-leases.ts';
import { captureOwnedBrowserViewportState } from './viewport-capture.ts';

export function create({ areas, bridge, processes }: Host): HostArea {
  const leases = createBrowserRenderLeases();
  /** Whether the agent may work in the tab: the application's own pages are nobody's to automate. */
  const isWebsite = (tab: Tab | undefined) => tab?.internalDocument === null;

  const pages: BrowserPages = {
    forTarget: (targetId) => areas.tabs.all().find((tab) => isWebsite(tab) && tab.view.targetId === targetId),
    forId: (pageId) => [areas.tabs.get(pageId)].find(isWebsite),
    forTask: (taskId) =>
      areas.tabs
        .all()
        .find((tab) => isWebsite(tab) && tab.taskOwnerId === taskId && tab.backgroundRetention === 'task'),
    get ofCurrentWindow() {
      const window = areas.windows.workspace.current;
      return window ? areas.tabs.inWindow(window).filter(isWebsite) : [];
    },
    get listed() {
      return areas.tabs.listOpenBrowserPages(areas.windows.workspace.current);
    },
    get activeSpaceId() {
      const { workspace } = areas.windows;
      return workspace.current && workspace.contextOf(workspace.current).activeSpaceId;
    },
    async create(id, { incognito }) {
      const window = areas.windows.workspace.current;
      if (!window) throw new Error('The browser window is not ready to lay out the task page.');
      // Elsewhere it would be gone as soon as the person looks at another tab.
      const spaceId = pages.activeSpaceId;
      return (await areas.tabs.createBrowserView(id, { window, incognito, spaceId })).view;
    },
    tellWindowOfPage(execution) {
      const window = areas.tabs.windowOf(execution);
      if (window) bridge.events.pushToWindow(window, 'orvan-browser:execution', execution);
    },
    captureViewport: ({ view }, format) => captureOwnedBrowserViewportState(view, format),
    devToolsContext: async ({ view }) => areas.pageTools.collectDevToolsContext(view),
    async isFilledIn({ id }) {
      const tab = areas.tabs.get(id);
      return tab !== undefined && isFilledIn(tab);
    },
    isChoosing: ({ view }) => areas.autofill.isChoosingIn(view) || areas.passwords.isChoosingIn(view),
  };

  const isLeased = ({ view }: Tab) => leases.isLeased(view);
  return {
    connect: () => areas.tabs.listen({ needsPage: isLeased, hasAgent: isLeased }),
    answers: createBrowserPageAnswers(pages, leases, processes.runtime.link),
    listeners: { 'orvan-browser:show-execution': (notice) => showExecution(pages, notice) },
  };
}
