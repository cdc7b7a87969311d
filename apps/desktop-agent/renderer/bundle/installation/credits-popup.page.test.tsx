import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DefaultBrowserRewardsSnapshot, HomeNotice } from '#shared/installation/contract.ts';
import { createPageLifetime } from '../core/page-lifetime.ts';
import { DefaultBrowserCreditsPopup, noticeToDraw } from './credits-popup.tsx';
import { defaultBrowserRewards, followDefaultBrowser } from './default-browser-rewards.ts';

const OFFER: HomeNotice = {
  id: 'launch',
  slotId: 'launch',
  accountId: 'a',
  variant: 'offer',
  dismissed: false,
  shown: false,
  ownerId: null,
  increaseCredits: 50,
  monthlyCredits: 100,
};
const INCREASE: HomeNotice = { ...OFFER, id: 'success', variant: 'updated', monthlyCredits: 150 };

function snapshot(fields: Partial<DefaultBrowserRewardsSnapshot>): DefaultBrowserRewardsSnapshot {
  return {
    observerId: 'host',
    nativeRevision: 1,
    loading: false,
    accountId: 'a',
    native: { ok: true, available: true, isDefault: false, message: '' },
    allowance: { eligible: false, deviceEligible: false },
    accessState: 'ready',
    error: '',
    busy: false,
    actionMessage: '',
    actionError: '',
    homePopup: null,
    ...fields,
  };
}

test('the notice stays with its account and its window, and gives way to the increase', () => {
  const eligible = { eligible: true };
  const cases: [shown: HomeNotice, now: Partial<DefaultBrowserRewardsSnapshot>, drawn: string | undefined][] =
    [
      [OFFER, { homePopup: OFFER }, 'launch'],
      [OFFER, { homePopup: { ...OFFER, dismissed: true } }, undefined],
      [OFFER, { homePopup: null }, undefined],
      [OFFER, { homePopup: OFFER, accountId: 'b' }, undefined],
      // It was offered before there was an account.
      [{ ...OFFER, accountId: null }, { homePopup: OFFER }, 'launch'],
      [OFFER, { homePopup: { ...OFFER, variant: 'already-default' } }, undefined],
      [OFFER, { homePopup: { ...OFFER, variant: 'already-default' }, allowance: eligible }, 'launch'],
      [OFFER, { homePopup: INCREASE, allowance: eligible }, 'launch'],
      [OFFER, { homePopup: { ...INCREASE, shown: true, ownerId: 'other' }, allowance: eligible }, undefined],
      [OFFER, { homePopup: { ...INCREASE, dismissed: true }, allowance: eligible }, undefined],
      [INCREASE, { homePopup: INCREASE, allowance: eligible }, 'success'],
    ];
  expect(cases.map(([shown, now]) => noticeToDraw(shown, snapshot(now), 'me')?.id)).toEqual(
    cases.map(([, , drawn]) => drawn),
  );
});

test('it is shown once the host agrees and nothing covers Home, and leaving Home dismisses it', async () => {
  document.body.innerHTML =
    '<main class="app is-internal-home"><dialog id="onboarding-welcome"></dialog><div id="island"></div></main>';
  const app = document.querySelector('.app')!;
  const asked: unknown[] = [];
  let publish = (_: DefaultBrowserRewardsSnapshot) => {};
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  vi.stubGlobal('orvanBrowser', {
    onDefaultBrowserRewards(listener: typeof publish) {
      publish = listener;
      return () => {};
    },
    getDefaultBrowserRewards: async () => snapshot({ homePopup: OFFER }),
    async consumeDefaultBrowserRewardNotice({ id, action }: { id: string; action: string }) {
      asked.push([id, action]);
      return true;
    },
  });
  const lifetime = createPageLifetime(window);
  onTestFinished(() => {
    render(null, document.getElementById('island')!);
    lifetime.dispose();
    vi.unstubAllGlobals();
  });
  const popup = () => app.querySelector('.home-default-browser-popup')?.textContent ?? '';

  render(<DefaultBrowserCreditsPopup />, document.getElementById('island')!);
  followDefaultBrowser(lifetime);
  const news = snapshot({ nativeRevision: 2, homePopup: OFFER, actionMessage: 'Go to Default apps.' });
  publish(news);
  expect([asked, popup()]).toEqual([[], '']);

  document.getElementById('onboarding-welcome')!.hidden = true;
  await expect.poll(popup).toContain('Get 50 extra AI credits/month.');
  expect(popup()).toContain('Go to Default apps.');
  // An answer that was under way for longer than the news.
  publish(snapshot({ nativeRevision: 1 }));
  expect(defaultBrowserRewards.snapshot()).toEqual(news);

  app.classList.add('is-onboarding-tour-active');
  await expect.poll(popup).toBe('');
  app.classList.remove('is-onboarding-tour-active');
  await expect.poll(popup).toContain('Go to Default apps.');
  app.classList.remove('is-internal-home');
  await expect.poll(popup).toBe('');
  expect(asked).toEqual([
    ['launch', 'show'],
    ['launch', 'dismiss'],
  ]);
});
