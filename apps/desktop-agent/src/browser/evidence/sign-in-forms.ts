import type { Page } from 'playwright-core';

import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { type AuthenticationFormSignals, readSignInForms } from './sign-in-forms.in-page.ts';

/** What tells a sign-in or sign-up page, form by form. It is one read, so a form that goes away cannot stall it. */
export async function collectAuthenticationFormSignals(
  page: Page,
  signal?: AbortSignal | null,
): Promise<AuthenticationFormSignals[]> {
  throwIfRequestCancelled(signal);
  const signals = await raceRequestCancellation(signal, () =>
    page.locator('form').evaluateAll(readSignInForms),
  );
  throwIfRequestCancelled(signal);
  return signals;
}

const LOOK_MS = 3000;

/** Whether the page asks for a password or a code to sign in with. One that can't be read asks for nothing. */
export async function asksToSignIn(page: Page): Promise<boolean> {
  const read = () => collectAuthenticationFormSignals(page);
  return isSignIn(await readBrowserContext(read, { timeoutMs: LOOK_MS }).catch(() => null));
}

export const isSignIn = (forms: readonly AuthenticationFormSignals[] | null): boolean =>
  forms?.some(
    ({ passwordCount, newPasswordCount, oneTimeCodeCount }) =>
      oneTimeCodeCount > 0 || (passwordCount > 0 && newPasswordCount === 0),
  ) === true;
