import type { ApiFeedback } from '#shared/ai/planning-feedback.ts';
import type { AIReply, ReplyData } from '#shared/ai/replies/replies.ts';
import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import { validateScoreWeights } from '#shared/catalog/score-weights.ts';
import { membersOf, textOf, withoutAbsent } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { DynamicApiPlan } from '#shared/programs/contract.ts';
import { isOutcomeUnknown } from '../../execution/failure.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { withAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import { digest } from '../../hosted/digest.ts';
import { isGmailSourceUrl } from '../../integrations/contract.ts';
import { readWorkflowProgram, saveWorkflowProgram, workflowProgramKey } from '../../workflows/contract.ts';
import type { ApiGoal, GoalOptions } from '../dynamic-programs.ts';
import { REQUEST_LIMIT } from '../runs/request-handler.ts';
import { hasQuantitativeOutcome } from '../runs/results.ts';
import { previewPlan, requestLimit } from '../runs/run-plan.ts';
import type { ProgramResult, ProgramTools } from '../runs/types.ts';
import { executableSource, validateDynamicCode } from '../sandbox/validate-program.ts';
import {
  dynamicApiExecutionFailure,
  dynamicApiPlannerRequestFailure,
  dynamicApiPlanningFailure,
  failure,
  statusOf,
} from './failures.ts';
import { type ResolvedProvider, resolveProvider } from './resolve-provider.ts';

const MOST_ATTEMPTS = 2;

/** An attempt ends the goal, or tells the planner what to do better and perhaps has a failure to end with. */
type Attempt =
  | { readonly result: ProgramResult | null }
  | { readonly feedback: ApiFeedback; readonly failure?: ProgramResult };

const observed = <Kind extends ApiFeedback['kind']>(kind: Kind, error: unknown) => ({
  kind,
  error: textOf(error).slice(0, 2000),
});

/** Has a program written for a goal and previews it. What would write comes back as a request for approval. */
export function executeDynamicApiGoal(tools: ProgramTools, goal: ApiGoal, options: GoalOptions = {}) {
  const execute = () => executeGoal(tools, { ...goal, goal: goal.goal.trim() }, options);
  return withAgentAIContext(goal.report ? ('orvanta.jira_insights' satisfies KnownAgentId) : null, execute, {
    inherit: true,
  });
}

async function executeGoal(
  tools: ProgramTools,
  goal: ApiGoal,
  options: GoalOptions,
): Promise<ProgramResult | null> {
  const { ai, productPolicy } = tools;
  const attempts = Math.min(
    MOST_ATTEMPTS,
    productPolicy.requireFeatureProductPolicy('executionBudgets').apiPlannerAttempts,
  );
  const provider = await resolveProvider(tools, goal, options);
  throwIfRequestCancelled();
  if (!provider || 'ok' in provider) return provider;
  const { definition, credential, google, isSupplied } = provider;
  const input = programInput(goal, provider, requestLimit(tools));
  if (input.scoreWeights && !productPolicy.getDesktopProductPolicy()?.workflowScorecard) {
    const message = 'Workflow scorecard configuration is unavailable. Refresh configuration and try again.';
    return failure(definition, { reason: 'product_policy_unavailable', message });
  }
  const connection = { credential, ...(isSupplied && { providerDefinition: definition }) };
  const cache = await openProgramCache(tools, goal, provider, options.definitionHash);

  let feedback: ApiFeedback | null = null;
  let lastFailure: ProgramResult | undefined;
  for (let made = 0; made < attempts; made++) {
    const attempt: Attempt = await (made === 0 && cache.stored
      ? tryProgram({ ...cache.stored }, null)
      : planAndTry(feedback));
    throwIfRequestCancelled();
    if ('result' in attempt) return attempt.result;
    feedback = attempt.feedback;
    lastFailure = attempt.failure ?? lastFailure;
  }
  return lastFailure ?? dynamicApiPlanningFailure(definition, feedback);

  async function planAndTry(generationFeedback: ApiFeedback | null): Promise<Attempt> {
    const { id, label, pathPrefixes, apiContext = {} } = definition;
    const { conversationMessages = [] } = goal;
    const facts = { goal: goal.goal, provider: id, providerContext: { label, pathPrefixes, apiContext } };
    const unplanned = (cause: unknown, why: unknown): Attempt => {
      const result = dynamicApiPlannerRequestFailure(definition, cause);
      return result
        ? { result }
        : { feedback: observed('planner_failed', why || 'No usable plan returned.') };
    };
    return ai.planDynamicApiCode({ ...facts, input, conversationMessages, generationFeedback }).then(
      (answer) =>
        answer.ok === true ? tryProgram(membersOf(answer.data), answer) : unplanned(answer, answer.error),
      (error) => unplanned(error, errorMessage(error)),
    );
  }

  /** Tries a program. `answer` is the planner's, and null for one that was stored. */
  async function tryProgram(
    program: ReplyData<'planDynamicApiCode'>,
    answer: AIReply<'planDynamicApiCode'> | null,
  ): Promise<Attempt> {
    if (program.provider !== definition.id)
      return { feedback: { kind: 'provider_mismatch', expectedProvider: definition.id } };
    let code: string;
    try {
      code = validatedCode(textOf(program.code));
    } catch (error) {
      return { feedback: observed('invalid_code', errorMessage(error)) };
    }
    const plan: DynamicApiPlan = {
      provider: definition.id,
      ...google,
      goal: goal.goal,
      code,
      input,
      summary: textOf(program.summary).trim() || goal.goal,
      risk: textOf(program.risk),
      requiresNumericOutcome: program.requiresNumericOutcome === true,
    };
    return previewPlan(tools, plan, { ...connection, readOnly: options.readOnly }).then(
      (result) => judge(plan, result, answer),
      failedPreview,
    );
  }

  async function judge(
    plan: DynamicApiPlan,
    result: ProgramResult | null,
    answer: AIReply<'planDynamicApiCode'> | null,
  ): Promise<Attempt> {
    if (!result) return { result };
    // The approval keeps the secret of an API that is not built in, and never shows it.
    if (result.permission && isSupplied)
      return { result: { ...result, inlineApiApprovalContext: connection } };
    if (result.needsUserInput) return { result };
    if (!result.ok) {
      const feedback = observed('preview_failed', result.message || 'Unknown provider error');
      return { feedback, failure: { ...result, routeUnavailable: true } };
    }
    if (plan.requiresNumericOutcome && !hasQuantitativeOutcome(result.result)) {
      const feedback = { kind: 'missing_numeric_outcome' } as const;
      return { feedback, failure: dynamicApiPlanningFailure(definition, feedback) };
    }
    return { result: { ...result, ...(await cache.keep(plan, answer)) } };
  }

  function failedPreview(error: unknown): Attempt {
    if (isOutcomeUnknown(error)) throw error;
    const failure = dynamicApiExecutionFailure(definition, error);
    // No other program can repair a credential that is refused.
    if (statusOf(error) === 401 || statusOf(error) === 403) return { result: failure };
    if (errorCode(error) !== REQUEST_LIMIT)
      return { failure, feedback: observed('preview_failed', errorMessage(error)) };
    const { maxRequests, attemptedRequests } = membersOf(error);
    return {
      failure,
      feedback: {
        ...observed('request_budget_exceeded', errorMessage(error)),
        maxRequests: Number(maxRequests),
        attemptedRequests: Number(attemptedRequests),
      },
    };
  }
}

function validatedCode(text: string): string {
  const code = validateDynamicCode(text);
  if (!/\.\s*(json|text)\s*\(/.test(executableSource(code))) return code;
  throw new Error(
    'api.request returns parsed content in response.data; json() and text() methods are unavailable.',
  );
}

function programInput(
  goal: ApiGoal,
  { definition, selectedGmailMessage }: ResolvedProvider,
  maxRequests: number,
) {
  const { id, label, pathPrefixes } = definition;
  const activeUrl = goal.activeUrl?.trim() || null;
  return withoutAbsent({
    scoreWeights: validateScoreWeights(goal.scoreWeights) ?? undefined,
    report: goal.report,
    goal: goal.goal,
    source: goal.source ?? undefined,
    selectedGmailMessage,
    provider: id,
    executionBudget: { maxRequests },
    providerRuntime: { label, pathPrefixes },
    // The ids in Gmail's addresses are none that its API knows.
    activeUrl: id === 'gmail' && isGmailSourceUrl(activeUrl ?? '') ? null : activeUrl,
    currentDateTime: new Date().toISOString(),
    systemTimeZone: Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC',
  });
}

/** The program that served this workflow before, for the same site, account and policy. Never one for Google. */
async function openProgramCache(
  { rootDir, ai }: ProgramTools,
  { goal, report, effect, scoreWeights }: ApiGoal,
  { definition, credential, google }: ResolvedProvider,
  definitionHash: string | undefined,
) {
  const account = { siteUrl: credential.siteUrl ?? null, accountEmail: credential.email ?? null };
  const keyFor = (policyRevision: unknown) =>
    workflowProgramKey({
      definitionHash: google ? null : definitionHash,
      scoreWeights,
      policyRevision,
      provider: { ...definition, ...account, accountBinding: digest(ai.getAIClient()) },
      goal: JSON.stringify({ goal, report, effect, oauthPermission: null }),
    });
  const key = definitionHash ? keyFor((await ai.getRuntimePolicy().catch(() => null))?.revision) : null;
  const stored = await readWorkflowProgram(rootDir, key).catch(() => null);
  return {
    stored: typeof stored?.requiresNumericOutcome === 'boolean' ? stored : null,
    async keep(plan: DynamicApiPlan, answer: AIReply<'planDynamicApiCode'> | null) {
      await saveWorkflowProgram(rootDir, answer ? keyFor(answer.policyRevision) : key, plan).catch(() => {});
      return key && { program: { definitionHash, reused: !answer } };
    },
  };
}
