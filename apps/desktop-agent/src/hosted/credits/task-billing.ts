/*
 * Joins the parts that charge for work over one billing client and one background queue. A task
 * passes through `billTask`, which may first let go of the receipt of an open question, and then
 * runs within a reservation. When it ends, its settlement is queued and the result goes back to
 * the caller without waiting for it. The variants for connected apps, approved tasks and voice set
 * the capability and what counts as success.
 */
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { BackgroundJobQueue } from '../../execution/background-jobs.ts';
import type { HostedSession } from '../session/hosted-session.ts';
import { type AskBilling, createAskBilling } from './ask-billing.ts';
import { type BillingRequest, createBillingRequests } from './billing-requests.ts';
import { billingScope } from './billing-scope.ts';
import { createSettlements, type Settlement, type Settlements } from './settlements.ts';
import { createTaskCredits, type TaskCreditOptions, type WithTaskCredits } from './task-credits.ts';

/** Charges for everything that costs the user credits. The prices are the hosted service's. */
export interface TaskBilling
  extends Pick<AskBilling, 'withAskBillingSession' | 'billAskOperation'>,
    Pick<Settlements, 'retryPendingTaskSettlements'> {
  readonly billingRequest: BillingRequest;
  /** Tells in the background how work ended that ran under a reservation of its own. */
  readonly settleLater: (settlement: Settlement) => void;
  /** Runs a task that costs credits when it succeeds. */
  readonly billTask: WithTaskCredits;
  /** A task through a connected app, which needs its credits before it begins. */
  billConnectedTask<Result>(run: () => Promise<Result>): Promise<Result>;
  /** A task that the user approved. */
  billApprovedTask<Result>(run: () => Promise<Result>, options?: TaskCreditOptions<Result>): Promise<Result>;
  billVoiceTranscription(
    run: () => Promise<string>,
    options?: { readonly seconds?: number },
  ): Promise<string>;
}

export interface TaskBillingTools {
  readonly env?: EnvironmentVariables;
  /** The folder of the profile, which keeps settlements until the service has taken them. */
  readonly rootDir: string;
  readonly hostedSession: Pick<HostedSession, 'getLocalIdentityHeaders'>;
  readonly backgroundJobs: Pick<BackgroundJobQueue, 'enqueue'>;
}

export function createTaskBilling(tools: TaskBillingTools): TaskBilling {
  const { env = process.env, rootDir, hostedSession, backgroundJobs } = tools;
  const billingRequest = createBillingRequests(env, hostedSession);
  const { settle, retryPendingTaskSettlements } = createSettlements(rootDir, billingRequest);
  // The promise is dropped on purpose: callers go on at once, and the settlement is sent when the
  // queue gets to it.
  const settleLater = (settlement: Settlement) => void backgroundJobs.enqueue(() => settle(settlement));
  const withTaskCredits = createTaskCredits(billingRequest, settleLater);
  // Gets `withTaskCredits` and not `billTask`, so that questions bypass the release of the receipt
  // below.
  const ask = createAskBilling(billingRequest, settleLater, withTaskCredits);

  const billTask: WithTaskCredits = async (capability, run, options) => {
    const isAsk = capability === 'basic_ask' || capability === 'live_search';
    // Awaited before the task reserves anything, so that the question's bill comes first. A task
    // inside another one skips this, as a scope is already open there.
    if (!isAsk && !billingScope.getStore()) await ask.releaseAskReceipt();
    return withTaskCredits(capability, run, options);
  };

  return Object.freeze({
    billingRequest,
    settleLater,
    retryPendingTaskSettlements,
    withAskBillingSession: ask.withAskBillingSession,
    billAskOperation: ask.billAskOperation,
    billTask,
    // With `reserve`, a refused reservation rejects before `run` is called.
    billConnectedTask: (run) =>
      billTask('connected_app', run, {
        reserve: true,
        // `execution`, where there is one, is judged instead of the result around it. `{ ok: true,
        // status: 'needs_input' }` already fails on its status.
        success(result) {
          const { status = 'completed', execution } = membersOf<unknown>(result);
          return status === 'completed' && isDone(execution ?? result);
        },
      }),
    // The caller's options come last, so a `success` of theirs replaces `isDone`. One passed as
    // undefined does so too, and then the plain check of `ok` applies.
    billApprovedTask: (run, options) => billTask('paid_workflow', run, { success: isDone, ...options }),
    billVoiceTranscription: (run, { seconds } = {}) =>
      billTask('voice_dictation', run, {
        seconds,
        independent: true,
        // A transcript of nothing but white space is settled as failed, although the caller still
        // receives it.
        success: (transcript) => textOf(transcript).trim() !== '',
      }),
  } satisfies TaskBilling);
}

/** How a run of a saved workflow is settled. */
export function workflowBillingOptions(run: {
  readonly agentId?: string | null;
  readonly automationId?: string | null;
}): TaskCreditOptions<unknown> {
  // Null and empty ids both become undefined, so that a settlement carries no blank id.
  return {
    agentId: run.agentId || undefined,
    automationId: run.automationId || undefined,
    success: (result) => membersOf(result).status === 'completed',
    outcome: (result) => {
      const found = Object.values(membersOf(membersOf(result).output));
      const counts = found.map((value) => listOf(membersOf(value).jobs).length);
      // The largest list of any step counts, not the total. The 0 is needed for a run without
      // output, where `Math.max()` would give minus infinity.
      return { verifiedResultCount: Math.max(0, ...counts) };
    },
  };
}

/**
 * `ok` has to be exactly true. Even then, a result that still waits for the user, an approval or a
 * login is not done.
 */
function isDone(result: unknown): boolean {
  const { ok, needsUserInput, needsApproval, needsLogin } = membersOf(result);
  return ok === true && !needsUserInput && !needsApproval && !needsLogin;
}
