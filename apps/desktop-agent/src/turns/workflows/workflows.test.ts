import { expect, test, vi } from 'vitest';
import type { RecordedReplayResult } from '#shared/workflows/recording.ts';
import { done, openTestTurn, streamTurnId, threadId } from '../../testing/open-test-turn.ts';
import { noSavedWorkflows } from '../../testing/vacant-areas.ts';
import type { SavedWorkflows } from '../../workflows/contract.ts';
import type { AgentTurnOptions } from '../core/types.ts';

const recording = { version: 1, startUrl: 'https://shop.test/', steps: [] };
const found = { url: 'https://shop.test/', visibleText: 'Price 5' };
const workflow = { id: 'flow-1', command: 'Check prices', updatedAt: '1', recording };
const replayed = { ...done, assistantMessage: 'The price is 5.' };

function workflows(changes: Partial<SavedWorkflows>): { savedWorkflows: SavedWorkflows } {
  return {
    savedWorkflows: {
      ...noSavedWorkflows,
      getUserWorkflow: async () => workflow,
      listUserWorkflows: async () => [workflow],
      replayRecordedWorkflow: async () => found as RecordedReplayResult,
      recordedWorkflowTaskResult: () => replayed,
      evidenceFromRecordedReplay: () => found,
      recordedFollowupTeachingResult: () => ({
        ...done,
        status: 'needs_input',
        assistantMessage: 'Show me.',
      }),
      ...changes,
    },
  };
}

const STOPPED = 'Replay paused before “Save” at step 3.';
const breaks = async () => {
  throw new Error(STOPPED);
};

test('a message that a workflow was saved for repeats the workflow, and nobody else tries when that fails', async () => {
  const findRecordedWorkflow = async () => workflow;
  const works = await openTestTurn(undefined, workflows({ findRecordedWorkflow }));
  expect((await works.ask()).body.assistantMessage).toBe(replayed.assistantMessage);
  expect(works.core).not.toHaveBeenCalled();
  // A private turn knows of no workflows.
  expect((await works.ask({ privateSession: true })).body.assistantMessage).toBe('Done.');

  const fails = await openTestTurn(
    undefined,
    workflows({ findRecordedWorkflow, replayRecordedWorkflow: breaks }),
  );
  expect((await fails.ask()).body).toMatchObject({ status: 'blocked', assistantMessage: STOPPED });
  expect(fails.core).not.toHaveBeenCalled();
});

test('the planner may choose a workflow, as long as nobody changed it meanwhile', async () => {
  const getUserWorkflow = vi.fn(async () => workflow);
  const choose = async ({ savedWorkflows: [offered], replaySavedWorkflow }: AgentTurnOptions) =>
    offered ? replaySavedWorkflow(offered) : null;
  const { ask } = await openTestTurn(choose, workflows({ getUserWorkflow }));
  expect((await ask()).body.assistantMessage).toBe(replayed.assistantMessage);
  getUserWorkflow.mockResolvedValue({ ...workflow, updatedAt: '2' });
  expect((await ask()).body.assistantMessage).toBe('Done.');
});

test('a follow-up is answered from what the workflow finds now, or the user shows the way', async () => {
  const { ask, core, services } = await openTestTurn(undefined, workflows({}));
  const thread = services.threadStates.beginTurn(threadId, streamTurnId);
  await thread.commit({ evidenceCache: { workflowId: workflow.id, visibleText: 'Price 4' } });
  const seen = (visibleText: string) => ({
    ...done,
    execution: { ok: true, evidenceCache: { url: 'https://shop.test/', visibleText } },
  });
  core.mockResolvedValueOnce(seen('Price 5 and 6'));
  expect((await ask()).body).toMatchObject({
    status: 'completed',
    execution: { evidenceCache: { workflowId: workflow.id, originalCommand: workflow.command } },
  });
  expect(core.mock.lastCall?.[1]).toMatchObject({
    activeBrowserUrl: 'https://shop.test/',
    evidenceCache: { visibleText: 'Price 5' },
  });
  core.mockResolvedValueOnce(seen(' Price  5 '));
  expect((await ask()).body).toMatchObject({ status: 'needs_input', assistantMessage: 'Show me.' });
});
