import { join } from 'node:path';

import { webHost } from '#shared/web/web-url.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import type { Tab } from '../tabs/contract.ts';
import { type BrowsingActivityStore, createBrowsingActivityStore } from './activity-store.ts';
import { type BrowsingActivitySnapshot, createBrowsingActivityTracker } from './activity-tracker.ts';
import { browsingInsightsFor } from './insights.ts';

export const preferences = { switches: { browsingActivityEnabled: true } } satisfies AreaPreferences;

const LOOK_EVERY_MS = 5000;
const WRITE_EVERY_MS = 60_000;
const MOST_SITES = 500;
const IDLE_SECONDS = 60;

/** Browsing time: looked at every few seconds, kept as sums, and told to the page and the agent. */
export function create({ areas, bridge, preferences: settings, shell }: Host): HostArea {
  let store: BrowsingActivityStore | undefined;
  const tracker = createBrowsingActivityTracker({ record: (time) => store?.record(time).catch(ignore) });
  // Without a profile there is nothing to read it from.
  const isEnabled = () => (store ? settings.isEnabled('browsingActivityEnabled') : null);
  const flush = async () => void (await store?.flush().catch(ignore));

  async function look(): Promise<void> {
    if (isEnabled() !== true) return tracker.reset();
    const seen = currentSnapshot();
    // Only who might be reading is asked after.
    const isIdle = seen.windowFocused && !seen.audible && (await shell.system.isIdle().catch(() => false));
    tracker.tick({ ...seen, idleSeconds: isIdle ? IDLE_SECONDS : 0 }, Date.now());
  }

  function currentSnapshot(): BrowsingActivitySnapshot {
    const window = areas.windows.workspace.current;
    const tab = areas.tabs.selectedIn(window);
    return {
      windowFocused: window?.state.focused ?? false,
      windowMinimized: window?.state.minimized ?? false,
      viewVisible: tab?.view.state.visible ?? false,
      url: tab?.currentUrl ?? '',
      iconUrl: tab ? ownIcon(tab) : '',
      spaceId: tab?.spaceId ?? tab?.launchContextSpaceId ?? null,
      incognito: tab?.incognito ?? false,
      internalDocument: Boolean(tab?.internalDocument),
      audible: tab?.view.state.audible ?? false,
      idleSeconds: 0,
    };
  }

  function forget(): void {
    tracker.reset();
    void flush();
  }

  return {
    profileMembers: [
      {
        leave: forget,
        enter({ data }) {
          store = createBrowsingActivityStore(join(data, 'browsing-activity.json'));
        },
      },
    ],
    connect() {
      const { mainIpc, settingIpc } = bridge;
      settingIpc.answer('getBrowsingActivityEnabled', isEnabled, null);
      settingIpc.answer(
        'setBrowsingActivityEnabled',
        (enabled) => {
          const isSaved = settings.writeSwitch('browsingActivityEnabled', enabled === true);
          if (isSaved && enabled !== true) tracker.reset();
          return isSaved;
        },
        false,
      );
      mainIpc.handle('orvan-browsing-activity:clear', async () => {
        if (!store) return { ok: false };
        // What was counted before must not be stored after it.
        tracker.reset();
        await store.clear();
        return { ok: true };
      });
      mainIpc.handle('orvan-browsing-activity:insights', (_, options) =>
        browsingInsightsFor(store, isEnabled(), options),
      );
    },
    answers: {
      'orvan-browsing-activity:summary': async ({ range }) => {
        const { ok, enabled, summary } = await browsingInsightsFor(store, isEnabled(), {
          range,
          siteLimit: MOST_SITES,
        });
        return ok && summary && typeof enabled === 'boolean'
          ? { ok, enabled, summary }
          : { ok: false, error: '' };
      },
    },
    start: {
      afterPage: [
        {
          run() {
            setInterval(() => void look(), LOOK_EVERY_MS).unref();
            setInterval(flush, WRITE_EVERY_MS).unref();
            for (const event of ['suspended', 'locked'] as const) shell.system.on(event, forget);
          },
        },
      ],
    },
    finish: flush,
  };
}

const ignore = () => undefined;

/** The icon of the tab's site. One that is left over from the page before belongs to another. */
function ownIcon({ faviconSiteKey, faviconUrl, currentUrl }: Tab): string {
  return faviconSiteKey === webHost(currentUrl) ? faviconUrl : '';
}
