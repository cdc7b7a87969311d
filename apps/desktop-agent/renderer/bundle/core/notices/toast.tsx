import { render } from 'preact';
import type { ToastFeature } from '../../../contracts/core/toast.ts';
import { createToastStore, type ToastState } from './toast-store.ts';
import { ToastView } from './toast-view.tsx';
import './toast.css';

/** One short notice at a time, drawn into the page's place for it. */
export function createToast(root: Element | null): ToastFeature {
  const draw = ({ message, id }: ToastState) => {
    if (root) render(<ToastView key={id} message={message} />, root);
  };
  const { show, showLater, dismiss, snapshot } = createToastStore({ onChange: draw });
  // It may lie over tabs: whoever presses it wants to get at them.
  root?.addEventListener('click', dismiss);
  draw(snapshot());
  return { show, showLater, dismiss };
}
