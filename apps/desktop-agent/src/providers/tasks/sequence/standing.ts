// Where a sequence stands before each step. All of it follows from the transcript; nothing is kept.
import { isOneOf, type JsonRecord, membersOf, type Unread } from '#shared/checks.ts';
import type { ReadEvidence } from '#shared/policy/evidence/describe-evidence.ts';
import type { ResultScope } from '#shared/providers/contract.ts';
import type { InputChoice, ProviderToolDescriptor } from '#shared/providers/tools.ts';
import { jiraCloudSiteScope } from '../../../integrations/contract.ts';
import { providerCallKey } from '../tools/arguments.ts';
import { isErrorEntry } from '../tools/results.ts';
import {
  type Inventory,
  providerDiscoveryBindings,
  providerDiscoveryContext,
  providerDiscoverySiteScope,
} from './discovery-bindings.ts';
import { providerInputChoices } from './input-choices.ts';
import { hasApproved, isProviderCall, type Segment } from './segment.ts';

export interface Standing {
  readonly inventory: Inventory;
  /** The tool that has to be called before any other. */
  readonly pendingDiscovery: ProviderToolDescriptor | null;
  readonly isDiscoveryIncomplete: boolean;
  readonly siteScope: { readonly complete: boolean; readonly matched: boolean } | null;
  /** Arguments that are filled in for the planner. */
  readonly verifiedInputs: JsonRecord;
  readonly inputChoices: ReadonlyMap<string, readonly InputChoice[]>;

  /** Distinct reads that may show what was asked. */
  readonly resultReadCount: number;
  readonly readBatch: { readonly limit: number; readonly remaining: number };
  readonly isBatchFull: boolean;
  readonly completionAllowed: boolean;
  /** Only a change is missing. There may be nothing to change: the planner can insist on that. */
  readonly lacksOnlyChange: boolean;
  /** Present when an answer would cover only a part of what there is. */
  readonly resultScope: ResultScope | null;
  readonly mayReadEvidence: boolean;
}

/** How many of the last steps are for the answer: whoever still reads then would give none. */
const STEPS_TO_ANSWER = 3;

export function standingOf(segment: Segment): Standing {
  const { task, transcript, limits, readBatchStartCount, firstResultIndex, rejection } = segment;
  const inventory = providerDiscoveryContext(
    task.connection.reviewedCapabilities?.resourceDiscovery,
    transcript,
  );
  const attempts = transcript.filter(({ tool }) => tool === inventory.contract?.tool);
  const hasDiscovered = !attempts.every(isErrorEntry);
  const pendingDiscovery = pendingDiscoveryTool(segment, inventory, attempts.length > 0, hasDiscovered);
  const isDiscoveryIncomplete = hasDiscovered && !inventory.complete;
  const siteScope = jiraCloudSiteScope(providerDiscoverySiteScope(inventory, task.requestedSiteOrigin));

  const resultReadCount = countResultReads(segment);
  const batchCalls = transcript
    .filter(isProviderCall)
    .slice(readBatchStartCount)
    .filter(({ tool }) => !segment.prerequisiteTools.includes(tool)).length;
  const limit = limits.readBatch ?? limits.toolCalls;
  const isBatched = segment.isRead && limits.readBatch !== undefined && !hasApproved(segment);
  const isAnswerDue = limits.plannerAttempts - segment.plannerAttemptCount < STEPS_TO_ANSWER;
  const isBatchFull =
    segment.isRead && resultReadCount > 0 && (isAnswerDue || (isBatched && batchCalls >= limit));
  const evidenceReads = transcript.slice(firstResultIndex).filter((entry) => !isProviderCall(entry)).length;

  const hasEvidence =
    !pendingDiscovery &&
    !isDiscoveryIncomplete &&
    segment.lastResult !== null &&
    (readBatchStartCount === 0 || segment.toolCallCount > readBatchStartCount || evidenceReads > 0) &&
    (isBatchFull || !rejection?.needsNewRead || resultReadCount > rejection.resultReadCount);
  const completionAllowed =
    hasEvidence && (task.planned.goal?.effect !== 'state_change' || hasApproved(segment));
  const isPartial = completionAllowed && isBatchFull;

  return {
    inventory,
    pendingDiscovery,
    isDiscoveryIncomplete,
    siteScope,
    verifiedInputs: siteScope?.bindings ?? providerDiscoveryBindings(inventory),
    inputChoices: providerInputChoices(segment.policy.reviewed.inputChoiceSources, transcript),
    resultReadCount,
    readBatch: { limit, remaining: Math.max(0, limit - batchCalls) },
    isBatchFull,
    completionAllowed,
    lacksOnlyChange: hasEvidence && !completionAllowed,
    resultScope: isPartial
      ? { kind: 'partial', reason: 'read_batch_limit', complete: false, firstResultIndex }
      : null,
    mayReadEvidence: !isPartial || (!isAnswerDue && evidenceReads < (limits.batchEvidenceReads ?? limit)),
  };
}

function pendingDiscoveryTool(
  { task, policy }: Segment,
  { contract, complete }: Inventory,
  wasTried: boolean,
  hasDiscovered: boolean,
): ProviderToolDescriptor | null {
  if (!contract || complete) return null;
  const isOver = hasDiscovered ? !contract.pagination : wasTried && contract.optional;
  const tool = task.tools.find(({ name }) => name === contract.tool);
  return !isOver && tool && policy.isReadOnlyProviderTool(tool) ? tool : null;
}

/** How many reads have given something. The same one counts anew after each approved write. */
function countResultReads({ transcript, prerequisiteTools }: Segment): number {
  const keys = new Set<string>();
  let revision = 0;
  for (const entry of transcript) {
    const { sourceTool, sourceIsError } = isProviderCall(entry)
      ? {}
      : membersOf(entry.result as Unread<ReadEvidence>);
    const isEvidence =
      !isErrorEntry(entry) && !sourceIsError && !isOneOf(sourceTool ?? entry.tool, prerequisiteTools);
    if (isEvidence) keys.add(`${revision}\0${providerCallKey(entry)}`);
    if (entry.approval) revision++;
  }
  return keys.size;
}
