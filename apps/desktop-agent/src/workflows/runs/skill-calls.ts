// How the run engine reaches skills, the browser and the calendar. Every run is given the same two calls.
import { isOneOf } from '#shared/checks.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { releaseDisabledResult } from '../../hosted/policy/release-policy.ts';
import type { GoogleApps } from '../../integrations/contract.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { SkillCall, SkillExecutionResult } from '../../skills/contract.ts';
import {
  type CalendarApprovalTools,
  executeWorkflowCalendarApproval,
  prepareWorkflowCalendarApproval,
} from './calendar-approval.ts';
import type { PreflightResult, SkillCalls } from './continue-run.ts';
import type { StepCall } from './execute-step.ts';
import { postStatus, preparedPost } from './prepared-post.ts';

const LOCK_WAIT_MS = 15_000;

export type SkillCallTools = CalendarApprovalTools &
  Pick<RuntimeServices, 'agentsAndSkills' | 'browser' | 'browserAutomation' | 'releasePolicy'> & {
    readonly googleApps: Pick<GoogleApps, 'mailSender'>;
  };

/** Calls the skills of a run. `activeBrowserPageId` is the tab from which the user launched it. */
export function createSkillCalls(tools: SkillCallTools, activeBrowserPageId = ''): SkillCalls {
  return {
    preflightSkill: (call) => preflightWorkflowSkill(tools, call),
    // An invitation is prepared with its own.
    senderOf: async ({ action }) =>
      isOneOf(action, ['send_email', 'send_email_batch']) ? tools.googleApps.mailSender() : null,
    executeSkill: (call) => traced(call, () => executeWorkflowSkill(tools, call, activeBrowserPageId)),
  };
}

/** The limit for waiting for a page or for the browser, never for the work there. */
export function boundedLockWait(): { readonly signal: AbortSignal } {
  const cancelled = getRequestCancellationSignal();
  return { signal: AbortSignal.any([AbortSignal.timeout(LOCK_WAIT_MS), ...(cancelled ? [cancelled] : [])]) };
}

async function preflightWorkflowSkill(tools: SkillCallTools, call: StepCall): Promise<PreflightResult> {
  const { skill } = call;
  // Which app it reads is chosen when it runs.
  if (skill.action === 'connected_app_read') return { ok: true };
  const { route, credentialService, message } = await tools.agentsAndSkills.resolveSkillRoute(skill);
  if (route !== 'setup_required') return (await prepareWorkflowCalendarApproval(tools, call)) ?? { ok: true };
  const integration = skill.provider || credentialService || null;
  return { ok: false, needsUserInput: true, reason: 'integration_setup_required', integration, message };
}

async function executeWorkflowSkill(tools: SkillCallTools, call: StepCall, pageId: string) {
  const { browser, browserAutomation, agentsAndSkills, releasePolicy } = tools;
  if (!releasePolicy.isSkillEnabledForRelease(call.skill)) return releaseDisabledResult(call.skill.action);
  const invited = await executeWorkflowCalendarApproval(tools, call);
  if (invited) return invited;

  const usesBrowser = call.skill.action !== 'jira_user_invite';
  const browserRuntime = usesBrowser ? await browser.getRuntime().catch(() => null) : null;
  const page =
    pageId && browserRuntime
      ? await browserAutomation.resolveNativeBrowserPage(browserRuntime, pageId)
      : null;
  const operations = browserAutomation.browserPageOperations;
  const locks: SkillCall['browser'] = {
    preferredBrowserPage: pageId && usesBrowser ? browserAutomation.requireBrowserTarget(page) : null,
    withBrowserPageLock: (locked, work) => operations.run(locked, work, boundedLockWait()),
    withBrowserProfileLock: (work) =>
      browserRuntime ? operations.runExclusive(browserRuntime.context, work, boundedLockWait()) : work(),
  };
  const { post } = preparedPost(call.run, call.step) ?? {};
  const inputs = post
    ? {
        ...call.inputs,
        status: postStatus(call.inputs, post),
        // Another post like it may have gone out while the approval was open.
        toldOf: post.toldOf,
      }
    : call.inputs;
  return agentsAndSkills.executeRegisteredSkill({ ...call, inputs, browserRuntime, browser: locks });
}

/** Does a step and logs how long it took. A market report takes minutes, so the log tells where they went. */
async function traced(
  { skill: { action }, run, step }: StepCall,
  execute: () => Promise<SkillExecutionResult>,
) {
  if (action !== 'generate_market_intelligence_report') return execute();
  const trace = { taskId: run.todoId, runId: run.id, workflowId: run.workflowId, stepId: step.id, action };
  const begin = Date.now();
  runtimeLog.info('market-scout:step:start', trace);
  const result = await execute();
  const { ok, reason } = result;
  runtimeLog.info('market-scout:step:end', { ...trace, ok, reason, durationMs: Date.now() - begin });
  return result;
}
