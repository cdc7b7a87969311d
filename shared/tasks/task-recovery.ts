import {
  isFilledText,
  isOneOf,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '../checks.ts';
import { either, filledText, list, oneOf, record, type Shape } from '../shapes.ts';
import type { TaskExecution } from '../turns/execution.ts';
import { type Reason, reasonFrom } from '../turns/reasons.ts';
import { hasUserInfo, parseWebUrl } from '../web/web-url.ts';

export const TASK_RECOVERY_VERSION = 1;

/**
 * `required`: never authorized yet. `reconnect`: the saved authorization is no longer accepted. `restart`:
 * authorization begins anew, which is all that a saved task may ask for.
 */
export type RecoveryState = 'required' | 'reconnect' | 'restart';

/** How a task goes on once the user has signed in somewhere. It grants nothing and holds no credentials. */
export interface AuthorizationRecovery {
  schemaVersion: typeof TASK_RECOVERY_VERSION;
  kind: 'authorization';
  state: RecoveryState;
  /** The name of the service as the user knows it. */
  service: string;
  requiredPermissions: string[];
  /** Where to authorize: in the system's browser or in a tab of the application. */
  authorization: { mode: 'external' | 'browser'; url: string } | null;
  /** The request to send again afterwards. */
  continuation: { kind: 'resume_task'; command: string } | null;
}

export interface AuthorizationRequest {
  state: RecoveryState;
  service: string;
  url?: string | null;
  external?: boolean;
  command?: string | null;
  requiredPermissions?: readonly string[];
}

export function createAuthorizationRecovery({
  state,
  service,
  url = null,
  external = false,
  command = null,
  requiredPermissions = [],
}: AuthorizationRequest): AuthorizationRecovery {
  const recovery: AuthorizationRecovery = {
    schemaVersion: TASK_RECOVERY_VERSION,
    kind: 'authorization',
    state,
    service,
    requiredPermissions: [...requiredPermissions],
    authorization: state !== 'restart' && url ? { mode: external ? 'external' : 'browser', url } : null,
    continuation: continuationOf(command),
  };
  if (!validateTaskRecovery(recovery)) throw new TypeError('Invalid authorization recovery contract.');
  return recovery;
}

export function validateTaskRecovery(value: unknown): value is AuthorizationRecovery {
  const { state, authorization } = membersOf(value);
  return isRecovery(value) && (state !== 'restart' || authorization === null);
}

/** What signing in would let an execution do, or null. Older executions tell it in fields of their own. */
export function taskRecoveryForExecution(
  execution: unknown,
  taskCommand?: string | null,
): AuthorizationRecovery | null {
  const known = membersOf(execution as Unread<TaskExecution>);
  const { recovery } = known;
  if (recovery === null || recovery === undefined) return olderRecovery(known, taskCommand);
  if (!validateTaskRecovery(recovery)) return null;
  return { ...recovery, continuation: recovery.continuation ?? continuationOf(taskCommand) };
}

/** The form in which a recovery is saved: without the address, which may let in whoever opens it. */
export function recoveryForHistory(value: unknown): AuthorizationRecovery | null {
  return validateTaskRecovery(value) ? { ...value, state: 'restart', authorization: null } : null;
}

const isNothing = oneOf(null);

const isRecovery = record({
  schemaVersion: oneOf(TASK_RECOVERY_VERSION),
  kind: oneOf('authorization'),
  state: oneOf('required', 'reconnect', 'restart'),
  service: filledText(),
  requiredPermissions: list(filledText()),
  authorization: either(isNothing, record({ mode: oneOf('external', 'browser'), url: isSignInAddress })),
  continuation: either(isNothing, record({ kind: oneOf('resume_task'), command: filledText() })),
} satisfies Record<keyof AuthorizationRecovery, Shape>);

/** Whether a task waits for a sign-in there: it is encrypted, or on this machine. */
export function isSignInAddress(value: unknown): boolean {
  const url = typeof value === 'string' ? parseWebUrl(value) : null;
  if (!url || hasUserInfo(url)) return false;
  return url.protocol === 'https:' || isOneOf(url.hostname, ['127.0.0.1', 'localhost', '[::1]']);
}

function continuationOf(command: unknown): AuthorizationRecovery['continuation'] {
  return isFilledText(command) ? { kind: 'resume_task', command } : null;
}

const OLDER_REASONS = new Map<Reason | null, RecoveryState>([
  ['provider_login_required', 'required'],
  ['google_calendar_login_required', 'required'],
  ['google_workspace_login_required', 'required'],
  ['gmail_login_required', 'required'],
  ['provider_authentication_required', 'reconnect'],
  ['provider_authorization_required', 'reconnect'],
  ['oauth_restart_required', 'restart'],
]);

function olderRecovery(
  execution: UnreadMembers<TaskExecution>,
  taskCommand: unknown,
): AuthorizationRecovery | null {
  const state =
    OLDER_REASONS.get(reasonFrom(execution.reason)) ?? (execution.needsLogin === true ? 'required' : null);
  if (!state) return null;
  try {
    return createAuthorizationRecovery({
      state,
      service: textOf(execution.loginService || execution.provider || 'the connected account'),
      url: textOf(execution.url),
      external: execution.externalLogin === true,
      command: [execution.executableCommand, taskCommand].find((command) => isFilledText(command)),
      requiredPermissions: listOf(execution.requiredPermissions) as string[],
    });
  } catch {
    return null;
  }
}
