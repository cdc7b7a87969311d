import { appendActionLog } from '#common/logs/profile-logs.ts';
import { type LoggedResult, summarizeAction } from './action-summary.ts';

/** Notes what a command did. Nothing is held up or fails because the log cannot be written. */
export async function logAction(
  rootDir: string,
  command: string,
  result: LoggedResult,
  startedAt: string,
  threadId?: string,
): Promise<void> {
  await appendActionLog(rootDir, summarizeAction(command, result, startedAt, threadId)).catch(() => {});
}
