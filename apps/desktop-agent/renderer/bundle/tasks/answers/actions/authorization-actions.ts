import type { AuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import type { MessageAction } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

const CALENDAR_LOGIN = 'google_calendar_login_required';

/** The buttons that lead through a sign-in and back to the task. */
export function authorizationRecoveryActions(
  recovery: AuthorizationRecovery | null,
  execution: TaskResult['execution'],
  openCommand: (target: string) => string,
): readonly MessageAction[] {
  if (!recovery) return [];
  const { state, service, authorization, continuation } = recovery;
  const command = continuation?.command;
  const openConnections = { label: 'Open Connections', action: 'open_integrations', primary: true };

  if (state === 'restart') {
    const isNamed = execution?.recovery || execution?.loginService;
    const label = isNamed ? `Continue with ${service}` : 'Continue sign-in';
    return [command ? { label, command, primary: true } : openConnections];
  }
  if (!authorization && execution?.reason !== CALENDAR_LOGIN) {
    return command ? [openConnections, { label: 'Check connection', command }] : [openConnections];
  }
  const first = authorization
    ? authorizationAction(recovery, authorization, execution, openCommand)
    : { label: 'Connect Google Calendar', action: 'connect_google_calendar', primary: true };
  const done = { label: 'I’ve authorized', continuation: 'login_complete', command };
  return command ? [first, done] : [first];
}

function authorizationAction(
  { state, service }: AuthorizationRecovery,
  { mode, url }: NonNullable<AuthorizationRecovery['authorization']>,
  execution: TaskResult['execution'],
  openCommand: (target: string) => string,
): MessageAction {
  const verb = state === 'reconnect' ? 'Reconnect' : 'Authorize';
  const isCalendar = execution?.reason === CALENDAR_LOGIN;
  const label = isCalendar ? 'Choose account & authorize' : `${verb} ${service}`;
  const wanted = execution?.authorizationMode;
  if (mode === 'external' || wanted === 'browser') {
    const authorizationMode = wanted === 'external' || wanted === 'browser' ? wanted : undefined;
    return { label, primary: true, authorizationUrl: url, authorizationMode };
  }
  return { label, primary: true, command: openCommand(url), browserMode: 'inspect' };
}
