// A tool of our own, with which the planner pages through results that were too large to be sent whole.
import { isIntegerWithin, type JsonRecord, matches } from '#shared/checks.ts';
import { pointerSegment } from '#shared/json-pointer.ts';
import { parseJson } from '#shared/parse-json.ts';
import {
  describeProviderEvidence,
  type EvidenceMember,
  type EvidencePage,
  evidenceBytes,
  type ReadEvidence,
} from '#shared/policy/evidence/describe-evidence.ts';
import { PROVIDER_EVIDENCE_TOOL } from '#shared/policy/evidence/planner-tools.ts';
import type { ProjectedEvidence } from '#shared/policy/evidence/project-evidence.ts';
import type { ProviderEvidencePolicy } from '#shared/policy/evidence/provider-evidence-policy.ts';
import { textsRead } from '#shared/policy/evidence/texts-read.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import { endAlike } from '../../../hosted/ai/call/whole-texts.ts';
import { isErrorEntry, ownMember } from '../tools/results.ts';

export const providerEvidenceTool = {
  name: PROVIDER_EVIDENCE_TOOL,
  contractVersion: 1,
  annotations: { readOnlyHint: true },
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['reference', 'path', 'offset', 'limit'],
    properties: {
      reference: { type: 'string' },
      path: { type: 'string' },
      offset: { type: 'integer', minimum: 0 },
      limit: { type: 'integer', minimum: 1, maximum: 2000 },
    },
  },
};

interface Selection {
  readonly path: string;
  readonly offset: number;
  readonly limit: number;
}

/** A page of a result. A fault is a record for the planner, never an error. */
export function readProviderEvidence(
  limits: ProviderEvidencePolicy,
  transcript: Transcript,
  { reference, path, offset, limit }: JsonRecord,
): ReadEvidence | Fault {
  const entry = matches(reference, /^result-(?:0|[1-9]\d*)$/) && transcript[Number(reference.slice(7))];
  if (!entry || entry.tool === PROVIDER_EVIDENCE_TOOL) return fault('unknown_evidence_reference');
  const isSelection =
    matches(path, /^(?:\/(?:[^~]|~[01])*)?$/) &&
    isIntegerWithin(offset, 0, Number.MAX_SAFE_INTEGER) &&
    isIntegerWithin(limit, 1, limits.readChars);
  if (!isSelection) return fault('invalid_evidence_selection');

  const value = valueAt(entry.result, path);
  if (value === undefined) return fault('unknown_evidence_path');
  const page = readPage(value, { path, offset, limit }, limits);
  if ('isError' in page) return page;
  return { reference, path, offset, sourceTool: entry.tool, sourceIsError: isErrorEntry(entry), ...page };
}

/** The value at a path in a result. Many tools give their JSON as a text, also inside of other JSON. */
function valueAt(result: unknown, path: string): unknown {
  const names = path.split('/').slice(1);
  return names.reduce(
    (value, name) => ownMember(decoded(value), name.replaceAll('~1', '/').replaceAll('~0', '~')),
    decoded(result),
  );
}

/**
 * What follows these words in a result that the planner has read only up to there. Where several go on alike, as a log
 * does, it is the one that they share most with.
 */
export function restOfResult(
  quoted: string,
  transcript: Transcript,
  shown: readonly ProjectedEvidence[],
): string | undefined {
  const [found] = textsRead(shown)
    .flatMap(({ reference, path, nextOffset }) => {
      const text = valueAt(transcript[Number(reference.slice(7))]?.result, path);
      if (nextOffset === null || typeof text !== 'string') return [];
      const read = text.slice(0, nextOffset);
      return endAlike(quoted, read)
        ? [{ shared: sharedEnd(quoted, read), rest: text.slice(nextOffset) }]
        : [];
    })
    .toSorted((one, other) => other.shared - one.shared);
  return found?.rest;
}

function sharedEnd(one: string, other: string): number {
  let length = 0;
  while (length < one.length && length < other.length && one.at(-1 - length) === other.at(-1 - length))
    length++;
  return length;
}

interface Fault {
  readonly isError: true;
  readonly code: string;
}

function fault(code: string): Fault {
  return { isError: true, code };
}

function decoded(value: unknown): unknown {
  return typeof value === 'string' ? (parseJson(value) ?? value) : value;
}

function readPage(
  value: unknown,
  selection: Selection,
  limits: ProviderEvidencePolicy,
): EvidencePage | Fault {
  if (typeof value === 'string') return readText(value, selection, limits);
  const fitsWhole =
    selection.offset === 0 && !Array.isArray(value) && evidenceBytes(value) <= limits.pageBytes;
  if (fitsWhole) return { value, complete: true };
  if (typeof value !== 'object' || value === null) return fault('invalid_evidence_offset');
  return readMembers(Object.entries(value), selection, limits);
}

function readText(
  text: string,
  { offset, limit }: Selection,
  { pageBytes }: ProviderEvidencePolicy,
): EvidencePage | Fault {
  const total = text.length;
  if (offset > total) return fault('invalid_evidence_offset');
  let end = Math.min(total, offset + limit);
  while (end > offset && evidenceBytes(text.slice(offset, end)) > pageBytes) end--;
  if (end === offset && offset < total) return fault('evidence_page_budget');
  const value = text.slice(offset, end);
  return { value, total, nextOffset: end < total ? end : null, complete: value.length === total };
}

function readMembers(
  all: [string, unknown][],
  selection: Selection,
  limits: ProviderEvidencePolicy,
): EvidencePage | Fault {
  const { offset, limit } = selection;
  const total = all.length;
  if (offset > total) return fault('invalid_evidence_offset');
  const members: EvidenceMember[] = [];
  for (const [name, value] of all.slice(offset, offset + Math.min(limit, limits.readMembers))) {
    const path = `${selection.path}/${pointerSegment(name)}`;
    const whole = { path, value, complete: true } as const;
    const member: EvidenceMember =
      evidenceBytes(whole) > limits.pageBytes / 2
        ? { path, description: describeProviderEvidence(value, limits), complete: false }
        : whole;
    if (evidenceBytes([...members, member]) > limits.pageBytes) break;
    members.push(member);
  }
  if (members.length === 0 && offset < total) return fault('evidence_page_budget');
  const end = offset + members.length;
  const complete = members.length === total && members.every((member) => member.complete);
  return { members, total, nextOffset: end < total ? end : null, complete };
}
