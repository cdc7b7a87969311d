import type { Frame } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import type { GetContext } from './page-context.ts';
import type { DisplayConsent } from './prompts.ts';

export type { DisplayConsent } from './prompts.ts';

export interface Permissions {
  /** Where a tab's page stands; undefined for one that gets no permission. */
  readonly browserPermissionContext: GetContext;
  /**
   * Asks the person what a document may share of the screen, when its turn among the window's questions comes.
   * `consent` shows the picker; it is never called for a page that may not share.
   */
  requestDisplayCapture(tab: Tab, frame: Frame, consent: DisplayConsent): Promise<boolean>;
}
