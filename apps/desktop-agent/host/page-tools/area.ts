import { textOf } from '#shared/checks.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { Host, HostArea } from '../area.ts';
import { browserPageDestination, type Tab } from '../tabs/contract.ts';
import { intoField, platformModifier, type Shortcut } from '../windows/contract.ts';
import type { PageTools } from './contract.ts';
import { createDevToolsContexts } from './devtools-context.ts';
import { connectContextMenus } from './menus/context-menus.ts';
import { createSpelling } from './menus/spelling.ts';
import { connectFindBar } from './overlays/find-bar.ts';
import { connectPageComposer } from './overlays/page-composer.ts';
import { confirmBrowserPageUnload, connectHtmlFullscreen } from './page-behaviour.ts';
import { createPageSaving } from './page-saving.ts';
import { connectQrCodes } from './qr-code.ts';
import { connectReadingMode } from './reading/reading-mode.ts';

const BOOKMARK_TITLE_MAX_LENGTH = 160;

export function create(host: Host): HostArea<PageTools> {
  const { areas, shell, bridge, nativeClipboard: clipboard, quitting } = host;
  const { authorizedIpc: ipc, events } = bridge;
  const { initializeDevToolsContext, collectDevToolsContext } = createDevToolsContexts(shell.partitions);
  const spelling = createSpelling();

  function connect(): void {
    const { tabs, windows } = areas;
    const { workspace } = windows;
    const saving = createPageSaving(shell.dialogs, areas.downloads);
    const { watchKeys } = windows;
    const overlays = { views: shell.views, watchKeys, tabs, windows };

    tabs.listen({
      created(tab) {
        initializeDevToolsContext(tab.view);
        tab.view.answerLeave(async (reason) => {
          if (reason === 'objection')
            return confirmBrowserPageUnload(tab, { dialogs: shell.dialogs, quitting });
          const isOfTask = reason === 'driven-link' && tab.taskOwnerId !== null;
          return isOfTask || (await tabs.mayFollowLink(tab)) ? 'leave' : 'stay';
        });
      },
    });
    connectHtmlFullscreen(ipc, tabs, windows);
    connectPageComposer({ ...overlays, bridge });
    connectContextMenus({
      shell,
      tabs,
      windows,
      events,
      clipboard,
      saving,
      spelling,
      openReadingMode: connectReadingMode({ ...host, watchKeys }),
      createQrCode: connectQrCodes({
        ipc,
        windows: shell.windows,
        clipboard,
        saving,
        theme: host.theme,
        watchKeys,
      }),
    });
    windows.offerCommands({
      find: connectFindBar({ ...overlays, ipc }),
      savePage: saving.saveBrowserPage,
      print: ({ view }) => view.print(),
      openDeveloperTools: ({ view }) => view.openDeveloperTools(),
    });
    const bookmarking: Shortcut = {
      chords: [{ ...platformModifier(process.platform), shift: false, key: 'd' }],
      run: ({ window, tab }, { isAutoRepeat }) =>
        isAutoRepeat || events.pushToWindow(window, 'orvan-browser:bookmark-page', bookmarkOf(tab)),
    };
    for (const shortcut of intoField('#bookmarks-panel input', bookmarking)) windows.addShortcut(shortcut);
    bridge.mainIpc.handle('orvan-browser:open-devtools', async (_, pageId) => {
      const tab = tabs.get(workspace.pageForWindowRequest(workspace.current, textOf(pageId)));
      return { ok: (await tab?.view.openDeveloperTools())?.ok === true };
    });
  }

  return {
    service: Object.freeze({ collectDevToolsContext }),
    connect,
    profileMembers: [spelling.profileMember],
  };
}

function bookmarkOf(tab: Tab | undefined): { url: string; title: string } {
  const url = tab && !tab.internalDocument && parseWebUrl(browserPageDestination(tab));
  if (!url) return { url: '', title: '' };
  // The title is that of the page that is still there.
  const title = parseWebUrl(tab.currentUrl)?.href === url.href ? tab.view.state.title.trim() : '';
  return { url: url.href, title: (title || url.hostname).slice(0, BOOKMARK_TITLE_MAX_LENGTH) };
}
