// Runs a plan's program: as a preview, whose writes are only recorded, and after approval for real.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { validateScoreWeights } from '#shared/catalog/score-weights.ts';
import { isRecord, membersOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import type { DynamicApiPlan, SuppliedApi } from '#shared/programs/contract.ts';
import type { ProgramAnswer } from '#shared/programs/program-answer.ts';
import { withExecutionIdentity } from '../../execution/scope.ts';
import { calculateWorkflowScores, scorecardMarkdown } from '../../workflows/contract.ts';
import { normalizeProviderRequest, performProviderRequest } from '../requests/provider-request.ts';
import {
  normalizeEphemeralProviderDefinition,
  PROVIDERS,
  type ProviderDefinition,
  type ProviderSession,
  providerSession,
} from '../requests/providers.ts';
import { type ProgramOutcome, runDynamicCode } from '../sandbox/run-program.ts';
import { readsOfMailsAtStake } from './mails-at-stake.ts';
import { createRequestHandler, type HandlerOptions, type RunRecord } from './request-handler.ts';
import {
  approvalRequest,
  isUnsubscription,
  partialProviderWriteFailure,
  resultMessage,
  signInRequest,
  writeEvidence,
} from './results.ts';
import { PROGRAM_RESULT, type ProgramResult, type ProgramTools } from './types.ts';

const MOST_REQUESTS = 60;

export type RunOptions = SuppliedApi & { readonly readOnly?: boolean };

type Run = Omit<HandlerOptions, 'approved'>;

export function requestLimit({ productPolicy }: ProgramTools): number {
  return Math.min(MOST_REQUESTS, productPolicy.requireFeatureProductPolicy('executionBudgets').apiCalls);
}

/** What the program found, or the request to approve its writes. Null without a credential. */
export async function previewPlan(tools: ProgramTools, plan: DynamicApiPlan, options: RunOptions) {
  const run = await prepareRun(tools, plan, options);
  return !run || 'ok' in run ? run : (await preview(tools, plan, run)).result;
}

/** Previews the plan once more, and sends its writes only when they are still those that the user saw. */
export async function runApprovedPlan(
  tools: ProgramTools,
  plan: DynamicApiPlan,
  options: RunOptions,
): Promise<ProgramResult> {
  const run = await prepareRun(tools, plan, options);
  if (!run) {
    const message =
      'The connected API authorization expired before approval could run. Reconnect the provider and review the task again. Nothing was changed.';
    return {
      ok: false,
      action: PROGRAM_RESULT.action,
      reason: 'provider_reauthorization_required',
      needsUserInput: true,
      message,
    };
  }
  if ('ok' in run) return run;
  const { result, record: fresh } = await preview(tools, plan, run);
  if (!result.ok && !result.dynamicApiPlan) return result;
  const writes = plan.approvedWrites ?? [];
  const fingerprints = (all: typeof writes) => all.map(({ fingerprint }) => fingerprint).join();
  if (
    fingerprints(fresh.writes) !== fingerprints(writes) ||
    run.session.domain !== plan.approvedDomain ||
    result.dynamicApiPlan?.approvedContent !== plan.approvedContent
  ) {
    throw new Error(
      `The provider data changed after review, so ${BRAND_NAME} stopped before making changes. Run the task again to review the new request set.`,
    );
  }

  const { record, onRequest } = createRequestHandler({ ...run, approved: { writes, reads: fresh.reads } });
  try {
    const outcome = await runProgram(plan, onRequest, record);
    if (record.writes.length !== writes.length) {
      throw new Error('The approved API program did not perform the exact reviewed writes.');
    }
    if (record.reads.length !== fresh.reads.length) {
      throw new Error('The generated read sequence did not match the reviewed execution.');
    }
    const done = completedResult(tools, plan, run.session, outcome, record);
    if (done.ok && !done.needsUserInput && record.attempted.every((write) => write.outcome === 'completed'))
      return done;
  } catch (error) {
    if (record.attempted.length === 0) throw error;
  } finally {
    if (run.session.id === 'google_calendar') tools.google().calendar.calendarChanged();
  }
  // Once something was sent, the user must hear how far it came, whatever went wrong.
  return partialProviderWriteFailure(run.session, record.attempted);
}

/**
 * Finds what a run needs: the definition, the credential and the limits. A result in its place says why Google gave
 * no token.
 */
async function prepareRun(
  tools: ProgramTools,
  plan: DynamicApiPlan,
  options: RunOptions,
): Promise<Run | ProgramResult | null> {
  const maxRequests = requestLimit(tools);
  const definition = definitionOf(plan, options);
  const permissions = definition.oauthPermissions;
  let { credential, readOnly } = options;
  let readOnlyBecause = readOnly ? 'This task may only read, and cannot change account data.' : null;
  if (permissions) {
    const permission = plan.oauthPermission ?? permissions.write;
    if (permission !== permissions.read && permission !== permissions.write) {
      throw new Error('The approved Google permission is outside the provider contract.');
    }
    const need = { permissions: [permission], expectedAccountEmail: plan.accountEmail, readOnly };
    const access = await tools.google().account.googleWorkspaceAccessToken(need);
    if (!access.ok && access.needsLogin) return signInRequest(tools, definition, permission);
    if (!access.ok) {
      const message =
        access.message || 'Reconnect Google Workspace and review the task again before continuing.';
      return { ...access, action: PROGRAM_RESULT.action, needsUserInput: true, message };
    }
    credential = { scheme: 'bearer', value: access.value };
    if (permission === permissions.read)
      readOnlyBecause = 'This read-only Google authorization cannot change account data.';
  } else if (!options.providerDefinition) credential ??= await tools.credentials.getCredential('jira');
  if (!isRecord(credential)) return null;
  const session = providerSession(definition, credential);
  return { session, maxRequests, readOnlyBecause, oneClick: () => tools.google().gmail };
}

/**
 * The definition of a plan's provider. One that was supplied comes first: its secret must never go to a built-in
 * provider of the same name.
 */
function definitionOf({ provider }: DynamicApiPlan, { providerDefinition }: SuppliedApi): ProviderDefinition {
  const definition = providerDefinition
    ? normalizeEphemeralProviderDefinition(providerDefinition)
    : PROVIDERS.find(({ id }) => id === provider);
  if (!definition) throw new Error('The approved API provider is unavailable.');
  if (definition.id !== provider) throw new Error('The approved API provider changed after review.');
  return definition;
}

/** Runs a plan's program. One that made too many requests has failed, even when it caught that. */
async function runProgram(
  { code, input }: DynamicApiPlan,
  onRequest: (value: unknown) => Promise<unknown>,
  record: RunRecord,
) {
  const outcome = await runDynamicCode({ code, input, onRequest }).catch((error) =>
    Promise.reject(record.limitFailure ?? error),
  );
  if (record.limitFailure) throw record.limitFailure;
  return outcome;
}

async function preview(tools: ProgramTools, plan: DynamicApiPlan, run: Run) {
  const { record, onRequest } = createRequestHandler(run);
  const outcome = await runProgram(plan, onRequest, record);
  const told = membersOf(outcome.result as Unread<ProgramAnswer>);
  const proposes = record.writes.length > 0;
  if (!isSuccess(told)) {
    if (proposes)
      throw new Error('The generated API program failed after preparing writes. No changes were made.');
  } else if (record.requests === 0) {
    throw new Error('The generated API program reported success without calling the connected provider.');
  } else if (
    plan.risk !== 'read_only' &&
    !proposes &&
    told.noChangesNeeded !== true &&
    told.needsUserInput !== true
  ) {
    throw new Error(
      'The generated API program reported a state change without preparing any provider write requests.',
    );
  }
  const result = proposes
    ? await approvalRequest(plan, run.session, record.writes, await readForReview(run, record))
    : completedResult(tools, plan, run.session, outcome, record);
  return { result, record };
}

/** All that may tell the person what the writes are about. */
function readForReview({ session, oneClick }: Run, { reads, writes }: RunRecord): Promise<unknown[]> {
  const mails = session.id === 'gmail' ? readsOfMailsAtStake(writes) : [];
  const answers = mails.map((mail) =>
    withExecutionIdentity('read', () =>
      performProviderRequest(session, normalizeProviderRequest(session, mail), oneClick),
    ),
  );
  return Promise.all(
    [...reads.map(({ answer }) => answer), ...answers].map((answer) => answer.catch(() => null)),
  );
}

const isSuccess = ({ ok, error }: UnreadMembers<ProgramAnswer>) => ok !== false && !error;

function completedResult(
  { productPolicy }: ProgramTools,
  plan: DynamicApiPlan,
  { id, label, baseUrl }: ProviderSession,
  { result: returned, logs }: ProgramOutcome,
  { attempted }: RunRecord,
): ProgramResult {
  const told = membersOf(returned as Unread<ProgramAnswer>);
  const ok = isSuccess(told);
  const needsUserInput = told.needsUserInput === true;
  let result = returned;
  let message = resultMessage(returned, plan.summary, plan.requiresNumericOutcome);
  if (attempted.length > 0 && attempted.every(isUnsubscription)) {
    message +=
      '\n\nThe one-click requests were accepted. This does not guarantee that future messages will stop.';
  }
  const weights = validateScoreWeights(plan.input.scoreWeights);
  if (weights && ok && !needsUserInput && attempted.length === 0) {
    const scorecard = calculateWorkflowScores(told.scorecard, weights);
    message += `\n\n${scorecardMarkdown(scorecard, weights, productPolicy.getDesktopProductPolicy()?.workflowScorecard)}`;
    result = { ...told, scorecard, message };
  }
  const evidence = {
    kind: 'api',
    action: PROGRAM_RESULT.action,
    url: baseUrl,
    title: `${label} API result`,
    summary: message,
  };
  return {
    ok,
    ...PROGRAM_RESULT,
    provider: id,
    needsUserInput,
    result,
    logs,
    message,
    ...(needsUserInput ? { reason: 'provider_identity_ambiguous' } : ok && { presentation: 'conversation' }),
    ...(attempted.length > 0 && { evidence: { provider: label, writes: attempted.map(writeEvidence) } }),
    evidenceCache: ok ? { ...evidence, extractedData: result, capturedAt: new Date().toISOString() } : null,
  };
}
