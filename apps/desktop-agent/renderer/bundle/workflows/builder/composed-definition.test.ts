import { expect, test } from 'vitest';
import type { ListedSkill } from '#shared/skills/contract.ts';
import {
  type BuilderStep,
  composedWorkflowDefinition,
  workflowComposerMappingRows,
} from './composed-definition.ts';

const text = { type: 'string' };
const find: ListedSkill = {
  id: 'crm.find',
  name: 'Find',
  provider: 'crm',
  risk: 'read_only',
  inputSchema: { properties: { query: text, maxRows: { type: 'integer', default: 5 } }, required: ['query'] },
  outputSchema: { properties: { summary: text, rows: { type: 'array' } } },
};
const send: ListedSkill = {
  id: 'team-chat.send',
  name: 'Send',
  provider: 'chat',
  risk: 'state_change',
  inputSchema: { properties: { query: text, note: text }, required: ['query'] },
};
const count: ListedSkill = {
  id: 'team-chat.count',
  inputSchema: { properties: { query: { type: 'integer' } }, required: ['query'] },
};
const step = (id: string, skill: ListedSkill, mappings = {}): BuilderStep => ({ id, skill, mappings });

test('an input may come from the user, from an earlier result of its type, or stay unbound', () => {
  const steps = [step('a', find), step('b', send)];
  const offered = (position: number) =>
    workflowComposerMappingRows(steps, position).map(({ options, value }) => [
      value,
      ...options.map((one) => one.label),
    ]);
  expect(offered(0)).toEqual([
    ['input:query', 'Ask when run — Query'],
    ['default', 'Ask when run — Max Rows', 'Use action default'],
  ]);
  expect(offered(1)[1]).toEqual(['input:note', 'Ask when run — Note', 'Find → Summary', 'Leave unset']);
});

test('what an earlier step puts out under the same name is used, unless the user chooses otherwise', () => {
  const note: ListedSkill = { id: 'note', outputSchema: { properties: { query: text } } };
  const chosen = (mappings = {}) =>
    workflowComposerMappingRows([step('a', note), step('b', find, mappings)], 1)[0]?.value;
  expect([chosen(), chosen({ query: 'input:query' })]).toEqual(['step:a:query', 'input:query']);
});

test('fields of one name and type share an input, others get their own, and optional ones are asked for too', () => {
  const steps = [step('a', find), step('b', send), step('c', count), step('d', count)];
  expect(composedWorkflowDefinition(' Weekly ', steps)).toMatchObject({
    name: 'Weekly',
    domain: 'multi-app',
    risk: 'state_change',
    inputs: {
      properties: { note: { collect: true } },
      required: ['query', 'team_chat_query', 'team_chat_query_2'],
    },
    steps: [
      { inputs: { query: '$inputs.query' } },
      { inputs: { query: '$inputs.query', note: '$inputs.note' } },
      { inputs: { query: '$inputs.team_chat_query' } },
      { inputs: { query: '$inputs.team_chat_query_2' } },
    ],
  });
});

test('a step never binds to one that has been moved below it', () => {
  const steps = [step('a', find), step('b', send, { note: 'step:a:summary' })];
  const noteOf = (order: BuilderStep[]) =>
    composedWorkflowDefinition('x', order).steps?.find(({ id }) => id === 'b')?.inputs?.note;
  expect([noteOf(steps), noteOf(steps.toReversed())]).toEqual(['$steps.a.summary', '$inputs.note']);
});
