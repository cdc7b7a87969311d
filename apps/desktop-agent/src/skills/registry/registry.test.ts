import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import { validateSkillManifest } from '#shared/skills/skill-manifest.ts';
import { packageOf } from '../../../../../services/hosted/skills/packages.ts';
import { nativeSkills } from '../../../../../services/hosted/skills/skills.ts';
import { openTestRuntime } from '../../testing/open-test-runtime.ts';
import { supportedHostedSkill, validateLocalManifest } from './skill-rules.ts';

const opener = {
  id: 'shop.open',
  name: 'Open the shop',
  action: 'open_url',
  risk: 'navigation',
  executionPreference: ['browser'],
};

async function openRegistry() {
  const runtime = await openTestRuntime();
  await runtime.services.hostedServices.requestAccess();
  const { loadSkills } = runtime.services.areas.skills;
  return { ...runtime, find: async (wanted: string) => (await loadSkills()).find(({ id }) => id === wanted) };
}

test('the service’s skills are admitted as they are, and none that reaches beyond its contract', () => {
  const admits = (skill: unknown) =>
    supportedHostedSkill(validateSkillManifest(skill), 'desktop-1.0.0') !== null;
  expect(nativeSkills.filter((skill) => !admits(skill))).toEqual([]);
  const changing = nativeSkills.filter(({ risk }) => risk === 'state_change');
  expect(changing.filter((skill) => admits({ ...skill, risk: 'read_only' }))).toEqual([]);
  const create = nativeSkills.find(({ id }) => id === 'jira.issue.create');
  const changes = [
    { id: 'jira.other' },
    { action: 'jira_user_remove' },
    { provider: 'slack' },
    { risk: 'read_only' },
    { executionPreference: ['browser'] },
    { api: { credentialService: 'google_workspace' } },
    { runtimeCompatibility: { min: '9.0.0' } },
  ];
  expect(changes.filter((change) => admits({ ...create, ...change }))).toEqual([]);
});

test.each([
  [{ name: ' ' }, 'missing name'],
  [{ action: 'send_email' }, 'navigation cannot weaken send_email below state_change'],
  [{ executionPreference: ['shell'] }, 'unsupported execution route shell'],
  [
    { inputSchema: { type: 'object', required: [1] } },
    'inputSchema.required must be an array of field names',
  ],
])('a local manifest with %j is refused', (change, fault) => {
  expect(() => validateLocalManifest({ ...opener, ...change }, 'a.json')).toThrow(
    `Invalid skill manifest a.json: ${fault}.`,
  );
});

test('a local skill takes the place of a hosted one, whatever empty folders lie beside it', async () => {
  const { post, find, rootDir } = await openRegistry();
  const source = join(rootDir, 'source');
  await mkdir(join(source, 'fixtures'), { recursive: true });
  await mkdir(join(rootDir, 'data', 'local-skills', 'abandoned'), { recursive: true });
  await writeFile(join(source, 'skill.json'), JSON.stringify({ ...opener, id: 'gmail.send' }));
  await writeFile(join(source, 'fixtures', 'one.json'), '{"command":"Open it"}');
  expect((await post('/api/skills/install', { path: source })).body).toMatchObject({
    installDir: join(rootDir, 'data', 'local-skills', 'gmail-send'),
    fixtures: [{ file: 'one.json', command: 'Open it', expectedAction: null }],
  });
  expect(await find('gmail.send')).toMatchObject({ source: 'local', action: 'open_url' });
  expect(await post('/api/skills/install', { path: join(source, 'none') })).toMatchObject({ status: 400 });
});

test('a package that is changed by one byte, on its way or on the disk, does not run', async () => {
  const { post, find, rootDir, service, services } = await openRegistry();
  service.areas.skills.publishPackage(packageOf(opener));
  service.interfere('/automation/v1/skill-catalog/packages/shop.open', {
    reply: (reply) => ({
      ...reply,
      body: JSON.parse(JSON.stringify(reply.body).replace('the shop', 'the ship')),
    }),
  });
  expect((await post('/api/skills/install-catalog', opener)).body.error).toBe(
    'Skill package signature is invalid.',
  );
  expect(await services.areas.skills.ensureCatalogSkill('open_url')).toMatchObject({
    skill: { source: 'catalog' },
  });

  const steps = [{ id: 'open', skillId: opener.id, inputs: {} }];
  const { workflow } = (
    await post('/api/workflows', { name: 'Shop', command: 'Shop', domain: 'local', steps })
  ).body;
  await mkdir(join(rootDir, 'data', 'installed-skill-packages', 'abandoned'));
  for (const name of ['SKILL.md', 'orvanta.json', 'package.json']) {
    const file = join(rootDir, 'data', 'installed-skill-packages', 'shop-open', name);
    const signed = await readFile(file, 'utf8');
    await writeFile(file, signed.replace('the shop', 'the ship'));
    expect(await find(opener.id), name).toBeUndefined();
    const { body } = await post('/api/workflows/run', { id: (workflow as JsonRecord).id });
    expect(JSON.stringify(body)).toContain('shop.open is not installed');
    await writeFile(file, signed);
    expect(await find(opener.id)).toBeDefined();
  }
});

test('a signed package cannot widen what the desktop does', async () => {
  const { post, service } = await openRegistry();
  const cases: [JsonRecord & { id: unknown }, number, string][] = [
    [{ ...packageOf(opener), publisher: 'somebody' }, 400, 'publisher is not trusted'],
    [{ ...packageOf(opener), runtimeCompatibility: { min: '99.0.0' } }, 409, 'newer desktop version'],
    [packageOf({ ...opener, id: 'gmail.send' }), 400, 'cannot replace a bundled skill'],
    [packageOf({ ...opener, action: 'workspace_agent' }), 409, 'desktop executor update'],
    [packageOf({ ...opener, risk: 'read_only' }), 400, 'cannot weaken'],
    [packageOf({ ...opener, action: 'sandboxed_browser_steps' }), 400, 'cannot weaken'],
  ];
  for (const [source, status, error] of cases) {
    service.areas.skills.publishPackage(source);
    const reply = await post('/api/skills/install-catalog', { id: source.id });
    expect(reply).toMatchObject({ status, body: { error: expect.stringContaining(error) } });
  }
});

test('a reviewed server of the catalog becomes a provider when somebody asks for it', async () => {
  const { service, services } = await openRegistry();
  const endpoint = 'https://mcp.notes.example/mcp';
  service.areas.skills.publishPackage(packageOf({ id: 'notes', label: 'Good Notes', endpoint }));
  const { ensureCatalogProvider } = services.areas.skills;
  expect(await ensureCatalogProvider('good notes', { installedOnly: true })).toBeNull();
  const provider = await services.areas.providers.directory.discoverProviderConnection('Good Notes');
  expect(provider).toMatchObject({ endpoint, source: 'downloaded_orvan_reviewed' });
  expect(await ensureCatalogProvider('good notes', { installedOnly: true })).toMatchObject({
    packageId: 'notes',
  });
});
