import { Check, Copy } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { copyText } from '../../page/utilities/copy-text.ts';
import { classNames } from '../core/controls/class-names.ts';
import { formattedAnswer } from './rich-copy.ts';
import { trimBlankLines } from './trim-blank-lines.ts';

const COPIED_MS = 1_600;

export interface CopyResponseButtonProps {
  /** Without a text, that of the message around the button. */
  readonly text?: string;
  readonly copyLabel?: string;
  readonly copiedLabel?: string;
  readonly inline?: boolean;
}

type Outcome = 'copied' | 'failed' | null;

export function CopyResponseButton(props: CopyResponseButtonProps) {
  const { text, copyLabel = 'Copy response', copiedLabel = 'Response copied', inline = false } = props;
  const [outcome, setOutcome] = useState<Outcome>(null);
  const isCopied = outcome === 'copied';

  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setOutcome(null), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);

  async function copy(button: HTMLElement): Promise<void> {
    const message = button.closest<HTMLElement>('article');
    const answer = message?.querySelector('.message-markdown');
    const copied = trimBlankLines(text || message?.dataset.messageText || '');
    try {
      await copyText(copied, answer ? formattedAnswer(answer) : undefined);
      setOutcome('copied');
    } catch {
      setOutcome('failed');
    }
  }

  const titles = { copied: 'Copied', failed: 'Couldn’t copy' };
  const button = (
    <button
      type="button"
      className={classNames('ui-icon-button response-copy-action', isCopied && 'is-copied')}
      aria-label={isCopied ? copiedLabel : copyLabel}
      title={outcome ? titles[outcome] : copyLabel}
      onClick={(event) => void copy(event.currentTarget)}
    >
      {isCopied ? <Check size={16} aria-hidden="true" /> : <Copy size={16} aria-hidden="true" />}
    </button>
  );
  return inline ? button : <div className="response-actions">{button}</div>;
}
