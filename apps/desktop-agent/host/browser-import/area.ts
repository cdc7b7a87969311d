import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';
import { normalizePendingBrowserSetup } from './pending-browser-setup.ts';

export const preferences = {
  texts: { pendingBrowserSetup: { accept: normalizePendingBrowserSetup, announced: true } },
} satisfies AreaPreferences;

export function create(): HostArea {
  return {
    answers: {
      'orvan-safari-import:request': () => ({
        result: {
          ok: false,
          reason: 'native_unavailable',
          error: 'Safari folder access is unavailable. Try again in the desktop app.',
        },
      }),
    },
  };
}
