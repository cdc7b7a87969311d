import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ApiResponse } from '../../contracts/globals/api.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { brandText } from '../utilities/brand-text.ts';

const LONGEST_RAW_ERROR = 240;

/** The result that a turn has ended with. One that was refused fails with the words, status and code of that. */
export async function readTurnReply(
  response: Pick<ApiResponse, 'ok' | 'status' | 'text'>,
): Promise<TaskResult> {
  const { ok, status } = response;
  const text = await response.text();
  const body = parseJson(text || '{}');
  if (ok && isRecord(body)) return body;
  const { error, code, reason } = membersOf(body);
  const said = isRecord(body)
    ? textOf(error) || brandText('{{BRAND_NAME}} could not run that task.')
    : text.trim().slice(0, LONGEST_RAW_ERROR) || `Voice service returned HTTP ${status}.`;
  throw Object.assign(new Error(said), { status, code, reason });
}
