import type { ComponentChildren } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { classNames } from '../core/controls/class-names.ts';

interface ModalProps {
  readonly label: string;
  readonly className?: string;
  /** Escape was pressed. The dialog stays until it is no longer drawn. */
  readonly onClose: () => void;
  /** A press beside it asks to close it, too. */
  readonly closesOnOutsidePress?: boolean;
  readonly children: ComponentChildren;
}

/** A form over the whole window, for as long as it is drawn. The focus then returns to where it was. */
export function Modal({ label, className, onClose, closesOnOutsidePress, children }: ModalProps) {
  const own = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const dialog = own.current;
    dialog?.showModal();
    return () => dialog?.close();
  }, []);

  function closeOnEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.isComposing) return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  }

  return (
    <dialog
      ref={own}
      className={classNames('settings-modal', className)}
      aria-label={label}
      closedby={closesOnOutsidePress ? 'any' : undefined}
      onKeyDown={closeOnEscape}
      onCancel={(event) => {
        event.preventDefault();
        onClose();
      }}
    >
      {children}
    </dialog>
  );
}
