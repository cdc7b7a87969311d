import { textOf } from '#shared/checks.ts';
import type {
  ConversationHandlers,
  ConversationMessage,
  MessageAction,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import { classNames } from '../../../core/controls/class-names.ts';
import { CopyResponseButton } from '../../../dialog/copy-response-button.tsx';
import { DecidedProposal } from '../../answers/approvals/approval-card.tsx';
import { GeneratedImage } from '../../answers/generated-image.tsx';
import { TaskPdfButton } from '../../answers/pdf/task-pdf-button.tsx';
import { PlanSteps } from '../../answers/progress/plan-steps.tsx';
import { UiActionPlan } from '../../answers/progress/ui-action-plan.tsx';
import { AnswerUtilities } from './answer-utilities.tsx';
import { MessageActions } from './message-actions.tsx';
import { MessageBody } from './message-body.tsx';
import { ResultSourceList } from './result-source-list.tsx';
import { useToldText } from './told-text.ts';
import { useProgressiveReveal } from './use-progressive-reveal.ts';

const FEEDBACK = 'report_task_feedback';

export interface ConversationMessageViewProps {
  readonly message: ConversationMessage;
  readonly actions: readonly MessageAction[];
  readonly handlers: ConversationHandlers;
}

export function ConversationMessageView({ message, actions, handlers }: ConversationMessageViewProps) {
  const { id, role, text, agentName, state, transient, isLiveStreaming } = message;
  const asked = actions.find(({ permission }) => permission);
  const answer = useToldText(message, textOf(asked?.permission?.approvalToken));
  const told = role === 'user' ? text : answer;
  const { shownText, isRevealing } = useProgressiveReveal(told, Boolean(message.progressivelyReveal));
  const isSettled = state !== 'responding' && !isRevealing && !isLiveStreaming;
  const author = role === 'user' ? 'You' : agentName;

  return (
    <article
      className={classNames(
        'message',
        role,
        isRevealing && 'is-progressively-revealing',
        isLiveStreaming && 'is-live-streaming',
      )}
      aria-label={author}
      aria-busy={isRevealing ? 'true' : undefined}
      data-message-id={id}
      data-agent-name={agentName || undefined}
      data-message-state={state}
      data-transient={transient ? 'true' : undefined}
      data-pdf-exportable={message.pdfExportable ? 'true' : undefined}
      data-message-text={text}
    >
      <div className="bubble">
        <strong className="message-author">{author}</strong>
        <MessageBody message={{ ...message, text: told }} shownText={shownText} />
        {message.generatedImage && state !== 'responding' && !isLiveStreaming && (
          <GeneratedImage {...message.generatedImage} handlers={handlers} />
        )}
        {isSettled && role === 'user' && (
          <MessageActions actions={actions} messageId={id} handlers={handlers} />
        )}
        {isSettled && role === 'assistant' && (
          <AnswerExtras message={message} actions={actions} handlers={handlers} />
        )}
      </div>
      {isSettled && role === 'user' && !message.suppressCopy && (
        <CopyResponseButton text={text} copyLabel="Copy message" copiedLabel="Message copied" />
      )}
    </article>
  );
}

function AnswerExtras({ message, actions, handlers }: ConversationMessageViewProps) {
  const { text, sources = [], downloadPdf, suppressCopy } = message;
  const shownActions = actions.filter(
    ({ action }) => action !== FEEDBACK && (!action || handlers.canRunAction?.(action) !== false),
  );
  const hasUtilities =
    text.trim() !== '' || downloadPdf || !suppressCopy || actions.some(({ action }) => action === FEEDBACK);
  const userCode = message.deviceAuthorization?.userCode;
  return (
    <>
      {userCode && (
        <p className="verification-code" role="status">
          Verification code: <strong>{userCode}</strong>
        </p>
      )}
      {sources.length > 0 && <ResultSourceList sources={sources} onOpen={handlers.openSource} />}
      <PlanSteps steps={message.planSteps} />
      <UiActionPlan steps={message.browserActionTrace} />
      {message.isPdfAsked && <TaskPdfButton title={message.pdfTitle} source={message.pdfSource} explicit />}
      {message.decision && <DecidedProposal {...message.decision} />}
      <MessageActions actions={shownActions} messageId={message.id} handlers={handlers} />
      {hasUtilities && <AnswerUtilities message={message} handlers={handlers} />}
    </>
  );
}
