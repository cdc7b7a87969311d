import { render } from 'preact';
import { act } from 'preact/test-utils';
import { beforeEach, expect, test, vi } from 'vitest';

import type { WritingSettingsView } from '#shared/writing/contract.ts';
import { WritingAgentPanel, type WritingSettingsBridge } from './writing-agent-panel.tsx';

const NEW: WritingSettingsView = {
  enabled: false,
  aiWriteEnabled: false,
  languageVariant: 'en-US',
  checkInPrivateBrowsing: false,
  siteScope: 'all',
  excludedSites: [],
  selectedSites: [],
  sensitiveFieldProtection: 'always_on',
};

beforeEach(() => document.body.replaceChildren(document.createElement('main')));

const find = <Found extends HTMLElement>(selector: string) =>
  document.querySelector<Found>(selector) as Found;

async function open(start: Partial<WritingSettingsView>) {
  let settings = { ...NEW, ...start };
  const bridge = {
    getWritingAgent: async () => settings,
    updateWritingAgent: vi.fn(async (patch) => {
      settings = { ...settings, ...patch, ...('enabled' in patch && { aiWriteEnabled: patch.enabled }) };
      return settings;
    }),
    setWritingSite: vi.fn(async ({ site }) => {
      if (!site.includes('.')) throw new Error('No website');
      settings = { ...settings, selectedSites: [...settings.selectedSites, site] };
      return settings;
    }),
  } satisfies WritingSettingsBridge;
  await act(() =>
    render(<WritingAgentPanel bridge={bridge} renderHeader={(control) => control} />, find('main')),
  );
  await vi.waitFor(() => expect(find('select')).toBeTruthy());
  return bridge;
}

/** One change is saved at a time. */
const saved = () => vi.waitFor(() => expect(find('.writing-agent').getAttribute('aria-busy')).toBe('false'));

async function choose(label: string, value: string): Promise<void> {
  const select = find<HTMLSelectElement>(`[aria-label="${label}"]`);
  select.value = value;
  await act(() => void select.dispatchEvent(new Event('change', { bubbles: true })));
  await saved();
}

test('the language waits for the agent, and sites can be chosen without it', async () => {
  const bridge = await open({ excludedSites: ['bank.example'] });
  expect(find<HTMLSelectElement>('[aria-label="Language variant"]').disabled).toBe(true);
  expect(find('summary').textContent).toBe('Exclude websites (1)');
  await act(() => find('[role="switch"]').click());
  await saved();
  await choose('Language variant', 'en-GB');
  await choose('Show AI Write on', 'selected');
  expect(bridge.updateWritingAgent.mock.calls).toEqual([
    [{ enabled: true }],
    [{ languageVariant: 'en-GB' }],
    [{ siteScope: 'selected' }],
  ]);
  expect(document.body.textContent).toContain('AI Write is hidden on all websites.');
  expect(find('[aria-label="Excluded websites"]').textContent).toContain('bank.example');
});

test('a site that the host refuses stays to be corrected', async () => {
  await open({ siteScope: 'selected' });
  async function add(site: string): Promise<string> {
    const field = find<HTMLInputElement>('[aria-label="Add a website to include"]');
    await act(() => {
      field.value = site;
      field.dispatchEvent(new Event('input', { bubbles: true }));
    });
    await act(() => field.form?.requestSubmit());
    await saved();
    return field.value;
  }
  expect(await add('news')).toBe('news');
  expect(find('[role="alert"]').textContent).toContain("Couldn't update this website list.");
  await add('news.example');
  await vi.waitFor(() =>
    expect(find<HTMLInputElement>('[aria-label="Add a website to include"]').value).toBe(''),
  );
  expect(document.querySelector('[role="alert"]')).toBeNull();
  expect(find('[aria-label="Selected websites"]').textContent).toContain('news.example');
});
