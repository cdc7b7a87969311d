import { expect, it, test } from 'vitest';
import { agentBriefForCatalogAgent, agentBriefForWorkflow, agentNameForExecution } from './agent-identity.ts';

test.each([
  [{ agentName: ' Ada ' }, 'Ada'],
  [{ agentName: '  ', run: { workflowId: 'default.employee-offboarding' } }, 'HR Onboarding & Offboarding'],
  [{ workflowId: 'constructor' }, 'Orvanta Agent'],
  [null, 'Orvanta Agent'],
])('%j speaks for %s', (execution, name) => {
  expect(agentNameForExecution(execution)).toBe(name);
});

it('introduces the agent of an automation, known or not', () => {
  const catalog = { agents: [{ id: 'a', name: 'Ada', description: 'Counts.', facts: ['Sums'] }] };
  expect(agentBriefForWorkflow({ agentId: 'a' }, catalog)).toEqual({
    agentName: 'Ada',
    brief: { title: 'Ada', description: 'Counts.', capabilities: ['Sums'] },
  });
  expect(agentBriefForWorkflow({ agentId: 'b' }, catalog)?.brief.title).toBe('Focused agent');
  expect(agentBriefForWorkflow({}, catalog)).toBeNull();
  expect(agentBriefForCatalogAgent({ name: ' ' })).toBeNull();
});
