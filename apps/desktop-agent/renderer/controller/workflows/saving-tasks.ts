// The two buttons under an answer that make an automation of its task.
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Execution } from '../../contracts/tasks/operations.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext } from '../tasks/contract.ts';

const testedDraftId = (execution: Execution) => textOf(membersOf(execution?.run?.workflow).authoringDraftId);

const saveInstruction = (name: string, command: string) =>
  window.OrvanApi.json('/api/workflows', { method: 'POST', body: { name, command } });

/** Saves the draft that the task has tested, or else the task's request under a name. */
export async function saveCurrentTask(page: PageParts): Promise<void> {
  const { task } = page.stores;
  const output = page.outputs.capture();
  const { currentExecution, currentTaskInitialCommand, currentTaskCommand } = task.snapshot();
  const draftId = testedDraftId(currentExecution);

  async function saveDraft(): Promise<string> {
    const { workflow } = await window.OrvanApi.json('/api/workflows/author/save', {
      method: 'POST',
      body: { draftId },
    });
    void feature('workflowInspector').forgetInstructions(workflow);
    output.commitVisible(() => {
      const { currentExecution: now } = task.snapshot();
      if (testedDraftId(now) !== draftId) return;
      const run = { ...now?.run, workflow: { ...membersOf(now?.run?.workflow), authoringDraftId: null } };
      task.patch({ currentExecution: { ...now, workflowId: workflow.id, run } });
    });
    return `Saved “${workflow.name}” with the tested steps and rules.`;
  }

  /** Saves the task as an automation and tells how that went. Empty when nothing was to be saved. */
  async function saveRequest(): Promise<string> {
    // The button stays where it was pressed.
    if (currentExecution?.workflowId) return 'This task is saved as an automation already.';
    const command = (currentTaskInitialCommand || currentTaskCommand).trim();
    if (!command) return '';
    const { confirmed, value } = await page.dialogs.openOrvanDialog({
      title: 'Save this task as an automation',
      detail: 'Give the completed task a clear name so you can run it again.',
      inputLabel: 'Automation name',
      inputValue: page.history.titleFromCommand(command),
      confirmLabel: 'Save automation',
    });
    const name = confirmed ? value.trim() : '';
    if (!name || !output.isVisible()) return '';
    await saveInstruction(name, command);
    return `Saved “${name}” as an automation.`;
  }

  const said = await (draftId ? saveDraft() : saveRequest()).catch(
    (failure) => errorMessage(failure) || 'Could not save automation.',
  );
  if (!said) return;
  output.append('assistant', said);
  await page.promotedWorkflows.refresh();
}

/** Asks for the route that the task should have taken, saves that, and tries it. */
export async function teachCorrectSteps(page: PageParts): Promise<unknown> {
  const owner = page.taskLifecycle.captureTaskInteraction();
  const command = page.stores.task.snapshot().currentTaskCommand.trim();
  const question = {
    title: 'Teach Orvanta the correct steps',
    detail: 'Describe the browser route Orvanta should use for this task.',
    inputLabel: 'Correct browser steps',
    inputType: 'lines',
    confirmLabel: 'Save and retry',
    recordAnswer: false,
    // The answer above it, which may still ask for approval, stays as it is.
    syncPrompt: false,
    dismissal: 'none',
  } as const;
  const { confirmed, value } = await page.taskQuestions.open(question, owner);
  const steps = confirmed ? value.trim() : '';
  if (!steps || !page.taskLifecycle.isCurrentTaskInteraction(owner)) return;

  const output = page.outputs.capture(owner.taskId);
  const tell = (text: string) => output.append('assistant', text);
  tell('Saving those steps as the corrected automation, then I will try that path.');
  try {
    await saveInstruction(command ? `Corrected: ${command}` : 'Corrected automation', steps);
  } catch (failure) {
    return tell(errorMessage(failure) || 'I could not save those steps.');
  }
  if (output.isVisible()) return askNext(page, steps, { continueTaskId: owner.taskId });
  return tell('The corrected automation was saved. Return to this tab and retry when you’re ready.');
}
