// The buttons of a turn that ended because the user has to do something first: connect, sign in, try again.

import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { isCodexSession } from '#shared/integrations/codex.ts';
import { parseTaskPlanInput } from '#shared/tasks/task-plan.ts';
import { taskRecoveryForExecution } from '#shared/tasks/task-recovery.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { CONTINUE_AFTER_CONNECTING } from '#shared/turns/request.ts';
import { hasUserInfo, parseSecureUrl, parseWebUrl } from '#shared/web/web-url.ts';
import type { MessageAction } from '../../contracts/tasks/conversation/conversation.ts';
import { currentAccessGuide } from './access-guide.ts';
import { authorizationRecoveryActions, OPEN_CONNECTIONS } from './authorization-actions.ts';
import { isOutcomeUnknown } from './outcome-unknown.ts';

/** What connected apps add to an execution, as it may come out of a saved task. */
type ProviderMember =
  | 'provider'
  | 'providerLabel'
  | 'providerFallback'
  | 'connectionMethods'
  | 'accessGuide'
  | 'pendingStep'
  | 'failedStepId';
type Execution = Partial<TaskExecution> & Partial<Record<ProviderMember, unknown>>;
type OpenCommand = (target: string) => string;
type Offered = readonly (MessageAction | false | '' | null)[];

const RETRY = 'Retry';

const offered = (actions: Offered) => actions.filter((action): action is MessageAction => Boolean(action));

/**
 * The buttons that help a task past what stands in its way; null when nothing does. `surface` names the conversation,
 * unless it is the task's.
 */
export function recoveryActionsWithApiOption(
  execution: Execution,
  command: string,
  openCommand: OpenCommand,
  surface = '',
): readonly MessageAction[] | null {
  const actions = connectionRecoveryActions(execution, command, openCommand, surface);
  const { route, recoveries } = membersOf(execution.providerFallback);
  if (route !== 'browser') return actions;
  const provider = textOf(membersOf(listOf(recoveries).at(-1)).service);
  return [...(actions ?? []), { label: 'Connect API/MCP', action: 'connect_mcp', provider }];
}

function connectionRecoveryActions(
  execution: Execution,
  command: string,
  openCommand: OpenCommand,
  surface = '',
): readonly MessageAction[] | null {
  const { reason, needsLogin } = execution;
  if (execution.nativeSetup || execution.codexRepository || reason === 'provider_connection_required') {
    return connectServiceActions(execution, command, surface);
  }
  if (reason === 'provider_setup_required') {
    const { url, label } = membersOf(execution.connectionSetup);
    const review = parseSecureUrl(url) && {
      label: textOf(label) || 'Review connection setup',
      command: openCommand(textOf(url)),
      browserMode: 'inspect',
      primary: true,
    };
    return offered([review ?? OPEN_CONNECTIONS, command && { label: 'Check access again', command }]);
  }
  if (isSafeToRetry(execution)) return offered([command && { ...retry(command), ...asApproved(execution) }]);
  if (reason === 'jira_credential_required')
    return [{ label: 'Connect Jira', action: 'open_jira_connection', primary: true }];
  const recovery = taskRecoveryForExecution(execution, command);
  const asksForAccess = execution.recovery || needsLogin || reason === 'oauth_restart_required';
  return recovery && asksForAccess ? authorizationRecoveryActions(recovery, execution, openCommand) : null;
}

export const retry = (command: string): MessageAction => ({ label: RETRY, command, primary: true });

/** What was approved is tried again as it was. Said once more, the person's last words would change it a second time. */
export const asApproved = ({ waitsAsApproved }: Execution): MessageAction =>
  waitsAsApproved ? { continuation: 'login_complete' } : {};

/** What these actions offer to ask again, else the empty text. */
export const retriedBy = (actions: readonly MessageAction[] = []): string =>
  textOf(
    actions.find(({ label, primary, continuation }) => label === RETRY && primary && !continuation)?.command,
  );

export const VIEW_AUTOMATIONS: MessageAction = {
  label: 'View in Automations',
  action: 'open_automations',
  primary: true,
};

export const opensAutomations = (actions: readonly MessageAction[] = []): boolean =>
  actions.some(({ action }) => action === VIEW_AUTOMATIONS.action);

/** The card of the connection that an answer waits for. */
export const connectionCardOf = (actions: readonly MessageAction[] = []): MessageAction | undefined =>
  actions.find(({ action }) => action === 'connect_service');

/** Whether a later message has taken up what waited for a connection: by going on, or with a card of its own. */
export const takesUpConnection = (text: string | undefined, card: unknown): boolean =>
  text === CONTINUE_AFTER_CONNECTING || isRecord(card);

function isSafeToRetry(execution: Execution): boolean {
  const { ok, retryable, needsLogin } = execution;
  const hasOtherWay = needsLogin || browserFallbackOffered(execution);
  return ok === false && retryable === true && !hasOtherWay && !isOutcomeUnknown(execution);
}

export function browserFallbackOffered(execution: Execution): boolean {
  const { browserFallbackAvailable, reason, ok, retryable, accessGuide } = execution;
  const isGuided = ok === false && retryable === true && Boolean(accessGuide);
  return browserFallbackAvailable === true && (reason === 'browser_input_required' || isGuided);
}

/** Leads to the website that a step needs. */
export function browserDestinationActions(
  execution: Execution,
  command: string,
  surface = '',
): readonly MessageAction[] {
  if (!browserFallbackOffered(execution)) return [];
  const pendingStep = membersOf(execution.pendingStep);
  const stepId = execution.failedStepId || pendingStep.id;
  const step = listOf(membersOf(execution.taskPlan).steps).find((each) => membersOf(each).id === stepId);
  const input = parseTaskPlanInput(membersOf(step).input) ?? {};
  const pending = membersOf(pendingStep.task ?? execution.pendingTask);
  const destination = membersOf(execution.browserDestination);
  const service = textOf(destination.service || input.service || pending.service || execution.provider);
  const requested = plainWebUrl(destination.requestedUrl || input.url_or_query || pending.url_or_query);
  if (!requested) return [];
  const guide = guideLinks(execution);
  return offered([
    { ...destinationAction(`Open ${service || 'website'}`, guide?.url ?? requested), primary: true },
    guide && destinationAction('Setup guide', guide.documentationUrl),
    inBrowser('Check website access', command, surface),
  ]);
}

/** One action that is drawn as the card of a connection, with the ways to connect inside it. */
export function connectServiceActions(
  execution: Execution,
  command: string,
  surface = '',
): readonly MessageAction[] {
  const codex = codexSetupAction(execution);
  if (codex) return [{ ...codex, action: 'connect_codex', command, surface }];
  if (execution.reason !== 'provider_connection_required') return [];
  const { providerLabel, accessGuide, provider } = execution;
  const label = textOf(providerLabel || membersOf(accessGuide).label || provider) || 'account';
  const native = membersOf(execution.nativeSetup);
  const connectionSetup = {
    integration: textOf(native.integration),
    requestedStatus: native.requestedStatus ?? null,
    refused: native.refused,
    label,
    owner: membersOf(execution.connectionSetup).owner ?? native.owner,
    steps: [],
    actions: [
      ...connectionMethodActions(execution, label),
      ...websiteActions(execution, label, command, surface),
    ],
  };
  return [{ label: `Connect ${label}`, action: 'connect_service', command, surface, connectionSetup }];
}

function codexSetupAction({ codexRepository, nativeSetup }: Execution): MessageAction | null {
  const isCodex = (setup: unknown) => membersOf(setup).integration === 'codex';
  if (isCodex(codexRepository)) return { label: 'Change repository', nativeSetup: codexRepository };
  return isCodex(nativeSetup) ? { label: 'Connect Codex', nativeSetup } : null;
}

function connectionMethodActions({ connectionMethods, provider }: Execution, label: string): MessageAction[] {
  const methods = Array.isArray(connectionMethods) ? connectionMethods : ['mcp', 'api'];
  const prefersApi = methods[0] === 'api';
  const mcp: MessageAction | false = methods.includes('mcp') && {
    label: prefersApi ? 'Use app connection' : `Connect ${label}`,
    action: 'connect_mcp',
    provider,
    primary: true,
  };
  const api: MessageAction | false = methods.includes('api') && {
    label: prefersApi ? `Connect ${label}` : 'Use API credentials',
    action: 'open_integrations',
    provider,
    primary: !mcp,
  };
  return offered(prefersApi ? [api, mcp] : [mcp, api]);
}

function websiteActions(execution: Execution, label: string, command: string, surface: string) {
  const guide = guideLinks(execution);
  if (guide) {
    return offered([
      { ...destinationAction(`Open ${guide.label}`, guide.url), primary: true },
      destinationAction('Setup guide', guide.documentationUrl),
      inBrowser('Check website access', command, surface),
    ]);
  }
  const use =
    execution.browserFallbackAvailable === true && inBrowser(`Use ${label} website`, command, surface);
  return use ? [{ ...use, primary: true }] : [];
}

export function codexHandoffActions({ ok, reason, codexHandoff: handoff }: Execution): MessageAction[] {
  const hasWork = ok === true || reason === 'codex_task_incomplete';
  if (!hasWork || !isValidCodexHandoff(handoff)) return [];
  return [{ label: 'Open in VS Code', action: 'continue_codex_in_vscode', handoff }];
}

export function isValidCodexHandoff(handoff: unknown): boolean {
  return isCodexSession(membersOf(handoff));
}

function guideLinks({ accessGuide }: Execution) {
  const guide = membersOf(currentAccessGuide(accessGuide));
  const website = membersOf(guide.website);
  const url = plainWebUrl(website.url);
  const documentationUrl = plainWebUrl(website.documentationUrl);
  return url && documentationUrl ? { label: textOf(guide.label), url, documentationUrl } : null;
}

function plainWebUrl(address: unknown): string {
  const url = parseWebUrl(address);
  return url && !hasUserInfo(url) ? url.href : '';
}

function destinationAction(label: string, destinationUrl: string): MessageAction {
  return { label, action: 'open_browser_destination', destinationUrl };
}

function inBrowser(label: string, command: string, surface: string): MessageAction | null {
  return command ? { label, action: 'continue_in_browser', command, surface } : null;
}
