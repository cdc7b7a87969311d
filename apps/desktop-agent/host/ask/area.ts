import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { initializeAskPreferences } from './ask-preferences.ts';
import { createAskFloatingWindows } from './floating-ask.ts';

export const preferences = { initialize: initializeAskPreferences } satisfies AreaPreferences;

export function create({ areas, bridge }: Host): HostArea {
  function connect(): void {
    const floating = createAskFloatingWindows({
      openLink: (window, url) =>
        bridge.events.pushToWindow(window, 'orvan-browser:context-open-link', {
          url,
          disposition: 'foreground-tab',
        }),
      watchKeys: (view) => areas.windows.watchKeys(view),
    });
    areas.tabs.listen({ answerShellWindowOpen: floating.popupOptions });
    bridge.mainIpc.handleForCaller('orvan-browser:set-ask-floating', async ({ view }, request) => ({
      ok: view === view.window.page && (await floating.update(view.window, request ?? {}).catch(() => false)),
    }));
  }
  return { connect };
}
