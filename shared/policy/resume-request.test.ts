import { expect, test } from 'vitest';

import { applyResumeRequestPolicy } from './resume-request.ts';

const limits = { uploadBytes: 1, textChars: 4, strengths: 2 };

test('keeps the first strengths of a candidate', () => {
  const facts = { candidateProfile: { name: 'Ada', strengths: ['a', 'b', 'c'] } };
  expect(applyResumeRequestPolicy(facts, limits)).toEqual({
    candidateProfile: { name: 'Ada', strengths: ['a', 'b'] },
  });
  expect(facts.candidateProfile.strengths).toHaveLength(3);
});

test('refuses too much text, of a page only where a résumé is read from it', () => {
  const page = { visibleText: 'résumé' };
  const other = { capability: 'page.summary', page };
  expect(applyResumeRequestPolicy(other, limits)).toBe(other);
  for (const facts of [{ resumeText: 'résumé' }, { capability: 'job_search.profile', page }]) {
    expect(() => applyResumeRequestPolicy(facts, limits)).toThrow('Resume text exceeds the current limit.');
  }
});
