import { isRecord } from '#shared/checks.ts';
import type { SwitcherTask, TaskSwitcherSources } from '../../../contracts/tasks/composer/task-switcher.ts';

/** The form of an action's name. Some titles have one where a sentence of the user would stand. */
const ACTION_NAME = /^[a-z][a-z\d]*(?:_[a-z\d]+)+$/i;

type TitleSources = Pick<TaskSwitcherSources, 'format'> & {
  readonly task: Pick<TaskSwitcherSources['task'], 'getActionCommands'>;
};

/** What a saved task is called where people read it. */
export function createTaskTitles({ task, format }: TitleSources) {
  function actionLabel(command: string, result: unknown): string {
    const labels = task.getActionCommands();
    const execution = isRecord(result) && isRecord(result.execution) ? result.execution : {};
    return labels[command] || labels[String(execution.action ?? '')] || '';
  }

  function displayTaskCommand({ command = '', result }: SwitcherTask): string {
    const text = command.trim();
    return ACTION_NAME.test(text) ? actionLabel(text, result) || text : format.redact(text);
  }

  function displayTaskTitle({ title = '', command = '', result }: SwitcherTask): string {
    const text = title.trim() || command.trim() || 'Previous task';
    if (!ACTION_NAME.test(text)) return format.redact(text);
    return withCapital(actionLabel(command.trim() || text, result) || text.replaceAll('_', ' '));
  }

  const taskListTitle = (entry: SwitcherTask) =>
    displayTaskTitle(entry).replace(/["“”]/g, '').replace(/\s+/g, ' ').trim();

  return { displayTaskCommand, displayTaskTitle, taskListTitle };
}

const withCapital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);
