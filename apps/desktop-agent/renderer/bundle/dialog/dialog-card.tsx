import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';
import type { DialogOptions } from '../../contracts/core/orvan-dialog.ts';
import { focusBehindText } from '../../page/utilities/focus-behind-text.ts';
import { isFocusLost } from '../../page/utilities/is-focus-lost.ts';
import { classNames } from '../core/controls/class-names.ts';
import { isTyping, keepFocusWithin, useReturnedFocus } from '../core/keep-focus.ts';
import { useModal } from '../core/modal.ts';
import { DangerConfirmation } from './danger-confirmation.tsx';
import { DialogQuestion } from './dialog-question.tsx';
import './dialog.css';

const VARIANT_CLASSES = {
  folder: 'is-folder-dialog',
  connection: 'is-connection',
  'account-access': 'is-account-access',
  review: 'is-review',
  'mcp-servers': 'is-mcp-server-choices',
  '': '',
} as const;

/** What gets the focus first: the first of these that the card has. */
const FIELDS = ['[data-orvan-dialog-field]', '[data-dialog-input]'];

/** One question to the user, over the window or within a conversation. */
export function DialogCard(options: DialogOptions) {
  const { inline = false, visible = true, variant = '', dangerAction, cancelLabel = 'Cancel' } = options;
  const card = useRef<HTMLDivElement>(null);
  const [isDangerShown, setDangerShown] = useState(false);
  const idPrefix = inline ? 'task-input' : 'orvan-dialog';

  // First: what the focus returns to must be able to take it.
  useModal(card, !inline && visible);
  useReturnedFocus(!inline && visible, card);
  useLayoutEffect(() => {
    if (visible && options.comesUnasked && card.current) return ignoreEarlyPresses(card.current);
  }, [visible]);
  useEffect(() => {
    const page = card.current?.ownerDocument.defaultView;
    if (!visible || !page) return;
    const isCancelFirst = variant === 'folder' || options.comesUnasked || isDangerShown;
    const fallback = isCancelFirst ? '.dialog-cancel' : '.dialog-confirm';
    const frame = page.requestAnimationFrame(() => {
      // Whoever was quicker is in another field already, and the next Enter of somebody who writes a message is for that.
      if (card.current?.contains(page.document.activeElement) || (inline && isTyping(card.current))) return;
      if (options.isBegun && goOnWriting(card.current)) return;
      // Within a conversation somebody may be about to write, and a blank must not press a button for them.
      const buttons = inline ? [] : ['.dialog-choice-button', fallback];
      const targets = isDangerShown ? [fallback] : [...FIELDS, ...buttons];
      const found = targets.map((selector) => card.current?.querySelector<HTMLElement>(selector));
      const isFree = !inline || isFocusLost(page.document);
      const target = found.find(Boolean) ?? (isFree ? card.current : null);
      if (target) focusBehindText(target);
    });
    return () => page.cancelAnimationFrame(frame);
  }, [visible, isDangerShown]);

  function onKeyDown(event: KeyboardEvent): void {
    if (!card.current) return;
    if (event.key === 'Escape') {
      // What comes back from beneath would be closed by the same press.
      event.preventDefault();
      event.stopPropagation();
      options.onCancel?.();
    } else {
      keepFocusWithin(card.current, event);
    }
  }

  const semantics = {
    ...(inline ? ({ role: 'group' } as const) : ({ role: 'dialog', 'aria-modal': true, onKeyDown } as const)),
    'aria-labelledby': `${idPrefix}-title`,
    'aria-describedby': `${idPrefix}-detail`,
  };
  const content =
    isDangerShown && dangerAction ? (
      <DangerConfirmation
        idPrefix={idPrefix}
        action={dangerAction}
        cancelLabel={cancelLabel}
        onConfirm={options.onConfirm}
        onCancel={options.onCancel}
      />
    ) : (
      <DialogQuestion idPrefix={idPrefix} options={options} onDanger={() => setDangerShown(true)} />
    );
  return (
    <div className={inline ? 'task-input' : 'orvan-dialog'}>
      {!inline && (
        <button
          type="button"
          className="orvan-dialog-backdrop"
          aria-label="Cancel"
          tabIndex={-1}
          onClick={() => options.onCancel?.()}
        />
      )}
      <div
        {...semantics}
        ref={card}
        tabIndex={-1}
        className={classNames(
          'dialog-card',
          inline ? 'task-input-card' : 'ui-surface-card--elevated',
          VARIANT_CLASSES[variant],
          options.compactForm && 'is-compact-form',
          options.chatInput && 'is-chat-input',
          options.choiceDescriptions && 'is-choice-description',
        )}
      >
        {!inline && variant !== 'folder' && <img className="dialog-mark" src="/brand-mark.svg" alt="" />}
        {content}
      </div>
    </div>
  );
}

/** Goes on behind what was written last, as fields are filled in from the top. False without any text. */
function goOnWriting(card: HTMLElement | null): boolean {
  const fields = [...(card?.querySelectorAll<HTMLInputElement>(FIELDS.join()) ?? [])];
  const firstEmpty = fields.findIndex(({ value }) => !value);
  const last = fields.slice(0, firstEmpty < 0 ? undefined : firstEmpty).at(-1);
  if (last) focusBehindText(last);
  return last !== undefined;
}
