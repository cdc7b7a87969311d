/*
 * Joins functions into one script by their source text, so each must stand alone: what it needs at
 * run time comes as an argument, not an import.
 */
import { isByAutomation } from '#shared/browser/automation-input.ts';
import type { PageScript } from '#shell/types/index.ts';
import { isShown } from './is-shown.in-page.ts';
import { installWebsitePasswordManager } from './password-manager.in-page.ts';
import { readSignInForms } from './sign-in-forms.in-page.ts';

export const passwordPageScript: PageScript = {
  world: 'isolated',
  frames: 'main',
  source: `(connection) =>
    (${installWebsitePasswordManager})(connection, () => (${readSignInForms})(${isShown}), ${isByAutomation})`,
};
