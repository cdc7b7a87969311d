import type { TaskOutput } from '../../../contracts/tasks/conversation/task-output.ts';
import type { PageParts } from '../../page-parts.ts';

/** Adds to a task's conversation before the line that tells that something goes on there. */
export function sayMeanwhile(
  { outputs, conversation }: Pick<PageParts, 'outputs' | 'conversation'>,
  taskId: string,
  say: (output: TaskOutput) => void,
): void {
  const output = outputs.capture(taskId);
  const isWorking = output.isVisible() && conversation.conversationMessages().at(-1)?.transient === true;
  if (isWorking) conversation.removeTransientWorkingMessage();
  say(output);
  if (isWorking) conversation.appendRespondingMessage();
}
