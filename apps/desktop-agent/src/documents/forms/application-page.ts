// Binds a fill to the very form that was inspected, and tells whether the person wants forms filled at all.
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';

import { readJsonFile } from '#common/documents/saved-files.ts';
import { type FormAssistanceSettings, formAssistanceSettings } from '#shared/autofill/form-assistance.ts';
import { membersOf } from '#shared/checks.ts';
import type { FormInspection } from '#shared/documents/contract.ts';
import { acceptsFile } from '#shared/documents/file-types.ts';
import { collectFormEvidence } from '#shared/web/form-evidence.in-page.ts';
import { formEvidenceFingerprint, type InspectForm, resumeUploadsOf } from './form-inspection.ts';

type FormPage = Pick<Page, 'evaluate' | 'locator'>;

/**
 * The collector runs inside the page and the inspection outside it. What `inspect` judges is a
 * snapshot, which may be out of date by the time the answer comes; hence the fingerprint checks
 * below.
 */
export async function inspectApplicationPage(page: FormPage, inspect: InspectForm): Promise<FormInspection> {
  return inspect(await page.evaluate(collectFormEvidence));
}

/**
 * Turns the index of an inspected control back into a locator. An index is only a position, so it
 * means something only while the form has the fingerprint under which it was counted.
 */
export async function findClassifiedControl(
  page: FormPage,
  { index, fingerprint }: { readonly index: number; readonly fingerprint: string | undefined },
): Promise<Locator> {
  if (Number.isInteger(index) && index >= 0 && (await isSameForm(page, fingerprint))) {
    // Counted as the page counts them: without those in shadow roots.
    const control = page.locator('css:light=input, textarea, select').nth(index);
    // Compared a second time because the page can change while the count is awaited. The locator
    // finds its element anew at each use, so a caller should act on it at once.
    if ((await control.count()) > 0 && (await isSameForm(page, fingerprint))) return control;
  }
  throw new Error('The application form changed. Inspect it again before filling.');
}

export async function findResumeUpload(
  page: FormPage,
  { eligible, fields, fingerprint }: FormInspection,
  { extension }: { readonly extension?: string } = {},
): Promise<Locator> {
  // A form that is not eligible counts as having no upload field. Exactly one candidate is
  // accepted; with two, neither is preferred.
  const [field, ...others] = eligible ? resumeUploadsOf(fields) : [];
  if (!field || others.length > 0) {
    throw new Error('No unambiguous resume upload field was identified. Upload the resume manually.');
  }
  if (!(await isSameForm(page, fingerprint))) {
    throw new Error('The application form changed. Inspect it again before uploading.');
  }
  // Only the ending matters: `.pdf` is checked as `resume.pdf`. Without an extension the check is
  // skipped.
  if (extension && !acceptsFile(field.accept, `resume${extension}`)) {
    throw new Error("The resume field does not accept the saved resume's file format.");
  }
  return findClassifiedControl(page, { index: field.index, fingerprint });
}

export const formFillingEnabled = (rootDir: string) => isAssistanceOn(rootDir, 'formFilling');
export const documentUploadsEnabled = (rootDir: string) => isAssistanceOn(rootDir, 'documentUploads');

/**
 * Collects the evidence afresh at each call, since a remembered result would hide the very change
 * that is looked for.
 */
async function isSameForm(page: FormPage, fingerprint: string | undefined): Promise<boolean> {
  return formEvidenceFingerprint(await page.evaluate(collectFormEvidence)) === fingerprint;
}

/** Reads the host's file of preferences. One that cannot be understood switches the assistance off. */
async function isAssistanceOn(rootDir: string, name: keyof FormAssistanceSettings): Promise<boolean> {
  if (!rootDir) return false;
  try {
    const stored = membersOf(await readJsonFile(join(rootDir, 'data', 'ui-preferences.json')));
    // A file without a version has its settings at the top level, version 1 has them under
    // `values`, and any other version counts as off.
    if (stored.version !== undefined && stored.version !== 1) return false;
    const values = stored.version === 1 ? membersOf(stored.values) : stored;
    const settings = formAssistanceSettings(values);
    // Both the general switch and the named one have to be on.
    return settings.enabled && settings[name];
  } catch {
    return false;
  }
}
