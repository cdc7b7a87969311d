import { isOneOf, isRecord, type JsonRecord, membersOf, onlyText } from '../checks.ts';
import type { FeaturePolicies } from './feature-product-policy.ts';

const RESUME_CAPABILITIES = [
  'job_search.profile',
  'job_search.resume_advice',
  'resume.contact_profile',
] as const;

/** What is asked about a résumé. Under any other name its limits would not hold. */
export type ResumeCapability = (typeof RESUME_CAPABILITIES)[number];

export function isResumeRequest({ resumeText, capability, candidateProfile }: JsonRecord): boolean {
  return Boolean(resumeText || candidateProfile) || isOneOf(capability, RESUME_CAPABILITIES);
}

/** Holds the facts of an AI request to the résumé limits. Too many strengths are cut, too much text is refused. */
export function applyResumeRequestPolicy<Facts>(
  facts: Facts,
  limits: FeaturePolicies['resumeProcessing'],
): Facts {
  if (!isRecord<unknown>(facts)) return facts;
  const { resumeText, capability, page, candidateProfile } = facts;

  // These capabilities read a résumé out of the page itself.
  const pageText = isOneOf(capability, RESUME_CAPABILITIES) ? String(membersOf(page).visibleText ?? '') : '';
  const texts = [onlyText(resumeText), pageText];
  if (texts.some((text) => text.length > limits.textChars)) {
    throw new Error('Resume text exceeds the current limit.');
  }

  if (!isRecord(candidateProfile) || !Array.isArray(candidateProfile.strengths)) return facts;
  const strengths = candidateProfile.strengths.slice(0, limits.strengths);
  return { ...facts, candidateProfile: { ...candidateProfile, strengths } };
}
