import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { riskLevelOf } from '../library/definitions.ts';
import type { SaveInput } from '../library/saved-record.ts';
import {
  assertRecordingCanBeSaved,
  recordedWorkflowFacts,
  recordedWorkflowOutcomeGoal,
  type StoredRecording,
  sanitizeRecording,
} from '../recording/recording-format.ts';
import { comeToRest } from './patience.ts';
import { allowsAll, type ReplayTools } from './replay.ts';
import { verifyRecordedWorkflowOutcome } from './verify-outcome.ts';

/**
 * The recording to store, with all its steps: where approval is needed is settled at each replay. Until the user has
 * named the outcome only its form is checked; then the AI judges whether it reaches that.
 */
export async function validateRecordedWorkflowBeforeSave(
  tools: ReplayTools,
  input: SaveInput,
): Promise<StoredRecording> {
  const { name, command, originalQuery } = input;
  const recording = assertRecordingCanBeSaved(input.recording);
  if (!command && !name) return recording;

  const workflow = { name, command, originalQuery, recording };
  const analysis = await tools.analyze(recordedWorkflowOutcomeGoal(workflow), recording);
  if (!analysis.ok) {
    const message = `The recording could not be validated before saving. ${analysis.error || 'Try again.'}`;
    throw codedError('WORKFLOW_VALIDATION_UNAVAILABLE', message, { retryable: true });
  }
  assertRecordingCanBeSaved(recording, analysis.data);
  const judged = { ...recording, risk: riskLevelOf(analysis.data.risk) ?? recording.risk };

  // The page on which the user has just stopped shows what a replay has to end with.
  const pages = (await tools.browser.currentRuntime())?.context.pages() ?? [];
  const [page, other] = pages.filter((one) => one.url() === recording.endUrl);
  if (page && !other && allowsAll(analysis.data, recording)) {
    const facts = recordedWorkflowFacts(workflow, recording, analysis.data.success_criteria);
    const replayed = { workflow, recording: judged, facts, executedStepCount: recording.steps.length };
    await comeToRest(undefined, tools.patience, tools.patience.settling);
    await verifyRecordedWorkflowOutcome(tools, page, replayed).catch(() => {});
  }
  return judged;
}

/** Logs for developers which steps the sanitiser kept. Never what was typed. */
export function logRecordingValidation(recording: unknown): void {
  const outline = (steps: unknown) =>
    listOf(steps)
      .map(membersOf)
      .map(({ action, label, control }) => {
        const { submit, formMethod } = membersOf(control);
        return { action, label: oneLine(label, 80), submit, formMethod };
      });
  const { steps, requiresRerecord = false } = sanitizeRecording(recording);
  const facts = { raw: outline(membersOf(recording).steps), sanitized: outline(steps), requiresRerecord };
  runtimeLog.info(BRAND_NAME, 'Workflow recording validation', facts);
}
