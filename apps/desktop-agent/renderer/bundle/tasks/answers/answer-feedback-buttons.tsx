import { Flag, type LucideIcon, MessageSquareText } from 'lucide-preact';

type AnswerHandler = (answer: { readonly text: string }) => void;

export function AnswerFeedbackButton({ text, onFeedback }: { text: string; onFeedback?: AnswerHandler }) {
  const label = 'Give feedback on this answer';
  return answerButton(text, label, 'response-feedback-action', MessageSquareText, onFeedback);
}

export function ReportContentButton({ text, onReport }: { text: string; onReport?: AnswerHandler }) {
  return answerButton(text, 'Report inappropriate AI content', 'response-report-action', Flag, onReport);
}

function answerButton(
  text: string,
  label: string,
  className: string,
  Icon: LucideIcon,
  handler: AnswerHandler | undefined,
) {
  if (!text.trim() || !handler) return null;
  return (
    <button
      type="button"
      className={`ui-icon-button response-copy-action ${className}`}
      aria-label={label}
      title={label}
      onClick={(event) => {
        event.stopPropagation();
        handler({ text });
      }}
    >
      <Icon size={16} aria-hidden="true" />
    </button>
  );
}
