import type { Page } from 'playwright-core';

import type { DevToolsContext } from '#shared/processes/messages.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { nativeBrowserTargetId } from './page-targets.ts';

const ANSWER_TIMEOUT_MS = 3000;
const LONGEST_EVIDENCE = 16_000;
const HEADING =
  'Open DevTools snapshot (partial; bounded console errors and network metadata; no headers, bodies, credentials, or URL queries):';

/** Recent errors and requests of a page whose developer tools the user has open, else null. Never fails. */
export async function collectAskDevToolsContext(
  browserRuntime: BrowserRuntime | null,
  page: Page,
  transport = browserRuntime?.host,
): Promise<DevToolsContext | null> {
  if (browserRuntime?.sessionMode !== 'native_cdp' || !transport?.present) return null;
  const url = page.url();
  const targetId = await nativeBrowserTargetId(page, { refresh: true });
  if (!targetId) return null;
  const answer = await transport
    .request('orvan-browser:devtools-context', { targetId, url }, ANSWER_TIMEOUT_MS)
    .catch(() => null);
  return page.url() === url ? (answer?.context ?? null) : null;
}

export function appendDevToolsEvidence<Evidence extends { readonly visibleText?: string }>(
  evidence: Evidence,
  context: DevToolsContext | null,
): Evidence & { readonly contextPartial?: boolean } {
  if (!context) return evidence;
  const snapshot = JSON.stringify(context).slice(0, LONGEST_EVIDENCE);
  const visibleText = `${evidence.visibleText ?? ''}\n\n${HEADING}\n${snapshot}`;
  return { ...evidence, visibleText, contextPartial: true };
}
