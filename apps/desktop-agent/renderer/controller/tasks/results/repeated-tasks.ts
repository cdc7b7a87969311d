import { isOneOf, isRecord, membersOf, textOf } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';

const STORAGE_KEY = 'orvanta.repeatable-task-suggestions.v1';
const SUGGESTED_AT = 3;
const MOST_COUNTED = 10;
const MOST_TASKS = 100;

const NOT_REPEATABLE = [
  'direct_answer',
  'dynamic_api_code',
  'recorded_workflow_replay',
  'composed_workflow',
] as const satisfies readonly ActionName[];
const RISKY = ['state_change', 'sensitive_state_change', 'financial'];
/** Words that tell a secret, which no automation should keep. */
const SECRETIVE =
  /password|passwd|secret|token|otp|cvv|cvc|credit card|api key|private key|social security|\bssn\b/i;

interface Repetition {
  readonly count: number;
  readonly suggested: boolean;
}

/**
 * Counts a task that went well, and says whether now is the time to offer it as an automation: the third time on
 * the same site, and never again.
 */
export function shouldSuggestWorkflowForResult(
  result: TaskResult,
  command: string,
  storage: Pick<Storage, 'getItem' | 'setItem'>,
): boolean {
  const key = repetitionKey(result, command);
  if (!key) return false;
  try {
    const stored = membersOf(JSON.parse(storage.getItem(STORAGE_KEY) ?? '{}'));
    const known = readRepetition(stored[key]);
    const count = Math.min(known.count + 1, MOST_COUNTED);
    const isTime = !known.suggested && count >= SUGGESTED_AT;
    const next = Object.entries({ ...stored, [key]: { count, suggested: known.suggested || isTime } });
    storage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(next.slice(-MOST_TASKS))));
    return isTime;
  } catch {
    return false;
  }
}

/** The hash by which a repeated task is known: 32-bit FNV-1a over the text's code units, in base 36. */
export function repeatableTaskHash(text: string): string {
  let hash = 2_166_136_261;
  for (let index = 0; index < text.length; index++) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  }
  return (hash >>> 0).toString(36);
}

/** What two runs of the same task have in common. Empty for one that must not become an automation. */
function repetitionKey({ ok, execution, details }: TaskResult, command: string): string {
  const action = execution?.action ?? '';
  const risk = textOf(membersOf(membersOf(details).data).risk || execution?.risk);
  const normalized = command.replace(/\s+/g, ' ').trim().toLowerCase();
  const isRepeatable =
    ok === true &&
    execution?.ok !== false &&
    action !== '' &&
    !isOneOf(action, NOT_REPEATABLE) &&
    !execution?.workflowId &&
    !execution?.recordedWorkflowId &&
    !RISKY.includes(risk) &&
    normalized.length >= 4 &&
    !SECRETIVE.test(normalized) &&
    maskMessage(command) === command;
  return isRepeatable ? [action, siteOf(execution), repeatableTaskHash(normalized)].join('|') : '';
}

function siteOf(execution: TaskResult['execution']): string {
  const address = textOf(execution?.evidenceCache?.url || execution?.url);
  return (address.replace(/^https?:\/\//i, '').split(/[/?#]/, 1)[0] ?? '').toLowerCase();
}

function readRepetition(value: unknown): Repetition {
  if (!isRecord(value)) return { count: 0, suggested: false };
  return { count: Number(value.count) || 0, suggested: value.suggested === true };
}
