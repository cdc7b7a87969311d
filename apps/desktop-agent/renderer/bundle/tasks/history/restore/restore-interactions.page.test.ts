import { beforeEach, expect, it, vi } from 'vitest';
import type { TaskInputAnswer, TaskInputOptions } from '../../../../contracts/tasks/answers/task-input.ts';
import type { TaskRestorePage } from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { PendingInlineApproval } from '../../../../contracts/tasks/conversation/task-interaction.ts';
import type { TaskSessionSnapshot } from '../../../../contracts/tasks/task-session.ts';
import { TaskTabs } from '../../../../page/workspace/task-tabs.ts';
import { createInertApi } from '../../../../testing/inert-api.ts';
import { registerFeature } from '../../../core/registry.ts';
import { createTaskInputFeature } from '../../answers/questions/task-input.tsx';
import { createTaskSessionState } from '../../session/task-session-state.ts';
import { createInteractionRestore } from './restore-interactions.ts';

const asked = vi.fn();
const close = vi.fn();
const appendAnswer = vi.fn();
const resumeWorkflowInputs = vi.fn(async ({ workflowId }) => workflowId === 'known');
registerFeature('taskInput', { ...createTaskInputFeature(null), restore: asked, close });
beforeEach(() => vi.clearAllMocks());

/** A task that waits with a saved question, and what the host still holds for it. */
async function restoreWaiting(
  interaction: object | null,
  inlineApproval: PendingInlineApproval | null = null,
  options: TaskInputOptions = { title: 'Saved' },
  isExecutionOwner = false,
  currentExecution: TaskSessionSnapshot['currentExecution'] = null,
) {
  const task = createTaskSessionState();
  const tabs = new TaskTabs();
  const saidInTask: string[] = [];
  const savePendingTaskInteraction = vi.fn(async () => undefined);
  const renderTransferredApproval = vi.fn();
  const submitTaskInteraction = vi.fn(async () => ({ ok: true }));
  const page = {
    stores: { task, taskTabs: tabs },
    conversation: { appendMessage: (_role: string, text: string) => saidInTask.push(text) },
    taskLifecycle: { renderTransferredApproval, renderInlineTaskApproval: () => undefined },
    taskView: createInertApi(),
    taskQuestions: { appendAnswer },
    workflows: { resumeWorkflowInputs },
    history: { savePendingTaskInteraction },
  } as unknown as TaskRestorePage;
  const session = { interactionEpoch: 4, interaction };
  const host = {
    async claimTaskSession() {
      if (interaction && 'refused' in interaction) return { ok: false as const };
      return interaction && { ok: true as const, session, isExecutionOwner };
    },
    submitTaskInteraction,
  };
  task.patch({ currentTaskId: 'a', currentExecution });
  Object.assign(tabs.open('a')?.session ?? {}, { inlineApproval });
  const entry = { id: 'a', pendingInteraction: { type: 'task-input', options } };
  let isRestoring = true;
  await createInteractionRestore(page, { host })(entry, () => isRestoring);
  // Whoever looks at another task and comes back has begun something newer.
  isRestoring = false;
  const answer = (given: Partial<TaskInputAnswer>) => asked.mock.lastCall?.[2](given);
  const epoch = () => tabs.session('a')?.interactionEpoch;
  return {
    answer,
    epoch,
    saidInTask,
    savePendingTaskInteraction,
    renderTransferredApproval,
    submitTaskInteraction,
  };
}

it('asks a saved question again, and forgets it once the user has closed it', async () => {
  const options = { continuation: { kind: 'agent_document', taskId: 'a' } } as const;
  const { answer, savePendingTaskInteraction } = await restoreWaiting(null, null, options);
  expect(asked).toHaveBeenCalledWith('a', options, expect.any(Function));
  await answer({ confirmed: false });
  expect(savePendingTaskInteraction).toHaveBeenCalledWith('a', null);
});

it.each<[TaskInputOptions, TaskSessionSnapshot['currentExecution'], string[]]>([
  [{ title: 'Connect Slack' }, null, ['This older question cannot be resumed. Start the agent again.']],
  [{ title: 'Connect Slack' }, { workflowRunId: 'run' }, []],
  ...['connected', 'finished'].map(
    (stage): [TaskInputOptions, TaskSessionSnapshot['currentExecution'], string[]] => [
      { title: 'Connect Slack' },
      { action: 'mcp_connection_input', mcpConnectionState: { stage } },
      [],
    ],
  ),
  [{ title: 'When?', useComposer: true }, null, []],
])(
  'forgets the question %j of %j, whose answer nobody could use, so that the next message is a turn',
  async (options, execution, said) => {
    const restored = await restoreWaiting(null, null, options, false, execution);
    const { savePendingTaskInteraction, saidInTask } = restored;
    expect(asked).not.toHaveBeenCalled();
    expect(savePendingTaskInteraction).toHaveBeenCalledWith('a', null);
    expect(saidInTask).toEqual(said);
  },
);

it('leaves a question alone that the window which has the task may still ask', async () => {
  const { savePendingTaskInteraction, saidInTask } = await restoreWaiting({ refused: true });
  expect([savePendingTaskInteraction.mock.calls, saidInTask]).toEqual([[], []]);
});

it.each([
  ['known', true, []],
  ['known', false, []],
  ['deleted', true, ['This agent is no longer available. Start it again from Agents.']],
])(
  'hands the %s automation that asked a saved question its answer: %s',
  async (workflowId, confirmed, said) => {
    const options = { continuation: { kind: 'workflow_inputs', workflowId, promptKey: 'city' } } as const;
    const { answer, saidInTask } = await restoreWaiting(null, null, options);
    const given = { confirmed, value: 'Berlin' };
    await answer(given);
    if (confirmed) expect(appendAnswer).toHaveBeenCalledWith(options, given, 'a');
    expect(resumeWorkflowInputs).toHaveBeenCalledWith({
      taskId: 'a',
      workflowId,
      promptKey: 'city',
      answer: given,
    });
    expect(saidInTask).toEqual(said);
  },
);

it('prefers the question that another window still asks, and answers it there', async () => {
  const { answer, epoch, submitTaskInteraction } = await restoreWaiting({
    type: 'task-input',
    options: { title: 'Live' },
  });
  expect([asked.mock.lastCall?.[1], epoch()]).toEqual([{ title: 'Live' }, 4]);
  await answer({ confirmed: true });
  expect(submitTaskInteraction).toHaveBeenCalledWith('a', { confirmed: true });
  expect(close).toHaveBeenCalledWith('a');
});

it('goes on by itself with what another window has asked before an automation runs', async () => {
  const continuation = { kind: 'workflow_inputs', workflowId: 'known', promptKey: 'city' } as const;
  const options = { title: 'Live', continuation };
  const { answer, submitTaskInteraction } = await restoreWaiting({ type: 'task-input', options });
  await answer({ confirmed: true });
  expect([resumeWorkflowInputs.mock.calls.length, submitTaskInteraction.mock.calls]).toEqual([1, []]);
});

it('keeps an approval valid that this page itself waits for', async () => {
  const owner = { taskId: 'a', epoch: 0 };
  const pending = { id: 'one', owner, options: {}, resolve: () => undefined };
  const { epoch } = await restoreWaiting({ type: 'approval', approvalId: 'one', options: {} }, pending);
  expect(epoch()).toBe(owner.epoch);
});

it('shows the approval that another window waits for', async () => {
  const { renderTransferredApproval } = await restoreWaiting({
    type: 'approval',
    approvalId: 'one',
    options: {},
  });
  expect(renderTransferredApproval).toHaveBeenCalledWith('a', { approvalId: 'one', options: {} });
});

it('hands no answer to the page that this one has replaced', async () => {
  const options = { continuation: { kind: 'workflow_inputs', workflowId: 'known' } } as const;
  const asking = await restoreWaiting({ type: 'task-input', options }, null, {}, true);
  await asking.answer({ confirmed: true });
  expect([resumeWorkflowInputs.mock.calls.length, asking.submitTaskInteraction.mock.calls]).toEqual([1, []]);
  const approving = await restoreWaiting(
    { type: 'approval', approvalId: 'one', options: {} },
    null,
    {},
    true,
  );
  expect(approving.renderTransferredApproval).not.toHaveBeenCalled();
});
