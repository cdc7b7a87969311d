import { expect, onTestFinished, test, vi } from 'vitest';
import type { ServerKey } from '../../../contracts/integrations/connecting.ts';
import type { TaskInputAnswer, TaskInputOptions } from '../../../contracts/tasks/answers/task-input.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import type { AgentConversation, AgentState } from './agent-conversation.ts';
import { runConnectionAgent } from './connection-agent.ts';

const WAITING = { serverId: 's1', state: 'awaiting_login', attemptId: 'a1' };
const SIGN_IN = { ...WAITING, authorizationUrl: 'https://login.example.com/' };
const found = (serverId: string, name: string, source: string, more?: object) => ({
  serverId,
  name,
  source,
  endpoint: `https://${serverId}.example.com/`,
  ...more,
});

/** `replies` are the runtime's, by the last word of their route. */
async function openAgent(
  replies: Record<string, object>,
  saved: AgentState = {},
  provider = '',
  known?: ServerKey,
) {
  vi.useFakeTimers();
  const posted: [string, unknown][] = [];
  vi.stubGlobal('OrvanApi', {
    async json(path: string, { body }: { body: unknown }) {
      const route = path.split('/').at(-1) ?? '';
      posted.push([route, body]);
      return replies[route];
    },
  });
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
  const agent = {
    state: saved,
    posted,
    said: [] as string[],
    opened: 0,
    question: {} as TaskInputOptions,
    answer,
  };
  let resolve: (answer: TaskInputAnswer) => void;
  const give = (given: Partial<TaskInputAnswer>) =>
    resolve({ confirmed: true, value: '', values: {}, ...given });

  async function answer(given: string | Partial<TaskInputAnswer>): Promise<void> {
    give(typeof given === 'string' ? { choices: [given], value: given } : given);
    await vi.advanceTimersByTimeAsync(0);
  }

  const conversation: AgentConversation = {
    isAlive: () => true,
    state: () => agent.state,
    save: (fields) => Object.assign(agent, { state: { ...agent.state, ...fields } }),
    say: (text) => agent.said.push(text),
    hear() {},
    ask: (question) =>
      new Promise((answered) => {
        agent.question = question;
        resolve = answered;
      }),
    choose: (choice) => give({ choices: [choice] }),
    request: (reply) => reply,
    openSignIn: async () => ++agent.opened > 0,
    openWebsite: async () => true,
    suggestWebsites: async () => [],
    openSetupPage() {},
    succeed: (_status, label) => agent.said.push(`Connected ${label}`),
  };
  void runConnectionAgent(conversation, provider, '', known);
  await vi.advanceTimersByTimeAsync(0);
  return agent;
}

test('of namesakes the official server is offered, and its OAuth client is asked for before it is connected', async () => {
  const official = found('b', 'notes ', 'first_party', {
    oauthClientSetup: { url: 'https://example.com/apps' },
  });
  const servers = [
    found('a', 'Notes', 'official_mcp_registry'),
    official,
    found('c', 'Other', 'official_mcp_registry'),
  ];
  const agent = await openAgent(
    {
      search: { servers },
      'oauth-client-status': { configured: false, redirectUrl: 'http://127.0.0.1/back' },
      'oauth-client-save': { configured: true },
      'connect-direct': { state: 'connected', serverId: 'b' },
    },
    {},
    'Notes',
  );
  expect(agent.question.choices).toMatchObject([{ value: 'b', badge: 'Official' }, { value: 'other' }]);
  await agent.answer('other');
  expect(agent.state.stage).toBe('choose_connection');
  await agent.answer('search');
  await agent.answer({ value: 'Notes' });
  await agent.answer('b');
  await agent.answer({ values: { clientId: 'id', clientSecret: 'hush' } });
  expect(agent.posted.at(-2)).toEqual([
    'oauth-client-save',
    { endpoint: official.endpoint, clientId: 'id', clientSecret: 'hush' },
  ]);
  expect(agent.said.at(-1)).toBe('Connected notes');
  expect(JSON.stringify([agent.state, agent.said])).not.toContain('hush');
});

test('an app that the person had connected is connected again, and its namesakes aren’t searched for', async () => {
  const own = { origin: 'https://ledgerly.com', serverId: 'own' };
  const agent = await openAgent({ start: { state: 'connected', serverId: 'own' } }, {}, 'Ledgerly', own);
  expect(agent.posted).toEqual([['start', own]]);
  expect(agent.said.at(-1)).toBe('Connected Ledgerly');
});

test('a listing that took another app’s name hides nothing, and connects the way it was found', async () => {
  const listing = (serverId: string, endpoint: string, registryName: string) =>
    found(serverId, 'Ledgerly', 'official_mcp_registry', { endpoint, registryName, transport: 'sse' });
  const servers = [
    listing('taken', 'https://mcp.example.org/', 'io.github.someone/ledgerly'),
    listing('own', 'https://mcp.ledgerly.com/sse', 'com.ledgerly/mcp'),
    listing('older', 'https://mcp.ledgerly.com/old', 'io.github.someone/ledgerly-old'),
  ];
  const agent = await openAgent({ search: { servers } }, {}, 'Ledgerly');
  expect(agent.question.choices?.map(({ value }) => value)).toEqual(['own', 'taken', 'other']);
  await agent.answer('own');
  expect(agent.posted.at(-1)).toEqual([
    'connect-direct',
    { endpoint: 'https://mcp.ledgerly.com/sse', transport: 'sse', name: 'Ledgerly' },
  ]);
});

test('connecting an offered server elsewhere answers the question, other news of connections does not', async () => {
  const connections: object[] = [{ serverId: 'a', label: 'Notes' }];
  const servers = [found('a', 'Notes', 'official_mcp_registry'), found('b', 'Notes', 'site_documentation')];
  const agent = await openAgent({ search: { servers }, list: { connections } }, {}, 'Notes');
  const hearOfChange = async () => {
    sendPageEvent('connections-changed');
    await vi.advanceTimersByTimeAsync(0);
  };
  await hearOfChange();
  expect(agent.said).toHaveLength(1);
  connections.push({ serverId: 'b', label: 'Notes (example.com)' });
  await hearOfChange();
  expect(agent.said.at(-1)).toBe('Connected Notes (example.com)');
  expect(agent.posted.map(([route]) => route)).not.toContain('connect-direct');
});

test('a website without a server leads on, and an address that is none is asked for again', async () => {
  const saved = { stage: 'discovering_website', url: 'https://example.com/' } as const;
  const agent = await openAgent({ 'discover-domain': { status: 'not_found', servers: [] } }, saved);
  expect(agent.said).toEqual([expect.stringContaining('could not find a published MCP server')]);
  await agent.answer('custom');
  await agent.answer('http://plain');
  expect(agent.question.detail).toMatch(/^Enter a valid HTTPS MCP server URL/);
});

test.for([
  [{ ...WAITING, state: 'connected' }, 'Connected Notes', 'awaiting_login'],
  [{ ...WAITING, state: 'error', error: 'Refused.' }, 'Refused.', 'choose_connection'],
  [{ ...WAITING, attemptId: 'a2' }, 'was replaced', 'choose_connection'],
] as const)(
  'a saved sign-in waits without opening a page, and notices %j',
  async ([status, message, stage]) => {
    const replies = { status: WAITING as object, 'continue-authorization': SIGN_IN };
    const agent = await openAgent(replies, {
      stage: 'awaiting_login',
      label: 'Notes',
      origin: 'https://example.com',
      serverId: 's1',
    });
    await agent.answer('check');
    await agent.answer('check');
    expect([agent.opened, agent.said]).toEqual([0, [expect.stringContaining('still waiting')]]);
    await agent.answer('reopen');
    await agent.answer('check');
    expect(agent.opened).toBe(1);

    replies.status = status;
    await vi.advanceTimersByTimeAsync(2000);
    expect([agent.said.at(-1), agent.state.stage]).toEqual([expect.stringContaining(message), stage]);
  },
);

test.for<AgentState>([
  { stage: 'awaiting_login', label: 'Notes', origin: 'https://example.com', serverId: 's1' },
  { stage: 'website_next_step' },
])('"Finish for now" ends the agent, also for whoever comes back: %j', async (saved) => {
  const agent = await openAgent({ status: WAITING }, saved);
  await agent.answer('done');
  expect(agent.state.stage).toBe('finished');
});
