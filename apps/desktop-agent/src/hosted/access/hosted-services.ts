import { pause } from '#common/schedule.ts';
import { codedError, errorCode, failureFacts } from '#shared/coded-error.ts';
import type { HostedAccess } from '../session/account-session.ts';
import { type HostedAccessFailure, hostedAccessError } from './hosted-access-failure.ts';
import { type StepTimings, timed } from './step-timings.ts';

/** The way to everything that the hosted service does: consent, account, configuration, in this order. */
export interface HostedServices {
  /** The attempt made at the start, if one was. */
  readonly accessRestore: Promise<HostedAccess | null> | null;
  /** Resolves when there is access for the first time. */
  readonly connected: Promise<HostedAccess>;
  /**
   * Restores access, or joins the attempt under way. Null without access; never fails. What only the user can
   * mend is not tried again unless the caller insists.
   */
  ensureAccess(options?: AccessOptions & { readonly retry?: boolean }): Promise<HostedAccess | null>;
  /** For something the user has just done: may ask for their consent, and fails when they refuse. */
  requestAccess(options?: AccessOptions): Promise<HostedAccess | null>;
  /** What is there or on its way; starts nothing. */
  currentAccess(): Promise<HostedAccess | null>;
  /** Why the last attempt failed; null after one that did not. */
  accessError(): unknown;
}

export interface AccessOptions {
  /** Told how long each step took. */
  readonly timings?: StepTimings;
}

export type HostedServicesProblem = 'hosted_access' | 'remote_configuration';

export interface HostedServicesParts {
  readonly restoreAccess: () => Promise<HostedAccess>;
  /** Keeps the failure of an attempt for support, and tells what may be done about it. */
  readonly recordFailure: (error: unknown, attempt: number) => Promise<HostedAccessFailure>;
  readonly initializeConfig?: () => Promise<unknown>;
  readonly refreshConfig?: (options: { readonly reuseFresh: true }) => Promise<unknown>;
  /** Whether there is a product policy, without which the service is of no use. */
  readonly policyReady?: () => boolean;
  /** Whether the user lets us use the protected storage. */
  readonly accessAllowed?: () => Promise<boolean>;
  /** Asks the user to. */
  readonly prepareInteractiveAccess?: () => Promise<void>;
  readonly onError?: (problem: HostedServicesProblem, error: unknown) => void;
  readonly retryDelaysMs?: readonly number[];
  readonly autoRestore?: boolean;
}

const SETUP_REQUIRED = 'SECURE_STORAGE_SETUP_REQUIRED';

export async function initializeHostedServices({
  restoreAccess,
  recordFailure,
  initializeConfig = async () => {},
  refreshConfig = async () => {},
  policyReady = () => true,
  accessAllowed,
  prepareInteractiveAccess,
  onError = () => {},
  retryDelaysMs = [1000, 3000, 7000],
  autoRestore = true,
}: HostedServicesParts): Promise<HostedServices> {
  const firstAccess = Promise.withResolvers<HostedAccess>();
  let pending: Promise<HostedAccess | null> | null = null;
  let current: HostedAccess | null = null;
  let lastError: unknown = null;

  await initializeConfig().catch((error) => onError('remote_configuration', error));

  async function ensureAccess({ retry = false, timings }: AccessOptions & { retry?: boolean } = {}) {
    if (pending) return timed(timings, 'Shared access wait', () => pending);
    if (!retry && isLeftToUser(lastError)) return null;
    pending = attempt(timings).finally(() => {
      pending = null;
    });
    return pending;
  }

  async function attempt(timings?: StepTimings): Promise<HostedAccess | null> {
    try {
      if (accessAllowed && !(await timed(timings, 'Secure storage status', accessAllowed))) {
        throw codedError(SETUP_REQUIRED, 'Secure storage access is needed for this action.');
      }
      const access = await timed(timings, 'Session restoration', restoreWithRetries);
      lastError = null;
      if (access.connected) await timed(timings, 'Configuration readiness', prepareConfiguration);
      current = access;
      if (access.connected) firstAccess.resolve(access);
      return access;
    } catch (error) {
      lastError = error;
      if (errorCode(error) !== SETUP_REQUIRED) onError('hosted_access', error);
      return null;
    }
  }

  async function restoreWithRetries(): Promise<HostedAccess> {
    for (let number = 1; ; number++) {
      try {
        return await restoreAccess();
      } catch (error) {
        const { retryable, status } = await recordFailure(error, number);
        const delay = retryDelaysMs[number - 1];
        if (!retryable || status === 429 || delay === undefined) throw error;
        await pause(delay);
      }
    }
  }

  /** Sees to it that there is a policy. An earlier one serves as well. */
  async function prepareConfiguration(): Promise<void> {
    await refreshConfig({ reuseFresh: true }).catch((error) => onError('remote_configuration', error));
    if (!policyReady()) throw hostedAccessError('PRODUCT_POLICY_UNAVAILABLE');
  }

  async function requestAccess({ timings }: AccessOptions = {}): Promise<HostedAccess | null> {
    if (prepareInteractiveAccess) {
      await timed(timings, 'Interactive secure storage', prepareInteractiveAccess);
    }
    if (pending) {
      const access = await ensureAccess({ timings });
      // An attempt that began before the user consented says nothing about one that begins now.
      if (errorCode(lastError) !== SETUP_REQUIRED) return access;
    }
    return ensureAccess({ retry: true, timings });
  }

  return Object.freeze({
    accessRestore: autoRestore ? ensureAccess() : null,
    connected: firstAccess.promise,
    ensureAccess,
    requestAccess,
    currentAccess: async () => pending ?? current,
    accessError: () => lastError,
  } satisfies HostedServices);
}

function isLeftToUser(error: unknown): boolean {
  return failureFacts(error).automaticRetryAllowed === false;
}
