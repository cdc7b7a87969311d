import type { Frame } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import type { GetContext } from './page-context.ts';
import type { DisplayConsent } from './prompts.ts';

export type { DisplayConsent } from './prompts.ts';

export interface Permissions {
  /** Where a tab's page stands; undefined for one that gets no permission. */
  readonly browserPermissionContext: GetContext;
  /** Names the picker of what to share. Without one, screen sharing is refused. */
  offerDisplayConsent(consent: DisplayConsent): void;
  /** Asks for a document that wants to share the screen, in turn with the window's other questions. */
  requestDisplayCapture(tab: Tab, frame: Frame): Promise<boolean>;
}
