import type { ComponentChildren } from 'preact';
import { Button } from '../core/controls/button.tsx';
import { Modal } from '../settings/contract.ts';
import './workflow-sheet.css';

interface SheetProps {
  readonly eyebrow: string;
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
            <small>{eyebrow}</small>
            <h2>{title}</h2>
            <p>{description}</p>
          </div>
          <Button aria-label={closeLabel} onClick={onClose}>
            Close
          </Button>
        </div>
        {children}
      </div>
    </Modal>
  );
}
