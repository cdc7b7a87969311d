import { logFailure } from '#common/storage/storage-trouble.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { Deed } from '#shared/turns/history.ts';
import type { ProposalSubject } from '#shared/turns/proposal.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ExecutionScope } from '../../execution/types.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { questionNumber } from '../conversation/decided-proposals.ts';
import { redactKeptText } from '../redaction/message.ts';
import type { Turn } from './turn.ts';

/** What a turn has begun to change. Whoever goes on with a task that broke off has to know of it. */
export interface TurnDeeds {
  /** Writes down what is about to be done: after a crash it has perhaps happened. */
  readonly begin: ExecutionScope['beginDeed'];
  /** The answer of a turn that came to its end tells what it did. */
  readonly settle: (result: AgentTurnResult) => Promise<void>;
}

const MOST = 12;
const LONGEST_TEXT = 200;

export function createTurnDeeds(
  { thread, threadId, turnId, privateSession, request }: Omit<Turn, 'deeds'>,
  { taskHistory }: Pick<RuntimeServices, 'taskHistory'>,
): TurnDeeds {
  const question = questionNumber(request.messages ?? [], !request.withoutQuestion);
  const times = new Map<
    string,
    { readonly subject: ProposalSubject; readonly about: string; count: number }
  >();

  async function keep(): Promise<void> {
    const { deeds: earlier } = await thread.snapshot();
    const own = [...times.values()].map(({ subject, about, count }): Deed => {
      const told = [about, count > 1 && `${count} times`].filter(Boolean).join(', ');
      return { turnId, question, subject, ...(told && { about: told }) };
    });
    const deeds = [...earlier, ...own].slice(-MOST);
    await thread.commit({ deeds }, async () => {
      if (!privateSession) await taskHistory.changeTaskHistory(threadId, (entry) => ({ ...entry, deeds }));
    });
  }

  return {
    async begin(subject, about = '') {
      const key = JSON.stringify([subject, about]);
      const { count = 0 } = times.get(key) ?? {};
      // A secret that is cut in two would no longer be found.
      const told = redactKeptText(about, threadId).slice(0, LONGEST_TEXT);
      times.set(key, { subject, about: told, count: count + 1 });
      await keep().catch(logFailure);
    },
    async settle(result) {
      const hasEnded = result.status === 'completed' || result.status === 'needs_input';
      if (!hasEnded || isUserStoppedResult(result) || times.size === 0) return;
      times.clear();
      await keep().catch(logFailure);
    },
  };
}
