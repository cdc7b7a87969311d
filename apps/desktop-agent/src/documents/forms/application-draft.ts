import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';

import { resumesFolder } from '#common/documents/saved-files.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { FormInspection } from '#shared/documents/contract.ts';
import { DOCUMENT_MEDIA_TYPES } from '#shared/documents/file-types.ts';
import { getResume, type Resume } from '../library/resume-store.ts';
import {
  documentUploadsEnabled,
  findResumeUpload,
  formFillingEnabled,
  inspectApplicationPage,
} from './application-page.ts';
import type { InspectForm } from './form-inspection.ts';

export const FILLING_IS_OFF = 'Form filling is disabled in Autofill & Sign-in settings.';
export const NO_RESUME = 'Save a resume first, then fill in the application again.';

/** What a job application is filled in from, or why it isn't. `note` tells the person of an upload that is left to them. */
export type ApplicationDraft =
  { readonly refusal: string } | { readonly resumeText: string; readonly note: string };

/** Begins to fill in the application on a page: attaches the saved résumé, and gives its text for the other fields. */
export async function beginApplicationDraft(
  rootDir: string,
  page: Page,
  inspect: InspectForm,
): Promise<ApplicationDraft> {
  if (!(await formFillingEnabled(rootDir))) return { refusal: FILLING_IS_OFF };
  const resume = await getResume(rootDir);
  if (!resume) return { refusal: NO_RESUME };
  // The page may have moved on since the person asked, and only an application gets to see the résumé.
  const inspection = await inspectApplicationPage(page, inspect);
  if (!inspection.eligible) return { refusal: 'This application page changed. Reopen Ask and try again.' };

  const attaches = inspection.hasResumeUpload && (await documentUploadsEnabled(rootDir));
  const note = attaches
    ? await attachResume(rootDir, page, inspection, resume).then(() => '', errorMessage)
    : '';
  return { resumeText: resume.text, note };
}

export async function attachResume(
  rootDir: string,
  page: Page,
  inspection: FormInspection,
  { id, extension, filename }: Resume,
): Promise<void> {
  const field = await findResumeUpload(page, inspection, { extension });
  const buffer = await readFile(join(resumesFolder(rootDir), `${id}${extension}`));
  await field.setInputFiles({ name: filename, mimeType: DOCUMENT_MEDIA_TYPES[extension] ?? '', buffer });
}
