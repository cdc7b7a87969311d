// Which tabs must stay loaded while nobody looks at them.
import { supportedMeetingPageUrl } from '#shared/meetings/meeting-page.ts';
import { type BackgroundRetention, mediaProviderHosts } from '#shared/tabs/pages.ts';
import { isSavedAppPage, type Tab } from '../tab.ts';
import type { MemoryPressure } from './memory-pressure.ts';

const RETENTION_BY_HOST = new Map<string, BackgroundRetention>([
  ['mail.google.com', 'saved-app'],
  ['calendar.google.com', 'utility'],
  [mediaProviderHosts.youtube_music, 'media'],
  [mediaProviderHosts.spotify, 'media'],
]);

/** Why a tab stays loaded, for the sites that people expect to go on working in the background. */
export function backgroundRetentionForKnownProvider(url: string): BackgroundRetention | null {
  return RETENTION_BY_HOST.get(URL.parse(url)?.hostname ?? '') ?? null;
}

/** What only others know about a tab. */
export interface TabUse {
  /** It is selected in its window. */
  readonly active: boolean;
  /** Another area works with its page. */
  readonly needed: boolean;
  readonly authentication: boolean;
}

/** Whether the tab may not be unloaded at this pressure, whatever its page holds. */
export function browserDiscardProtected(tab: Tab, use: TabUse, pressure: MemoryPressure): boolean {
  const { closed, audible, loading } = tab.view.state;
  if (!tab.userVisible || closed || use.active) return true;
  if (tab.incognito || tab.internalDocument || tab.discardedPage || tab.discarding || tab.minimizing)
    return true;
  if (tab.answersForm || isSavedAppPage(tab) || tab.taskOwnerId || tab.backgroundRetention === 'task')
    return true;
  if (tab.resourceCaptureRequested || tab.resourceDownloads > 0 || audible || loading) return true;
  if (use.needed || use.authentication || supportedMeetingPageUrl(tab.currentUrl)) return true;
  const retention = tab.backgroundRetention ?? backgroundRetentionForKnownProvider(tab.currentUrl);
  return pressure === 'normal' && (tab.minimized || retention !== null);
}
