import { BILLING_CAPABILITIES } from '#shared/ai/billing-capabilities.ts';
import { isFilledText, isOneOf, membersOf } from '#shared/checks.ts';
import type { Accounts } from '../accounts/accounts.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import type { Account, Device } from '../accounts/types.ts';
import { accept, refuse } from '../http/replies.ts';
import type { Reply, Routes, ServiceRequest } from '../http/route.ts';

const STANDARD_CREDITS = 100;
const DEFAULT_BROWSER_CREDITS = 50;

export interface BilledTask {
  readonly requestId: string;
  readonly accountId: string;
  readonly capability?: unknown;
  status: 'reserved' | 'completed' | 'failed';
}

/** Notes what each task was billed for. Nothing costs anything here, so nobody runs out of credits. */
export function billingRoutes(
  tasks: BilledTask[],
  accounts: Accounts,
  requireAccess: RequireAccess,
  now: () => number,
): Routes {
  return {
    'POST /usage/v1/billing/reserve': requireAccess(reserve),
    'POST /usage/v1/billing/settle': requireAccess(settle),
    'GET /usage/v1/billing/default-browser': requireAccess(describeAllowance),
    'POST /usage/v1/billing/default-browser': requireAccess(describeAllowance),
    'GET /public/v1/default-browser-offer': () => accept({ offer: OFFER }),
  };

  function reserve({ body }: ServiceRequest, device: Device): Reply {
    const { requestId, capability } = membersOf(body);
    if (!isFilledText(requestId) || !isOneOf(capability, BILLING_CAPABILITIES)) return refuse(INVALID);
    findTask(requestId, device, capability);
    return accept({ requestId });
  }

  function settle({ body }: ServiceRequest, device: Device): Reply {
    const { requestId, capability, status } = membersOf(body);
    if (!isFilledText(requestId) || !isOneOf(status, SETTLED)) return refuse(INVALID);
    const task = findTask(requestId, device, capability);
    // A settlement may arrive twice. The first one stands.
    if (task.status === 'reserved') task.status = status;
    return accept({ requestId, status: task.status });
  }

  /** Finds a task, or begins its record. Not every one is reserved before it is settled. */
  function findTask(requestId: string, { accountId }: Device, capability: unknown): BilledTask {
    const known = tasks.find((task) => task.requestId === requestId && task.accountId === accountId);
    if (known) return known;
    const task: BilledTask = { requestId, accountId, capability, status: 'reserved' };
    tasks.push(task);
    return task;
  }

  /**
   * Tells how many credits an account gets. Whoever makes the application the default browser gets more each
   * month.
   */
  function describeAllowance({ body }: ServiceRequest, device: Device) {
    const account = accounts.accountOf(device);
    const { observation, expectedAccountId = account.id } = membersOf(body);
    if (expectedAccountId !== account.id) return refuse(OTHER_ACCOUNT);
    if (isOneOf(observation, ['eligible', 'ineligible'])) {
      device.isDefaultBrowser = observation === 'eligible';
    }
    return accept(allowanceOf(account, device.isDefaultBrowser === true, now()));
  }
}

const SETTLED = ['completed', 'failed'] as const;

const OFFER = { enabled: true, increaseCredits: DEFAULT_BROWSER_CREDITS };

const INVALID = { status: 400, code: 'BILLING_REQUEST_INVALID', message: 'This is no billing request.' };

const OTHER_ACCOUNT = {
  status: 409,
  code: 'BROWSER_ALLOWANCE_REPORT_INVALID',
  message: 'This report is about another account.',
};

function allowanceOf({ id, verified }: Account, isDefault: boolean, now: number) {
  const defaultCredits = STANDARD_CREDITS + DEFAULT_BROWSER_CREDITS;
  const monthlyCredits = isDefault ? defaultCredits : STANDARD_CREDITS;
  return {
    accountId: id,
    policy: OFFER,
    allowance: {
      recurringCredits: monthlyCredits,
      currentCredits: monthlyCredits,
      standardCredits: STANDARD_CREDITS,
      defaultCredits,
      emailVerified: verified,
      deviceEligible: isDefault,
      eligible: isDefault,
    },
    ...(isDefault && { confirmation: { id: `default-browser:${id}`, monthlyCredits } }),
    balance: { nextRenewalAt: startOfNextMonth(now) },
  };
}

function startOfNextMonth(now: number): string {
  const date = new Date(now);
  return new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1)).toISOString();
}
