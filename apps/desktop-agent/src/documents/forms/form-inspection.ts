// Finds out what a web form asks for. Only answers that are confident and consistent with the page are kept.

import { sha256 } from '#common/sha256.ts';
import type { ReplyForms } from '#shared/ai/replies/forms.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import {
  isOneOf,
  isRecord,
  type JsonRecord,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import type { ClassifiedField, FormInspection } from '#shared/documents/contract.ts';
import type { FormEvidence } from '#shared/web/form-evidence.in-page.ts';
import { CANDIDATE_FIELD_TYPES, DOCUMENT_TYPES, FORM_FIELD_TYPES } from '#shared/web/form-fields.ts';

/**
 * One field's answer from the AI, with members still unchecked; `acceptField` tests each one
 * before it is used.
 */
type Verdict = UnreadMembers<ReplyForms['classifyFormWithAI']['data']['fields'][number]>;
type FormReply = AIReply<'classifyFormWithAI'>;
export type ClassifyForm = (evidence: FormEvidence) => Promise<FormReply>;
/** Finds out what a form asks for. Never fails: whatever goes wrong gives the empty inspection. */
export type InspectForm = (evidence: unknown) => Promise<FormInspection>;

const LEAST_CONFIDENCE = 0.9;
/**
 * Shared by each early exit of `inspectFormEvidence`. It has no fingerprint or page address, as
 * nothing was inspected.
 */
const EMPTY: FormInspection = { eligible: false, fields: [], hasResumeUpload: false, fillableFieldCount: 0 };

export function formEvidenceFingerprint(evidence: FormEvidence): string {
  // The order of members counts: the same evidence with its members in another order gives another
  // fingerprint.
  return sha256(JSON.stringify(evidence));
}

/** Asks once a minute at most about the same form. Failures are not remembered. */
export function cachedFormClassifier(
  classify: ClassifyForm,
  { now = Date.now, ttl = 60_000, limit = 32 } = {},
): ClassifyForm {
  const entries = new Map<string, { expiresAt: number; answer: Promise<FormReply> }>();
  return async (evidence) => {
    const key = formEvidenceFingerprint(evidence);
    const known = entries.get(key);
    if (known && known.expiresAt > now()) return known.answer;

    // The promise itself is stored, before it settles, so that a second call for the same form
    // during the request joins it instead of asking again.
    const entry = { expiresAt: now() + ttl, answer: classify(evidence) };
    entries.set(key, entry);
    // A Map lists its keys in the order of insertion, so the first is the one added earliest. With
    // a limit of 32, the 33rd form pushes it out.
    const [oldest = ''] = entries.keys();
    if (entries.size > limit) entries.delete(oldest);
    // A rejection becomes null here only so that the entry can be cleaned up. The caller still
    // gets the original rejection from `entry.answer` below.
    const answer = await entry.answer.catch(() => null);
    // After the time to live, a newer request may hold this key. Comparing the entries keeps a
    // late failure from deleting that one.
    if (answer?.ok !== true && entries.get(key) === entry) entries.delete(key);
    return entry.answer;
  };
}

export async function inspectFormEvidence(
  evidence: unknown,
  { classify }: { readonly classify: ClassifyForm },
): Promise<FormInspection> {
  if (!isUsableEvidence(evidence)) return EMPTY;
  const answer = await classify(evidence).catch(() => null);
  const { formType, fields: classified } = membersOf(answer?.data);
  if (answer?.ok !== true || !hasDistinctIds(classified)) return EMPTY;

  const fields = classified.flatMap((verdict) => acceptField(verdict, evidence) ?? []);
  const hasOneResume = resumeUploadsOf(fields).length === 1;
  const candidateFields = fields.filter(({ fieldType }) => isOneOf(fieldType, CANDIDATE_FIELD_TYPES));
  // Two résumé uploads are ambiguous and count as none: with them, a form needs two candidate
  // fields. One résumé upload is enough by itself.
  const eligible = formType === 'job_application' && (hasOneResume || candidateFields.length >= 2);
  return {
    eligible,
    fields,
    hasResumeUpload: eligible && hasOneResume,
    fillableFieldCount: candidateFields.length,
    formType: textOf(formType),
    fingerprint: formEvidenceFingerprint(evidence),
    pageUrl: evidence.url,
    reason: eligible ? 'Application form identified' : 'No unambiguous application form identified',
  };
}

export function resumeUploadsOf(fields: readonly ClassifiedField[]): ClassifiedField[] {
  return fields.filter(({ kind, documentType }) => kind === 'file' && documentType === 'resume');
}

function acceptField(verdict: Verdict, evidence: FormEvidence): ClassifiedField | null {
  const { id, fieldType, documentType, confidence } = verdict;
  // The AI can only classify fields that the page has. An id that it made up finds nothing and is
  // dropped.
  const field = evidence.fields.find((candidate) => candidate.id === id);
  if (!field || !isOneOf(fieldType, FORM_FIELD_TYPES) || !isOneOf(documentType, DOCUMENT_TYPES)) return null;
  // 0.9 and 1 both pass; 0.89, 1.2, NaN and the text "0.95" don't.
  const isConfident = typeof confidence === 'number' && confidence >= LEAST_CONFIDENCE && confidence <= 1;
  const isUpload = fieldType === 'document_upload';
  // A file control must be a document upload. Any other control must not be one, nor name a
  // document type.
  const fitsControl = field.kind === 'file' ? isUpload : !isUpload && documentType === 'unknown';
  return isConfident && fitsControl ? { ...field, fieldType, documentType } : null;
}

/**
 * Whether evidence of a form can be used. The labels are passed on as they came; only the ids matter here.
 */
function isUsableEvidence(evidence: unknown): evidence is FormEvidence {
  const { fields } = membersOf(evidence as Unread<FormEvidence>);
  // An empty list has distinct ids, so its length needs a test of its own.
  return hasDistinctIds(fields) && fields.length > 0 && fields.every(({ id }) => typeof id === 'string');
}

function hasDistinctIds(fields: unknown): fields is JsonRecord[] {
  if (!Array.isArray(fields) || !fields.every(isRecord)) return false;
  // Two records without an id both give undefined, which the set holds once, so the sizes differ
  // and the list is refused.
  return new Set(fields.map(({ id }) => id)).size === fields.length;
}
