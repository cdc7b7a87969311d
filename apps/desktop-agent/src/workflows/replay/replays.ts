import type { WorkflowDefinition } from '#shared/workflows/contract.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { TaskBilling } from '../../hosted/credits/task-billing.ts';
import type { RuntimeSettings } from '../../runtime/settings.ts';
import type { SaveInput } from '../library/saved-record.ts';
import type { ReplayOptions } from '../saved-workflows.ts';
import { PATIENCE, type Patience } from './patience.ts';
import { type ReplayTools, replayRecordedWorkflowUnbilled } from './replay.ts';
import { createSafetyAnalysis } from './safety-analysis.ts';
import { logRecordingValidation, validateRecordedWorkflowBeforeSave } from './validate-before-save.ts';
import { createValidationRecords } from './validation-records.ts';

export interface ReplaysTools
  extends Omit<ReplayTools, 'ai' | 'records' | 'analyze' | 'patience'>,
    Pick<RuntimeSettings, 'environment'> {
  readonly rootDir: string;
  readonly ai: Pick<HostedAI, 'verifyTaskEvidenceWithAI' | 'analyzeRecordedWorkflowWithAI'>;
  readonly billing: Pick<TaskBilling, 'billTask'>;
  readonly patience?: Patience;
}

export type Replays = ReturnType<typeof createReplays>;

/** Judging a recording before it is saved, and replaying it. Both share what the AI has said of it. */
export function createReplays(given: ReplaysTools) {
  const records = createValidationRecords(given.rootDir);
  const tools = { patience: PATIENCE, ...given, records, analyze: createSafetyAnalysis(given.ai, records) };
  return Object.freeze({
    validateRecordedWorkflowBeforeSave(input: SaveInput) {
      if (given.environment === 'local') logRecordingValidation(input.recording);
      return validateRecordedWorkflowBeforeSave(tools, input);
    },
    replayRecordedWorkflow: (workflow: WorkflowDefinition, options: ReplayOptions) =>
      given.billing.billTask(
        'saved_workflow',
        () => replayRecordedWorkflowUnbilled(tools, workflow, options),
        {
          success: (replay) => !replay.needsLogin && replay.completed,
        },
      ),
  });
}
