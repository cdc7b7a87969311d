import { X } from 'lucide-preact';
import { render } from 'preact';
import { membersOf, textOf } from '#shared/checks.ts';
import type {
  DebugTimingsFeature,
  Observation,
  RequestEvidenceContent,
} from '../../../contracts/tasks/answers/debug-timings.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { Modal } from '../../settings/contract.ts';
import './debug-timings.css';

/** The dialog that shows where the last request's time went. Only local builds enable it. */
export function createDebugTimings(page: Document = document): DebugTimingsFeature {
  const store = createObservableStore({
    isEnabled: false,
    isOpen: false,
    /** Null until a request has run. */
    content: null as RequestEvidenceContent | null,
  });
  const holder = page.body.appendChild(page.createElement('div'));
  const collapse = () => void store.patch({ isOpen: false });
  const clear = () => void store.patch({ content: null });
  store.subscribe(() => {
    const { isOpen, content } = store.snapshot();
    flushSync(() => render(isOpen && <DebugTimingsDialog content={content} onClose={collapse} />, holder));
  });

  return Object.freeze<DebugTimingsFeature>({
    isEnabled: () => store.snapshot().isEnabled,
    setVisible: (isEnabled) => void store.patch({ isEnabled, isOpen: isEnabled && store.snapshot().isOpen }),
    open: () => void store.patch({ isOpen: store.snapshot().isEnabled }),
    collapse,
    render: (content = {}) => void store.patch({ content }),
    showPlaceholder: clear,
    clear,
  });
}

interface DialogProps {
  readonly content: RequestEvidenceContent | null;
  readonly onClose: () => void;
}

function DebugTimingsDialog({ content, onClose }: DialogProps) {
  return (
    <Modal label="Debug timings" className="debug-timings-dialog" onClose={onClose}>
      <header>
        <div>
          <small>Local development</small>
          <h2 id="debug-timings-title">Debug timings</h2>
        </div>
        <Button
          type="button"
          size="compact"
          className="debug-timings-close"
          aria-label="Close debug timings"
          onClick={onClose}
        >
          <X size={14} aria-hidden="true" />
        </Button>
      </header>
      <div className="debug-timings-dialog-content">
        <RequestEvidence content={content} />
      </div>
    </Modal>
  );
}

function RequestEvidence({ content }: Pick<DialogProps, 'content'>) {
  const items = content?.items ?? [];
  const image = textOf(membersOf(content?.preview).dataUrl);
  if (items.length === 0 && !image) {
    return (
      <div className="empty-evidence">
        <strong>{content ? 'No browser evidence returned' : 'Details will appear here'}</strong>
        <p>
          {content
            ? 'This task completed without a page preview or browser trace.'
            : 'Run a request to see its timings and browser details.'}
        </p>
      </div>
    );
  }
  return (
    <>
      {items.map((item, index) => (
        <ObservationItem key={index} item={item} />
      ))}
      {image && (
        <figure className="preview-card">
          <figcaption>Preview</figcaption>
          <img src={image} alt="Browser preview" />
        </figure>
      )}
    </>
  );
}

function ObservationItem({ item, isChild }: { readonly item: Observation; readonly isChild?: boolean }) {
  const { label, value, kind, children = [] } = item;
  return (
    <div className={classNames('observation', isChild && 'observation-child', kind && `observation-${kind}`)}>
      <span>{label}</span>
      <p>{value}</p>
      {children.length > 0 && (
        <div className="observation-children">
          {children.map((child, index) => (
            <ObservationItem key={index} item={child} isChild />
          ))}
        </div>
      )}
    </div>
  );
}
