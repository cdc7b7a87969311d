import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { SiteApi } from '#shared/providers/site-access.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import { SiteApiForm } from './api-form.tsx';

const api: SiteApi = {
  id: 'shop',
  label: 'Shop',
  savePath: '/api/integrations/jira',
  scopeMode: '',
  authType: 'api_key',
  origin: 'https://shop.example',
  credentialStatus: 'missing',
  fields: [{ name: 'apiToken', label: 'Token', type: 'password' }],
};

test('a token typed beside a website is there after a look at another tab, until it is cancelled', async () => {
  const kept = vi.fn((..._: readonly unknown[]): void => {});
  const last = () => (kept.mock.lastCall?.[2] ?? {}) as UnsentFieldTexts;
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: kept,
    readUnsentFields: async () => ({ ok: true, fields: last() }),
  });
  vi.stubGlobal('OrvanApi', { json: async () => ({ guide: { available: false } }) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const open = () => act(() => render(<SiteApiForm api={api} />, document.body));
  const press = (name: string) =>
    act(() => [...document.querySelectorAll('button')].find((one) => one.textContent === name)?.click());
  const token = () => document.querySelector('input');
  await open();
  await press('Connect API');
  await act(() => {
    token()!.value = 'half a token';
    token()!.dispatchEvent(new Event('input', { bubbles: true }));
  });
  // The disk learns neither the token nor the website.
  expect(kept.mock.lastCall?.[1]).toEqual({});

  await act(() => render(null, document.body));
  await open();
  await vi.waitFor(() => expect(token()?.value).toBe('half a token'));
  await press('Cancel');
  await press('Connect API');
  expect(token()?.value).toBe('');
});
