import { listOf } from '#shared/checks.ts';
import type { AuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import type { MessageAction } from '../../../../contracts/tasks/conversation/conversation.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

const CALENDAR_LOGIN = 'google_calendar_login_required';

export const CONNECT_CALENDAR = {
  label: 'Connect Calendar',
  action: 'connect_google_calendar_read',
  primary: true,
};

/** Reading the meetings must not ask for leave to change them. */
export function asksToReadCalendar(execution: TaskResult['execution']): boolean {
  const { reason, action, requiredPermissions } = execution ?? {};
  const isReading =
    action === 'get_calendar_meetings' || listOf(requiredPermissions).includes('calendar_read');
  return reason === CALENDAR_LOGIN && isReading;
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
  const openConnections = { label: 'Open Connections', action: 'open_integrations', primary: true };

  if (state === 'restart') {
    const isNamed = execution?.recovery || execution?.loginService;
    const label = isNamed ? `Continue with ${service}` : 'Continue sign-in';
    return [command ? { label, command, primary: true } : openConnections];
  }
  if (!authorization && execution?.reason !== CALENDAR_LOGIN) {
    return command ? [openConnections, { label: 'Check connection', command }] : [openConnections];
  }
  const connect = asksToReadCalendar(execution)
    ? CONNECT_CALENDAR
    : { label: 'Connect Google Calendar', action: 'connect_google_calendar', primary: true };
  const first = authorization
    ? authorizationAction(recovery, authorization, execution, openCommand)
    : connect;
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
