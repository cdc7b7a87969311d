import { listOf, matches, membersOf, textOf } from '#shared/checks.ts';
import { browserActionTrace } from '#shared/tasks/browser-action-trace.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type {
  ConversationMessage,
  MessageBuilder,
  MessageBuilderSources,
  MessageOptions,
} from '../../contracts/tasks/conversation/conversation.ts';
import { generatedImageForResult } from './generated-image-reference.ts';
import { isLongAnswer } from './is-long-answer.ts';
import { messageButtons } from './message-buttons.ts';
import { normalizedAnswerSources } from './result-policy.ts';
import { chartmogulCompactViewModel } from './revenue-models.ts';
import { userFacingAssistantMessage } from './sign-in-diagnostic.ts';

/** An answer at least this long unrolls instead of standing there at once. */
const SHORTEST_REVEALED = 560;
const USER_CODE = /^[A-Z0-9]{4}-[A-Z0-9]{4}$/;
const DEFAULT_PDF_TITLE = 'Task response';

/** Makes the messages of a conversation from what was said and what the task did for it. */
export function createMessageBuilder(sources: MessageBuilderSources): MessageBuilder {
  return (role, text, actions = [], options = {}) => {
    const execution = options.execution ?? {};
    const message = {
      id: sources.nextMessageId(),
      role,
      state: options.state || undefined,
      transient: Boolean(options.transient),
      sources: normalizedAnswerSources(options.sources ?? []),
      generatedImage: generatedImageForResult(execution, options.generatedImage),
      pdfTitle: pdfTitle(sources, options),
      ...(options.decision && { decision: options.decision }),
    };
    if (role === 'user') {
      return {
        ...message,
        text: textOf(text),
        agentName: '',
        actions,
        browserActionTrace: [],
        suppressCopy: Boolean(options.suppressCopy),
      };
    }
    return { ...message, ...answer(sources, textOf(text), actions, options, execution) };
  };
}

function answer(
  sources: MessageBuilderSources,
  given: string,
  actions: ConversationMessage['actions'],
  options: MessageOptions,
  execution: Partial<TaskExecution>,
): Omit<ConversationMessage, 'id' | 'role'> {
  const text = userFacingAssistantMessage(given);
  const { isWaiting, isBlocked, isCompleted } = statusOf(options, execution);
  const waitingRunId = options.waitingRunId || (isWaiting && textOf(execution.workflowRunId));
  const revenue = sources.chartmogulResultExecution(execution);
  const chartmogul = revenue ? chartmogulCompactViewModel(revenue) : null;
  const isPdfAnswer = isCompleted && execution.action === 'export_conversation_pdf';
  const isPdfAsked = isPdfAnswer || (isCompleted && execution.pdfSource !== undefined);
  const pdfExportable =
    text.trim() !== '' &&
    !isWaiting &&
    (options.pdfExportable === true || (isCompleted && execution.action !== 'export_conversation_pdf'));

  return {
    text,
    agentName: sources.agentNameForExecution(execution),
    deviceAuthorization: deviceAuthorization(execution),
    resultLayout: textOf(execution.resultLayout) || undefined,
    actions: messageButtons(execution, actions ?? [], isBlocked),
    chartmogul,
    content: structuredContent(sources, execution, text),
    calendarEvent: options.calendarEvent ?? sentInvitation(execution),
    browserActionTrace: browserActionTrace(options.browserActionTrace ?? execution.browserActionTrace),
    ...(waitingRunId && { waitingRunId }),
    ...(options.isAside && { isAside: true }),
    ...(options.signIns && { turnId: options.turnId, signIns: options.signIns }),
    ...(options.planSteps?.length && { planSteps: options.planSteps }),
    progressivelyReveal:
      text.length >= SHORTEST_REVEALED &&
      options.state !== 'responding' &&
      !chartmogul &&
      !sources.isRestoringTaskHistory() &&
      !sources.hasStreamedTask(),
    pdfExportable,
    downloadPdf: isPdfAsked || (pdfExportable && isLongAnswer(text)),
    pdfSource: isPdfAnswer ? 'previous' : (execution.pdfSource ?? 'self'),
    isPdfAsked,
    suppressCopy: Boolean(options.suppressCopy) || isWaiting,
  };
}

function statusOf({ status }: MessageOptions, execution: Partial<TaskExecution>) {
  const run = membersOf(execution.run).status;
  const isWaiting =
    status === 'needs_input' ||
    execution.needsUserInput === true ||
    run === 'needs_input' ||
    run === 'needs_approval';
  return {
    isWaiting,
    isBlocked: status === 'blocked' || (!isWaiting && execution.ok === false),
    isCompleted: status === 'completed' || run === 'completed',
  };
}

function structuredContent(
  sources: MessageBuilderSources,
  execution: Partial<TaskExecution>,
  text: string,
): ConversationMessage['content'] {
  if (execution.reason === 'workflow_recording_required') {
    return { kind: 'teaching-guide', preserveCurrentPage: Boolean(execution.preserveCurrentPage) };
  }
  return sources.structuredResultViewModel?.(execution, text) ?? null;
}

/** The invitation that was sent, also by an automation that did nothing else. */
function sentInvitation({ action, ok, output, run }: Partial<TaskExecution>): unknown {
  const [step, ...others] = listOf(membersOf(run).stepRuns).map(membersOf);
  const isOnlyStep = step?.skillId === 'google.calendar.invite' && others.length === 0;
  const sent = isOnlyStep ? step.output : action === 'send_calendar_invite' && ok === true && output;
  return membersOf(sent).status === 'sent' ? sent : undefined;
}

function deviceAuthorization({ needsLogin, userCode }: Partial<TaskExecution>) {
  return needsLogin && matches(userCode, USER_CODE) ? { userCode } : undefined;
}

function pdfTitle(sources: MessageBuilderSources, { pdfTitle, execution }: MessageOptions): string {
  const workflowName = textOf(membersOf(execution?.run).workflowName);
  return pdfTitle || workflowName || sources.defaultPdfTitle?.() || DEFAULT_PDF_TITLE;
}
