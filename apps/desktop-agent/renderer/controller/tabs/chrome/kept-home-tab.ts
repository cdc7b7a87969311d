import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import type { PageParts } from '../../page-parts.ts';

/**
 * Remembers that Home was closed or minimized: whoever did that finds it so after a start, until they go there again.
 */
export function keepHomeTab({ stores: { browser, workspace }, lifetime }: PageParts): void {
  const { getUiPreference, setUiPreference } = window.OrvanPreferenceStorage;
  let kept = getUiPreference('homeTab') || 'open';
  if (workspace.snapshot().selectedTabId !== HOME_TAB_ID)
    browser.patch({ homeTabClosed: kept === 'closed', homeTabMinimized: kept === 'minimized' });

  function keep(): void {
    const { homeTabClosed, homeTabMinimized } = browser.snapshot();
    const now = homeTabClosed ? 'closed' : homeTabMinimized ? 'minimized' : 'open';
    if (now === kept) return;
    kept = now;
    setUiPreference('homeTab', now);
  }
  keep();
  lifetime.add(browser.subscribe(keep));
}
