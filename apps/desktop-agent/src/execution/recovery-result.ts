import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { RecoveredTurnResult } from '#shared/turns/running.ts';

const MAXIMUM_CHARACTERS = 512 * 1024;
const LEFT_OUT = new Set(['dataUrl', 'screenshotBase64', 'retryRequest']);

/** The copy of a turn's result that is held ready for a page that lost it: whole if that is not much. */
export function recoveryResult(result: unknown): RecoveredTurnResult | null {
  if (typeof result !== 'object' || result === null) return null;
  const text = serialise(result);
  if (text && text.length <= MAXIMUM_CHARACTERS) return JSON.parse(text);
  return reduce(result as Partial<AgentTurnResult>);
}

function serialise(result: object): string | undefined {
  try {
    return JSON.stringify(result, (name, value) => (LEFT_OUT.has(name) ? undefined : value));
  } catch {
    return undefined;
  }
}

function reduce(result: Partial<AgentTurnResult>): RecoveredTurnResult {
  const { execution } = result;
  return {
    ok: result.ok === true,
    status: result.status ?? 'blocked',
    mode: result.mode,
    assistantMessage: result.assistantMessage || execution?.message || 'The task finished.',
    ...(execution && { execution: reduceExecution(execution) }),
  };
}

function reduceExecution({ ok, action, presentation, reason, message }: TaskExecution): TaskExecution {
  return { ok: ok === true, action, presentation, reason, message };
}
