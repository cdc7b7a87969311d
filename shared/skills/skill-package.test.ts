import { generateKeyPairSync, sign, verify } from 'node:crypto';

import { expect, test } from 'vitest';

import {
  canonicalSkillPackage,
  validateSkillPackage,
  validateSkillPackageEnvelope,
} from './skill-package.ts';
import { createAgentSkillDocument } from './write-agent-skill-document.ts';

const manifest = {
  id: 'orvanta.mail_send',
  name: 'Send mail',
  action: 'send_email',
  provider: 'gmail',
  risk: 'state_change',
  executionPreference: ['api', 'browser'],
  domains: ['mail.google.com'],
  priority: 5,
};
const skillPackage = {
  schemaVersion: 2,
  id: manifest.id,
  version: 3,
  kind: 'skill_manifest',
  name: 'Send mail',
  publisher: 'orvanta',
  publishedAt: '2026-01-01T09:30:00.000Z',
  runtimeCompatibility: { min: 'desktop-1.0.0' },
  discovery: { actions: ['send_email'], providers: [], aliases: ['Write an email'] },
  manifest,
  agentSkill: { document: createAgentSkillDocument(manifest) },
};
const discovery = {
  resourceType: 'site',
  tool: 'list_sites',
  readOnly: true,
  arguments: { limit: 5 },
  contextFields: ['site.id'],
};
const server = {
  id: 'example',
  label: 'Example',
  endpoint: 'https://mcp.example.com/sse',
  websiteUrl: null,
  setupTool: null,
  readOnlyTools: ['list_sites'],
  reviewedCapabilities: { resourceDiscovery: discovery },
  financial: false,
};
const { agentSkill, ...serverPackage } = { ...skillPackage, kind: 'remote_mcp', manifest: server };

test('keeps a package that is in order as it is, for good', () => {
  for (const value of [skillPackage, serverPackage]) expect(validateSkillPackage(value)).toEqual(value);
  const accepted = validateSkillPackage(skillPackage);
  expect(() => Object.assign(accepted.manifest, { risk: 'read_only' })).toThrow(TypeError);
  expect(Object.isFrozen(skillPackage.manifest)).toBe(false);
});

test('signs the normalised package, whatever was sent', () => {
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const signature = sign(null, Buffer.from(canonicalSkillPackage(skillPackage)), privateKey);
  const verifies = (value: unknown) =>
    verify(null, Buffer.from(canonicalSkillPackage(value)), publicKey, signature);

  const sent = {
    ...skillPackage,
    surprise: 1,
    id: ' Orvanta.Mail_Send ',
    version: '3',
    discovery: { ...skillPackage.discovery, actions: ['Send_Email', 'send_email'] },
    manifest: {
      ...manifest,
      domains: ['WWW.mail.google.com '],
      executionPreference: ['api', 'api', 'browser'],
    },
  };
  expect(verifies(sent)).toBe(true);
  expect(verifies({ ...sent, version: 4 })).toBe(false);
  expect(verifies({ ...sent, manifest: { ...manifest, priority: 6 } })).toBe(false);
  expect(verifies({ ...sent, manifest: { ...manifest, executionPreference: ['browser', 'api'] } })).toBe(
    false,
  );
  const document = agentSkill.document.replace('# Send', '# send');
  expect(verifies({ ...sent, agentSkill: { document } })).toBe(false);
});

test('strips the address of a server, and drops what says nothing', () => {
  const endpoint = 'https://me:secret@MCP.example.com:8443/a?b=c#d';
  const resourceDiscovery = { ...discovery, readOnly: false, bindingFields: [], more: 1 };
  const reviewed = { ...server, endpoint, websiteUrl: '', reviewedCapabilities: { resourceDiscovery } };
  expect(validateSkillPackage({ ...serverPackage, manifest: reviewed }).manifest).toStrictEqual({
    ...server,
    endpoint: 'https://mcp.example.com:8443/a?b=c',
  });
});

test.each<[changes: object, message: string]>([
  [{ schemaVersion: '2' }, 'Skill package schema version is unsupported.'],
  [{ id: '.mail' }, 'Skill package id is invalid.'],
  [{ version: 1.5 }, 'Skill package version is invalid.'],
  [{ version: 2 ** 53 }, 'Skill package version is invalid.'],
  [{ kind: 'Remote_mcp' }, 'Skill package kind is unsupported.'],
  [{ publishedAt: '2026-01-01T09:30:00Z' }, 'Skill package publishedAt is invalid.'],
  [{ publishedAt: '2026-02-30T09:30:00.000Z' }, 'Skill package publishedAt is invalid.'],
  [{ runtimeCompatibility: undefined }, 'Skill package runtime compatibility is invalid.'],
  [{ discovery: [] }, 'Skill package discovery metadata is required.'],
  [{ discovery: { actions: ['a'] } }, 'Skill package discovery provider list is invalid.'],
  [{ discovery: { actions: ['a b'] } }, 'Skill package discovery action is invalid.'],
  [
    { discovery: { actions: [], providers: [], aliases: [] } },
    'Skill package must declare discovery metadata.',
  ],
  [{ manifest: null }, 'Skill manifest is invalid.'],
  [{ manifest: { ...manifest, id: 'other' } }, 'Skill package id must match its skill manifest id.'],
  [{ manifest: { ...manifest, risk: 'none' } }, 'Skill risk is invalid.'],
  [{ manifest: { ...manifest, executionPreference: ['API'] } }, 'Skill execution preference is invalid.'],
  [{ manifest: { ...manifest, domains: ['localhost'] } }, 'Skill domain is invalid.'],
  [
    { manifest: { ...manifest, inputSchema: { type: 'object', properties: [] } } },
    'Skill input schema must be an object schema.',
  ],
  [{ agentSkill: { document: ' ' } }, 'Agent Skill document is required.'],
  [{ agentSkill: { document: 'x'.repeat(512 * 1024 + 1) } }, 'Agent Skill document is too large.'],
  [
    { agentSkill: { document: createAgentSkillDocument({ id: 'other' }) } },
    'Agent Skill orvanta.mail_send/SKILL.md name must match its parent directory.',
  ],
  [
    { agentSkill: { document: agentSkill.document.replace('orvanta.json', 'skill.json') } },
    'Agent Skill must reference orvanta.json through metadata.orvanta.manifest.',
  ],
])('refuses skill package %#', (changes, message) => {
  expect(() => validateSkillPackage({ ...skillPackage, ...changes })).toThrow(message);
});

const NO_PUBLIC_HOST = 'Remote MCP endpoint must use a public HTTPS host.';

test.each<[changes: object, message: string]>([
  [{ endpoint: 'mcp.example.com' }, 'Remote MCP endpoint must be a valid HTTPS URL.'],
  [{ endpoint: 'http://mcp.example.com' }, NO_PUBLIC_HOST],
  [{ endpoint: 'https://localhost./' }, NO_PUBLIC_HOST],
  [{ endpoint: 'https://0x7f.1/' }, NO_PUBLIC_HOST],
  [{ endpoint: 'https://[::ffff:127.0.0.1]/' }, NO_PUBLIC_HOST],
  [{ readOnlyTools: [] }, 'Remote MCP resource discovery tool must be reviewed as read-only.'],
  [{ reviewedCapabilities: null }, 'Remote MCP reviewed capabilities are invalid.'],
  [
    { reviewedCapabilities: { resourceDiscovery: { ...discovery, contextFields: [] } } },
    'Remote MCP resource discovery context fields are required.',
  ],
  [
    { reviewedCapabilities: { resourceDiscovery: { ...discovery, bindingFields: ['__proto__'] } } },
    'Remote MCP resource discovery context field is invalid.',
  ],
])('refuses server %#', (changes, message) => {
  const changed = { ...serverPackage, manifest: { ...server, ...changes } };
  expect(() => validateSkillPackage(changed)).toThrow(message);
});

test('takes no document with a server', () => {
  expect(() => validateSkillPackage({ ...serverPackage, agentSkill: null })).toThrow(
    'Remote MCP packages cannot contain an Agent Skill document.',
  );
});

test('holds the envelope to its form', () => {
  const signature = { algorithm: 'Ed25519', value: `${'a'.repeat(86)}==` };
  const envelope = { schemaVersion: 2, package: skillPackage, signature };
  expect(validateSkillPackageEnvelope({ ...envelope, more: 1 })).toEqual(envelope);
  expect(() => validateSkillPackageEnvelope({ ...envelope, schemaVersion: 1, package: null })).toThrow(
    'Skill package envelope is invalid.',
  );
  for (const broken of [null, { ...signature, algorithm: 'none' }, { ...signature, value: '-'.repeat(88) }]) {
    expect(() => validateSkillPackageEnvelope({ ...envelope, signature: broken })).toThrow(
      'Skill package signature is invalid.',
    );
  }
});
