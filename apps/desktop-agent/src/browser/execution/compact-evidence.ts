import type { Page } from 'playwright-core';

import { SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { compactBrowserEvidence } from '#shared/policy/context/compact-browser-evidence.ts';
import { requireFeatureContext } from '../../hosted/ai/context-budgets.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { isShown } from '../targets/shown.in-page.ts';
import { listInteractiveElements, readVisibleEvidence, type VisibleEvidence } from './evidence.in-page.ts';

type PolicyReader = Pick<ProductPolicy, 'getDesktopProductPolicy'>;

export type CompactBrowserEvidence = Awaited<ReturnType<typeof collectCompactBrowserEvidence>>;

/** The text that the user sees in the viewport, the open dialogs, and the text around the selector's element. */
export function computerUseVisibleEvidence(page: Page, selector = ''): Promise<VisibleEvidence> {
  return page.evaluate(withHelper(isShown, readVisibleEvidence), { selector, sensitive: SENSITIVE_FIELDS });
}

/** The visible text and controls of a page, within the policy's limits: no picture, field value or markup. */
export async function collectCompactBrowserEvidence(page: Page, policy: PolicyReader) {
  const limits = requireFeatureContext(policy, 'browserEvidence');
  const [{ pageText, dialogs }, controls] = await Promise.all([
    computerUseVisibleEvidence(page),
    page.evaluate(withHelper(isShown, listInteractiveElements), {
      most: limits.elements,
      sensitive: SENSITIVE_FIELDS,
    }),
  ]);
  return compactBrowserEvidence({ url: page.url(), visibleText: pageText, dialogs, ...controls }, limits);
}

type Planned<Data> = { readonly ok: true; readonly data: Data } | { readonly ok: false };

/**
 * Tries to plan on the page's structure, and chooses pictures when that gives no acceptable plan. The choice falls
 * before anything is executed: a write is never tried again the other way.
 */
export async function prepareBrowserEvidenceFirst<Result extends Planned<unknown>>(
  page: Page,
  options: {
    readonly policy: PolicyReader;
    readonly plan: (evidence: CompactBrowserEvidence) => Promise<Result>;
    readonly accept: (data: Extract<Result, { ok: true }>['data']) => boolean;
    readonly signal?: AbortSignal | null;
  },
): Promise<{ readonly mode: 'dom' | 'visual'; readonly result: Result }> {
  const { policy, plan, accept, signal } = options;
  signal?.throwIfAborted();
  const result = await plan(await collectCompactBrowserEvidence(page, policy));
  signal?.throwIfAborted();
  return { mode: result.ok && accept(result.data) ? 'dom' : 'visual', result };
}
