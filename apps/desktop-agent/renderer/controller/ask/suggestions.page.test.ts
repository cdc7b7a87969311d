import { expect, onTestFinished, test, vi } from 'vitest';
import type { SuggestionChip } from '../../contracts/ask/suggestions.ts';
import type { PageParts } from '../page-parts.ts';
import { createAskSuggestions } from './suggestions.ts';

test('no chip of a website is left for what the panel shows next, not even one that was still being loaded', async () => {
  const loaded = Promise.withResolvers<SuggestionChip[]>();
  let shown: readonly SuggestionChip[] = [];
  const features: Record<string, object> = {
    browserAssistantSuggestions: {
      render(chips: readonly SuggestionChip[]) {
        shown = chips;
      },
    },
    browserAssistantSuggestionsController: {
      browserAssistantSuggestionsForPage: () => loaded.promise,
      forgetWorkflows() {},
    },
  };
  vi.stubGlobal('OrvanRenderer', { getFeature: (name: string) => features[name] });
  onTestFinished(() => void vi.unstubAllGlobals());
  const suggestions = createAskSuggestions({
    askSession: {
      isPrivate: () => false,
      thread: () => ({ messages: [], task: null }),
      viewId: () => 'tab',
      readablePageUrl: () => 'https://a.example/',
    },
    askPanel: { isShown: () => false },
    stores: {
      browser: { snapshot: () => ({ browserLoading: false }) },
      workspace: { snapshot: () => ({ selectedTabDocumentKind: 'web' }) },
      view: {},
    },
    schedulePageTimeout: () => () => {},
  } as unknown as PageParts);

  const chip = { kind: 'prompt', prompt: 'Summarize this page' } as unknown as SuggestionChip;
  const drawn = suggestions.render();
  loaded.resolve([chip]);
  await drawn;
  expect(shown).toEqual([chip]);
  const late = suggestions.render();
  suggestions.forget();
  await late;
  expect(shown).toEqual([]);
});
