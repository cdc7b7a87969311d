import { expect, onTestFinished, test, vi } from 'vitest';
import { maskMessage, maskSearch } from '#shared/secrets/typed-secrets.ts';

import type { ApiRequest } from '../../../contracts/globals/api.ts';
import type { ComposerAutocompleteSources } from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { createComposerAutocomplete } from './autocomplete.ts';
import { createAutocompleteList } from './autocomplete-list.tsx';

vi.mock('#shared/secrets/typed-secrets.ts', { spy: true });

function openComposer(
  id: string,
  groups: readonly object[],
  sources: Partial<ComposerAutocompleteSources> = {},
) {
  const list = createAutocompleteList();
  const autocomplete = createComposerAutocomplete(
    {
      apiRequest: (async () => Response.json({ ok: true, groups })) as unknown as ApiRequest,
      getCurrentBrowserUrl: () => '',
      getActiveBrowserIncognito: () => false,
      canSearchHomeInput: () => false,
      getHomeNavigationUrl: () => '',
      getHomeAddressSuggestions: async () => [],
      submitHomeInput: () => {},
      ...sources,
    },
    list,
  );
  const field = document.createElement('textarea');
  field.id = id;
  document.body.append(field);
  autocomplete.setupComposerAutocomplete(field);
  field.addEventListener('keydown', autocomplete.handleComposerAutocompleteKeydown);
  field.focus();
  onTestFinished(() => field.remove());
  const type = (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input'));
  };
  return { list, field, type };
}

const report = { id: 'w', name: 'Report expenses', source: 'user' };

test.each([
  ['browser-assistant-command', false],
  ['start-command', true],
])('when the tools of the site on screen change, the list of %s stays open: %s', async (id, stays) => {
  const { list, type } = openComposer(id, [{ workflows: [report] }]);
  type('@report');
  await vi.waitFor(() => expect(list.isOpen()).toBe(true));
  sendPageEvent('mcp-context-change');
  expect(list.isOpen()).toBe(stays);
});

test('an automation is offered as soon as it is saved, and while an agent borrows the keyboard', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const workflows = [report];
  const { list, field, type } = openComposer('start-command', [{ workflows }]);
  type('@report');
  await vi.waitFor(() => expect(list.isOpen()).toBe(true));
  workflows.push({ ...report, id: 'v', name: 'Water plants' });
  vi.setSystemTime(Date.now() + 5000);
  type('@water');
  expect(list.isOpen()).toBe(false);
  await vi.waitFor(() => expect(list.isOpen()).toBe(true));
  for (const type of ['blur', 'focus']) field.dispatchEvent(new FocusEvent(type));
  expect(list.isOpen()).toBe(true);
});

test('a long text on Home is searched for secrets when a website is to get it, and not with every letter', () => {
  const getHomeAddressSuggestions = vi.fn(async () => []);
  const { field, type } = openComposer('start-command', [], {
    canSearchHomeInput: () => true,
    getHomeAddressSuggestions,
  });
  const text = `${'A line of my diary.\n'.repeat(20)}My password is hunter2horse`;
  for (const typed of [text, `${text}.`]) type(typed);
  // Where sites are looked up, the text is searched, too.
  for (const search of [maskMessage, maskSearch, getHomeAddressSuggestions])
    expect(search).not.toHaveBeenCalled();

  for (const key of ['ArrowDown', 'ArrowDown', 'Tab'])
    field.dispatchEvent(new KeyboardEvent('keydown', { key }));
  expect(field.value).toMatch(/^https:.*diary.*password%20is/);
  expect(field.value).not.toContain('hunter2horse');
});
