import type {
  CapabilityReply,
  OperationEvent,
  UnreadSnapshots,
} from '#shared/ai/replies/capability-reply.ts';
import { membersOf, type Unread, type UnreadMembers } from '#shared/checks.ts';
import { reportAIProgress } from '../../../execution/ai-progress.ts';
import { brokerError } from './broker-error.ts';
import { incompleteOperation, readEventData } from './event-data.ts';

/**
 * Reads the reply to an operation to its very end, since it may still fail after its result. `showEvents` hears at once
 * what comes before the result.
 */
export async function readOperationStream(
  response: Response,
  operation: string,
  showEvents: (events: UnreadSnapshots) => void = () => {},
): Promise<UnreadMembers<CapabilityReply>> {
  let completed: UnreadMembers<CapabilityReply> | undefined;
  for await (const data of readEventData(response.body)) {
    const event = membersOf(JSON.parse(data) as Unread<OperationEvent>);
    if (event.type === 'operation.progress' && event.operation === operation) {
      reportAIProgress({ operation, kind: 'heartbeat' });
      showEvents(event.events);
    } else if (event.type === 'operation.completed') {
      if (completed) throw new Error('Duplicate AI operation result.');
      completed = event;
    } else if (event.type === 'operation.failed') {
      throw brokerError({ error: event.error }, { status: event.status, headers: response.headers });
    } else {
      throw new Error('Invalid AI operation event.');
    }
  }
  if (!completed) throw incompleteOperation();
  return completed;
}
