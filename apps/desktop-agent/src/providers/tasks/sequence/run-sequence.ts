// The loop in which the hosted planner chooses one step at a time. The planner owns only that choice: budgets, what
// counts as a read, and when the task is done are decided here.
import { MODEL_FAILED } from '#shared/ai/operations.ts';
import { isFilledText } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { PROVIDER_EVIDENCE_TOOL } from '#shared/policy/evidence/planner-tools.ts';
import type { InputChoices } from '#shared/providers/tools.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { throwIfRequestCancelled } from '../../../execution/request-cancellation.ts';
import { withWholeTexts } from '../../../hosted/ai/call/whole-texts.ts';
import { aiBudgetFailure } from '../../../hosted/ai/failures/budget.ts';
import { providerFailureExecution, signInExecution } from '../records.ts';
import type { ProviderTaskTools } from '../task-tools.ts';
import { isErrorEntry } from '../tools/results.ts';
import type { ProviderSequenceCheckpoint, ProviderTask } from '../types.ts';
import {
  type PlannerStep,
  providerUserInputFields,
  shownTools,
  showOtherTools,
  stepFacts,
} from './ask-planner.ts';
import { callTool, keepResult, readEvidence } from './call-tool.ts';
import { complete } from './complete.ts';
import { providerDiscoveryChoices } from './discovery-bindings.ts';
import { restOfResult } from './evidence-reader.ts';
import {
  diagnosticName,
  type Ending,
  fail,
  failForToolLimit,
  hasApproved,
  openSegment,
  projectedEvidence,
  providerSequenceCheckpoint,
  readTool,
  reject,
  type Segment,
  warn,
} from './segment.ts';
import { type Standing, standingOf } from './standing.ts';

const MOST_TRANSCRIPT_ENTRIES = 128;

/** Runs one segment, from the beginning or from where the last one stopped. */
export async function executeProviderSequence(
  tools: ProviderTaskTools,
  task: ProviderTask,
  checkpoint: ProviderSequenceCheckpoint,
): Promise<TaskExecution> {
  const segment = openSegment(tools, task, checkpoint);
  const ending = await runSegment(segment);
  // Whatever the user is asked now, the task must go on from here, or the write would be proposed again.
  const keepsPlace = ending.needsUserInput && hasApproved(segment);
  return keepsPlace ? { providerSequence: providerSequenceCheckpoint(segment), ...ending } : ending;
}

async function runSegment(segment: Segment): Promise<TaskExecution> {
  const { label, task, transcript, limits } = segment;
  if (task.tools.some(({ name }) => name === PROVIDER_EVIDENCE_TOOL)) {
    return fail(segment, 'reserved_tool', `${label} exposes a conflicting tool name.`);
  }
  let ending = await discoverResources(segment);
  while (!ending && segment.plannerAttemptCount < limits.plannerAttempts) {
    if (transcript.length >= MOST_TRANSCRIPT_ENTRIES) {
      return fail(segment, 'evidence_limit', `${label} could not finish within the retained evidence limit.`);
    }
    segment.plannerAttemptCount++;
    const standing = standingOf(segment);
    ending = await (checkResources(segment, standing) ?? takeStep(segment, standing));
  }
  if (ending) return ending;
  warn(segment, 'provider_planning_exhausted');
  return fail(
    segment,
    'planner_limit',
    `${label} could not make progress after repeated connected-tool planning attempts.`,
  );
}

/**
 * Lists the resources that the task needs. Those that one call lists need no planner. Those on several pages
 * the loop leads it through.
 */
async function discoverResources(segment: Segment): Promise<Ending> {
  const { label, task } = segment;
  const { pendingDiscovery, inventory } = standingOf(segment);
  const { contract } = inventory;
  if (!pendingDiscovery || !contract || contract.pagination) return null;
  if (segment.toolCallCount >= segment.limits.toolCalls) return failForToolLimit(segment);

  const { resourceType, contextFields } = contract;
  const outcome = await readTool(segment, contract.tool, contract.arguments);
  const signIn = signInExecution(
    task.connection,
    { request: task.message, goal: task.planned.goal },
    outcome,
  );
  if (signIn) return signIn;
  if (!outcome.result || outcome.result.isError) {
    return fail(
      segment,
      'discovery_failed',
      `${label} could not discover the connected ${resourceType} context.`,
    );
  }
  keepResult(segment, contract.tool, contract.arguments, outcome.result);
  const { complete: isWhole, values } = standingOf(segment).inventory;
  if (!isWhole) {
    return fail(
      segment,
      'discovery_incomplete',
      `${label} could not verify the full ${resourceType} inventory. Narrow the requested target or try again.`,
    );
  }
  segment.plannerFeedback = {
    kind: 'discovery_completed',
    resourceType,
    choiceCount: values.length,
    contextFields,
  };
  return null;
}

function checkResources(segment: Segment, { inventory, siteScope, pendingDiscovery }: Standing) {
  const { contract, complete: isWhole, values } = inventory;
  if (contract && !contract.optional && isWhole && values.length === 0) {
    return fail(
      segment,
      'discovery_empty',
      `No accessible ${contract.resourceType}s were found in ${segment.label}. Check the app’s access, then try again.`,
    );
  }
  if (siteScope && !siteScope.complete && !pendingDiscovery) {
    return fail(
      segment,
      'requested_site_unverified',
      'The connected provider could not verify access to the requested site. Reconnect that site and try again.',
    );
  }
  if (!siteScope?.complete || siteScope.matched) return null;
  return fail(
    segment,
    'requested_site_unavailable',
    'The connected provider does not grant access to the requested site. Connect that site or use its saved API credentials.',
  );
}

async function takeStep(segment: Segment, standing: Standing): Promise<Ending> {
  const facts = stepFacts(segment, standing);
  let step: PlannerStep;
  try {
    const chosen = await segment.tools.ai.selectProviderToolStepWithAI(facts);
    step = withWholeTexts(chosen, (quoted) =>
      restOfResult(quoted, segment.transcript, projectedEvidence(segment)),
    );
    if (!step.ok) throw new Error('The planner gave no step.');
  } catch (error) {
    return failToPlan(segment, error);
  }
  throwIfRequestCancelled();

  const { pendingDiscovery, resultScope, isBatchFull, mayReadEvidence } = standing;
  const end = ENDS.get(step.status);
  if (pendingDiscovery && (end || step.tool.name !== pendingDiscovery.name)) {
    return reject(segment, { kind: 'discovery_required', tool: pendingDiscovery.name });
  }
  if (end) return end(segment, standing, step);
  const isEvidence = step.tool.name === PROVIDER_EVIDENCE_TOOL;
  if (resultScope && (isEvidence ? !mayReadEvidence : isBatchFull)) {
    return reject(segment, { kind: 'read_batch_limit', resultScope });
  }
  segment.plannerFeedback = null;
  return isEvidence ? readEvidence(segment, step) : callTool(segment, standing, step);
}

/** The steps with which the planner means to stop. */
const ENDS = new Map<
  PlannerStep['status'],
  (segment: Segment, standing: Standing, step: PlannerStep) => Ending | Promise<Ending>
>([
  ['needs_input', askUser],
  ['blocked', giveUp],
  ['completed', complete],
]);

function failToPlan(segment: Segment, error: unknown): Promise<TaskExecution> {
  const budget = aiBudgetFailure(error);
  if (budget) return fail(segment, budget.reason, budget.message, budget);
  const why = errorCode(error) === MODEL_FAILED ? `\n\n${errorMessage(error)}` : '';
  return fail(
    segment,
    'planner_unavailable',
    `${segment.label} could not plan the next verified provider step. Nothing else was attempted.${why}`,
  );
}

/** Asks the user, only for what is theirs to tell, and offers only choices that the provider has listed. */
function askUser(segment: Segment, standing: Standing, step: PlannerStep): Ending {
  const { label, task } = segment;
  const { inputRequirement: requirement, missingField, choiceValues: claimed } = step;
  warn(segment, 'provider_planner_clarification', {
    requirement: diagnosticName(requirement),
    field: /^[a-z_][\w.-]{0,159}$/i.test(missingField) ? missingField : null,
    toolNames: segment.transcript.map(({ tool }) => diagnosticName(tool)),
  });
  const isMissing = (field: string) =>
    normalizedInputField(field) === (normalizedInputField(missingField) || null);
  if (Object.keys(standing.verifiedInputs).some(isMissing))
    return reject(segment, { kind: 'discovered_input' });
  const permittedFields = providerUserInputFields(segment);
  if (requirement === 'missing_user_value' && !permittedFields.some(isMissing)) {
    return reject(segment, {
      kind: 'unowned_input',
      missingField: missingField.slice(0, 200),
      permittedFields,
    });
  }

  const isAmbiguous = requirement === 'ambiguous_user_choice';
  const listed = standing.inputChoices.get(missingField)?.map(({ value }) => value);
  const inputChoices = reviewedChoices(standing, step);
  if (isAmbiguous && (claimed.length < 2 || (!inputChoices && (listed || standing.inventory.contract)))) {
    const known = listed && { missingField: missingField.slice(0, 200), verifiedInputChoices: listed };
    return reject(segment, { kind: 'unverified_choice', ...known });
  }
  if (requirement === 'none' || !isFilledText(missingField))
    return reject(segment, { kind: 'unspecified_input' });

  const message =
    isAmbiguous && !inputChoices && !claimed.every((value) => hasGiven(segment, value))
      ? `I couldn’t verify the available destinations in ${label}. Please provide the destination’s exact name or link.`
      : step.message || step.reason || `${label} needs one more detail before continuing.`;
  return providerFailureExecution(task.connection, message, {
    reason: 'provider_input_required',
    needsUserInput: true,
    provider: label,
    ...(inputChoices && { inputChoices }),
    providerSequence: providerSequenceCheckpoint(segment),
  });
}

/** Whether a tool's result names this, or the task itself as an earlier step found it: the planner has not made it up. */
function hasGiven({ transcript, task }: Segment, value: string): boolean {
  const given = transcript.filter((entry) => !isErrorEntry(entry)).map(({ result }) => result);
  const asWord = new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(value)}(?![\\p{L}\\p{N}])`, 'u');
  return (
    asWord.test(task.planned.goal?.outcome ?? '') ||
    given.some((result) =>
      (typeof result === 'string' ? result : JSON.stringify(result ?? '')).includes(value),
    )
  );
}

function normalizedInputField(field: string): string {
  return field.toLowerCase().replace(/[^a-z0-9]+/g, '');
}

/** All that there is to pick from, when what the planner claims is among it. */
function reviewedChoices({ inventory, inputChoices }: Standing, step: PlannerStep): InputChoices | null {
  const { missingField: field, choiceValues: claimed } = step;
  const areAmong = (values: readonly string[]) =>
    claimed.length > 1 && claimed.every((one) => values.includes(one));
  const choices = inputChoices.get(field);
  if (choices) return areAmong(choices.map(({ value }) => value)) ? { field, choices } : null;
  const isResource =
    step.inputRequirement === 'ambiguous_user_choice' && inventory.complete && areAmong(inventory.values);
  return isResource ? providerDiscoveryChoices(inventory, field) : null;
}

/**
 * Lets the planner give up. It may do so only once it has seen all tools, and was told of the reads that it
 * has not tried.
 */
async function giveUp(segment: Segment, standing: Standing, step: PlannerStep): Promise<Ending> {
  const { policy, transcript, rejectedSteps } = segment;
  if (!transcript.some(isErrorEntry) && !rejectedSteps.includes('premature_block')) {
    if (showOtherTools(segment, standing)) return null;
    const untriedReadTools = shownTools(segment, standing)
      .filter(
        (tool) => policy.runsWithoutApproval(tool) && !transcript.some((entry) => entry.tool === tool.name),
      )
      .map(({ name }) => name);
    if (untriedReadTools.length > 0) return reject(segment, { kind: 'premature_block', untriedReadTools });
  }
  warn(segment, 'provider_planning_blocked', {
    transcriptBytes: JSON.stringify(transcript).length,
    resultSizes: transcript.map(({ result }) => JSON.stringify(result)?.length ?? 0),
  });
  const message = step.message || step.reason || `${segment.label} could not safely complete this request.`;
  return fail(segment, 'planner_blocked', message);
}
