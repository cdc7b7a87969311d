/*
 * Checks which classifier verdicts survive the inspection of a form, and how long a classification
 * is reused. The first test feeds handwritten verdicts for four fixed controls through the
 * inspection; the second moves a clock by hand and counts the calls.
 */
import { expect, test, vi } from 'vitest';
import { parseReply } from '#shared/ai/replies/replies.ts';

import type { FormEvidence } from '#shared/web/form-evidence.in-page.ts';
import { cachedFormClassifier, inspectFormEvidence } from './form-inspection.ts';

/**
 * c0 and c1 are file inputs, c2 and c3 ordinary fields. A résumé verdict for c2, an email for c0
 * or anything for c9 therefore fits no control.
 */
const fields = ['file', 'file', 'field', 'field'].map((kind, index) => ({ id: `c${index}`, index, kind }));
const evidence = { url: 'https://jobs.example/', fields } as FormEvidence;
/**
 * The default of 0.9 is just enough to be accepted; 0.89 and 1.01 are both dropped.
 */
const resume = (id: string, confidence = 0.9) => ({
  id,
  fieldType: 'document_upload',
  documentType: 'resume',
  confidence,
});
const email = (id: string) => ({ id, fieldType: 'email', documentType: 'unknown', confidence: 1 });

// After the verdicts come the expected eligibility, whether there is one clear résumé upload, and
// the number of fields kept.
test.for([
  ['one résumé upload', [resume('c0')], true, true, 1],
  ['doubt', [resume('c0', 0.89), resume('c1', 1.01)], false, false, 0],
  ['answers that fit no control', [resume('c2'), email('c0'), email('c9')], false, false, 0],
  ['two uploads and one detail', [resume('c0'), resume('c1'), email('c2')], false, false, 3],
  ['two uploads and two details', [resume('c0'), resume('c1'), email('c2'), email('c3')], true, false, 4],
  ['two answers for one field', [resume('c0'), resume('c0')], false, false, 0],
] as const)('an application form with %s', async ([, verdicts, ...expected]) => {
  const classify = async () =>
    parseReply('classifyFormWithAI', { ok: true, data: { formType: 'job_application', fields: verdicts } });
  const { eligible, hasResumeUpload, fields } = await inspectFormEvidence(evidence, { classify });
  expect([eligible, hasResumeUpload, fields.length]).toEqual(expected);
});

test('a classification is shared for a minute, a failed one not at all', async () => {
  let time = 0;
  // The first answer fails and later ones succeed. The failure is not kept, so the two
  // simultaneous calls ask once more between them, which makes two.
  const ask = vi.fn(async () => ({ ok: true })).mockResolvedValueOnce({ ok: false });
  const classify = cachedFormClassifier(ask, { now: () => time });
  await classify(evidence);
  await Promise.all([classify(evidence), classify(evidence)]);
  expect(ask).toHaveBeenCalledTimes(2);
  // Exactly a minute after the answer was stored at 0 it no longer counts, so a third call is
  // made.
  time = 60_000;
  await classify(evidence);
  expect(ask).toHaveBeenCalledTimes(3);
});
