import { textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { MessageAction } from '../../../../contracts/tasks/conversation/conversation.ts';

const OPEN = 'open_written_file';

/** The path of the file that the agent has written, else the empty text. */
export function writtenFileOf(execution: Partial<TaskExecution> | null | undefined): string {
  const isWritten = execution?.ok === true && execution.bytes !== undefined;
  return isWritten ? textOf(execution.path) : '';
}

/** The buttons for a file that the agent has written: its folder is one that nobody would find. */
export function writtenFileActions(execution: Partial<TaskExecution> | null | undefined): MessageAction[] {
  return actionsForFile(writtenFileOf(execution));
}

/** The buttons for the file at this path; none without one. */
export function actionsForFile(path: unknown): MessageAction[] {
  const filePath = textOf(path);
  if (!filePath) return [];
  return [
    { label: 'Open', action: OPEN, filePath },
    { label: 'Show in folder', action: 'show_written_file', filePath },
  ];
}

/** The path of the file that these actions are for, else the empty text. */
export function fileOfActions(actions: readonly MessageAction[] = []): string {
  return textOf(actions.find(({ action }) => action === OPEN)?.filePath);
}
