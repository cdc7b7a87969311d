import { randomUUID } from 'node:crypto';
import { isRecord, listOf } from '#shared/checks.ts';
import type { HomeNotice, HomeNoticeChange } from '#shared/installation/contract.ts';
import { parseJson } from '#shared/parse-json.ts';
import { monthlyCreditsOf, type RewardsState } from './rewards-controller.ts';

const MOST_RECEIPTS = 256;
const LONGEST_OWNER = 100;

export interface NoticeStore {
  /** The receipts whose increase was announced, as JSON. */
  readonly readNotices: () => string | null;
  /** True when they are stored. */
  readonly writeNotices: (notices: string) => boolean;
  /** What the person decided about being reminded. */
  readonly readReminder: () => string | null;
}

interface Notice {
  readonly id: string;
  shown: boolean;
  dismissed: boolean;
  ownerId: string | null;
}

interface IncreaseNotice extends Notice {
  readonly receiptId: string;
  monthlyCredits: number;
}

interface AccountNotices {
  /** The offer, which later tells how it went. */
  readonly launch: Notice;
  success: IncreaseNotice | null;
  lastLimit: number | undefined;
  lastReceipt: string | null;
  /** Null until device and service have once agreed about it. */
  confirmedDefault: boolean | null;
  accountEligible: boolean;
}

/**
 * Decides which notice Home may show: the offer once in a run of the application, and an increase of the monthly
 * credits once for ever. One page shows it, however many windows there are.
 */
export function createHomeNotices({ readNotices, writeNotices, readReminder }: NoticeStore) {
  /** The key null stands for the time before any account is known. */
  const accounts = new Map<string | null, AccountNotices>();
  const dismissedBy = new Set<string>();
  let shownReceipts: readonly string[] = [];
  let dismissedBeforeAccount = false;
  let setupRequested = false;

  /** Takes in what is known now, and gives the notice that follows from it. */
  function follow(state: RewardsState): HomeNotice | null {
    const { accountId = null, policy, native, allowance, confirmation } = state;
    const monthlyCredits = monthlyCreditsOf(state);
    const isSettled = !state.loading && !state.error && accountId !== null && policy?.enabled === true;
    if (isSettled && monthlyCredits !== undefined && !accounts.has(accountId)) meet(state, accountId);
    const notices = accounts.get(accountId);

    const isDefault = native?.available ? native.isDefault : null;
    const isConfirmed =
      isSettled &&
      isDefault !== null &&
      allowance?.deviceEligible === isDefault &&
      (!isDefault || (allowance.eligible === true && monthlyCredits !== undefined));
    if (isConfirmed && notices) {
      const receipt = isDefault && confirmation?.monthlyCredits === monthlyCredits ? confirmation : null;
      noteReceipt(notices, receipt ?? null);
      notices.confirmedDefault = isDefault;
      notices.accountEligible = allowance.eligible === true;
      notices.lastLimit = monthlyCredits;
      notices.lastReceipt = receipt?.id ?? null;
    }

    if (!policy) return nativeOffer(state);
    if (!notices || notices.confirmedDefault === null || !policy.enabled || !allowance) return null;
    const { launch, success } = notices;
    const { id, shown, dismissed, ownerId } = success ?? launch;
    return {
      id,
      slotId: launch.id,
      launchId: launch.id,
      accountId,
      variant: success ? 'updated' : launchVariant(notices),
      dismissed: dismissed || (!success && isReminderHidden()),
      shown,
      ownerId,
      increaseCredits: policy.increaseCredits,
      monthlyCredits: success?.monthlyCredits ?? monthlyCredits,
    };
  }

  function meet(state: RewardsState, accountId: string): void {
    shownReceipts = [...new Set([...shownReceipts, ...storedReceipts()])];
    const baseline = setupRequested ? state.allowanceBaseline : null;
    const notices = newNotices(dismissedBeforeAccount || dismissedBy.has(accountId));
    accounts.set(accountId, {
      ...notices,
      launch: accounts.get(null)?.launch ?? notices.launch,
      lastLimit: baseline?.accountId === accountId ? baseline.monthlyCredits : monthlyCreditsOf(state),
    });
    accounts.delete(null);
  }

  function noteReceipt(
    notices: AccountNotices,
    receipt: { readonly id: string; readonly monthlyCredits: number } | null,
  ): void {
    if (notices.success?.receiptId !== receipt?.id) notices.success = null;
    if (!receipt) return;
    const { id, monthlyCredits } = receipt;
    const isNew = !shownReceipts.includes(id) && id !== notices.lastReceipt;
    if (notices.success) notices.success.monthlyCredits = monthlyCredits;
    else if (isNew && notices.lastLimit !== undefined && monthlyCredits > notices.lastLimit)
      notices.success = { ...newNotice(`success:${id}`, false), receiptId: id, monthlyCredits };
  }

  /** The offer for somebody of whom the service knows nothing yet. */
  function nativeOffer({ accountId = null, native, displayOffer }: RewardsState): HomeNotice | null {
    if (!native?.available || (native.isDefault && !setupRequested)) return null;
    const notices = accounts.get(accountId) ?? newNotices(dismissedBeforeAccount);
    accounts.set(accountId, notices);
    const { id, shown, dismissed, ownerId } = notices.launch;
    return {
      id,
      accountId,
      variant: 'native-offer',
      dismissed: dismissed || isReminderHidden(),
      shown,
      ownerId,
      increaseCredits: displayOffer?.enabled ? displayOffer.increaseCredits : undefined,
    };
  }

  function isReminderHidden(): boolean {
    const reminder = readReminder();
    if (!reminder) return false;
    const decision = parseJson(reminder);
    if (decision === undefined) return true;
    return isRecord(decision) && Number(decision.snoozedUntil) > Date.now();
  }

  function storedReceipts(): string[] {
    return listOf(parseJson(readNotices() ?? '')).filter((id) => typeof id === 'string');
  }

  /** Carries out what a page says of a notice. False when it changes nothing, and so when another page was first. */
  function consume(input: HomeNoticeChange, state: RewardsState): boolean {
    if (!isRecord(input)) return false;
    const offered = follow(state);
    const accountId = state.accountId ?? null;
    const notices = accounts.get(accountId);
    const { action, id, expectedAccountId, ownerId } = input;

    if (action === 'dismiss-launch') {
      if (expectedAccountId !== undefined && expectedAccountId !== accountId) return false;
      if (accountId === null) dismissedBeforeAccount = true;
      else {
        dismissedBy.add(accountId);
        if (notices) notices.launch.dismissed = true;
      }
      return true;
    }
    const notice = [notices?.launch, notices?.success].find((candidate) => candidate && candidate.id === id);
    if (!notices || !notice) return false;
    if (action === 'dismiss') {
      notice.dismissed = true;
      dismissedBeforeAccount ||= accountId === null;
      return true;
    }
    if (action !== 'show' || offered?.id !== id || notice.shown || offered?.dismissed) return false;
    if (notice === notices.success && !rememberReceipt(notices)) return false;
    notice.ownerId = typeof ownerId === 'string' && ownerId.length <= LONGEST_OWNER ? ownerId : null;
    notice.shown = true;
    return true;
  }

  function rememberReceipt({ success, launch }: AccountNotices): boolean {
    if (!success || shownReceipts.includes(success.receiptId)) return false;
    const receipts = [...shownReceipts, success.receiptId].slice(-MOST_RECEIPTS);
    if (!writeNotices(JSON.stringify(receipts))) return false;
    shownReceipts = receipts;
    launch.shown = true;
    return true;
  }

  return Object.freeze({
    follow,
    consume,
    /** Notes that the person wants the application to be the default browser. */
    noteSetup: () => {
      setupRequested = true;
    },
    /** Forgets what belongs to the profile that was open. */
    reset() {
      dismissedBeforeAccount = false;
      setupRequested = false;
      accounts.delete(null);
    },
  });
}

function launchVariant({ confirmedDefault, accountEligible }: AccountNotices): HomeNotice['variant'] {
  if (confirmedDefault) return 'already-default';
  return accountEligible ? 'setup' : 'offer';
}

function newNotices(dismissed: boolean): AccountNotices {
  return {
    launch: newNotice(randomUUID(), dismissed),
    success: null,
    lastLimit: undefined,
    lastReceipt: null,
    confirmedDefault: null,
    accountEligible: false,
  };
}

function newNotice(id: string, dismissed: boolean): Notice {
  return { id, dismissed, shown: false, ownerId: null };
}
