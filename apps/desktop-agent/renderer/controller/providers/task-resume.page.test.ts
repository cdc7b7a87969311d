import { expect, onTestFinished, test, vi } from 'vitest';
import type { TaskResume } from '../../contracts/providers/calendar.ts';
import type { PageParts } from '../page-parts.ts';
import { createPageCalendar } from './calendar.ts';
import { captureResume } from './task-resume.ts';

test('a sign-in that is begun while a side question is answered leads back to what needed it', () => {
  let capture = (_button: object): TaskResume | null => null;
  const features = {
    calendar: {
      init: (sources: { captureTaskResume: typeof capture }) => (capture = sources.captureTaskResume),
    },
    taskExecution: { taskPhaseSnapshot: () => ({ phase: 'working' }) },
    taskInput: { canAnswer: () => true },
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: (name: keyof typeof features) => features[name] });
  vi.stubGlobal('OrvanApi', {});
  vi.stubGlobal('reportError', (error: unknown) => expect.fail(String(error)));
  onTestFinished(() => void vi.unstubAllGlobals());
  const runAgentTurn = vi.fn(async () => {});
  const task = {
    currentTaskId: 'task',
    currentTaskRevision: 2,
    currentExecution: { reason: 'gmail_login_required' },
    currentTaskCommand: 'How many cups?',
  };
  let messages = [{ id: 'card', actions: [{ label: 'Authorize Gmail' }, { command: 'Mail Lea' }] }];
  createPageCalendar({
    lifetime: { add() {} },
    conversation: { conversationMessages: () => messages },
    browser: { loginContinuationOptions: () => ({}), activePageContext: () => null },
    stores: {
      task: { snapshot: () => task, resources: {} },
      view: {},
      workspace: {
        snapshot: () => ({ taskRestorePending: false }),
        presentation: () => ({}),
      },
    },
    turns: { runAgentTurn },
  } as unknown as PageParts);

  const resume = capture({ dataset: { ownerMessageId: 'card' } });
  expect(resume?.state()).toBe('waiting');
  task.currentTaskId = '';
  expect(resume?.state()).toBe('elsewhere');
  task.currentTaskId = 'task';
  messages = [];
  resume?.resume();
  expect(runAgentTurn).toHaveBeenCalledWith('Mail Lea', expect.anything());
  task.currentTaskRevision = 3;
  expect(resume?.state()).toBe('over');
});

test('what waited in Ask for a sign-in goes on in its panel, and sees the page beside it', () => {
  vi.stubGlobal('reportError', (error: unknown) => expect.fail(String(error)));
  onTestFinished(() => void vi.unstubAllGlobals());
  const runAssistantTask = vi.fn(async () => {});
  const asked = { id: 'chat', command: 'Mail the prices', activePageContext: true, isOfDock: false };
  const page = { pageChat: { askTask: () => asked, runAssistantTask } } as unknown as PageParts;
  const button = { dataset: { surface: 'browser_ask' } } as unknown as Parameters<typeof captureResume>[1];
  captureResume(page, button, () => undefined)?.resume();
  const place = { activePageContext: true, assistantPane: true };
  expect(runAssistantTask).toHaveBeenCalledWith('Mail the prices', expect.objectContaining(place));
});
