import { render } from 'preact';
import { act } from 'preact/test-utils';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CookieControlsPatch, CookieControlsSettings } from '#shared/privacy/cookie-settings.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { CookieAgentPanel } from './cookie-agent-panel.tsx';
import { createCookieControlsStore } from './cookie-controls-store.ts';

const OFF: CookieControlsSettings = {
  version: 1,
  enabled: false,
  notify: true,
  insights: true,
  consent: { answer: 'off', policy: '', sites: { 'z.example': 'approve', 'a.example': 'reject' } },
  blockCookies: { enabled: false, keepNecessary: true, allowedSites: ['bank.example'] },
};

beforeEach(() => document.body.replaceChildren(document.createElement('main')));
afterEach(() => vi.unstubAllGlobals());

/** The panel with a host that keeps what it is told, up to `most` exceptions. */
async function open(start = OFF, { most = 500 } = {}) {
  let settings = start;
  const updateCookieControls = vi.fn(async (patch: CookieControlsPatch) => {
    settings = {
      ...settings,
      ...patch,
      consent: { ...settings.consent, ...patch.consent },
      blockCookies: { ...settings.blockCookies, ...patch.blockCookies },
    };
    settings.blockCookies.allowedSites = settings.blockCookies.allowedSites.slice(0, most);
    return settings;
  });
  const store = createCookieControlsStore({
    bridge: {
      getCookieControls: async () => settings,
      getCookieAgentHistory: async () => [{ host: 'news.example', answer: 'hidden', handledAt: 1 }],
      updateCookieControls,
    },
    apiRequest: (async (_: string, { method = 'GET' } = {}) =>
      Response.json({ ok: true, enabled: method === 'POST' })) as ApiRequest,
  });
  await act(() =>
    render(<CookieAgentPanel store={store} renderHeader={(control) => control} />, find('main')),
  );
  await vi.waitFor(() => expect(find('fieldset')).toBeTruthy());
  return { store, updateCookieControls };
}

const find = <Found extends HTMLElement>(selector: string) =>
  document.querySelector<Found>(selector) as Found;
const button = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent === text) as HTMLButtonElement;

async function add(label: string, site: string): Promise<void> {
  const field = find<HTMLInputElement>(`[aria-label="${label}"]`);
  await act(() => {
    field.value = site;
    field.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await act(() => field.form?.requestSubmit());
}

test('the agent is introduced while it is off, and turned on with one press', async () => {
  const { updateCookieControls } = await open();
  expect(find<HTMLFieldSetElement>('[aria-label="Cookie agent settings"]').disabled).toBe(true);
  expect(find('[aria-label="Show website privacy insights"]').matches(':enabled')).toBe(true);
  await act(() => button('Enable Cookie Agent').click());
  await vi.waitFor(() => expect(updateCookieControls.mock.calls).toEqual([[{ enabled: true }]]));
  // Banners need AI, which needs the person's permission first.
  await vi.waitFor(() => expect(button('Allow access')).toBeTruthy());
  await act(() => button('Allow access').click());
  await vi.waitFor(() => expect(button('Allow access')).toBeUndefined());
});

test('typed sites are kept by their host, one after the other, and no other text is sent', async () => {
  const { store, updateCookieControls } = await open({ ...OFF, enabled: true });
  await Promise.all([
    store.allowCookiesFor('Shop.Example.'),
    store.allowCookiesFor('https://news.example/a'),
  ]);
  expect(store.snapshot().settings?.blockCookies.allowedSites).toEqual([
    'bank.example',
    'shop.example',
    'news.example',
  ]);
  updateCookieControls.mockClear();
  await add('Site to allow', 'intranet');
  expect(updateCookieControls).not.toHaveBeenCalled();
  expect(find('[role="status"]').textContent).toBe('Enter a website address, like example.com.');
  expect(find<HTMLInputElement>('[aria-label="Site to allow"]').value).toBe('intranet');

  await add('Site for a rule', 'm.example');
  const rules = () =>
    [...document.querySelectorAll('[aria-label="Site rules"] li > span:first-child')].map(
      ({ textContent }) => textContent,
    );
  await vi.waitFor(() => expect(rules()).toEqual(['a.example', 'm.example', 'z.example']));
});

test('a site that no longer fits is not said to be saved', async () => {
  const { store } = await open({ ...OFF, enabled: true }, { most: 1 });
  expect(await store.allowCookiesFor('shop.example')).toBe(false);
  expect(store.snapshot().notice).toBe("Couldn't save that change. Try again.");
});

test('a policy that was not saved is there when the panel is shown again', async () => {
  const { store, updateCookieControls } = await open({ ...OFF, enabled: true });
  const policy = () => find<HTMLTextAreaElement>('[aria-label="Custom policy"]');
  await act(() => {
    policy().value = 'Reject all.';
    policy().dispatchEvent(new Event('input', { bubbles: true }));
  });
  act(() => render(null, find('main')));
  await act(() =>
    render(<CookieAgentPanel store={store} renderHeader={(control) => control} />, find('main')),
  );
  expect(policy().value).toBe('Reject all.');
  await act(() => button('Save policy').click());
  const saved = [{ consent: { policy: 'Reject all.' } }];
  await vi.waitFor(() => expect(updateCookieControls.mock.lastCall).toEqual(saved));
});

test('a policy that was changed elsewhere meanwhile is shown before this one replaces it', async () => {
  const { store, updateCookieControls } = await open({ ...OFF, enabled: true });
  const policy = () => find<HTMLTextAreaElement>('[aria-label="Custom policy"]');
  const write = (text: string) =>
    act(() => {
      policy().value = text;
      policy().dispatchEvent(new Event('input', { bubbles: true }));
    });
  const saved = () => updateCookieControls.mock.lastCall;
  await write('Reject all.');
  await updateCookieControls({ consent: { policy: 'Accept on banks.' } });
  await act(() => button('Save policy').click());
  await vi.waitFor(() => expect(find('[role="status"]')?.textContent).toContain('“Accept on banks.”'));
  expect([policy().value, saved()]).toEqual(['Reject all.', [{ consent: { policy: 'Accept on banks.' } }]]);
  await act(() => button('Save policy').click());
  await vi.waitFor(() => expect(saved()).toEqual([{ consent: { policy: 'Reject all.' } }]));
  expect(find('[role="status"]')).toBeNull();

  await write('Reject some.');
  await updateCookieControls({ consent: { policy: 'Accept all.' } });
  await act(() => void store.setPolicy('Reject some.'));
  await vi.waitFor(() => expect(button('Keep the saved one')).toBeTruthy());
  await act(() => button('Keep the saved one').click());
  expect(policy().value).toBe('Accept all.');
});

test('what was changed in another window stays when the panel saves a rule', async () => {
  const { store, updateCookieControls } = await open({ ...OFF, enabled: true });
  await updateCookieControls({ consent: { sites: { 'c.example': 'approve' } } });
  await store.addSiteRule('d.example', 'reject');
  const sites = { 'c.example': 'approve', 'd.example': 'reject' };
  expect(store.snapshot().settings?.consent).toMatchObject({ sites });
});

test('a rule that is half-written is there again after a restart', async () => {
  const kept = new Map<string, UnsentFieldTexts>();
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (form: string, fields: UnsentFieldTexts) => kept.set(form, fields),
    readUnsentFields: async (form: string) => ({ ok: true, fields: kept.get(form) ?? {} }),
  });
  await open({ ...OFF, enabled: true });
  const answer = () => find<HTMLSelectElement>('[aria-label="Response for this site"]');
  const site = () => find<HTMLInputElement>('[aria-label="Site for a rule"]');
  await act(() => {
    answer().value = 'approve';
    answer().dispatchEvent(new Event('change', { bubbles: true }));
    site().value = 'shop.example';
    site().dispatchEvent(new Event('input', { bubbles: true }));
  });
  await act(() => render(null, find('main')));
  const { store, updateCookieControls } = await open({ ...OFF, enabled: true });
  await act(() => void store.setActive(true));
  await vi.waitFor(() => expect([site().value, answer().value]).toEqual(['shop.example', 'approve']));
  await act(() => site().form?.requestSubmit());
  const sent = () => updateCookieControls.mock.lastCall?.[0].consent?.sites;
  await vi.waitFor(() => expect(sent()).toMatchObject({ 'shop.example': 'approve' }));
  expect(site().value).toBe('');
});

test('a policy that has gone to another window with its tab is no longer written here', async () => {
  let kept: UnsentFieldTexts | undefined;
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields(form: string, fields: UnsentFieldTexts) {
      if (form === 'cookie-policy') kept = fields;
    },
    readUnsentFields: async () => ({ ok: kept !== undefined, fields: kept }),
  });
  const { store } = await open({ ...OFF, enabled: true });
  store.writePolicy('Reject all.');
  await store.reload();
  await vi.waitFor(() => expect(store.snapshot().policyDraft).toBe('Reject all.'));
  kept = {};
  await store.reload();
  await vi.waitFor(() => expect(store.snapshot().policyDraft).toBeNull());
});
