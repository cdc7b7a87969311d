import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { PageView } from '#shell/types/index.ts';
import type { WritingSender, WritingSenderFacts } from '../contract.ts';
import { createInputGate } from './input-gate.ts';
import { createWritingControls } from './writing-controls.ts';
import { createWritingPolicy } from './writing-policy.ts';
import { createSettingsFile, createWritingSettings } from './writing-settings.ts';

const field = { tag: 'textarea' };
const page = 'https://mail.example/compose';

function open(stored: object = { enabled: true, aiWriteEnabled: true }) {
  let saved: unknown = stored;
  const settings = createWritingSettings({ load: () => saved, save: (value) => (saved = value) });
  const facts: Record<string, unknown> = {
    profileId: 'ada',
    incognito: false,
    topUrl: page,
    protectedDocument: false,
  };
  let time = 0;
  const context = () => facts as unknown as WritingSenderFacts;
  const policy = createWritingPolicy({ settings, context, now: () => time });
  const sender = (frameUrl = page, viewId = 1) =>
    ({
      view: { id: viewId, state: { closed: false } },
      frame: { url: frameUrl, parent: { url: page } },
    }) as unknown as WritingSender;
  return { settings, facts, policy, sender, pass: (ms: number) => (time += ms), saved: () => saved };
}

test.each<[string, object, Partial<WritingSenderFacts>, string, string]>([
  ['switched off', {}, {}, page, 'agent_disabled'],
  ['not on the web', { enabled: true }, { topUrl: 'file:///a.html' }, page, 'unsupported_page'],
  ['where somebody signs in', { enabled: true }, { protectedDocument: true }, page, 'protected_document'],
  ['in a private tab', { enabled: true }, { incognito: true }, page, 'private_session'],
  [
    'in a frame of an excluded site',
    { enabled: true, sites: { excluded: ['ads.example'] } },
    {},
    'https://a.ads.example/',
    'site_excluded',
  ],
  ['without AI Write', { enabled: true }, {}, page, 'setup_required'],
  [
    'in a frame of another site',
    { enabled: true, aiWriteEnabled: true },
    {},
    'https://b.example/',
    'unavailable',
  ],
  [
    'in a private tab that may be checked',
    { enabled: true, aiWriteEnabled: true, checkInPrivateBrowsing: true },
    { incognito: true },
    page,
    'unavailable',
  ],
  ['in one of the UI’s composers, whatever the settings', {}, { firstParty: true }, page, 'available'],
  [
    'in a blank frame, as editors have them',
    { enabled: true, aiWriteEnabled: true },
    {},
    'about:srcdoc',
    'available',
  ],
  ['everywhere else', { enabled: true, aiWriteEnabled: true }, {}, page, 'available'],
])('a field %s', (_, stored, facts, frameUrl, answer) => {
  const opened = open(stored);
  Object.assign(opened.facts, facts);
  const decision = opened.policy.checkField(opened.sender(frameUrl), field);
  expect(decision.allowed ? decision.aiWrite : decision.reason).toBe(answer);
});

test('a grant is good for one try, for what it was given for, and not for long', () => {
  const { policy, sender, settings, pass } = open();
  const grantFor = (editorId = 'a') => policy.issueGrantForSender(sender(), editorId) ?? '';
  const use = (grant: string, from = sender(), text = 'Hello') => {
    const decision = policy.authorizeRewrite(from, { field, text, editorId: 'a', grant });
    return decision.allowed ? 'allowed' : decision.reason;
  };
  const refused = 'interaction_not_authorized';

  const grant = grantFor();
  expect([use(grant), use(grant)]).toEqual(['allowed', refused]);
  expect(use(grantFor('b'))).toBe(refused);
  const misused = grantFor();
  expect([use(misused, sender(page, 2)), use(misused)]).toEqual([refused, refused]);
  const kept = grantFor();
  expect([use(kept, sender(), 'Pay with 4111 1111 1111 1111'), use(kept)]).toEqual([
    'secret_material',
    'allowed',
  ]);

  const old = grantFor();
  pass(60_000);
  expect(use(old)).toBe(refused);
  const earlier = grantFor();
  settings.update({ languageVariant: 'en-GB' });
  expect(use(earlier)).toBe(refused);

  const many = Array.from({ length: 33 }, () => policy.issueGrantForSender(sender(), 'a'));
  expect(many.filter(Boolean)).toHaveLength(32);
  policy.revokeGrantsFor(1);
  expect(grantFor()).not.toBe('');
});

test('a decision ends with the settings or the profile that it was made under', () => {
  const { policy, sender, settings, facts } = open();
  const decide = () => policy.checkField(sender(), field);
  const first = decide();
  expect(policy.stillCurrent(first, sender())).toBe(true);
  settings.update({});
  expect(policy.stillCurrent(first, sender())).toBe(false);
  const second = decide();
  facts.profileId = 'bob';
  expect(policy.stillCurrent(second, sender())).toBe(false);
});

test('stored settings that make no sense count as never set', () => {
  const { settings, saved } = open({
    enabled: 'true',
    languageVariant: 'nl',
    extra: 1,
    sites: { scope: 'some', excluded: ['News.example', 'news.example', 'news.example:80', 'intranet', 7] },
  });
  expect(settings.get()).toMatchObject({ enabled: false, languageVariant: 'en-US' });
  expect(settings.get().sites).toEqual({ scope: 'all', excluded: ['news.example'], selected: [] });
  settings.update({});
  expect(saved()).not.toHaveProperty('extra');
});

test('an excluded site stays excluded however it is chosen, and a full list says so', () => {
  const { settings } = open();
  const controls = createWritingControls(() => settings);
  controls.update({ siteScope: 'selected' });
  expect(settings.siteAllowed('https://a.news.example/')).toBe(false);
  controls.setSite({ list: 'selected', site: 'https://a.news.example/today', present: true });
  expect(settings.siteAllowed('https://a.news.example:8080/')).toBe(true);
  controls.setSite({ list: 'excluded', site: 'news.example', present: true });
  expect(settings.siteAllowed('https://a.news.example/')).toBe(false);

  const full = open({ sites: { excluded: Array.from({ length: 500 }, (_, n) => `a${n}.example`) } });
  const crowded = createWritingControls(() => full.settings);
  const add = (site: string) => () => crowded.setSite({ list: 'excluded', site, present: true });
  expect(add('more.example')).toThrow('This list is full.');
  expect(full.settings.revision()).toBe(0);
  expect(add('a7.example')().excludedSites).toHaveLength(500);
  expect(add('no site')).toThrow('Enter a website');
});

test.each([{}, { enabled: 'true' }, { languageVariant: 'nl' }, { other: true }, null])(
  'refuses the change %j',
  (patch) => {
    const { settings } = open();
    expect(() => createWritingControls(() => settings).update(patch as object)).toThrow('Invalid writing');
    expect(settings.revision()).toBe(0);
  },
);

test('the main switch takes AI Write along, and what cannot be saved does not count', () => {
  const folder = mkdtempSync(join(tmpdir(), 'writing-settings-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'writing-agent.json');
  const start = (file = path) => createWritingSettings(createSettingsFile(file));
  const settings = start();
  createWritingControls(() => settings).update({ enabled: true, aiWriteEnabled: false });
  expect(start().get()).toMatchObject({ enabled: true, aiWriteEnabled: true });

  writeFileSync(path, '{"enabled":true,"sites":{"excl');
  start().update({ enabled: true });
  const aside = readdirSync(folder).find((name) => name.includes('.corrupt-')) ?? '';
  expect(readFileSync(join(folder, aside), 'utf8')).toContain('"sites"');

  // A folder in its place can neither be read nor replaced.
  const unreadable = start(folder);
  expect(() => createWritingControls(() => unreadable).update({ enabled: true })).toThrow(
    'Could not save writing preferences.',
  );
  expect(unreadable.get().enabled).toBe(false);
});

test('a press counts for three seconds, and for one request', () => {
  let time = 10_000;
  const listeners = new Map<string, () => void>();
  const view = { id: 7, on: (name: string, listener: () => void) => listeners.set(name, listener) };
  const gate = createInputGate({ now: () => time });
  gate.observe(view as unknown as PageView);
  const press = () => listeners.get('pressed')?.();

  expect(gate.consume(7)).toBe(false);
  press();
  time += 3000;
  expect([gate.recent(7), gate.consume(7), gate.consume(7)]).toEqual([true, true, false]);
  press();
  time += 3001;
  expect(gate.recent(7)).toBe(false);
  press();
  time -= 1;
  expect(gate.recent(7)).toBe(false);
  press();
  listeners.get('closed')?.();
  expect(gate.recent(7)).toBe(false);
});
