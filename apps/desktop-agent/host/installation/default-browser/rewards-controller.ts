import * as v from 'valibot';
import { type EveryMember, isFilledText, type JsonRecord, membersOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import {
  type BrowserAllowance,
  CREDITS_UNKNOWN,
  type DefaultBrowserRewardsSnapshot,
} from '#shared/installation/contract.ts';
import type { DefaultBrowserStatus } from '#shared/processes/messages.ts';
import type { DefaultBrowserController } from './default-browser.ts';

const SAME_READING_MS = 500;
const ANSWER_HOLDS_MS = 30 * 60_000;
const CHANGE_AWAITED_MS = 10 * 60_000;
const LOOK_FOR_CHANGE_MS = 1_500;
const SHORTEST_WAIT_MS = 1_000;
const RETRY_MS = 60_000;

export const UNVERIFIED: DefaultBrowserStatus = {
  ok: true,
  available: true,
  isDefault: null,
  message: 'Could not verify your default browser. We’ll check again.',
};
const WAITING_CODES = ['ACCOUNT_ACCESS_PENDING', 'SECURE_STORAGE_SETUP_REQUIRED', 'RUNTIME_NOT_READY'];

export interface RewardsState
  extends BrowserAllowance,
    Omit<DefaultBrowserRewardsSnapshot, 'observerId' | 'nativeRevision' | 'homePopup'> {
  /** What the account had before this device reported itself. A report that was cut short leaves it as it is. */
  readonly allowanceBaseline: { readonly accountId: string; readonly monthlyCredits: number } | null;
}

export interface AllowanceReport {
  readonly observation: 'eligible' | 'ineligible' | 'unknown';
  readonly expectedAccountId: string | null;
}

/** The answer of the route: the service's, or why there is none. */
export interface AllowanceAnswer {
  readonly status: number;
  readonly body: unknown;
}

/** Asks the hosted service for the allowance; with a report, tells it first what this device has for its browser. */
export type AllowanceRequest = (report?: AllowanceReport) => Promise<AllowanceAnswer>;

const FRESH: RewardsState = Object.freeze({
  loading: true,
  native: null,
  accountId: null,
  policy: null,
  displayOffer: null,
  allowance: null,
  confirmation: null,
  balance: null,
  allowanceBaseline: null,
  error: '',
  actionError: '',
  actionMessage: '',
  accessState: 'waiting',
  busy: false,
});

/**
 * Watches whether the application is the default browser and what the account gets for it. The many moments at which
 * somebody wants to know it, every focus of a window and every page, come to one question at a time.
 */
export function createBrowserRewardsController({
  request,
  native,
  changed,
}: {
  readonly request: AllowanceRequest;
  readonly native: DefaultBrowserController;
  /** To be called when the state is another one. */
  readonly changed: () => void;
}) {
  /** Tells what is current from what was begun for another profile, or before the end, which is dropped. */
  const generation = createEpoch();
  let state = FRESH;
  let disposed = false;
  let refreshing: Promise<RewardsState> | undefined;
  let changing: Promise<RewardsState> | undefined;
  let readAt = Number.NEGATIVE_INFINITY;
  let askedAt = Number.NEGATIVE_INFINITY;
  /** Until when the person is taken to be changing it in the system's settings. */
  let changeAwaitedUntil = 0;
  let timer: NodeJS.Timeout | undefined;
  /** Questions in a row for which there was no account yet. */
  let waits = 0;

  function patch(fields: Partial<RewardsState>): void {
    const next = Object.freeze({ ...state, ...fields });
    const isNew = JSON.stringify(next) !== JSON.stringify(state);
    state = next;
    if (isNew) changed();
  }

  function refresh(force = false): Promise<RewardsState> {
    if (refreshing) return refreshing;
    if (disposed || (!force && Date.now() - readAt < SAME_READING_MS)) return Promise.resolve(state);
    const isCurrent = generation.watch();
    const mine = observe(force, isCurrent).then(() => {
      if (refreshing === mine) {
        refreshing = undefined;
        schedule();
      }
      return state;
    });
    refreshing = mine;
    return mine;
  }

  async function observe(force: boolean, isCurrent: () => boolean): Promise<void> {
    readAt = Date.now();
    const status = await native.status().catch(() => UNVERIFIED);
    if (!isCurrent()) return;
    const { available, isDefault } = state.native ?? {};
    const isSame = status.available === available && status.isDefault === isDefault;
    if (status.isDefault) changeAwaitedUntil = 0;
    patch({ native: status });

    const { accessState } = state;
    if (!force && (accessState === 'blocked' || accessState === 'unsupported')) return;
    if (!force && isSame && accessState === 'ready' && Date.now() - askedAt < ANSWER_HOLDS_MS) return;
    askedAt = Date.now();
    try {
      await report(status, isCurrent);
    } catch (error) {
      if (isCurrent()) noteFailure(error);
    }
  }

  async function report(status: DefaultBrowserStatus, isCurrent: () => boolean): Promise<void> {
    let answer: BrowserAllowance = state.accountId && state.policy ? {} : await ask(request);
    if (!isCurrent()) return;
    if (state.accountId && (answer.accountId ?? state.accountId) !== state.accountId)
      state = { ...FRESH, native: state.native, busy: state.busy };
    const known = { ...state, ...answer };
    const accountId = known.accountId ?? null;
    const monthlyCredits = monthlyCreditsOf(known);
    if (accountId && monthlyCredits !== undefined && state.allowanceBaseline?.accountId !== accountId)
      state = { ...state, allowanceBaseline: { accountId, monthlyCredits } };

    if (known.allowance?.emailVerified !== undefined)
      answer = await ask(request, { observation: observationOf(status), expectedAccountId: accountId });
    if (!isCurrent()) return;
    patch({
      ...answer,
      loading: false,
      accessState: 'ready',
      error: '',
      ...(status.isDefault && { actionMessage: '' }),
    });
  }

  function noteFailure(error: unknown): void {
    const failure = error instanceof AllowanceError ? error : new AllowanceError(0, {});
    const { status, code, displayOffer, automaticRetryAllowed } = failure;
    const waiting = failure.waiting || WAITING_CODES.includes(code);
    const accessState = waiting
      ? 'waiting'
      : status === 404
        ? 'unsupported'
        : !automaticRetryAllowed || [401, 403, 429].includes(status)
          ? 'blocked'
          : 'recoverable';
    // Nothing of an account that was revoked, or isn't the one we took it for, stays on the screen.
    if (status === 401 || status === 403 || code === 'BROWSER_ALLOWANCE_REPORT_INVALID')
      state = { ...FRESH, native: state.native };
    patch({
      displayOffer,
      loading: waiting,
      accessState,
      error: waiting || accessState === 'unsupported' ? '' : failure.message,
    });
  }

  function schedule(): void {
    clearTimeout(timer);
    const isAwaited = Date.now() < changeAwaitedUntil;
    const isRefused = state.accessState === 'blocked' || state.accessState === 'unsupported';
    if (disposed || (isRefused && !isAwaited)) return;
    timer = setTimeout(() => void refresh(!isAwaited), isAwaited ? LOOK_FOR_CHANGE_MS : untilNextQuestion());
    timer.unref();
  }

  function untilNextQuestion(): number {
    // Somebody without an account may never get one: the questions become rare.
    if (state.loading) return Math.min(SHORTEST_WAIT_MS * 2 ** waits++, RETRY_MS);
    waits = 0;
    if (state.error) return RETRY_MS;
    const untilRenewal = Date.parse(state.balance?.nextRenewalAt ?? '') - Date.now();
    if (!(untilRenewal > 0)) return ANSWER_HOLDS_MS;
    return Math.max(SHORTEST_WAIT_MS, Math.min(untilRenewal, ANSWER_HOLDS_MS));
  }

  function makeDefault(): Promise<RewardsState> {
    if (disposed) return Promise.resolve(state);
    if (changing) return changing;
    const mine = change(generation.watch()).then(() => {
      if (changing === mine) changing = undefined;
      return state;
    });
    changing = mine;
    return mine;
  }

  /**
   * Makes the application the default browser. The system's part works offline; the credits follow when the service has
   * confirmed them.
   */
  async function change(isCurrent: () => boolean): Promise<void> {
    patch({ busy: true, error: '', actionError: '', actionMessage: '' });
    try {
      const answer = await native.makeDefault();
      if (!isCurrent()) return;
      changeAwaitedUntil = answer.pending ? Date.now() + CHANGE_AWAITED_MS : 0;
      patch({ native: answer, actionMessage: answer.isDefault ? '' : answer.message });
      void Promise.resolve(refreshing).then(() => void (isCurrent() && refresh(true)));
    } catch {
      const actionError = 'Could not open system settings. Try again.';
      if (isCurrent()) patch({ error: actionError, actionError });
    }
    if (isCurrent()) patch({ busy: false });
  }

  /** Forgets what was known, because another profile has taken over. */
  function invalidate(): void {
    forget();
    state = FRESH;
    changed();
    schedule();
  }

  function forget(): void {
    generation.begin();
    refreshing = undefined;
    changing = undefined;
    readAt = askedAt = Number.NEGATIVE_INFINITY;
    changeAwaitedUntil = 0;
    waits = 0;
  }

  function dispose(): void {
    disposed = true;
    forget();
    clearTimeout(timer);
  }

  return Object.freeze({
    get state() {
      return state;
    },
    refresh,
    makeDefault,
    invalidate,
    dispose,
  });
}

export function monthlyCreditsOf({ allowance }: BrowserAllowance): number | undefined {
  return allowance?.recurringCredits ?? allowance?.currentCredits;
}

function observationOf({ available, isDefault }: DefaultBrowserStatus): AllowanceReport['observation'] {
  if (!available || isDefault === null) return 'unknown';
  return isDefault ? 'eligible' : 'ineligible';
}

const number = v.fallback(v.optional(v.pipe(v.number(), v.finite())), undefined);
const flag = v.fallback(v.optional(v.boolean()), undefined);
/** What is missing or makes no sense is null. */
const orNull = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.nullish(schema, null), null);
type SchemasOf<Value> = { readonly [Name in keyof Value]: v.GenericSchema };
const Offer = orNull(v.object({ enabled: v.boolean(), increaseCredits: number }));
const Allowance = v.object({
  accountId: orNull(v.string()),
  policy: Offer,
  displayOffer: Offer,
  allowance: orNull(
    v.object({
      recurringCredits: number,
      currentCredits: number,
      standardCredits: number,
      defaultCredits: number,
      emailVerified: flag,
      deviceEligible: flag,
      eligible: flag,
    } satisfies EveryMember<SchemasOf<NonNullable<BrowserAllowance['allowance']>>>),
  ),
  confirmation: orNull(v.object({ id: v.string(), monthlyCredits: v.number() })),
  balance: orNull(v.object({ nextRenewalAt: v.fallback(v.optional(v.string()), undefined) })),
} satisfies EveryMember<SchemasOf<BrowserAllowance>>);

async function ask(request: AllowanceRequest, report?: AllowanceReport): Promise<BrowserAllowance> {
  const { status, body } = await request(report);
  const record = membersOf(body);
  if (status !== 200 || record.ok !== true) throw new AllowanceError(status, record);
  return v.parse(Allowance, record);
}

class AllowanceError extends Error {
  readonly status: number;
  readonly code: string;
  readonly waiting: boolean;
  readonly automaticRetryAllowed: boolean;
  readonly displayOffer: BrowserAllowance['displayOffer'];

  constructor(status: number, { error, code, waiting, automaticRetryAllowed, displayOffer }: JsonRecord) {
    super(isFilledText(error) ? error : CREDITS_UNKNOWN);
    this.status = status;
    this.code = String(code ?? '');
    this.waiting = waiting === true;
    this.automaticRetryAllowed = automaticRetryAllowed !== false;
    this.displayOffer = v.parse(Offer, displayOffer);
  }
}
