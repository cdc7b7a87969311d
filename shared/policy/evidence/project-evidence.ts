import { isIntegerWithin, isRecord, type JsonRecord, listOf, membersOf } from '../../checks.ts';
import { codedError } from '../../coded-error.ts';
import {
  describeProviderEvidence,
  evidenceBytes,
  previewMember,
  previewProviderEvidence,
} from './describe-evidence.ts';
import { PROVIDER_EVIDENCE_TOOL } from './planner-tools.ts';
import { type ProviderEvidencePolicy, validateProviderEvidencePolicy } from './provider-evidence-policy.ts';

/** A tool call as it is sent to the AI: with its full result, or with a reference by which to read it. */
export interface ProjectedEvidence {
  tool?: unknown;
  arguments?: unknown;
  resultRef: string;
  resultIncluded: boolean;
  approval?: { status: 'approved' };
  result: unknown;
}

interface ProjectionOptions {
  /** Tools that discover accounts, sites or schemas before records can be read. */
  readonly prerequisiteTools?: readonly string[];
  readonly maximumBytes?: number;
}

/**
 * Fits the tool calls of a task into the byte budget: every result is described, and as many as fit are sent
 * whole, in the policy's order. References stay the same from one projection to the next.
 */
export function projectProviderEvidence(
  transcript: unknown,
  policy: ProviderEvidencePolicy,
  { prerequisiteTools = [], maximumBytes }: ProjectionOptions = {},
): ProjectedEvidence[] {
  const limits = validateProviderEvidencePolicy(policy);
  const cap = isIntegerWithin(maximumBytes, 1, limits.maximumBytes) ? maximumBytes : limits.maximumBytes;
  const entries = listOf(transcript).map(membersOf);
  const prerequisites = new Set<unknown>(prerequisiteTools);

  const mayBeWhole = ({ tool, result }: JsonRecord) =>
    evidenceBytes(result) <= inlineLimit(tool, limits, prerequisites);
  const newest = entries.at(-1);
  // Whoever reads a long text in pieces must see the piece just read, whatever is told of the ones before.
  const room = newest && !wasProjected(newest) && mayBeWhole(newest) ? evidenceBytes(newest.result) : 0;
  const projected = smallestProjection(entries, limits, cap, room);
  let size = evidenceBytes(projected);
  for (const index of inliningOrder(entries, limits, prerequisites)) {
    const entry = entries[index]!;
    if (!mayBeWhole(entry)) continue;
    const whole = { ...projected[index]!, resultIncluded: true, result: entry.result ?? null };
    const grown = size + evidenceBytes(whole) - evidenceBytes(projected[index]);
    if (grown > cap) continue;
    projected[index] = whole;
    size = grown;
  }
  return projected;
}

/** Every result as it is described, with previews when these leave that much room. */
function smallestProjection(
  entries: readonly JsonRecord[],
  limits: ProviderEvidencePolicy,
  cap: number,
  room: number,
): ProjectedEvidence[] {
  const described = entries.map((entry, index) =>
    wasProjected(entry)
      ? { ...entry, result: boundOmission(membersOf(entry.result), limits) }
      : withoutResult(entry, index, limits),
  );
  if (evidenceBytes(described) <= cap - room) return described;

  const bare = described.map((entry) => {
    const { preview: _, ...result } = membersOf(entry.result);
    return { ...entry, result };
  });
  if (evidenceBytes(bare) <= cap) return bare;
  throw codedError('PROVIDER_CONTEXT_BUDGET', 'Provider evidence metadata exceeds the context budget.');
}

function wasProjected(entry: JsonRecord): entry is JsonRecord & ProjectedEvidence {
  return entry.resultIncluded === false && Boolean(entry.resultRef);
}

function withoutResult(entry: JsonRecord, index: number, limits: ProviderEvidencePolicy): ProjectedEvidence {
  const preview = previewProviderEvidence(entry.result, limits);
  return {
    tool: entry.tool,
    arguments: entry.arguments,
    resultRef: entry.resultRef ? String(entry.resultRef) : `result-${index}`,
    resultIncluded: false,
    ...(membersOf(entry.approval).status === 'approved' && { approval: { status: 'approved' } }),
    result: { omitted: true, ...describeProviderEvidence(entry.result, limits), ...(preview && { preview }) },
  };
}

/** What is told of an omitted result, within the budget. That may have shrunk since it was described. */
function boundOmission(omission: JsonRecord, limits: ProviderEvidencePolicy): JsonRecord {
  const { keys, preview } = omission;
  return {
    ...omission,
    ...(Array.isArray(keys) && { keys: keys.slice(0, limits.descriptionKeys) }),
    ...(isRecord(preview) &&
      Array.isArray(preview.members) && {
        preview: {
          ...preview,
          complete: false,
          members: preview.members
            .slice(0, limits.previewMembers)
            .map((member) => boundMember(member, limits)),
        },
      }),
  };
}

function boundMember(value: unknown, limits: ProviderEvidencePolicy): unknown {
  const member = membersOf(value);
  if (isRecord(member.description)) {
    return { ...member, description: boundOmission(member.description, limits) };
  }
  return previewMember(String(member.path), member.value, limits);
}

/** Positions of the results that may be sent whole, the most wanted first. */
function inliningOrder(
  entries: readonly JsonRecord[],
  { priority, recency }: ProviderEvidencePolicy,
  prerequisites: ReadonlySet<unknown>,
): number[] {
  const positions = [...entries.keys()].filter((index) => !wasProjected(entries[index]!));
  if (recency === 'newest_first') positions.reverse();
  return priority.flatMap((wanted) =>
    positions.filter((index) => prerequisites.has(entries[index]!.tool) === (wanted === 'prerequisite')),
  );
}

function inlineLimit(
  tool: unknown,
  limits: ProviderEvidencePolicy,
  prerequisites: ReadonlySet<unknown>,
): number {
  if (tool === PROVIDER_EVIDENCE_TOOL) return limits.inlineReadBytes;
  return prerequisites.has(tool) ? limits.inlinePrerequisiteBytes : limits.inlineResultBytes;
}
