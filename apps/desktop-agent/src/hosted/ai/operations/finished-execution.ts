import type { AIOperationFacts } from '#shared/ai/operations.ts';
import type { AIReply } from '#shared/ai/replies/replies.ts';
import { type JsonRecord, membersOf, textOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import { completedExecutionMessage } from '#shared/tasks/completed-message.ts';
import { executionSummaryDocument } from '#shared/tasks/summary-document.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { controlsCurrentPlayer } from '../../../planner/action-catalog.ts';
import type { AskForText, AskOperation } from './ask-operation.ts';

export interface FinishedExecution {
  readonly message: string;
  readonly execution: unknown;
  readonly fallback?: unknown;
  readonly goal?: string;
  /** Id of the action that was planned. */
  readonly action?: string;
}

/** What is said and offered once something was done. Nobody needs the person's secrets for that any more. */
export interface FinishedExecutionOperations {
  /** Asks for nothing where the execution can speak for itself. Empty when it did not succeed. */
  summarizeCompletedExecution(finished: FinishedExecution): Promise<string>;
  suggestNextActions(facts: AIOperationFacts<'suggestNextActions'>): Promise<AIReply<'suggestNextActions'>>;
}

type BrowsingFacts = AIOperationFacts<'answerBrowsingTime'>;

export function createFinishedExecutionOperations(
  ask: AskOperation,
  askForText: AskForText,
): FinishedExecutionOperations {
  return {
    async summarizeCompletedExecution({ message, execution: given, fallback, goal = '', action = '' }) {
      const execution = membersOf(given as Unread<TaskExecution>);
      const { browsingTime } = membersOf(execution.extractedData) as Pick<BrowsingFacts, 'browsingTime'>;
      if (execution.ok && actionFrom(execution.action) === 'get_browsing_time' && browsingTime) {
        const question = { message: message.slice(0, 4000), goal: goal.slice(0, 1000), browsingTime };
        return textOf((await ask('answerBrowsingTime', question)).message).trim();
      }
      const ownWords = completedExecutionMessage(execution);
      if (ownWords || !execution.ok) return ownWords;
      const facts = executionFacts(execution, controlsCurrentPlayer(action));
      return askForText('summarizeCompletedExecution', {
        message: maskMessage(message),
        fallback,
        execution: facts,
      });
    },

    suggestNextActions: ({ command, execution: given }) => {
      const { ok, action, source, route, url, title, message, ...execution } = membersOf(
        given as Unread<TaskExecution>,
      );
      const { extraction, meetings, playback } = execution;
      return ask('suggestNextActions', {
        command: maskMessage(textOf(command)),
        execution: {
          ok,
          action,
          source,
          route,
          url,
          title,
          message,
          extraction: { data: membersOf(extraction).data ?? null },
          meetings: Array.isArray(meetings) ? meetings.slice(0, 5) : null,
          playback: playback ?? null,
        },
      });
    },
  };
}

/**
 * The facts of an execution. A player's page may still show the track from before the change, so nothing of
 * it goes along.
 */
function executionFacts(execution: UnreadMembers<TaskExecution>, changedPlayer: boolean): JsonRecord {
  const cache = membersOf(execution.evidenceCache);
  const either = (field: 'title' | 'url') => textOf(execution[field] || cache[field]);
  const document = changedPlayer ? null : executionSummaryDocument(execution.output);
  return {
    ok: true,
    action: execution.action,
    message: textOf(execution.message).slice(0, 4000),
    title: changedPlayer ? '' : either('title').slice(0, 500),
    url: changedPlayer ? '' : either('url').slice(0, 2000),
    evidence: textOf(execution.evidence || cache.summary).slice(0, 5000),
    extractedData: execution.extractedData ?? cache.extractedData ?? null,
    ...(document && { output: document }),
  };
}
