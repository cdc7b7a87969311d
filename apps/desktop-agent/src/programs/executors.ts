import { textOf } from '#shared/checks.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import type { SuppliedApi } from '#shared/programs/contract.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask } from '#shared/turns/plan.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { throwIfRequestCancelled } from '../execution/request-cancellation.ts';
import { currentExecution } from '../execution/scope.ts';
import { jiraSiteOfAction } from '../integrations/contract.ts';
import {
  connectionRequiredExecution,
  type Providers,
  providerPendingTask,
  resolveWellKnownApiConnection,
} from '../providers/contract.ts';
import type { ActionExecutors, ActionRequest } from '../turns/executors/action-executor.ts';
import type { InlineExecutionContext } from '../turns/redaction/inline-secrets.ts';
import { executeDynamicApiGoal } from './goals/execute-goal.ts';
import { validateInlineApiConnectionPlan } from './goals/inline-connection.ts';
import { builtInProvider } from './requests/providers.ts';
import type { ProgramTools } from './runs/types.ts';

type Unconnected = TaskExecution & { readonly reason: Reason };

/** The actions of the catalog that a generated program carries out. */
export function createProgramExecutors(
  tools: ProgramTools,
  savedApis: () => Providers['apis'],
): ActionExecutors {
  return {
    dynamic_api: outsidePrivateTasks(async ({ action, parameters, turn }) => {
      const service = textOf(parameters.service);
      const destination = textOf(parameters.url_or_query);
      const activeUrl = URL.canParse(destination) ? destination : turn.activeBrowserUrl;
      const connection = await connectionFor(service, activeUrl, turn.inlineExecutionContext);
      if ('reason' in connection) return { ...connection, action };
      const isRead = parameters.enforcedRisk === 'read_only';
      const goal = {
        goal: textOf(parameters.description),
        service,
        activeUrl,
        source: parameters.source,
        effect: isRead ? 'read' : null,
        conversationMessages: turn.conversationMessages,
      };
      const done = await executeDynamicApiGoal(tools, goal, {
        ...connection,
        activeBrowserPage: turn.activeBrowserPage,
      });
      if (done || !service) return done ?? notConnected(action, service);
      const execution = connectionRequiredExecution(service, service, {
        integration: service.toLowerCase(),
        connectionMethods: builtInProvider(service, tools.productPolicy) ? ['api', 'mcp'] : ['mcp'],
      });
      const planned = {
        task: parameters as PlannedTask,
        goal: { effect: isRead ? 'read' : 'state_change', outcome: goal.goal, service },
      };
      const asked = { planned, message: goal.goal };
      return { ...execution, pendingTask: providerPendingTask(asked, { label: service }, execution) };
    }),

    get_jira_engineering_performance_report: outsidePrivateTasks(async ({ action, parameters, turn }) => {
      const { project, reportInstructions, description, scoreWeights, definitionHash } = parameters;
      const report = {
        project: textOf(project),
        reportInstructions: textOf(reportInstructions ?? description),
      };
      const goal = {
        goal: 'Create the requested Jira report.',
        service: 'Jira',
        activeUrl: jiraSiteOfAction({ parameters, turn }),
        effect: 'read',
        report,
        scoreWeights,
      };
      const done = await executeDynamicApiGoal(tools, goal, {
        definitionHash: textOf(definitionHash),
        readOnly: true,
      });
      return done ?? notConnected(action, 'Jira');
    }),
  };

  /**
   * The connection for a program. A built-in provider needs none. Else the one in the message counts, and
   * then one that the user saved.
   */
  async function connectionFor(
    service: string,
    activeUrl: string | null | undefined,
    typed: InlineExecutionContext | null | undefined,
  ): Promise<SuppliedApi | Unconnected> {
    if (builtInProvider(service, tools.productPolicy)) return {};
    if (typed?.credential && typed.apiUrl) return typedConnection(service, typed);
    const saved = await savedApis().findGenericApiConnection(service, activeUrl);
    return saved ? { credential: saved.credential, providerDefinition: saved.descriptor } : {};
  }

  async function typedConnection(
    service: string,
    typed: InlineExecutionContext,
  ): Promise<SuppliedApi | Unconnected> {
    const known = /github/i.test(service) && resolveWellKnownApiConnection(typed);
    if (known) return known;
    const { redactedMessage: message, urls: suppliedUrls, credential } = typed;
    try {
      const credentialHint = { scheme: credential?.scheme, headerName: credential?.headerName };
      const addresses = suppliedUrls.map((url) => url.replace(/[?#].*/, '').replace(/\/\/[^/]*@/, '//'));
      const plan = await tools.ai.planInlineApiConnection({
        message,
        serviceHint: service,
        suppliedUrls: addresses,
        credentialHint,
      });
      if (plan.ok === false) throw codedError('api_connection_failed', textOf(plan.error));
      const connection = validateInlineApiConnectionPlan(plan, typed);
      return connection.ok ? connection : { ...connection, needsUserInput: true };
    } catch (error) {
      throwIfRequestCancelled();
      const advice =
        'Send its address together with a bearer token, or with a key and the x- header that carries it.';
      // What a plan is refused for says nothing to the person.
      const why = errorCode(error) ? `${errorMessage(error)} ` : '';
      return {
        ok: false,
        reason: 'api_connection_failed',
        message: `I could not connect to that API. ${why}${advice}`,
      };
    }
  }
}

function outsidePrivateTasks(execute: (request: ActionRequest) => Promise<TaskExecution>): typeof execute {
  const message = 'A private task does not use your connected APIs. Ask again in a regular task.';
  return async (request) =>
    currentExecution()?.privateSession
      ? { ok: false, action: request.action, reason: 'private_session_unavailable', message }
      : execute(request);
}

function notConnected(action: ActionName, service: string): TaskExecution {
  return {
    ok: false,
    action,
    needsUserInput: true,
    reason: 'integration_setup_required',
    integration: service.toLowerCase() || null,
    message: `Connect ${service || 'the'} API credentials in Connections, then try again.`,
  };
}
