import { expect, test } from 'vitest';
import type { JsonRecord } from '#shared/checks.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import type { AskingWorkflow, InputSettings } from '../../../contracts/workflows/operations.ts';
import { collectWorkflowInputs } from './collect-inputs.ts';

const answer = (given: Partial<TaskInputAnswer>) => ({ confirmed: true, value: '', values: {}, ...given });
const asking = (properties: JsonRecord, more: AskingWorkflow = {}): AskingWorkflow => ({
  id: 'w',
  inputs: { type: 'object', properties, required: Object.keys(properties).filter((name) => name !== 'note') },
  ...more,
});

async function collect(
  workflow: AskingWorkflow,
  answers: Partial<TaskInputAnswer>[],
  settings?: InputSettings,
) {
  const asked: TaskInputOptions[] = [];
  const connections = [{ id: 'b1', provider: 'wordpress', label: 'Blog', destination: 'blog.example' }];
  const values = await collectWorkflowInputs(
    {
      api: { json: (async () => ({ connections })) as ApiGlobal['json'] },
      ask: async (question) => answer(answers[asked.push(question) - 1] ?? { confirmed: false }),
      getAddressSuggestions: async () => [],
      resumeInput: () => ({
        collect: async () => 'none',
        collectExperience: async () => 'Baker',
        configureSchedule: async () => 'daily',
      }),
    },
    workflow,
    settings,
  );
  return { values, asked };
}

test('plain inputs share one form, which comes back with what was typed until all of it is valid', async () => {
  const fields = {
    site: { format: 'uri' },
    to: { format: 'email' },
    days: { type: 'integer' },
    note: { collect: true },
  };
  const typed = { site: 'shop.example', to: 'nobody', days: '7', note: ' ' };
  const { values, asked } = await collect(asking(fields), [
    { values: typed },
    { values: { ...typed, to: 'a@b.example' } },
  ]);
  expect(asked[1]?.detail).toBe('Please check the To field and try again.');
  expect(asked[1]?.inputFields?.map(({ value }) => value)).toEqual(Object.values(typed));
  expect(values).toEqual({ site: 'https://shop.example/', to: 'a@b.example', days: 7 });
});

test.each([
  ['integer', '2.5', '3', 3],
  ['boolean', 'maybe', 'No', false],
  ['array', '[1,', 'Acme, Globex Inc,', ['Acme', 'Globex Inc']],
  ['array', ' ', '[{"name": "a, b"}]', [{ name: 'a, b' }]],
  ['object', '[]', '{"title": "Lunch"}', { title: 'Lunch' }],
])('an input of type %s refuses “%s” and takes “%s” as its kind of value', async (type, wrong, right, it) => {
  const { values } = await collect(asking({ it: { type } }), [{ value: wrong }, { value: right }]);
  expect(values).toEqual({ it });
});

test.each([
  ['Company', 'Enter the Company to continue.'],
  ['What to find out', 'What to find out?'],
  ['Who is it for?', 'Who is it for?'],
])('an input called “%s” is asked for in a whole sentence', async (title, detail) => {
  const { asked } = await collect(asking({ it: { title } }), []);
  expect(asked).toMatchObject([{ detail }]);
});

test('beside special inputs each is asked alone; a preset that is no address is asked for', async () => {
  const workflow = asking({
    team: {},
    site: { format: 'uri' },
    apps: { type: 'array', options: [{ value: 'chat', label: 'Chat' }] },
    blog: { format: 'publishing-connection', connectionProvider: 'wordpress' },
    resume: { format: 'local-resume' },
  });
  const answers = [
    { value: 'http://a.example' },
    { value: 'a.example' },
    { choices: ['chat'] },
    { choices: ['b1'] },
  ];
  const { values, asked } = await collect(workflow, answers, {
    inputs: { team: ' Red ', site: 'no address', other: 1 },
  });
  expect(asked[1]).toMatchObject({
    inputValue: 'http://a.example',
    detail: expect.stringMatching(/^Enter a domain/),
  });
  expect(values).toEqual({
    team: 'Red',
    site: 'https://a.example/',
    apps: ['chat'],
    blog: 'b1',
    resume: 'none',
    experience: 'Baker',
  });
  expect((await collect(workflow, answers.slice(0, 2))).values).toBeNull();
});

test('an answer that was saved over a reload serves its own question, once', async () => {
  const workflow = asking({ apps: { type: 'array', options: [] }, to: { format: 'email' } });
  const resumeInput = { promptKey: 'field:to', result: answer({ value: 'nobody' }) };
  const { values, asked } = await collect(workflow, [{ choices: [] }, { value: 'a@b.example' }], {
    resumeInput,
  });
  expect(asked).toMatchObject([{ continuation: { promptKey: 'array:apps' } }, { inputValue: 'nobody' }]);
  expect(values).toEqual({ apps: [], to: 'a@b.example' });
});

test('a request in the user’s own words stands for all inputs', async () => {
  const texts = { detail: 'Who?', label: 'Meeting', placeholder: '', confirmLabel: 'Go' };
  const inputCollection = { mode: 'natural_language', field: 'request', ...texts } as const;
  const workflow = asking({ title: {}, startsAt: {} }, { inputCollection });
  expect((await collect(workflow, [{ value: ' Ada at noon ' }])).values).toEqual({ request: 'Ada at noon' });
  expect((await collect(workflow, [], { inputs: { title: 'a', startsAt: 'b' } })).asked).toEqual([]);
});
