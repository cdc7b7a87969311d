import type { Page } from 'playwright-core';

import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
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
