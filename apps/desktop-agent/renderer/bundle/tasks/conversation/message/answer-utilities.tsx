import type {
  ConversationHandlers,
  ConversationMessage,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import { CopyResponseButton } from '../../../dialog/copy-response-button.tsx';
import { AnswerFeedbackButton, ReportContentButton } from '../../answers/answer-feedback-buttons.tsx';
import { TaskPdfButton } from '../../answers/pdf/task-pdf-button.tsx';

export interface AnswerUtilitiesProps {
  readonly message: ConversationMessage;
  readonly handlers: ConversationHandlers;
}

/** The small row under an answer: copy it, keep it, say something about it. */
export function AnswerUtilities({ message, handlers }: AnswerUtilitiesProps) {
  const { text, suppressCopy, downloadPdf, isPdfAsked, pdfSource, pdfTitle, transient } = message;
  const canPrint = downloadPdf && window.orvanBrowser?.downloadTaskPdf;
  return (
    <div className="response-actions response-utility-actions">
      {!suppressCopy && <CopyResponseButton text={text} inline />}
      {canPrint && !isPdfAsked && <TaskPdfButton title={pdfTitle} source={pdfSource} />}
      {!transient && (
        <>
          <AnswerFeedbackButton text={text} onFeedback={handlers.answerFeedback} />
          <ReportContentButton text={text} onReport={handlers.reportContent} />
        </>
      )}
    </div>
  );
}
