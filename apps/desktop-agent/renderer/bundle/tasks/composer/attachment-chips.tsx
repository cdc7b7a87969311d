import { FileText, X } from 'lucide-preact';
import type { AttachmentItem } from '../../../contracts/tasks/composer/chat-attachments.ts';
import { dropSecondPress } from '../../core/controls/drop-second-press.ts';
import { formatByteSize } from '../../core/format-byte-size.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { chatAttachments } from './page-attachments.ts';
import './attachment-chips.css';

/** What is attached to the next message, in a composer. */
export function ChatAttachmentChips({ id }: { readonly id: string }) {
  const { attachments, error } = useObservableStore(chatAttachments);
  return (
    <div
      id={id}
      className="chat-attachments"
      aria-live="polite"
      hidden={attachments.length === 0 && error === ''}
    >
      {attachments.map((item, position) => (
        <Chip key={item.id || `${item.filename}:${position}`} item={item} />
      ))}
      {error && (
        <>
          <p className="chat-attachment-error" role="alert">
            {error}
          </p>
          <button
            type="button"
            className="ui-icon-button"
            aria-label="Dismiss"
            title="Dismiss"
            onClick={() => chatAttachments.replace(attachments)}
          >
            <X size={14} aria-hidden="true" />
          </button>
        </>
      )}
    </div>
  );
}

function Chip({ item }: { readonly item: AttachmentItem }) {
  const { filename, isImage, status } = describeAttachment(item);
  const removal = `Remove ${filename}`;
  return (
    <span className="chat-attachment-chip">
      {isImage && item.dataUrl ? (
        <img src={item.dataUrl} alt="" />
      ) : (
        <FileText size={18} aria-hidden="true" />
      )}
      <span className="chat-attachment-name">{filename}</span>
      <small className="chat-attachment-state">{status}</small>
      <button
        type="button"
        className="chat-attachment-remove ui-icon-button"
        aria-label={removal}
        title={removal}
        onClickCapture={dropSecondPress}
        onClick={() => chatAttachments.remove(item.id)}
      >
        <X size={14} aria-hidden="true" />
      </button>
    </span>
  );
}

function describeAttachment(item: AttachmentItem) {
  const filename = String(item.filename || 'Attachment');
  const extension = filename.includes('.') ? filename.slice(filename.lastIndexOf('.') + 1) : '';
  const kind = (extension || 'FILE').slice(0, 4).toUpperCase();
  const isReady = item.progress >= 100;
  return {
    filename,
    isImage: item.mimeType.startsWith('image/'),
    status: `${kind} · ${isReady ? formatByteSize(item.size) : 'Preparing…'}`,
  };
}
