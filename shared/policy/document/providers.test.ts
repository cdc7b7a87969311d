import { expect, test } from 'vitest';

import { validateProviders } from './providers.ts';

const provider = {
  id: 'tracker',
  label: 'Tracker',
  aliases: ['Tracker'],
  endpoint: 'https://mcp.tracker.example/',
  websiteUrl: 'https://tracker.example/',
  readOnlyTools: ['search'],
  financial: false,
};

const discovery = {
  resourceType: 'project',
  tool: 'search',
  readOnly: true,
  arguments: { all: true },
  contextFields: ['id'],
};

test('keeps the reviewed fields of providers and their tools', () => {
  const known = { ...provider, oauth: { adapter: 'github', externalAuthorization: true, scopes: ['repo'] } };
  const { oauth } = known;
  const sent = {
    connectedProviders: [{ ...known, internalNote: 'x', oauth: { ...oauth, clientSecret: 'x' } }],
    providerCapabilityOverrides: [
      {
        endpoint: provider.endpoint,
        capabilities: { resourceDiscovery: { ...discovery, extra: 1 }, extra: 1 },
      },
    ],
  };
  expect(validateProviders(sent)).toStrictEqual({
    connectedProviders: [known],
    providerCapabilityOverrides: [
      { endpoint: provider.endpoint, capabilities: { resourceDiscovery: discovery } },
    ],
  });
});

test('holds them to the rules of the installed policy', () => {
  const twice = { connectedProviders: [provider, provider], providerCapabilityOverrides: [] };
  expect(() => validateProviders(twice)).toThrow('Duplicate connected provider id: tracker');
});
