import type { Page } from 'playwright-core';

import { SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { isFieldRole, snapshotNodes } from '../session/snapshot-text.ts';
import { type FieldReading, readField } from './field-state.in-page.ts';
import { ELEMENT_TIMEOUT_MS } from './handles.ts';

export interface FieldStateEntry extends FieldReading {
  /** The control's snapshot reference. */
  readonly target: string;
}

/** What the form controls of a snapshot hold, in its order. Passwords, codes and cards are never part of it. */
export type FieldState = readonly FieldStateEntry[];

/** Reads the values from the page, as snapshots don't always show them. A control that can't be read is left out. */
export async function collectMCPFieldState(page: Page, snapshot: string): Promise<FieldState> {
  const targets = snapshotNodes(snapshot).flatMap(({ role, reference }) =>
    reference && isFieldRole(role) ? [reference] : [],
  );
  const entries = [...new Set(targets)].map(async (target) => {
    const reading = await page
      .getByRef(target)
      .evaluate(readField, SENSITIVE_FIELDS, { timeout: ELEMENT_TIMEOUT_MS })
      .catch(() => null);
    return reading ? [{ target, ...reading }] : [];
  });
  return (await Promise.all(entries)).flat();
}
