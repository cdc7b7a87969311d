import type { ElementHandle, Page } from 'playwright-core';

import { linesInEditor } from '#shared/browser/editor-lines.in-page.ts';
import { isSecretField, SENSITIVE_FIELDS } from '#shared/browser/sensitive-fields.ts';
import { withHelper } from '#shared/browser/with-helper.ts';
import { readBrowserContext } from '../safety/bounded-read.ts';
import { isFieldRole, snapshotNodes } from '../session/snapshot-text.ts';
import { type FieldReading, readField } from './field-state.in-page.ts';
import { ELEMENT_TIMEOUT_MS, findElement, PAGE_ANSWERS_MS, releaseHandles } from './handles.ts';

export interface FieldStateEntry extends FieldReading {
  /** The control's snapshot reference. */
  readonly target: string;
  /** The person has written in it while the task was at work. */
  readonly changedByPerson?: boolean;
  /** They did so before their latest request, which may want it changed. */
  readonly beforeRequest?: boolean;
  /** What they have written, where they only added to what stood there. */
  readonly addition?: string;
}

/** What the form controls of a snapshot hold, in its order. Passwords, codes and cards are never part of it. */
export type FieldState = readonly FieldStateEntry[];

/** Whether somebody writes in it, and doesn't choose. */
export const holdsText = ({ control, type = '' }: FieldStateEntry): boolean =>
  control !== 'select' && !['checkbox', 'radio', 'range', 'color', 'file'].includes(type);

/**
 * The fields as others are told them. What binds an approval to the page needs the secrets, too, to see them change.
 */
export const toldFieldState = (fields: FieldState): FieldState =>
  fields.map(({ firstTarget: _, selection: __, addition: ___, ...field }) =>
    field.secret ? { ...field, value: '•••' } : field,
  );

/** What tells a field for as long as it is on the page. */
export const lastingTarget = (fields: FieldState, target: string): string =>
  fields.find((field) => field.target === target)?.firstTarget ?? target;

const READ_FIELD = withHelper(isSecretField, withHelper(linesInEditor, readField));

/** The fields of each page's last reading. To find an element takes ten times as long as to read it. */
const knownElements = new WeakMap<Page, ReadonlyMap<string, ElementHandle<Element>>>();

/**
 * Reads the values from the page, as snapshots don't always show them. A control that can't be read is left out. `files`
 * are the fields for files, which no role tells.
 */
export async function collectMCPFieldState(
  page: Page,
  snapshot: string,
  files: readonly string[] = [],
): Promise<FieldState> {
  const names = new Map(
    snapshotNodes(snapshot).flatMap(({ role, reference, name }) =>
      reference && (isFieldRole(role) || files.includes(reference)) ? [[reference, name ?? '']] : [],
    ),
  );
  const earlier = knownElements.get(page);
  const elements = new Map<string, ElementHandle<Element>>();

  async function read(target: string, element: ElementHandle | null | undefined, timeoutMs: number) {
    if (!element) return undefined;
    const field = element as ElementHandle<Element>;
    const told = { sensitive: SENSITIVE_FIELDS, name: names.get(target) ?? '', target };
    const ask = () => field.evaluate(READ_FIELD, told);
    const reading = await readBrowserContext(ask, { timeoutMs }).catch(() => undefined);
    if (reading !== undefined) elements.set(target, field);
    return reading;
  }

  const entries = await Promise.all(
    [...names.keys()].map(async (target) => {
      // Without it an approval would not show what the field sends, so a busy page is waited for.
      const reading =
        (await read(target, earlier?.get(target), ELEMENT_TIMEOUT_MS)) ??
        (await read(target, await findElement(page, target), PAGE_ANSWERS_MS));
      return reading ? [{ target, ...reading }] : [];
    }),
  );
  knownElements.set(page, elements);
  await releaseHandles(
    [...(earlier ?? [])].flatMap(([target, element]) => (elements.get(target) === element ? [] : element)),
  );
  return entries.flat();
}
