import { expect, test } from 'vitest';

import { agentDocumentUrl, parseAgentDocumentUrl } from './agent-document-url.ts';

test('an address is read back as it was written', () => {
  const url = agentDocumentUrl('orvanta.job_search', 'task-1234');
  expect(url).toBe('orvanta://agents/orvanta.job_search?task=task-1234');
  const address = { agentId: 'orvanta.job_search', taskId: 'task-1234', url };
  expect(parseAgentDocumentUrl(url)).toEqual(address);
  expect(parseAgentDocumentUrl('orvanta://agents/orvanta%2Ejob_search?task=task%2D1234')).toEqual(address);
  expect(parseAgentDocumentUrl('orvanta://agents/community.a')?.taskId).toBe('');
});

test.each([
  ['orvanta.', undefined],
  ['other.agent', undefined],
  ['orvanta.Agent', undefined],
  [`orvanta.${'a'.repeat(151)}`, undefined],
  ['orvanta.agent', 'short'],
])('agent %s with task %s has no address', (agentId, taskId) => {
  expect(agentDocumentUrl(agentId, taskId)).toBe('');
});

test.each([
  'orvanta://agents/x/../orvanta.a',
  'orvanta://agents/x/%2E%2e/orvanta.a',
  'orvanta://agents:80/orvanta.a',
  'orvanta://AGENTS/orvanta.a',
  'orvanta://ada@agents/orvanta.a',
  'orvanta://agents/orvanta.a#top',
  'orvanta://agents/orvanta.a/b',
  'orvanta://agents/orvanta.a?task=',
  'orvanta://agents/orvanta.a?task=task-1234&task=task-1234',
  'orvanta://agents/orvanta.a?other=1',
  'orvanta://agents/orvanta.%zz',
  'https://agents/orvanta.a',
])('%s is no agent address', (address) => {
  expect(parseAgentDocumentUrl(address)).toBe(null);
});
