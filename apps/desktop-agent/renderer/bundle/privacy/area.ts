import type { PrivacyContract } from '../../contracts/privacy/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { offerSettingsPanel } from '../skills/contract.ts';
import { CookieAgentPanel } from './agent-settings/cookie-agent-panel.tsx';
import { cookieControlsTask } from './cookie-controls-task.ts';

export const privacyArea: BundleArea<PrivacyContract> = {
  features: {
    cookieControlsTask: () => cookieControlsTask,
  },
  start: () => offerSettingsPanel('cookieControls', CookieAgentPanel),
};
