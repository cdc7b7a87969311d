import { FileCheck, FileDown } from 'lucide-preact';
import { useState } from 'preact/hooks';
import { classNames } from '../../../core/controls/class-names.ts';
import { exportTaskResponsePdf } from './export-response.ts';
import { type PdfSource, pdfSourceMessage } from './pdf-rules.ts';

const PDF_BUTTON_STATE_CLASSES = Object.freeze({
  idle: '',
  saving: 'is-saving',
  saved: 'is-saved',
  failed: 'is-failed',
});
type State = keyof typeof PDF_BUTTON_STATE_CLASSES;

export interface TaskPdfButtonProps {
  readonly title?: string;
  readonly source?: PdfSource;
  /** With its label as text. */
  readonly explicit?: boolean;
}

/** Saves an answer as a PDF, and opens it once it is saved. */
export function TaskPdfButton({ title = 'Task response', source = 'self', explicit }: TaskPdfButtonProps) {
  const [state, setState] = useState<State>('idle');
  const [fileUrl, setFileUrl] = useState('');

  async function press(button: Element): Promise<void> {
    const open = window.orvanBrowser?.open;
    if (fileUrl && open) {
      const opened = await open({ url: fileUrl, title, reuseExactUrl: true }).then(
        () => true,
        () => false,
      );
      return setState(opened ? 'saved' : 'failed');
    }
    const article = button.closest('[data-message-text]');
    const message = article && pdfSourceMessage(article, source);
    if (!message) return setState('failed');
    setState('saving');
    const answer = await exportTaskResponsePdf(message, { title }).catch(() => null);
    if (answer?.ok) setFileUrl(answer.fileUrl ?? '');
    setState(answer?.ok ? 'saved' : answer?.canceled ? 'idle' : 'failed');
  }

  const label = labelOf(state, Boolean(fileUrl));
  const Icon = state === 'saved' ? FileCheck : FileDown;
  return (
    <button
      type="button"
      className={classNames(
        explicit ? 'ui-button ui-button--secondary' : 'ui-icon-button response-copy-action',
        'report-pdf-download',
        explicit && 'is-explicit',
        PDF_BUTTON_STATE_CLASSES[state],
      )}
      aria-label={label}
      title={label}
      disabled={state === 'saving'}
      onClick={(event) => void press(event.currentTarget)}
    >
      <Icon size={16} aria-hidden="true" />
      {explicit && label}
    </button>
  );
}

function labelOf(state: State, hasFile: boolean): string {
  if (state === 'failed') return hasFile ? 'Couldn’t open PDF' : 'Couldn’t save PDF';
  if (hasFile) return 'Open PDF';
  return { idle: 'Download PDF', saving: 'Preparing PDF…', saved: 'PDF saved' }[state];
}
