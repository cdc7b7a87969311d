import { expect, test, vi } from 'vitest';
import type { InlineJiraSources } from '../../../contracts/providers/setup.ts';
import { createInlineJiraSetup } from './inline-setup.ts';
import { createInlineJiraForm } from './setup-form.tsx';

test('the form keeps what was typed while its task is shown again, and is new when the run asks once more', async () => {
  document.body.innerHTML = '<div id="task-inline-jira-setup"></div>';
  const owner = { taskId: 'task', epoch: 0 };
  let currentTaskId = 'task';
  let workflowRunId = 'run';
  const showEnd = vi.fn();
  const resumeRun = vi.fn(async () => ({}));
  const setup = createInlineJiraSetup(
    {
      apiRequest: async () => ({ ok: true, json: async () => ({ ok: true }) }),
      interactions: {
        captureTaskInteraction: () => ({ ...owner }),
        isTaskInteractionCurrent: ({ epoch }: typeof owner) => epoch === owner.epoch,
      },
      outputs: { capture: () => ({}), commitResult: vi.fn() },
      workflows: { handleWorkflowRun: async () => ask(), workflowRunTaskResult: () => ({}) },
      currentTask: () => ({ currentTaskId, currentExecution: { workflowRunId } }),
      showEnd,
      resumeRun,
      showWaiting() {},
      withdrawInteraction() {},
    } as unknown as InlineJiraSources,
    createInlineJiraForm(),
  );
  const ask = () => setup.openInlineJiraSetup({ id: 'run' });
  const field = (name: string) => document.querySelector<HTMLInputElement>(`[name=${name}]`);
  const fill = (name: string, value: string) => {
    const input = field(name);
    if (input) input.value = value;
    input?.dispatchEvent(new Event('input', { bubbles: true }));
  };

  ask();
  fill('siteUrl', 'https://acme.atlassian.net');
  // The user comes back with the token from another tab.
  owner.epoch++;
  ask();
  for (const shown of ['other', 'task']) {
    currentTaskId = shown;
    setup.followCurrentTask();
  }
  expect(field('siteUrl')?.value).toBe('https://acme.atlassian.net');
  fill('apiToken', 'half a token');
  // Something else is asked in between, whose answer stays in view.
  setup.closeInlineJiraSetup('task');
  expect(field('siteUrl')).toBeNull();
  workflowRunId = '';
  ask();
  expect(showEnd).toHaveBeenCalledOnce();
  expect([field('siteUrl')?.value, field('apiToken')?.value]).toEqual([
    'https://acme.atlassian.net',
    'half a token',
  ]);

  fill('email', 'ada@example.org');
  fill('apiToken', 'token');
  document.querySelector('form')?.requestSubmit();
  // Nobody else follows the run meanwhile, and tells its result a second time.
  expect(setup.isResuming('task')).toBe(true);
  await vi.waitFor(() => expect(resumeRun).toHaveBeenCalledWith('run'));
  await vi.waitFor(() => expect(field('siteUrl')?.value).toBe(''));
});

test('a refusal is brought into view', async () => {
  document.body.innerHTML = '<div id="task-inline-jira-setup"></div>';
  const shown: (string | null)[] = [];
  Element.prototype.scrollIntoView = function () {
    shown.push(this.textContent);
  };
  const refuse = () => Promise.reject(new Error('Jira does not know this token.'));
  createInlineJiraForm().open(refuse, {}, { takesKeyboard: false });
  document.querySelector('form')?.dispatchEvent(new SubmitEvent('submit', { cancelable: true }));
  await vi.waitFor(() => expect(shown).toEqual(['Jira does not know this token.']));
});
