import { expect, test } from 'vitest';
import type { RoutingPolicy } from '#shared/policy/document/routing.ts';
import { type SkillManifest, validateSkillManifest } from '#shared/skills/skill-manifest.ts';
import { listIntegrationStatus } from './integration-status.ts';
import { createSkillRoutes } from './skill-route.ts';

const labels: Record<string, string> = { jira: 'Jira', notes: 'Notes', browser: 'Browser session' };
const labelForService = (service: unknown) => labels[String(service)] ?? String(service);

function skill(fields: Partial<SkillManifest>): SkillManifest {
  return validateSkillManifest({
    id: 'notes.read',
    name: 'Read notes',
    action: 'read_notes',
    provider: 'notes',
    risk: 'read_only',
    domains: ['notes.example'],
    executionPreference: ['api', 'browser'],
    ...fields,
  });
}

interface Situation {
  readonly secret?: 'present' | 'unreadable';
  readonly connection?: 'connected' | 'missing' | 'unknown';
  readonly skillRouteOrder?: RoutingPolicy['skillRouteOrder'];
  readonly googleDisabled?: boolean;
}

function open({ secret, connection = 'missing', skillRouteOrder, googleDisabled = false }: Situation = {}) {
  const credentials = {
    getCredential: async () => (secret === 'present' ? {} : null),
    hasCredential: async () => secret === 'present',
    getCredentialHealth: () =>
      secret === 'unreadable' ? ('reconnect_required' as const) : ('available' as const),
  };
  const resolveSkillRoute = createSkillRoutes({
    credentials,
    connections: {
      discoverProviderConnection: async (id) =>
        connection !== 'missing' && id === 'atlassian' ? { id, label: 'Atlassian' } : null,
      async getProviderConnectionStatus() {
        if (connection === 'unknown') throw new Error('No answer');
        return { connected: true };
      },
    },
    executionRouting: {
      requireRoutingPolicy: () => ({
        genericRouteOrder: ['browser'],
        skillRouteOrder: skillRouteOrder ?? ['mcp', 'api', 'browser'],
      }),
    },
    labelForService,
    googleWorkspaceApisDisabled: () => googleDisabled,
  });
  return { credentials, resolveSkillRoute };
}

const jira = { provider: 'jira', action: 'jira_issue_lookup', executionPreference: ['mcp'] } as const;
const onlyApi = { executionPreference: ['api'] } as const;
const google = { api: { credentialService: 'google_workspace' } };

test.each<[string, Partial<SkillManifest>, Situation, string, string]>([
  ['with its secret', {}, { secret: 'present' }, 'api', 'Using Notes API.'],
  ['without it', {}, {}, 'browser', 'Notes API is not configured. Using the signed-in browser session.'],
  [
    'with a lost secret',
    {},
    { secret: 'unreadable' },
    'browser',
    'Reconnect Notes to use its API. Using the signed-in browser session for now.',
  ],
  [
    'that has only an API',
    onlyApi,
    {},
    'setup_required',
    'Connect Notes API credentials in Connections before running this skill.',
  ],
  [
    'that has only an API, and lost its secret',
    onlyApi,
    { secret: 'unreadable' },
    'setup_required',
    'Reconnect Notes because the saved credentials can no longer be unlocked.',
  ],
  [
    'whose only way is closed',
    onlyApi,
    { skillRouteOrder: ['browser'] },
    'unsupported',
    'This skill does not have an executable route yet.',
  ],
  [
    'of a profile without Google',
    google,
    { googleDisabled: true, secret: 'present' },
    'browser',
    'Using the signed-in browser session.',
  ],
  ['of a connected app', jira, { connection: 'connected' }, 'mcp', 'Using the connected Jira MCP agent.'],
  [
    'of an app to connect',
    jira,
    {},
    'setup_required',
    'Connect the Jira MCP agent in Apps before running this skill.',
  ],
  [
    'of an app that does not answer',
    jira,
    { connection: 'unknown' },
    'setup_required',
    'Connect the Jira MCP agent in Apps and grant permission before running this skill.',
  ],
  [
    'that the app has no tool for',
    { ...jira, action: 'create_jira_issue' },
    { connection: 'connected' },
    'unsupported',
    'This skill does not have an executable route yet.',
  ],
  ['of the service', { ...onlyApi, provider: 'orvan_broker' }, {}, 'api', 'Using hosted Orvanta access.'],
  [
    'that publishes',
    { action: 'publish_wordpress_document' },
    {},
    'api',
    'Local content and the selected publishing connection are checked when this step runs.',
  ],
])('a skill %s', async (_, fields, situation, route, message) => {
  expect(await open(situation).resolveSkillRoute(skill(fields))).toMatchObject({ route, message });
});

test('each provider has one row, with the best that can be done there', async () => {
  const rows = await listIntegrationStatus({
    ...open(),
    labelForService,
    loadSkills: async () => [
      skill({}),
      skill({ id: 'notes.write', ...onlyApi, domains: ['notes.example', 'my.notes.example'] }),
      skill({ id: 'page', provider: null, executionPreference: ['browser'] }),
    ],
    activeIntegrations: () => [
      { provider: 'notes', label: 'Notes again', domains: [] },
      { provider: 'chat', label: 'Chat', domains: ['chat.example'], credentialService: 'chat' },
    ],
  });
  expect(rows).toMatchObject([
    {
      provider: 'browser',
      label: 'Browser session',
      connected: true,
      route: 'browser',
      requiresSetup: false,
    },
    { provider: 'chat', connected: false, route: 'setup_required', credentialStatus: 'missing' },
    {
      provider: 'notes',
      connected: true,
      route: 'browser',
      requiresSetup: true,
      domains: ['notes.example', 'my.notes.example'],
      skills: [{ route: 'browser' }, { id: 'notes.write', route: 'setup_required' }],
    },
  ]);
});
