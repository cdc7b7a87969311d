import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { isAuthorizationAddress } from '#shared/secrets/authorization-address.ts';
import { isTerm } from '#shared/secrets/hide-secrets.ts';
import { isOwnWords, isSecretMember } from '#shared/secrets/secret-members.ts';
import { MASK, maskText } from '#shared/secrets/typed-secrets.ts';
import { recoveryForHistory } from '#shared/tasks/task-recovery.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { redactTaskText } from './message.ts';
import { isNotedTerm } from './noted-secrets.ts';

/**
 * Codes that are good for one sign-in, and what a request for another try carries along: the picture of the
 * screen and the history as it was.
 */
const NEVER_STORED = new Set<string>([
  'userCode' satisfies keyof TaskExecution,
  'deviceAuthorization',
  'screenshotBase64',
  'taskHistory',
]);

/** A copy of a task's history that may lie on disk. Anything but a record is returned as it came. */
export function sanitizeTaskHistoryEntry<Entry>(entry: Entry): Entry {
  if (!isRecord<unknown>(entry)) return entry;
  return redactMembers(withoutSignInUnderWay(entry), textOf(entry.id)) as Entry;
}

/** A copy of anything else that belongs to a task, with the same left out. */
export function storedForm<Value extends object>(value: Value, threadId?: string): Value {
  return redactMembers(value as JsonRecord, threadId) as Value;
}

/**
 * The entry without a sign-in under way. One that the person left can only begin anew, so the stored task asks for
 * that.
 */
function withoutSignInUnderWay(entry: JsonRecord): JsonRecord {
  const result = membersOf(entry.result);
  if (!isRecord(result.execution)) return entry;

  const execution = { ...result.execution };
  if (execution.needsLogin && execution.userCode) {
    execution.reason = 'oauth_restart_required';
    delete execution.url;
  }
  if (execution.recovery) execution.recovery = recoveryForHistory(execution.recovery);
  if (!execution.needsLogin || !isAuthorizationAddress(textOf(execution.url))) {
    return { ...entry, result: { ...result, execution } };
  }

  const service = textOf(execution.loginService).trim() || 'the connected account';
  const message = `Continue with ${service} to generate a fresh authorization request.`;
  delete execution.url;
  Object.assign(execution, {
    oauthRestartRequired: true,
    externalLogin: false,
    reason: 'oauth_restart_required',
    message,
  });
  return {
    ...entry,
    result: { ...result, execution, assistantMessage: message },
    ...(entry.messages !== undefined && { messages: withLastAnswer(listOf(entry.messages), message) }),
  };
}

function withLastAnswer(messages: unknown[], text: string): unknown[] {
  const last = messages.findLastIndex((message) => membersOf(message).role === 'assistant');
  return last < 0 ? messages : messages.with(last, { ...membersOf(messages[last]), text });
}

function redactMembers(record: JsonRecord, threadId?: string): JsonRecord {
  const kept = Object.entries(record)
    .filter(([name]) => !NEVER_STORED.has(name))
    .map(([name, value]) => {
      if (isTerm(name, value)) {
        return [name, isNotedTerm(String(value), threadId) ? MASK : maskText(String(value))];
      }
      return [name, isSecretMember(record, name) ? MASK : redact(value, threadId, isOwnWords(record, name))];
    });
  return Object.fromEntries(kept.filter(([, value]) => value !== undefined));
}

/** A value without its secrets. Undefined for what may not be stored. */
function redact(value: unknown, threadId?: string, isOwn = false): unknown {
  if (typeof value === 'string') return redactTaskText(value, threadId, isOwn);
  // A list keeps its length.
  if (Array.isArray(value)) return value.map((item) => redact(item, threadId) ?? null);
  return isRecord(value) ? redactMembers(value, threadId) : value;
}
