import { record, text } from '#shared/catalog/json-schema.ts';
import { membersOf } from '#shared/checks.ts';
import { deepFreeze } from '#shared/deep-freeze.ts';
import { runDynamicCode, validateDynamicCode } from '../../programs/contract.ts';

const LONGEST_TEXT = 16_000;
const LONGEST_SURFACE = 128;
/**
 * How long a calculation may take. On a busy machine its thread alone may take seconds to start. What it may
 * compute is bounded by itself.
 */
const TIME_LIMIT_MS = 15_000;

/** The tool with which the planner works something out from values that it has read, without touching the page. */
export const browserCalculationTool = deepFreeze({
  name: 'browser_calculate',
  contractVersion: 1,
  inputSchema: record(
    { code: text(LONGEST_TEXT, 0), input: text(LONGEST_TEXT, 0) },
    { surface: text(LONGEST_SURFACE) },
  ),
});

/** Gives the program with its parsed input, or throws. */
export function validateBrowserCalculation(args: unknown): {
  code: string;
  input: unknown;
  surface?: string;
} {
  const { code, input, surface, ...others } = membersOf(args);
  if (Object.keys(others).length > 0 || !isText(code, LONGEST_TEXT) || !isText(input, LONGEST_TEXT)) {
    throw new Error('Invalid offline calculation.');
  }
  if (surface !== undefined && (!isText(surface, LONGEST_SURFACE) || !surface)) {
    throw new Error('Invalid calculation source.');
  }
  return { code: validateDynamicCode(code), input: JSON.parse(input), surface };
}

/** Gives the program's result as JSON text. */
export async function runBrowserCalculation(args: unknown, signal?: AbortSignal | null): Promise<string> {
  signal?.throwIfAborted();
  const { code, input } = validateBrowserCalculation(args);
  const onRequest = () => Promise.reject(new Error('Offline calculation has no provider access.'));
  const { result } = await runDynamicCode({ code, input, onRequest, timeoutMs: TIME_LIMIT_MS, signal });
  signal?.throwIfAborted();
  const json = JSON.stringify(result);
  if (json.length > LONGEST_TEXT) throw new Error('Offline calculation result is too large.');
  return json;
}

const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length <= longest;
