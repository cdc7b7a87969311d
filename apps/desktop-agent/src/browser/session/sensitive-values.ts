import type { Page } from 'playwright-core';

import { isSecretField, SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { isFrameRendered } from '../safety/page-safety.ts';
import { isFieldRole, snapshotNodes } from './snapshot-text.ts';
import { renderedSecrets } from './targets.in-page.ts';

const MASK = '•••';
const READ_TIMEOUT_MS = 5000;

/**
 * The snapshot without what stands in fields for secrets. The safety check does not keep these out: a
 * field may have no size, or appear just after the check. Their values also turn up in the names of rows and labels.
 */
export async function withoutSensitiveValues(page: Page, snapshot: string): Promise<string> {
  if (!snapshotNodes(snapshot).some(({ role }) => isFieldRole(role))) return snapshot;
  const values = await sensitiveValues(page);
  const spellings = values.flatMap((value) => {
    const escaped = JSON.stringify(value).slice(1, -1);
    return [escaped.replaceAll("'", "''"), escaped, value];
  });
  return spellings
    .toSorted((one, other) => other.length - one.length)
    .reduce((text, secret) => text.replace(standingAlone(secret), MASK), snapshot);
}

async function sensitiveValues(page: Page): Promise<string[]> {
  const reads = page.frames().map(async (frame) => {
    // A frame that has loaded nothing yet holds nothing, and would not answer.
    if (!frame.url()) return [];
    const fields = frame.locator(`input, textarea, [contenteditable], ${SENSITIVE_FIELDS}`);
    // To count them takes one round trip, and many frames have none.
    const read = async () =>
      (await fields.count()) > 0 ? fields.evaluateAll(withHelper(isSecretField, renderedSecrets)) : [];
    // Advertisements navigate all the time, which ends a read.
    const values = await readBrowserContext(() => read().catch(read), { timeoutMs: READ_TIMEOUT_MS }).catch(
      () => null,
    );
    if (values || !(await isFrameRendered(frame))) return values ?? [];
    throw new Error('The page could not be checked for protected fields. Take a new snapshot.');
  });
  return (await Promise.all(reads)).flat();
}

/**
 * Finds a text where it stands alone, not inside a longer word, so that a security code leaves the reference "e123"
 * alone. A single sign, from a code with a box for each, is one only where a field holds it.
 */
function standingAlone(text: string): RegExp {
  if (text.length === 1) return new RegExp(`(?<=\\]: ["']?)${RegExp.escape(text)}(?=["']?$)`, 'gm');
  return new RegExp(`(?<!\\w)${RegExp.escape(text)}(?!\\w)`, 'g');
}
