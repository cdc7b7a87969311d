import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';
import type { InstalledApplication } from './contract.ts';

export const preferences = {
  texts: { defaultBrowserPromptState: {}, defaultBrowserRewardNotices: {} },
} satisfies AreaPreferences;

export function create(): HostArea<InstalledApplication> {
  return {
    service: {
      directInstallationConfirmed: () => false,
      updaterState: () => ({ enabled: false, status: 'unavailable', message: '' }),
    },
    answers: {
      'orvan-default-browser:read-status': () => ({
        status: {
          ok: true,
          available: false,
          isDefault: null,
          message: `${BRAND_NAME} cannot be the default browser on this computer.`,
        },
      }),
    },
  };
}
