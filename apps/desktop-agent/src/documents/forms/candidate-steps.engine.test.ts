/*
 * Runs the two résumé steps of a plan on a browser page, with a résumé saved in a temporary folder
 * and the AI's answers written by hand. The parts build on each other: filling, an upload that is
 * refused and then accepted, and last the preference that switches filling off.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { parseReply } from '#shared/ai/replies/replies.ts';

import type { FormEvidence } from '#shared/web/form-evidence.in-page.ts';
import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import type { StepStage } from '../../browser/contract.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { saveResume } from '../library/resume-store.ts';
import { createCandidateSteps } from './candidate-steps.ts';
import { inspectFormEvidence } from './form-inspection.ts';

const RESUME = 'Ada Byron\nada@example.com\nBuilt engines that weave algebraic patterns.';

test('a plan fills in what the résumé proves, and attaches it to an application only', async () => {
  const rootDir = await mkdtemp(join(tmpdir(), 'candidate-'));
  onTestFinished(() => rm(rootDir, { recursive: true }));
  const page = await (await sharedBrowser()).newPage();
  onTestFinished(() => page.close());
  // The input in the shadow root checks the counting of controls. Without it, a, b, d and c have
  // the indexes 0 to 3, so the résumé field is 3. Were it counted, index 3 would be the photo
  // field.
  await page.setContent(`<div><template shadowrootmode="open"><input></template></div> <label>Full name <input id="a"></label> <input id="b" aria-label="Contact email">
    <label>Photo <input id="d" type="file"></label> <label>Résumé <input id="c" type="file"></label>`);
  const policy = openTestPolicy();
  await saveResume(rootDir, { filename: 'ada.txt', content: Buffer.from(RESUME).toString('base64') }, policy);

  let formType = 'contact';
  // The numbers cite passages of the résumé. Name and email stand in the lines they cite, but 555
  // 0100 stands nowhere in the text, so the phone is refused although the AI gave it.
  const contactProfile = [
    { field: 'name', value: 'Ada Byron', evidencePassages: [1] },
    { field: 'email', value: 'ada@example.com', evidencePassages: [2] },
    { field: 'phone', value: '555 0100', evidencePassages: [1] },
  ];
  const upload = { fieldType: 'document_upload', documentType: 'resume', confidence: 1 };
  const { fillCandidateField, uploadSavedResume } = createCandidateSteps({
    rootDir,
    policy,
    extract: async () => parseReply('extractPageEntitiesWithAI', { ok: true, data: { contactProfile } }),
    inspectForm: (evidence) => {
      // Only the résumé field gets a verdict, under the id that the evidence gave it, so there is
      // a single candidate for the upload.
      const fields = (evidence as FormEvidence).fields.flatMap(({ id, domId }) =>
        domId === 'c' ? { ...upload, id } : [],
      );
      return inspectFormEvidence(evidence, {
        classify: async () => parseReply('classifyFormWithAI', { ok: true, data: { formType, fields } }),
      });
    },
  });
  const stage = { page, signal: new AbortController().signal } as unknown as StepStage;
  const fill = (field: string, more = {}) =>
    fillCandidateField({ op: 'fill_candidate_field', field, ...more }, stage);
  const attach = () => uploadSavedResume({ op: 'upload_saved_resume', resumeId: 'latest' }, stage);

  await fill('full_name', { label: 'Full name' });
  // The step names no label this time; the input's aria-label “Contact email” is what ties it to
  // the field.
  await fill('email');
  expect(await page.locator('#a').inputValue()).toBe('Ada Byron');
  expect(await page.locator('#b').inputValue()).toBe('ada@example.com');
  await expect(fill('phone')).rejects.toThrow('doesn’t say');

  await expect(attach()).rejects.toThrow('Upload the resume manually');
  // The classifier reads this variable at each call and its answers are not cached here, so the
  // same page now passes as an application.
  formType = 'job_application';
  await attach();
  // Browsers put a made-up path before the file's name in the value of a file input, hence no
  // exact match.
  expect(await page.locator('#c').inputValue()).toContain('ada.txt');

  await mkdir(join(rootDir, 'data'), { recursive: true });
  await writeFile(join(rootDir, 'data/ui-preferences.json'), '{"formAutofillEnabled":false}');
  await expect(fill('email')).rejects.toThrow('disabled');
});
