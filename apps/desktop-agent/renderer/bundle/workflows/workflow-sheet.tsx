import { X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { Modal } from '../settings/contract.ts';
import './workflow-sheet.css';

interface SheetProps {
  readonly eyebrow?: string;
  readonly title: string;
  readonly description: string;
  readonly closeLabel: string;
  readonly onClose: () => void;
  readonly children: ComponentChildren;
}

/** The frame of the builder and of the inspector. */
export function WorkflowSheet({ eyebrow, title, description, closeLabel, onClose, children }: SheetProps) {
  return (
    <Modal label={title} onClose={onClose} closesOnOutsidePress>
      <div className="workflow-sheet">
        <div className="workflow-sheet-row">
          <div>
            {eyebrow && <small>{eyebrow}</small>}
            <h2>{title}</h2>
            <p>{description}</p>
          </div>
          <button
            type="button"
            className="ui-icon-button"
            aria-label={closeLabel}
            title={closeLabel}
            onClick={onClose}
          >
            <X size={16} aria-hidden="true" />
          </button>
        </div>
        {children}
      </div>
    </Modal>
  );
}
