import { render } from 'preact';
import type { DialogOptions, OrvanDialogFeature } from '../../contracts/core/orvan-dialog.ts';
import { flushSync } from '../core/flush-sync.ts';
import { DialogCard } from './dialog-card.tsx';
import { createDialogOwnership } from './dialog-ownership.ts';

/** The product's own dialog: one question at a time over the main window. */
export function createOrvanDialog(root: Element | null): OrvanDialogFeature {
  let options: DialogOptions | null = null;
  let isVisible = false;
  let opened = 0;

  const isOpen = () => options !== null && isVisible;

  function draw(): void {
    if (!root) return;
    const dialog = (
      <section id="orvan-dialog" hidden={!isOpen()}>
        {options && <DialogCard key={opened} {...options} visible={isVisible} />}
      </section>
    );
    flushSync(() => render(dialog, root));
  }

  draw();
  return {
    open(given) {
      // Whoever asked before must not wait for ever.
      options?.onCancel?.();
      opened += 1;
      options = given;
      isVisible = !given.owner;
      draw();
    },
    close() {
      options = null;
      draw();
    },
    setVisible(visible) {
      isVisible = visible;
      draw();
    },
    isOpen,
    createOwnership: createDialogOwnership,
  };
}
