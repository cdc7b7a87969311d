import * as v from 'valibot';

import type { EvidenceRequestItem } from '#shared/browser/task.ts';
import { isFilledText } from '#shared/checks.ts';
import { codedError, errorCode } from '#shared/coded-error.ts';
import { snapshotNodes } from '../session/snapshot-text.ts';

export interface EvidenceRules {
  /** Plain text and form controls are captured as text, and not as a picture. */
  readonly domFirst?: boolean;
  /** The target `page` may prove the title and the address. */
  readonly pageEvidenceAllowed?: boolean;
}

export type EvidenceCategory =
  | 'invalid_evidence_request'
  | 'document_changed'
  | 'unstable_capture'
  | 'target_not_rendered'
  | 'target_changed'
  | 'target_larger_than_viewport'
  | 'outside_viewport'
  | 'target_obscured'
  | 'evidence_image_budget'
  | 'target_not_ready'
  | 'text_evidence_required';

export type EvidenceStage =
  'resolve_target' | 'reveal_target' | 'inspect_target' | 'capture_target' | 'verify_capture';

/** The error when the page does not show what was named as proof. Nothing was done to it. */
export interface EvidenceFailure extends Error {
  readonly evidenceCategory: EvidenceCategory;
  evidenceTarget?: string;
  readonly evidenceStage?: EvidenceStage;
  readonly evidenceErrorType?: 'timeout' | 'protocol_error';
}

const EVIDENCE_CHANGED = 'browser_completion_evidence_changed';

export const MOST_EVIDENCE_ITEMS = 8;

const Request = v.strictObject({
  evidence: v.pipe(
    v.array(
      v.strictObject({
        criterion: v.custom<string>((value) => isFilledText(value, 500)),
        target: v.string(),
        format: v.exactOptional(v.literal('image')),
      }),
    ),
    v.minLength(1),
    v.maxLength(MOST_EVIDENCE_ITEMS),
  ),
});

/** The elements that a completion names as its proof, or null unless each of them is in the snapshot. */
export function completionEvidenceRequest(
  args: unknown,
  snapshot: string,
  { domFirst = false, pageEvidenceAllowed = false }: EvidenceRules = {},
): EvidenceRequestItem[] | null {
  const request = v.safeParse(Request, args);
  if (!request.success) return null;
  const targets = new Set(snapshotNodes(snapshot).map(({ reference }) => reference));
  if (pageEvidenceAllowed) targets.add('page');
  const { evidence } = request.output;
  return evidence.every(({ target, format }) => targets.has(target) && (domFirst || !format))
    ? evidence
    : null;
}

export function evidenceFailure(
  evidenceCategory: EvidenceCategory,
  details: Pick<EvidenceFailure, 'evidenceStage' | 'evidenceErrorType'> = {},
  message = 'Current visible completion evidence is missing or changed.',
): EvidenceFailure {
  return codedError(EVIDENCE_CHANGED, message, { evidenceCategory, ...details });
}

export const isEvidenceFailure = (error: unknown): error is EvidenceFailure =>
  errorCode(error) === EVIDENCE_CHANGED;
