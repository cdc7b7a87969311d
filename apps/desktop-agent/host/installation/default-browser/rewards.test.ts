import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DefaultBrowserChange, DefaultBrowserRewardsSnapshot } from '#shared/installation/contract.ts';
import type { DefaultBrowserStatus } from '#shared/processes/messages.ts';
import { createNativeBrowserRewards } from './rewards.ts';
import type { AllowanceReport } from './rewards-controller.ts';

const OFFER = { enabled: true, increaseCredits: 50 };

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A computer and a hosted service that agree on what has been reported; `device` and `service` change them. */
function open(stored: { notices: string; reminder?: string } = { notices: '' }) {
  const device = { isDefault: false as boolean | null, change: {} as Partial<DefaultBrowserChange> };
  const service = {
    account: 'a' as string | null,
    reported: false,
    refusal: null as object | null,
    status: 200,
  };
  const reports: (AllowanceReport | undefined)[] = [];
  let last: DefaultBrowserRewardsSnapshot | undefined;
  const status = (): DefaultBrowserStatus => ({
    ok: true,
    available: true,
    isDefault: device.isDefault,
    message: 'As it is.',
  });

  const rewards = createNativeBrowserRewards({
    native: {
      status: async () => status(),
      makeDefault: async () => ({ ...status(), ...device.change }),
    },
    async request(report) {
      reports.push(report);
      if (!service.account)
        return {
          status: 409,
          body: { ok: false, code: 'ACCOUNT_ACCESS_PENDING', waiting: true, displayOffer: OFFER },
        };
      if (service.refusal) return { status: service.status, body: { ok: false, ...service.refusal } };
      if (report && report.observation !== 'unknown') service.reported = report.observation === 'eligible';
      const monthlyCredits = service.reported ? 150 : 100;
      const allowance = {
        recurringCredits: monthlyCredits,
        emailVerified: true,
        deviceEligible: service.reported,
        eligible: service.reported,
      };
      const confirmation = service.reported ? { id: `r:${service.account}`, monthlyCredits } : undefined;
      return {
        status: 200,
        body: { ok: true, accountId: service.account, policy: OFFER, allowance, confirmation },
      };
    },
    publish: (snapshot) => {
      last = snapshot;
    },
    readNotices: () => stored.notices,
    writeNotices(notices) {
      stored.notices = notices;
      return true;
    },
    readReminder: () => stored.reminder ?? null,
  });
  const popup = () => last?.homePopup;
  const show = (ownerId: string) => rewards.consumeNotice({ action: 'show', id: popup()?.id, ownerId });
  return { device, service, reports, rewards, stored, popup, show, last: () => last };
}

test('one page shows the offer, and the increase that follows is announced once for ever', async () => {
  const { device, rewards, popup, show, stored } = open();
  await rewards.refresh();
  expect(popup()).toMatchObject({ variant: 'offer', increaseCredits: 50, monthlyCredits: 100, shown: false });
  expect([show('one'), show('other')]).toEqual([true, false]);
  expect(popup()).toMatchObject({ shown: true, ownerId: 'one' });
  const slotId = popup()?.id;

  device.isDefault = true;
  await rewards.makeDefault();
  await vi.waitFor(() => expect(popup()).toMatchObject({ variant: 'updated', slotId, monthlyCredits: 150 }));
  expect(show('one')).toBe(true);
  rewards.dispose();

  const later = open(stored);
  later.device.isDefault = true;
  await later.rewards.refresh();
  expect(later.popup()).toMatchObject({ variant: 'already-default' });
  later.device.isDefault = false;
  await later.rewards.refresh(true);
  later.device.isDefault = true;
  await later.rewards.refresh(true);
  expect(later.popup()).toMatchObject({ variant: 'already-default', monthlyCredits: 150 });
  later.rewards.dispose();
});

test('the offer is there before an account is, and stays the same notice', async () => {
  const { service, rewards, popup, show } = open();
  service.account = null;
  await rewards.refresh();
  expect(popup()).toMatchObject({ variant: 'native-offer', accountId: null, increaseCredits: 50 });
  expect(show('one')).toBe(true);
  const id = popup()?.id;
  service.account = 'a';
  await vi.advanceTimersByTimeAsync(1_000);
  expect(popup()).toMatchObject({ id, variant: 'offer', accountId: 'a', shown: true, ownerId: 'one' });
  rewards.dispose();
});

test('a person who wants no reminder, or not now, gets none', async () => {
  const until = (ms: number) => JSON.stringify({ snoozedUntil: Date.now() + ms });
  const cases: [reminder: string, dismissed: boolean][] = [
    ['never', true],
    ['dismissed', true],
    [until(1_000), true],
    [until(-1_000), false],
    ['', false],
  ];
  for (const [reminder, dismissed] of cases) {
    const { rewards, popup } = open({ notices: '', reminder });
    await rewards.refresh();
    expect(popup()?.dismissed).toBe(dismissed);
    rewards.dispose();
  }
});

test('a change in the system’s settings is noticed soon, and reported', async () => {
  const { device, reports, rewards, last } = open();
  await rewards.refresh();
  device.change = { pending: true, message: 'Go to Default apps.' };
  await rewards.makeDefault();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(last()).toMatchObject({ actionMessage: 'Go to Default apps.', busy: false });
  const asked = reports.length;

  device.isDefault = true;
  await vi.advanceTimersByTimeAsync(1_500);
  expect(reports.slice(asked)).toEqual([{ observation: 'eligible', expectedAccountId: 'a' }]);
  expect(last()).toMatchObject({ actionMessage: '', allowance: { deviceEligible: true } });
  // Nothing has changed and the answer is new, so coming back to the window asks nobody.
  await vi.advanceTimersByTimeAsync(600);
  await rewards.refresh();
  expect(reports).toHaveLength(asked + 1);
  rewards.dispose();
});

test('a refusal wipes what was known of the account, and is not argued with', async () => {
  const { service, reports, rewards, last } = open();
  await rewards.refresh();
  service.refusal = { error: 'Restore account access.', automaticRetryAllowed: false };
  service.status = 401;
  await rewards.refresh(true);
  expect(last()).toMatchObject({
    accountId: null,
    allowance: null,
    native: { isDefault: false },
    accessState: 'blocked',
    error: 'Restore account access.',
  });
  const asked = reports.length;
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(reports).toHaveLength(asked);

  service.refusal = null;
  await rewards.refresh(true);
  expect(last()).toMatchObject({ accountId: 'a', accessState: 'ready', error: '' });
  rewards.dispose();
});

test('nothing that was asked for one profile reaches the next', async () => {
  const { service, rewards, popup, last } = open();
  await rewards.refresh();
  const late = rewards.refresh(true);
  rewards.invalidate();
  service.account = 'b';
  await late;
  expect(last()).toMatchObject({ accountId: null, loading: true });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(popup()).toMatchObject({ accountId: 'b', variant: 'offer', shown: false });
  rewards.dispose();
});
