import { expect, onTestFinished, test, vi } from 'vitest';
import type { InlineApprovalOptions } from '../../../contracts/tasks/conversation/task-inline-approval.ts';
import type { PublishedApproval } from '../../../contracts/tasks/conversation/task-interaction.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { createTaskInlineApproval } from './approval/task-inline-approval.tsx';
import { createTaskInteractions } from './task-interactions.ts';

// The simulated page lays nothing out, and hides nothing.
Element.prototype.checkVisibility ??= () => true;

/** A page with the task "sending" on screen and the task "other" open beside it. */
function openPage() {
  const app = document.body.appendChild(document.createElement('main'));
  onTestFinished(() => app.remove());
  const tabs = new TaskTabs();
  tabs.open('sending');
  tabs.open('other');
  const page = { currentTaskId: 'sending' };
  const published: (PublishedApproval | null)[] = [];
  const submitted: unknown[] = [];
  const interactions = createTaskInteractions(
    {
      getCurrentTaskId: () => page.currentTaskId,
      getTaskTabs: () => tabs,
      getApp: () => app,
      getStatusEl: () => ({ textContent: '' }),
      setTaskState: () => undefined,
      syncTaskInputPresentation: () => undefined,
      closeInlineJiraSetup: () => undefined,
      async publishTaskInteraction(_taskId, interaction) {
        published.push(interaction);
        throw new Error('No other window.');
      },
      /** Reaches the window that runs the task at the second attempt. */
      submitTaskInteraction: async (_taskId, answer) => ({ ok: submitted.push(answer) > 1 }),
    },
    createTaskInlineApproval(app),
  );

  const button = (label: string) =>
    [...app.querySelectorAll('button')].find(({ textContent }) => textContent === label);
  const press = (label: string) => button(label)?.click();

  /** Asks for leave; what came of it is told as "waiting" until there is an answer. */
  function ask(options: InlineApprovalOptions = {}) {
    const asked = { answer: 'waiting' as boolean | 'waiting' };
    void interactions.openInlineTaskApproval(options).then((answer) => {
      asked.answer = answer;
    });
    return async () => {
      await new Promise((resolve) => setTimeout(resolve));
      return asked.answer;
    };
  }
  return { app, tabs, page, published, submitted, interactions, button, press, ask };
}

test('the first answer on the card counts', async () => {
  const { app, press, button, ask } = openPage();
  const answer = ask({ title: 'Send it?', confirmLabel: 'Send', review: [{ value: 'Ada' }, { value: '' }] });
  await vi.waitFor(() => expect(document.activeElement).toBe(app.querySelector('section')));
  expect(app.querySelector('dl')?.textContent).toBe('DetailAda');
  expect(app.className).toBe('is-inline-approval');
  const cancel = button('Cancel');
  press('Send');
  cancel?.click();
  expect(await answer()).toBe(true);
  expect([app.className, app.textContent]).toEqual(['', '']);
});

test('a card that comes while somebody is at a field takes no key of theirs for an approval', async () => {
  const { press, ask } = openPage();
  const field = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => field.remove());
  const effects = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve, 50)));
  field.focus();
  ask({ confirmLabel: 'Send' });
  await effects();
  expect(document.activeElement).toBe(field);
  press('Send');
  expect(document.activeElement).toBe(field);
});

test('an approval ends unapproved when the task moves on, asks anew, or cannot be answered', async () => {
  const { page, tabs, interactions, press, ask } = openPage();
  const [first, second] = [ask(), ask()];
  expect(await first()).toBe(false);
  expect(await second()).toBe('waiting');

  const owner = interactions.captureTaskInteraction();
  interactions.clearTaskInteractions({ preserveTaskInteractions: true });
  expect([interactions.isCurrentTaskInteraction(owner), await second()]).toEqual([true, 'waiting']);
  interactions.clearTaskInteractions();
  expect([interactions.isTaskInteractionCurrent(owner), await second()]).toEqual([false, false]);

  const overtaken = ask();
  const session = tabs.session('sending');
  if (session) session.interactionEpoch = 7;
  press('Approve');
  expect(await overtaken()).toBe(false);
  page.currentTaskId = 'without a tab';
  expect(await ask()()).toBe(false);
});

test('a question waits for the user to come back to its task, and shows in no other', async () => {
  const { app, page, interactions, press, ask } = openPage();
  const answer = ask({ title: 'Send it?' });
  interactions.deactivateTaskInteractionSurface();
  expect(app.textContent).toBe('');
  interactions.renderInlineTaskApproval();
  page.currentTaskId = 'other';
  interactions.renderInlineTaskApproval();
  expect([app.textContent, app.className, await answer()]).toEqual(['', '', 'waiting']);
  page.currentTaskId = 'sending';
  interactions.renderInlineTaskApproval();
  expect(app.querySelector('h3')?.textContent).toBe('Send it?');
  press('Approve');
  expect(await answer()).toBe(true);
});

test('another window answers only the very approval that it was shown', async () => {
  const { published, interactions, ask } = openPage();
  const first = ask({ title: 'Send to Ada?', onAlternate: () => undefined });
  const shown = published.at(-1);
  expect(shown).toEqual({
    type: 'approval',
    approvalId: expect.any(String),
    options: { title: 'Send to Ada?' },
  });
  const second = ask({ title: 'Delete everything?' });
  const late = { approvalId: shown?.approvalId, confirmed: true };
  expect(interactions.answerPublishedApproval('sending', late)).toBe(false);
  expect(interactions.answerPublishedApproval('sending', { confirmed: true })).toBe(false);
  expect([await first(), await second()]).toEqual([false, 'waiting']);

  const approvalId = published.at(-1)?.approvalId;
  expect(interactions.answerPublishedApproval('sending', { approvalId, confirmed: true })).toBe(true);
  expect(await second()).toBe(true);
  expect(published.at(-1)).toBeNull();
});

test('a task that another window runs gets its answer there, by another try if need be', async () => {
  const { app, submitted, interactions, press } = openPage();
  interactions.renderTransferredApproval('other', { approvalId: 'a1', options: {} });
  expect(app.textContent).toBe('');
  interactions.renderTransferredApproval('sending', { approvalId: 'a1', options: { title: 'Send it?' } });
  interactions.renderInlineTaskApproval();
  press('Approve');
  await vi.waitFor(() => {
    press('Approve');
    expect(app.textContent).toBe('');
  });
  const answer = { approvalId: 'a1', confirmed: true };
  expect(submitted).toEqual([answer, answer]);
});

test('a form that was open when the application ended is open again, with what was typed in it', () => {
  const { app, ask } = openPage();
  const editFields = [{ name: 'title', label: 'Title', value: 'Lunch' }];
  ask({ onEdit: vi.fn(), editFields, draft: { title: 'Tea' } });
  expect(app.querySelector<HTMLInputElement>('[name="title"]')?.value).toBe('Tea');
});

test('changed details go back to whoever asked, and nothing is approved', async () => {
  const { app, interactions, press, ask } = openPage();
  const onEdit = vi.fn();
  const onDraft = vi.fn();
  const answer = ask({
    onEdit,
    onDraft,
    editFields: [
      { name: 'title', label: 'Title', value: ' Lunch ', required: true },
      { name: 'guests', label: 'Guests', validate: (value) => value !== '', error: 'Who comes?' },
      { name: 'minutes', label: 'Minutes', type: 'number' },
      { name: 'call', label: 'With a call', type: 'checkbox', value: true },
    ],
  });
  press('Edit details');
  await vi.waitFor(() => expect(document.activeElement).toBe(app.querySelector('[name="title"]')));
  press('Review changes');
  await vi.waitFor(() => expect(app.querySelector('[role="alert"]')?.textContent).toBe('Who comes?'));
  const guests = app.querySelector<HTMLInputElement>('[name="guests"]')!;
  expect(document.activeElement).toBe(guests);
  const title = app.querySelector<HTMLInputElement>('[name="title"]')!;
  title.value = 'Tea';
  title.dispatchEvent(new Event('input', { bubbles: true }));
  // What could not be reviewed stays in the form alone.
  expect(onDraft.mock.lastCall).toEqual([{ title: 'Tea', minutes: 0 }]);
  title.value = 'Lunch';
  guests.value = 'Ada';
  // The task is shown again, and its card stays as it is.
  interactions.renderInlineTaskApproval();
  press('Review changes');
  expect(onEdit.mock.calls).toEqual([[{ title: 'Lunch', guests: 'Ada', minutes: 0, call: true }]]);
  expect(await answer()).toBe(false);
});
