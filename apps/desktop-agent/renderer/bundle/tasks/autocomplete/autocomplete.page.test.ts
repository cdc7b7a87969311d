import { expect, test, vi } from 'vitest';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { createComposerAutocomplete } from './autocomplete.ts';
import { createAutocompleteList } from './autocomplete-list.tsx';

test.each([
  ['browser-assistant-command', false],
  ['start-command', true],
])('when the tools of the site on screen change, the list of %s stays open: %s', async (id, stays) => {
  const groups = [{ workflows: [{ id: 'w', name: 'Report expenses', source: 'user' }] }];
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
    },
    list,
  );
  const field = document.createElement('textarea');
  field.id = id;
  document.body.append(field);
  autocomplete.setupComposerAutocomplete(field);
  field.focus();
  field.value = '@report';
  field.dispatchEvent(new Event('input'));
  await vi.waitFor(() => expect(list.isOpen()).toBe(true));
  sendPageEvent('mcp-context-change');
  expect(list.isOpen()).toBe(stays);
  field.remove();
});
