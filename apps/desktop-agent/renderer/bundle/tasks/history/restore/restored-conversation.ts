import { isOneOf, isRecord, listOf, membersOf, pick, textOf } from '#shared/checks.ts';
import { isAskedByForm } from '#shared/tasks/asked-by-form.ts';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type {
  RestoredConversationTexts,
  RestoredMessage,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import {
  generatedImageReference,
  imageOfExecution,
} from '../../../../page/results/generated-image-reference.ts';
import { normalizedHttpUrl } from '../../../../page/utilities/url-utils.ts';

type Messages = readonly RestoredMessage[];

/** What the conversation shows beside an answer, and was saved with it. */
const SHOWN_WITH_ANSWERS = [
  'sources',
  'browserActionTrace',
  'planSteps',
  'pdfExportable',
  'decision',
  'askedStep',
  'waitingRunId',
  'writtenFile',
  'retried',
  'signInTurn',
  'opensAutomations',
  'connectionCard',
  'calendarEvent',
] as const;

/** The saved messages as they are shown again, and complete. Who asks the same twice finds both answers. */
export function normalizeRestoredConversationHistory(
  saved: unknown,
  taskCommand: string,
  result: TaskResult,
  browserContext: TaskTabSnapshot['browserContext'],
  { redactSensitiveTaskText: redact, resultConversationMessage }: RestoredConversationTexts,
): RestoredMessage[] {
  const answer = redact(resultConversationMessage(result)).trim();
  const messages = listOf(saved).flatMap((message) => restoredMessage(message, redact));
  const asked = withoutAnsweredPrompt(messages, result, browserContext);
  const complete = withFinalAnswer(withRequest(asked, result, redact(taskCommand)), result, answer);
  return withFinalImage(complete, result, answer);
}

function restoredMessage(message: unknown, redact: (text: unknown) => string): RestoredMessage[] {
  const { role, text, actions, generatedImage } = membersOf(message);
  if (!isRecord(message) || !isOneOf(role, ['user', 'assistant'] as const) || !textOf(text).trim()) return [];
  const restored = { role, text: redact(text), actions: listOf(actions) as RestoredMessage['actions'] };
  if (role === 'user') return [restored];
  const shown = pick(message as unknown as RestoredMessage, SHOWN_WITH_ANSWERS);
  const image = generatedImageReference(generatedImage);
  return [{ ...restored, ...shown, ...(image && { generatedImage: image }) }];
}

/** The messages without a question for a website, if the next one names it. */
function withoutAnsweredPrompt(
  messages: Messages,
  { pendingTask }: TaskResult,
  browserContext: TaskTabSnapshot['browserContext'],
): Messages {
  if (pendingTask?.awaitingWebsite !== false || browserContext?.kind !== 'task') return messages;
  const url = normalizedHttpUrl(browserContext.url);
  const named = url
    ? messages.findIndex(({ role, text }) => role === 'user' && normalizedHttpUrl(text) === url)
    : -1;
  return messages[named - 1]?.role === 'assistant' ? messages.toSpliced(named - 1, 1) : messages;
}

function withRequest(messages: Messages, { execution }: TaskResult, command: string): Messages {
  const isAskedByAgent =
    execution?.action === 'personal_agent' &&
    execution.needsUserInput === true &&
    Boolean(execution.personalAgentId || execution.personalAgentDraftId);
  // Who records steps beside a page has written nothing.
  const isRecorded = execution?.action === 'recorded_workflow_replay' && messages.length > 0;
  const isOpenedByAgent = execution?.initialMessageRole === 'assistant' || isAskedByAgent || isRecorded;
  if (isOpenedByAgent || !command || messages.some(({ role }) => role === 'user')) return messages;
  return [{ role: 'user', text: command, actions: [] }, ...messages];
}

function withFinalAnswer(messages: Messages, { status, execution }: TaskResult, answer: string): Messages {
  // The result may be that of an earlier question, or what an agent of the page asked first.
  const isSaid = messages.some(({ role, text }) => role === 'assistant' && text.trim() === answer);
  const isOpen = status !== 'working' && messages.at(-1)?.role === 'user';
  const isMissing = isOpen && answer !== '' && !isSaid && !isAskedByForm(execution, messages);
  return isMissing ? [...messages, { role: 'assistant', text: answer, actions: [] }] : messages;
}

function withFinalImage(messages: Messages, { execution }: TaskResult, answer: string): RestoredMessage[] {
  const image = imageOfExecution(execution);
  const last = messages.at(-1);
  if (!image || last?.role !== 'assistant' || last.text !== answer) return [...messages];
  return messages.with(-1, { ...last, generatedImage: image });
}
