import { textOf } from '#shared/checks.ts';
import type { AnswerButton } from '../../../contracts/tasks/conversation/answer-buttons.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../../core/controls/button.tsx';
import { encodedPermission } from './action-attributes.ts';
import { type ActionControl, useActionControl } from './use-action-control.ts';

export interface ApproveButtonProps {
  readonly action: MessageAction;
  readonly messageId?: string;
  readonly onApprove?: (control: ActionControl) => unknown;
  readonly className?: string;
  readonly title?: string;
  readonly wrapLabel?: boolean;
}

/** Lets a proposed step happen, once. */
export function ApproveButton(props: ApproveButtonProps) {
  const { action, messageId } = props;
  const identity = [action.command, action.permission?.approvalToken, action.label, messageId];
  return <GrantButton key={identity.join('\0')} {...props} />;
}

function GrantButton({ action, messageId = '', onApprove, className, title, wrapLabel }: ApproveButtonProps) {
  const permission = encodedPermission(action);
  const command = textOf(action.command);
  const dataset = { permission, command, ownerMessageId: messageId };
  const { look, press } = useActionControl(dataset, action.label || 'Approve', title ?? '', onApprove);
  return (
    <Button
      type="button"
      variant={action.primary ? 'primary' : 'secondary'}
      className={className}
      title={title}
      disabled={look.disabled}
      aria-busy={look.disabled}
      data-action={'grant_permission' satisfies AnswerButton}
      data-command={command}
      data-permission={permission}
      data-owner-message-id={messageId}
      onClick={press}
    >
      {wrapLabel ? <span>{look.label}</span> : look.label}
    </Button>
  );
}
