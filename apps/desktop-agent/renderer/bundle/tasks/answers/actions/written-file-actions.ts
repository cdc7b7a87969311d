import { textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { MessageAction } from '../../../../contracts/tasks/conversation/conversation.ts';

/** For a file that the agent has written: its folder is one that nobody would find. */
export function writtenFileActions(execution: Partial<TaskExecution> | null | undefined): MessageAction[] {
  const filePath = textOf(execution?.path);
  const isWritten = execution?.ok === true && filePath !== '' && execution.bytes !== undefined;
  if (!isWritten) return [];
  return [
    { label: 'Open', action: 'open_written_file', filePath },
    { label: 'Show in folder', action: 'show_written_file', filePath },
  ];
}
