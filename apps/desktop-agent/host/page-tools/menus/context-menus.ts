// Shows the menu for a right click, in a tab or in a window's own page, and carries out the chosen item.
import { isWebUrl } from '#shared/tabs/addresses.ts';
import { type OpenLinkMessage, spaceOfPage } from '#shared/tabs/pages.ts';
import { shownPageUrl } from '#shared/web/page-context-url.ts';
import type { ContextMenuRequest, MenuItem, PageView, Shell, ShellWindow } from '#shell/types/index.ts';
import type { NativeClipboard } from '../../app/native-clipboard.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import { type AppWindows, runCommand } from '../../windows/contract.ts';
import type { PageSaving } from '../page-saving.ts';
import { pictureAt, runMediaAction, toPng, wordAtCaret } from './clicked.in-page.ts';
import {
  createBrowserContextMenuTemplate,
  createShellContextMenuTemplate,
  type LinkTarget,
  type SharedMenuActions,
} from './menu-templates.ts';
import type { Spelling } from './spelling.ts';

/** How long to wait for the word under the pointer. A page that hangs must not keep its menu from opening. */
const WORD_LIMIT_MS = 2_000;

export function connectContextMenus(parts: {
  readonly shell: Pick<Shell, 'menus' | 'clipboard' | 'partitions'>;
  readonly tabs: Pick<
    Tabs,
    'listen' | 'navigateBrowserPage' | 'reloadBrowserPage' | 'selectedIn' | 'returnToTab'
  >;
  readonly windows: Pick<AppWindows, 'listen' | 'commands'>;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
  readonly clipboard: Pick<NativeClipboard, 'writeText'>;
  readonly saving: PageSaving;
  readonly spelling: Spelling;
  readonly openReadingMode: (tab: Tab) => Promise<void>;
  readonly createQrCode: (tab: Tab) => Promise<void>;
}): void {
  const { shell, tabs, windows, events, saving, spelling } = parts;

  tabs.listen({
    created(tab) {
      // Only an agent clicks in a page that nobody sees.
      tab.view.on(
        'context-menu',
        (request) => tab.view.state.visible && open(request, (it) => pageMenu(tab, it)),
      );
    },
  });
  windows.listen({
    opened: (window) =>
      window.page.on('context-menu', (request) =>
        open(
          request,
          (it) => shellMenu(window, it),
          () => goOnInTab(window, request),
        ),
      ),
  });

  function open(
    request: ContextMenuRequest,
    itemsFor: (request: ContextMenuRequest) => MenuItem[],
    putAside?: () => Promise<void>,
  ): void {
    const { frame, x, y, byKey } = request;
    const { window, state } = frame.view;
    // A frame tells the point only within itself; the menu then opens at the pointer.
    const at = { x: state.bounds.x + x * state.zoom, y: state.bounds.y + y * state.zoom };
    // A menu that is open gets the keys itself.
    const closing = new AbortController();
    const stop = frame.view.on(
      'key',
      ({ type, key }) => type === 'keyDown' && key === 'Escape' && closing.abort(),
    );
    const show = async () => {
      const items = itemsFor({ ...request, ...(await checkSpelling(request).catch(() => undefined)) });
      const place = { window, byKey, signal: closing.signal, ...(!frame.parent && { at }) };
      if (!(await shell.menus.popup(items.map(unfailing), place))) await putAside?.();
    };
    void runCommand(() => show().finally(stop));
  }

  /** Gives the keyboard back to the tab. A right click beside it has taken that, and left it with what was clicked. */
  async function goOnInTab(
    window: ShellWindow,
    { editable, selectionText }: ContextMenuRequest,
  ): Promise<void> {
    const tab = tabs.selectedIn(window);
    if (editable || selectionText || !tab?.view.state.visible || !window.state.focused) return;
    await tabs.returnToTab(tab);
  }

  async function checkSpelling({ editable, frame }: ContextMenuRequest) {
    return editable
      ? spelling.check(await frame.call(wordAtCaret, [false], { timeoutMs: WORD_LIMIT_MS }))
      : undefined;
  }

  function sharedActions({
    frame,
    x,
    y,
  }: ContextMenuRequest): Omit<SharedMenuActions, 'reload' | 'openLink'> {
    const { view } = frame;
    return {
      async replaceMisspelling(word) {
        await view.focus();
        if (await frame.call(wordAtCaret, [true])) await view.replaceMisspelling(word);
      },
      addToDictionary: spelling.addToDictionary,
      edit: (command) => view.focus().then(() => view.edit(command)),
      copyText: (text) => parts.clipboard.writeText(shownPageUrl(text)),
      inspect: () => view.openDeveloperTools({ inspect: { x, y } }),
    };
  }

  function shellMenu(window: ShellWindow, request: ContextMenuRequest): MenuItem[] {
    return createShellContextMenuTemplate(request, {
      ...sharedActions(request),
      newTab: () => windows.commands.requestNewBrowserTab(window),
      newIncognitoTab: () => windows.commands.requestNewIncognitoBrowserTab(window),
      reload: () => window.page.reload(),
      openLink: (url, target) => openLink(window.page, { url, ...linkOptions(target) }),
    });
  }

  function pageMenu(tab: Tab, request: ContextMenuRequest): MenuItem[] {
    const { view, currentUrl } = tab;
    const { frame, x, y } = request;
    const openFromTab = (url: string, target: LinkTarget, more?: Partial<OpenLinkMessage>) =>
      openLink(view, {
        url,
        openerId: tab.id,
        spaceId: spaceOfPage(tab),
        ...linkOptions(target, tab),
        ...more,
      });

    return createBrowserContextMenuTemplate(request, {
      ...sharedActions(request),
      canGoBack: view.state.canGoBack,
      canGoForward: view.state.canGoForward,
      isWebPage: isWebUrl(currentUrl) && !tab.internalDocument,
      go: (direction) => tabs.navigateBrowserPage(tab, direction),
      reload: () => tabs.reloadBrowserPage(tab),
      selection: (action, selectionText) =>
        events.pushToWindow(view.window, 'orvan-browser:selection-action', {
          action,
          selectionText,
          viewId: tab.id,
        }),
      openLink: openFromTab,
      saveUrl: (url) =>
        saving.saveBrowserContextUrl(tab, url, url === request.linkUrl ? request.suggestedFilename : ''),
      async copyPicture() {
        const png = await takePicture(request);
        if (png) await shell.clipboard.write({ png });
      },
      async saveVideoFrame() {
        const png = await takePicture(request);
        if (png) await saving.savePicture(view.window, 'Save video frame as', 'video-frame.png', png);
      },
      media: (action) => frame.call(runMediaAction, [x, y, action], { userGesture: true }),
      savePage: () => saving.saveBrowserPage(tab),
      savePdf: () => saving.saveBrowserContextPdf(tab),
      openReadingMode: () => parts.openReadingMode(tab),
      createQrCode: () => parts.createQrCode(tab),
      viewSource: () => openFromTab(currentUrl, 'foreground-tab', { viewSource: true }),
    });
  }

  function openLink({ window }: PageView, link: OpenLinkMessage): void {
    events.pushToWindow(window, 'orvan-browser:context-open-link', link);
  }

  /**
   * The picture that was clicked. Another site's image is fetched anew; of its video only what is on the screen can be
   * had.
   */
  async function takePicture({ frame, x, y, mediaType, sourceUrl }: ContextMenuRequest) {
    const { png, area } = await frame.call(pictureAt, [x, y]);
    if (png || !area) return png;
    if (mediaType === 'image') {
      const { body } = await shell.partitions.get(frame.view.partition).fetch(sourceUrl);
      const converted = await frame.call(toPng, [body]).catch(() => undefined);
      if (converted) return converted;
    }
    return frame.parent ? undefined : (await frame.view.capture({ area })).bytes;
  }
}

/** How a link is opened. Whatever is opened from a private tab is private. */
function linkOptions(target: LinkTarget, opener?: Tab): Partial<OpenLinkMessage> {
  return {
    ...(target === 'background-tab' && { disposition: target }),
    incognito: target === 'incognito-tab' || opener?.incognito === true,
  };
}

/** The item with an action that can't fail: the page may have gone by the time it is chosen. */
function unfailing(item: MenuItem): MenuItem {
  return item.kind === 'command'
    ? { ...item, choose: (window) => runCommand(() => item.choose?.(window)) }
    : item;
}
