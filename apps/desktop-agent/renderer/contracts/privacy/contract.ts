import type { CookieControlsTask } from '../skills/settings-agents.ts';

/** Cookie controls and tracker blocking. */
export interface PrivacyContract {
  features: {
    cookieControlsTask: CookieControlsTask;
  };
}
