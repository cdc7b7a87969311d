import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { HostArea } from '../area.ts';

export const preferences = {
  switches: {
    automaticSignInEnabled: false,
    passwordAutofillEnabled: true,
    passwordManagerIntroductionSeen: false,
  },
} satisfies AreaPreferences;

export function create(): HostArea {
  return {};
}
