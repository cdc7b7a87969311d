import { logFailure } from '#common/storage/storage-trouble.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { Turn } from './turn.ts';
import { turnHistoryEntry } from './turn-history.ts';

/**
 * Saves what was asked before there is an answer, for whoever ends the application meanwhile. Pages that show the
 * conversation have done so; a question that was spoken is known to nobody else.
 */
export function keepQuestion(turn: Turn, { taskHistory }: Pick<RuntimeServices, 'taskHistory'>): void {
  if (turn.privateSession || turn.request.taskHistory.id) return;
  const entry = { ...turnHistoryEntry(turn, { status: 'working' }), revision: 1 };
  taskHistory.saveTaskHistory(entry).catch(logFailure);
}
