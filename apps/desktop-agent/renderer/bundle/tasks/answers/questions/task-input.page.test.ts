import { expect, test, vi } from 'vitest';
import type {
  TaskInputInteractionSources,
  TaskInputOptions,
} from '../../../../contracts/tasks/answers/task-input.ts';
import { createInertApi } from '../../../../testing/inert-api.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { createTaskInputFeature } from './task-input.tsx';
import { createTaskInputInteraction } from './task-input-interaction.ts';

/** Asks within a task whose host moves the epoch at every publish. */
function ask(options: TaskInputOptions) {
  const host = document.createElement('div');
  const question = createTaskInputFeature(host);
  const session = { interactionEpoch: 0 };
  const isCurrent = ({ epoch }: { epoch: number }) => epoch === session.interactionEpoch;
  const append = vi.fn();
  const savePending = vi.fn(async (_taskId: string, _asked: unknown) => undefined);
  question.activate('a');
  const answered = createTaskInputInteraction({
    question,
    savePending,
    ownership: { capture: () => ({ taskId: 'a', epoch: 0 }), isCurrent, isVisible: isCurrent },
    task: { currentId: () => 'a', session: () => session },
    transcript: { redactSensitiveMessage: String },
    outputFor: () => ({ append }),
    presentation: createInertApi(),
    publish: async () => ({ ok: true, interactionEpoch: session.interactionEpoch + 1 }),
  } as unknown as TaskInputInteractionSources).open(options);
  return { host, question, answered, append, savePending };
}

test.each([
  [{ name: 'city' }, [['user', 'Berlin']]],
  [{ name: 'city', sensitive: true }, []],
  [{ name: 'city', type: 'password' }, []],
])(
  'a typed answer to %j reaches the asker, and the transcript once unless it is secret',
  async (field, told) => {
    const { host, question, answered, append } = ask({ inputFields: [field] });
    expect(host.querySelector('input')).not.toBeNull();
    expect(question.submitText(' Berlin ')).toBe(true);
    expect(await answered).toMatchObject({ confirmed: true, values: { city: 'Berlin' } });
    expect(append.mock.calls).toEqual(told);
    expect(host.innerHTML).toBe('');
  },
);

test('a question is saved without its secrets while it waits, and forgotten once it is closed', async () => {
  const inputFields = [
    { name: 'user', value: 'mia' },
    { name: 'key', value: 's3cret', sensitive: true },
  ];
  const { question, answered, savePending } = ask({ inputFields });
  question.submitText('One line cannot answer two fields');
  question.close();
  expect((await answered).confirmed).toBe(false);
  expect(savePending.mock.calls).toMatchObject([
    ['a', { options: { inputFields: [{ value: 'mia' }, { value: '' }] } }],
    ['a', null],
  ]);
});

test('a field stays the same while its task is shown again, and comes back after another task', () => {
  const { host, question } = ask({ inputFields: [{ name: 'city' }] });
  const field = host.querySelector('input');
  question.activate('a');
  expect(host.querySelector('input')).toBe(field);
  question.activate('b');
  expect(host.querySelector('input')).toBeNull();
  question.activate('a');
  expect(host.querySelector('input')).not.toBeNull();
});

test.each<[string, TaskInputOptions, boolean]>([
  ['one field', { inputFields: [{ name: 'city' }] }, true],
  ['two fields', { inputFields: [{ name: 'city' }, { name: 'day' }] }, false],
  ['nothing but buttons', { confirmLabel: 'Connect' }, false],
])('the message box invites an answer only where it takes one: %s', async (_what, options, isTaken) => {
  const composer = surfaceState('taskComposer');
  composer.patch('command', { placeholder: 'Reply here…' });
  const { question, answered } = ask(options);
  expect(composer.get('command').placeholder).toBe(isTaken ? 'Reply here…' : 'Answer above to go on…');
  question.activate('b');
  expect(composer.get('command').placeholder).toBe('Reply here…');
  question.close('a');
  await answered;
});

test('the message box asks no longer for what it was told', async () => {
  const composer = surfaceState('taskComposer');
  composer.patch('command', { placeholder: 'Tell Scout what to use…' });
  const { question, answered } = ask({ inputFields: [{ name: 'city' }] });
  question.submitText('Berlin');
  await answered;
  expect(composer.get('command').placeholder).toMatch(/^Message /);
});

test.each([
  ['what was said before it', undefined, ['Which blog?']],
  ['nothing that was decided', { text: 'Approved' }, ['Publish?', 'Which blog?']],
])('a question takes the place of %s', (_what, decision, expected) => {
  let messages: object[] = [{ role: 'assistant', text: 'Publish?', decision }];
  const transcript = {
    conversationMessages: () => messages,
    setConversationMessages: (next: object[]) => (messages = next),
    appendMessage: (role: string, text: string) => messages.push({ role, text }),
  };
  const sources = { task: { currentId: () => 'a', currentExecution: () => null }, transcript };
  createTaskInputInteraction(sources as unknown as TaskInputInteractionSources).syncConversationPrompt({
    detail: 'Which blog?',
  });
  expect(messages).toMatchObject(expected.map((text) => ({ text })));
});
