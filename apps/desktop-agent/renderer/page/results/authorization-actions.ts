import { isOneOf, listOf } from '#shared/checks.ts';
import { GOOGLE_PERMISSIONS, type GooglePermission } from '#shared/integrations/google.ts';
import type { AuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import type { MessageAction } from '../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { isAppSignIn, isPageSignIn } from '../workspace/sign-in-pages.ts';

const CALENDAR_LOGIN = 'google_calendar_login_required';
export const CONNECT_CALENDAR = 'Connect Calendar';
export const OPEN_CONNECTIONS: MessageAction = {
  label: 'Open Connections',
  action: 'open_integrations',
  primary: true,
};

/** What a task that stopped for Google's sign-in has to ask for there. Empty for any other sign-in. */
export function missingGooglePermissions(execution: TaskResult['execution']): readonly GooglePermission[] {
  const { reason, action, requiredPermissions } = execution ?? {};
  const named = listOf(requiredPermissions).filter((one) => isOneOf(one, GOOGLE_PERMISSIONS));
  if (named.length > 0 || reason !== CALENDAR_LOGIN) return named;
  return [action === 'get_calendar_meetings' ? 'calendar_read' : 'calendar'];
}

/** Every press begins a sign-in of its own: Google ends one after ten minutes, and when it was cancelled. */
export function connectGoogleAction(
  label: string,
  googlePermissions: readonly GooglePermission[],
): MessageAction {
  return { label, action: 'connect_google', googlePermissions, primary: true };
}

/**
 * The buttons beside a step that was approved and that Google did not let happen: it waits as it is, and to approve it
 * stays the main thing to do.
 */
export function reconnectGoogleActions(execution: TaskResult['execution']): readonly MessageAction[] {
  const missing = execution?.reason === 'permission_required' ? missingGooglePermissions(execution) : [];
  return missing.length > 0
    ? [
        {
          ...connectGoogleAction(`Reconnect ${execution?.loginService || 'Google'}`, missing),
          primary: false,
        },
      ]
    : [];
}

/** Whether a task waits for leave to read meetings. It must not ask for leave to change them, too. */
export function asksToReadCalendar(execution: TaskResult['execution']): boolean {
  return (
    execution?.reason === CALENDAR_LOGIN && missingGooglePermissions(execution).includes('calendar_read')
  );
}

/** The buttons that lead through a sign-in and back to the task. */
export function authorizationRecoveryActions(
  recovery: AuthorizationRecovery | null,
  execution: TaskResult['execution'],
  openCommand: (target: string) => string,
): readonly MessageAction[] {
  if (!recovery) return [];
  const { state, service, authorization, continuation } = recovery;
  const command = continuation?.command;
  const goOn = { continuation: 'login_complete', command };

  if (state === 'restart') {
    const isNamed = execution?.recovery || execution?.loginService;
    const label = isNamed ? `Continue with ${service}` : 'Continue sign-in';
    // The task waits as it is. Said once more, the person's last words would change it a second time.
    return [command ? { label, ...goOn, primary: true } : OPEN_CONNECTIONS];
  }
  const atGoogle = missingGooglePermissions(execution);
  if (!authorization && execution?.reason !== CALENDAR_LOGIN) {
    if (!command) return [OPEN_CONNECTIONS];
    const reconnect = { ...OPEN_CONNECTIONS, action: 'reconnect_app', provider: service } as const;
    return [reconnect, { label: 'Check connection', ...goOn }];
  }
  const verb = state === 'reconnect' ? 'Reconnect' : 'Authorize';
  const isCalendar = execution?.reason === CALENDAR_LOGIN;
  const isOnPage = isPageSignIn(execution);
  const label = isCalendar ? 'Choose account & authorize' : `${isOnPage ? 'Sign in to' : verb} ${service}`;
  const first =
    authorization && atGoogle.length === 0
      ? authorizationAction(label, { ...authorization, service }, execution, openCommand)
      : connectGoogleAction(asksToReadCalendar(execution) ? CONNECT_CALENDAR : label, atGoogle);
  const done = { label: isOnPage ? 'I’ve signed in' : 'I’ve authorized', ...goOn };
  return command ? [first, done] : [first];
}

function authorizationAction(
  label: string,
  { mode, url, service }: NonNullable<AuthorizationRecovery['authorization']> & { readonly service: string },
  execution: TaskResult['execution'],
  openCommand: (target: string) => string,
): MessageAction {
  const wanted = execution?.authorizationMode;
  // In the task's own tab a sign-in to an app would take the task's place, and end without a way back.
  if (mode === 'external' || wanted === 'browser' || isAppSignIn(execution)) {
    const authorizationMode = wanted === 'external' || wanted === 'browser' ? wanted : undefined;
    const app = isAppSignIn(execution) && { provider: service };
    return { label, primary: true, authorizationUrl: url, authorizationMode, ...app };
  }
  return { label, primary: true, command: openCommand(url), browserMode: 'inspect' };
}
