import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { GuidanceContext } from '../../../contracts/onboarding/guidance.ts';
import { registerFeature } from '../../core/registry.ts';
import { contextualGuidance } from './contextual-guidance.tsx';

type Interaction = { pageId: string; feature?: 'cookies' | 'writing'; opened?: 'writing' };

for (const name of ['browserAskControl', 'voiceDiscovery'] as const)
  registerFeature(name, { setGuidanceAllowed() {} } as never);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test.each([
  ['is shown how to open AI Write', [], 1],
  ['is not, once they have opened it', [{ pageId: 'letter', opened: 'writing' }], 0],
] as const)('who was introduced to it and writes %s', async (_, more, times) => {
  const cards: unknown[] = [];
  let interact = async (_: Interaction) => {};
  vi.stubGlobal('orvanBrowser', {
    getWritingAgent: async () => ({ enabled: true }),
    showCookieToast: async (card: unknown) => ({ ok: cards.push(card) > 0 }),
    hideCookieToast: async () => ({ ok: true }),
    onBrowserInteraction(listener: typeof interact) {
      interact = listener;
    },
  });
  const stored = new Map([['orvan.contextualGuidance.v1', '{"writing":{"introduced":true}}']]);
  const context = { kind: 'web', pageId: 'letter', pageUrl: 'https://mail.example/', websitePageIds: [] };
  const guidance = contextualGuidance.init({
    storage: {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => void stored.set(key, value),
    } as never,
    getContext: () => context as unknown as GuidanceContext,
    subscribe: () => () => {},
    openSpaces() {},
    openAgent() {},
  });
  for (const event of [{ pageId: 'letter', feature: 'writing' } as const, ...more]) await interact(event);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(cards).toHaveLength(times);
  guidance.dispose();
});
