import { isRecord, type JsonRecord, membersOf } from '../checks.ts';
import type { FeaturePolicies } from './feature-product-policy.ts';

const RESUME_CAPABILITIES = new Set([
  'job_search.profile',
  'job_search.resume_advice',
  'resume.contact_profile',
]);

export function isResumeRequest({ resumeText, capability, candidateProfile }: JsonRecord): boolean {
  return Boolean(resumeText || candidateProfile) || RESUME_CAPABILITIES.has(String(capability));
}

/** Holds the facts of an AI request to the résumé limits. Too many strengths are cut, too much text is refused. */
export function applyResumeRequestPolicy<Facts>(
  facts: Facts,
  limits: FeaturePolicies['resumeProcessing'],
): Facts {
  if (!isRecord(facts)) return facts;
  const { resumeText, capability, page, candidateProfile } = facts;

  // These capabilities read a résumé out of the page itself.
  const pageText = RESUME_CAPABILITIES.has(String(capability))
    ? String(membersOf(page).visibleText ?? '')
    : '';
  const texts = [typeof resumeText === 'string' ? resumeText : '', pageText];
  if (texts.some((text) => text.length > limits.textChars)) {
    throw new Error('Resume text exceeds the current limit.');
  }

  if (!isRecord(candidateProfile) || !Array.isArray(candidateProfile.strengths)) return facts;
  const strengths = candidateProfile.strengths.slice(0, limits.strengths);
  return { ...facts, candidateProfile: { ...candidateProfile, strengths } };
}
