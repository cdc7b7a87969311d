/*
 * Turns one action of a message into the control that fits it: a setup card, a handoff card or a
 * plain button. The plain button hands the action to useActionControl, which returns the look to
 * draw and the press handler. The choice rests on the action's name alone, and each branch carries
 * a key built from its data, so changed data mounts a fresh control instead of reusing the state
 * of the old one.
 */
import { listOf, textOf } from '#shared/checks.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { Button, type ButtonProps } from '../../core/controls/button.tsx';
import { useAccountRecoveryNeeded } from '../../settings/contract.ts';
import { actionAttributes } from './action-attributes.ts';
import { CodexHandoff, CodexSetupCard } from './codex-cards.tsx';
import { type ActionControl, useActionControl } from './use-action-control.ts';

export interface ResultActionButtonProps {
  readonly action: MessageAction;
  readonly messageId?: string;
  readonly identityKey?: string;
  readonly onAction?: (action: MessageAction, control: ActionControl) => unknown;
  readonly className?: string;
  readonly wrapLabel?: boolean;
  readonly title?: string;
  readonly variant?: ButtonProps['variant'];
  readonly size?: ButtonProps['size'];
}

/** A button for something that the page itself does after an answer. */
export function ResultActionButton(props: ResultActionButtonProps) {
  const { action, messageId, identityKey } = props;
  const { action: name, command, authorizationUrl, destinationUrl, label } = action;
  // Missing members join as empty strings, so each value keeps its place. The NUL separator keeps
  // neighbours apart: "ab" with "c" and "a" with "bc" would otherwise give the same key.
  const identity = [name, command, authorizationUrl, destinationUrl, label, messageId, identityKey];
  if (name === 'connect_codex')
    return <CodexSetupCard key={JSON.stringify(action.nativeSetup)} action={action} />;
  if (name === 'continue_codex_in_vscode')
    return <CodexHandoff key={JSON.stringify(action.handoff)} action={action} />;
  return <ActionButton key={identity.join('\0')} {...props} />;
}

function ActionButton(props: ResultActionButtonProps) {
  const { action, messageId = '', onAction, className, wrapLabel, title = '', size } = props;
  const { variant = 'secondary' } = props;
  // The action is flattened to strings: permissions are joined by spaces and the selection is
  // serialised, with "{}" when there is none. Equal content thus gives equal values even when the
  // action object is new.
  const { look, press } = useActionControl(
    {
      action: textOf(action.action),
      command: textOf(action.command),
      provider: textOf(action.provider),
      surface: textOf(action.surface),
      destinationUrl: textOf(action.destinationUrl),
      filePath: textOf(action.filePath),
      runId: textOf(action.runId),
      ownerMessageId: messageId,
      googlePermissions: listOf(action.googlePermissions).join(' '),
      connectionSelection: JSON.stringify(action.connectionSelection ?? {}),
    },
    action.label || 'Continue',
    title,
    onAction && ((control) => onAction(action, control)),
  );
  // This hook must stay before the return and after useActionControl, so that both run on every
  // render in the same order. A falsy answer hides the button.
  if (!useAccountRecoveryNeeded(action.action)) return null;
  return (
    <Button
      type="button"
      variant={action.primary ? 'primary' : variant}
      size={size}
      className={className}
      title={look.title || undefined}
      disabled={look.disabled}
      data-action={look.hasAction ? action.action : undefined}
      {...actionAttributes(action, messageId)}
      onClick={press}
    >
      {wrapLabel ? <span>{look.label}</span> : look.label}
    </Button>
  );
}
