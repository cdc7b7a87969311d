import type { PageScript } from '#shell/types/index.ts';
import { tellCredentialInteraction } from './credential-controls.in-page.ts';

export const CREDENTIAL_INTERACTION = 'orvan-browser-page:authentication-interaction';

export const credentialInteractionScript: PageScript = {
  world: 'isolated',
  frames: 'all',
  source: `(connection) => (${tellCredentialInteraction})(connection, ${JSON.stringify(CREDENTIAL_INTERACTION)})`,
};
