import { isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { CalendarMeeting } from '#shared/integrations/calendar.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { parseMaybeJson } from '../utilities/text-utils.ts';
import { formatReadableJiraPayload } from './account-profile.ts';
import { formatMovieResponseForDisplay } from './movie-table.ts';
import { userFacingAssistantMessage } from './sign-in-diagnostic.ts';

type Execution = NonNullable<TaskResult['execution']>;

const MOST_TRANSACTIONS = 5;
/** What the agent says beside the output of a connected tool, which is the answer itself. */
const THROUGH_CONNECTED_TOOL = /using the connected .* mcp agent\./is;

/** Executions whose data says more than their message. */
const OF_ACTION: { readonly [Action in ActionName]?: (execution: Execution) => string } = {
  create_jira_issue: ({ message }) => message || 'Jira issue draft is ready for review.',
  stripe_recent_transactions: ({ transactions, message }) =>
    lines(listOf(transactions).slice(0, MOST_TRANSACTIONS), textOf) || message || 'Stripe payments opened.',
  jira_issue_lookup: ({ message }) => message || 'Jira issue lookup finished.',
  list_jira_projects: ({ projects, message }) =>
    lines(listOf(projects), projectLine) || message || 'No Jira projects were returned.',
  play_youtube_music: ({ message }) => message || 'Playback action completed.',
  play_spotify_music: ({ message }) => message || 'Playback action completed.',
  get_calendar_meetings: ({ meetings, message }) =>
    lines(listOf(meetings), meetingLine) || message || 'No upcoming meetings found.',
};

/** What an execution says, beside the message that came with it. */
export function finalMessage(execution: TaskResult['execution'], assistantMessage = ''): string {
  const done = execution ?? {};
  const { action, message, outputText } = done;
  // The rest of it may be what came of the turn before.
  if (message && isUserStoppedResult({ execution })) return message;
  if (done.ok === false || done.needsUserInput || done.reason === 'permission_required') {
    return message || assistantMessage || 'The requested action could not be completed.';
  }
  const said = assistantMessage || message;
  // An answer about the data, such as "She is in your contacts now", is what was asked for.
  const isInWords = said && !THROUGH_CONNECTED_TOOL.test(said) && !parseMaybeJson(said);
  const profile = !isInWords && formatReadableJiraPayload(done, assistantMessage);
  if (profile) return profile;
  if (outputText && THROUGH_CONNECTED_TOOL.test(assistantMessage)) return textOf(outputText);
  const output = action === 'task_plan' ? lastOutput(done) : '';
  // Steps that don't build on each other each have a part of the answer, and the message holds them all.
  if (output) return message?.endsWith(`\n\n${output}`) ? message : output;
  if (action === 'extract_stripe_balance' && balance(done).found) return balanceLine(done);
  const ofAction = Object.hasOwn(OF_ACTION, actionFrom(action)) && OF_ACTION[actionFrom(action)];
  return ofAction ? ofAction(done) : userFacingAssistantMessage(assistantMessage || message || 'Done.');
}

export function resultMessage({ execution, assistantMessage, message, error }: TaskResult): string {
  if (execution) return finalMessage(execution, assistantMessage);
  return userFacingAssistantMessage(assistantMessage || message || error || 'The task finished.');
}

/** The text that a result adds to the conversation. */
export function resultConversationMessage(result: TaskResult): string {
  return formatMovieResponseForDisplay(result.execution, resultMessage(result));
}

/** The last step of a plan that said something said the answer. */
function lastOutput({ outputs, taskPlan }: Execution): string {
  if (!isRecord(outputs)) return '';
  const { steps } = membersOf(taskPlan);
  const ids = Array.isArray(steps) ? steps.map((step) => textOf(membersOf(step).id)) : Object.keys(outputs);
  for (const id of ids.filter(Boolean).reverse()) {
    const output = Object.hasOwn(outputs, id) ? outputs[id] : null;
    const { resultPresentation, answer, message } = membersOf(output);
    const said =
      typeof output === 'string' ? output : membersOf(resultPresentation).message || answer || message;
    const text = textOf(said).trim();
    if (text) return text;
  }
  return '';
}

function balance({ extraction }: Execution) {
  return membersOf(membersOf(extraction).data);
}

function balanceLine(execution: Execution): string {
  const { available, incoming } = membersOf(execution.balanceBreakdown);
  if (available && incoming && execution.message) return execution.message;
  const { balance: amount, currency, label } = balance(execution);
  const text = textOf(amount);
  const unit = currency && !text.includes(textOf(currency)) ? ` ${currency}` : '';
  return `${text}${unit} — ${label || 'Stripe balance'}`;
}

function projectLine(project: unknown): string {
  if (!isRecord(project)) return `- ${textOf(project)}`;
  const { name, key, id } = project;
  return `- ${name || key || id || 'Unnamed project'}${name && key ? ` (${key})` : ''}`;
}

function meetingLine({ time, title }: CalendarMeeting): string {
  return `- ${time ? `${time} — ` : ''}${textOf(title)}`;
}

function lines<Item>(items: readonly Item[], line: (item: Item) => string): string {
  return items.map((item) => line(item)).join('\n');
}
