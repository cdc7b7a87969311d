import { isByAutomation } from '#shared/browser/automation-input.ts';
import type { PageScript } from '#shell/types/index.ts';
import { isShown } from '../../passwords/contract.ts';
import { offerPersonalDetails } from './personal-details.in-page.ts';

export const personalDetailsScript: PageScript = {
  world: 'isolated',
  frames: 'all',
  source: `(connection) => (${offerPersonalDetails})(connection, ${isShown}, ${isByAutomation})`,
};
