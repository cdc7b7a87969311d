import { isRecord } from '../../checks.ts';
import { pointerSegment } from '../../json-pointer.ts';
import { parseJson } from '../../parse-json.ts';
import type { ProviderEvidencePolicy } from './provider-evidence-policy.ts';

/** What a value looks like, for a reader that doesn't get to see it whole. */
export interface EvidenceDescription {
  type: string;
  serializedBytes: number;
  /** Of a list or a text. */
  length?: number;
  /** Of a record: its first keys and how many it has. */
  keys?: string[];
  keyCount?: number;
}

export interface EvidencePreview {
  /** A preview never claims to be the value, whatever it shows. */
  complete: false;
  members: EvidenceMember[];
}

/** A member by its JSON Pointer, whole or only described. */
export type EvidenceMember =
  | { path: string; value: unknown; complete: true }
  | { path: string; description: EvidenceDescription; complete: false };

/** What the planner reads of a result that was too large to be shown: a text or value, or some of the members. */
export interface EvidencePage {
  readonly value?: unknown;
  readonly members?: readonly EvidenceMember[];
  readonly total?: number;
  readonly nextOffset?: number | null;
  readonly complete: boolean;
}

/** Which page of which result that is. */
export interface ReadEvidence extends EvidencePage {
  readonly reference: string;
  readonly path: string;
  readonly offset: number;
  readonly sourceTool: string;
  readonly sourceIsError: boolean;
}

export function describeProviderEvidence(
  value: unknown,
  limits: Pick<ProviderEvidencePolicy, 'descriptionKeys'>,
): EvidenceDescription {
  const content = decodeEvidence(value);
  const type = Array.isArray(content) ? 'array' : content === null ? 'null' : typeof content;
  const description = { type, serializedBytes: evidenceBytes(value) };
  if (Array.isArray(content) || typeof content === 'string')
    return { ...description, length: content.length };
  if (!isRecord(content)) return description;
  const keys = Object.keys(content);
  return { ...description, keys: keys.slice(0, limits.descriptionKeys), keyCount: keys.length };
}

export function previewProviderEvidence(
  value: unknown,
  limits: ProviderEvidencePolicy,
): EvidencePreview | undefined {
  const content = decodeEvidence(value);
  if (typeof content !== 'object' || content === null) return undefined;
  const members = Object.entries(content)
    .slice(0, limits.previewMembers)
    .map(([key, member]) => previewMember(`/${pointerSegment(key)}`, member, limits));
  return { complete: false, members };
}

export function previewMember(path: string, value: unknown, limits: ProviderEvidencePolicy): EvidenceMember {
  return evidenceBytes(value) <= limits.previewValueBytes
    ? { path, value, complete: true }
    : { path, description: describeProviderEvidence(value, limits), complete: false };
}

/** Bytes of the value's JSON text; a missing value is sent as null. */
export function evidenceBytes(value: unknown): number {
  return new TextEncoder().encode(JSON.stringify(value ?? null)).length;
}

/** A tool's result as data. Many return their JSON as one text. */
function decodeEvidence(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? null;
  const decoded = parseJson(value);
  return decoded === undefined ? value : decoded;
}
