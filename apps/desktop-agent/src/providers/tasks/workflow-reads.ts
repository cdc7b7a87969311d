import { isFilledText, isOneOf } from '#shared/checks.ts';
import type { SkillInputs } from '#shared/skills/skill-values.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { resolveConnectedProviderTurn } from './resolve-turn.ts';
import type { ProviderTaskTools } from './task-tools.ts';
import type { ProviderTurnContext } from './types.ts';

/** Reads from a connected app for a workflow step or a document. Nothing can be changed this way. */
export async function executeConnectedAppRead(
  tools: ProviderTaskTools,
  { service, instructions }: SkillInputs,
  context: ProviderTurnContext,
): Promise<TaskExecution & { readonly integration?: string | null }> {
  const workflowReadApps = tools.productPolicy.getDesktopProductPolicy()?.connectedWorkflowApps ?? [];
  if (!isOneOf(service, workflowReadApps) || !isFilledText(instructions)) {
    throw new Error('Choose a supported app and describe the information to read.');
  }
  const isGoogle =
    tools.directory.serviceUsesGoogleWorkspaceOAuth(service) && !(await tools.googleWorkspaceApisDisabled());
  const action = 'connected_app_read';
  const turn = await resolveConnectedProviderTurn(tools, {
    ...context,
    readOnly: true,
    allowUnavailableFallback: isGoogle,
    message: instructions,
    planned: {
      status: 'ready',
      goal: {
        service,
        effect: 'read',
        outcome: instructions,
        operation: action,
        success_criteria: instructions,
      },
      task: { service, action, description: instructions },
    },
  });
  if (turn?.execution) {
    const { needsUserInput, outputText, message } = turn.execution;
    return {
      ...turn.execution,
      integration: needsUserInput ? service : null,
      message: outputText || message,
    };
  }

  const request = { goal: instructions, service, effect: 'read' };
  const program = isGoogle ? await tools.programs().executeDynamicApiGoal(request, context) : null;
  if (program && !program.routeUnavailable) {
    return { ...program, output: program.output ?? program.result, route: 'api' };
  }
  return {
    ok: false,
    needsUserInput: true,
    reason: 'integration_setup_required',
    integration: service,
    message: `Connect ${service} with an available read action to run this step.`,
  };
}
