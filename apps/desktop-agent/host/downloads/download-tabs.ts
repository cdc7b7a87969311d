import { BLANK_URL } from '#shared/tabs/addresses.ts';
import type { Download } from '#shell/types/index.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { Tab, Tabs } from '../tabs/contract.ts';
import type { WorkspaceWindows } from '../windows/contract.ts';

export interface RetirementParts {
  readonly tabs: Tabs;
  readonly workspace: Pick<WorkspaceWindows, 'contextOf'>;
  readonly events: Pick<HostEvents, 'pushToWindow'>;
}

/** Closes a tab that a link opened only for a download once the file is saved, unless it has been used meanwhile. */
export function retireDownloadTabOnCompletion(download: Download, tab: Tab, parts: RetirementParts): void {
  const isBlank = () => tab.currentUrl === '' || tab.currentUrl === BLANK_URL;
  // One that the host loads itself is on its way nowhere as soon as the download has begun.
  const destination = tab.pendingUrl || tab.navigationUrl;
  if (!tab.openerId || !download.urlChain.includes(destination) || !isBlank()) return;

  let wasUsed = false;
  const stopWatching = tab.view.on('committed', ({ url, mainFrame }) => {
    if (mainFrame && url !== BLANK_URL) wasUsed = true;
  });
  const isUntouched = () =>
    !wasUsed &&
    parts.tabs.isLive(tab) &&
    isBlank() &&
    ['', destination].includes(tab.pendingUrl) &&
    ['', BLANK_URL, ...download.urlChain].includes(tab.navigationUrl);

  download.on('done', ({ phase }) => {
    stopWatching();
    if (phase !== 'completed') return;
    // After the navigations that are on their way to us.
    setImmediate(() => isUntouched() && returnToOpener(tab, parts).catch(() => {}));
  });
}

async function returnToOpener(tab: Tab, { tabs, workspace, events }: RetirementParts): Promise<void> {
  const opener = tabs.get(tab.openerId ?? '');
  const window = tabs.windowOf(tab);
  if (!window || !opener?.userVisible || tabs.windowOf(opener) !== window) return;
  // A person who has gone on to another tab stays there.
  if (tabs.selectedIn(window) === tab) {
    const resumeOverlay = !workspace.contextOf(window).browserViewsSuspendedForOverlay;
    tabs.presentBrowserView(opener, { focus: false, resumeOverlay });
    events.pushToWindow(window, 'orvan-browser:linked-page', {
      ...tabs.browserViewState(opener),
      disposition: 'foreground-tab',
      activate: true,
      linked: true,
      replacesPageId: tab.id,
    });
  }
  await tabs.closeBrowserPage(tab.id, { recordRecentlyClosed: false });
}
