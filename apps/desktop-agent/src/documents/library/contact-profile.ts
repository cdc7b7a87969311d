// The contact details that fill an application form, each proved by the résumé's own text.
import { sha256 } from '#common/sha256.ts';
import { atomicWriteJson } from '#common/storage/atomic-write.ts';
import {
  type CandidateProfile,
  candidateProfileFromEvidence,
  normalizePassage,
} from '#shared/ai/evidence/candidate-profile.ts';
import { isOneOf, listOf, membersOf } from '#shared/checks.ts';
import type { ResumeCapability } from '#shared/policy/resume-request.ts';
import { CANDIDATE_FIELD_TYPES } from '#shared/web/form-fields.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { type ResumePolicy, resumeEvidenceDocument } from './resume-evidence.ts';
import { type Resume, readProfileOf, resumeProfileFile } from './resume-store.ts';

/** What forms call the members of a profile, reduced to their letters. */
const FIELD_ALIASES = new Map([
  ['fullname', 'name'],
  ['fulllegalname', 'name'],
  ['firstname', 'firstName'],
  ['lastname', 'lastName'],
  ['emailaddress', 'email'],
  ['phonenumber', 'phone'],
  ['linkedinurl', 'linkedin'],
  ['website', 'portfolio'],
]);

const NAME_LABELS = ['full name', 'full legal name', 'name', 'first and last name', 'applicant name'];
const FIELD_LABELS = new Map<string, readonly string[]>([
  ['name', NAME_LABELS],
  ['firstName', NAME_LABELS],
  ['lastName', NAME_LABELS],
  ['email', ['email', 'email address', 'e-mail', 'contact email']],
  ['phone', ['phone', 'phone number', 'telephone', 'mobile number', 'contact number']],
  ['linkedin', ['linkedin', 'linkedin url', 'linkedin profile', 'linkedin profile url']],
  ['portfolio', ['portfolio', 'website', 'personal website', 'personal url', 'website url']],
]);

/** The address of a person's profile, also one without its scheme, as résumés have it. Empty for any other address. */
export function normalizeLinkedInProfileUrl(address: string): string {
  const url = URL.parse(address.trim()) ?? URL.parse(`https://${address.trim()}`);
  const isProfile =
    url?.protocol === 'https:' &&
    /(^|\.)linkedin\.com$/.test(url.hostname) &&
    /^\/(in|pub)\/[\w%~-]+\/?$/i.test(url.pathname);
  return isProfile ? `${url.origin}${url.pathname.replace(/\/$/, '')}` : '';
}

/** The profile that the given entries make, without those that the résumé's text doesn't prove. */
export function candidateProfileFromResumeText(
  text: string,
  entries: unknown,
  policy: ResumePolicy,
): CandidateProfile {
  const passages = listOf(entries).length > 0 ? resumeEvidenceDocument(text, policy).passages : [];
  const profile = candidateProfileFromEvidence(entries, passages);
  return { ...profile, linkedin: normalizeLinkedInProfileUrl(profile.linkedin) };
}

/** What the profile has for a field of a form, whatever the form calls that. Empty where it has nothing. */
export function candidateFieldValue(profile: Readonly<Record<string, string>>, fieldName: string): string {
  const member = profileMember(fieldName);
  return (Object.hasOwn(profile, member) && profile[member]) || '';
}

/** The phrases by which a form labels this field. */
export function applicationFieldLabels(fieldName: string): readonly string[] {
  return FIELD_LABELS.get(profileMember(fieldName)) ?? [];
}

/** Whether the attributes of a form's control, such as its name and its placeholder, say that it is this field. */
export function isCandidateFieldMetadata(
  attributes: Readonly<Record<string, string | null>>,
  fieldName: string,
): boolean {
  const said = Object.values(attributes).join(' ').toLowerCase();
  return applicationFieldLabels(fieldName).some((phrase) => said.includes(phrase));
}

/** The résumé with a verified contact profile. The AI is asked only when the stored one proves nothing. */
export async function prepareApplicationResume(
  root: string,
  resume: Resume,
  {
    extract,
    policy,
  }: { readonly extract: HostedAI['extractPageEntitiesWithAI']; readonly policy: ResumePolicy },
): Promise<Resume> {
  const verify = (entries: unknown) => candidateProfileFromResumeText(resume.text, entries, policy);
  if (Object.values(verify(resume.contactProfile)).some(Boolean)) return resume;

  const page = { title: 'Resume', visibleText: resumeEvidenceDocument(resume.text, policy).text };
  const capability: ResumeCapability = 'resume.contact_profile';
  const answer = await extract({ capability, request: '', page });
  if (!answer.ok) {
    throw new Error('Resume analysis is unavailable. Try auto-fill again. Nothing was uploaded or filled.');
  }
  const entries = listOf(membersOf(answer.data).contactProfile);
  const verified = verify(entries);
  const contactProfile = entries.filter((entry) => {
    const { field, value } = membersOf(entry);
    const proved = isOneOf(field, CANDIDATE_FIELD_TYPES) && verified[field];
    return proved && typeof value === 'string' && normalizePassage(value) === proved;
  });
  await atomicWriteJson(resumeProfileFile(root, resume.id), {
    ...(await readProfileOf(root, resume)),
    resumeId: resume.id,
    resumeTextHash: sha256(resume.text),
    contactProfile,
    analyzedAt: new Date().toISOString(),
  });
  return { ...resume, contactProfile };
}

function profileMember(fieldName: string): string {
  const key = fieldName.toLowerCase().replace(/[^a-z]/g, '');
  return FIELD_ALIASES.get(key) ?? key;
}
