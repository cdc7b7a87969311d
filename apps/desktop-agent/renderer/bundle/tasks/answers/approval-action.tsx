import type { ActionButton, MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../../core/controls/button.tsx';
import { ApproveButton } from './approve-button.tsx';
import { ResultActionButton } from './result-action-button.tsx';
import type { ActionControl } from './use-action-control.ts';

export interface ApprovalHandlers {
  readonly messageId?: string;
  readonly onApprove?: (control: ActionButton) => unknown;
  readonly onAction?: (action: MessageAction, control: ActionControl) => unknown;
  readonly onLaunch?: (button: HTMLElement, action: MessageAction) => unknown;
}

export interface ApprovalActionProps extends ApprovalHandlers {
  readonly action?: MessageAction | null;
}

const CLASS = 'primary message-approval-modal-approve';

/** The button of a review card that carries the proposal out. */
export function ApprovalModalAction({ action, messageId, ...handlers }: ApprovalActionProps) {
  if (!action) return null;
  const primary = { ...action, primary: true };
  if (action.action === 'grant_permission') {
    return (
      <ApproveButton
        action={primary}
        messageId={messageId}
        onApprove={handlers.onApprove}
        className={CLASS}
      />
    );
  }
  if (action.action) {
    return (
      <ResultActionButton
        action={primary}
        messageId={messageId}
        onAction={handlers.onAction}
        className={CLASS}
      />
    );
  }
  return (
    <Button
      type="button"
      variant="primary"
      className={CLASS}
      {...(action.command && {
        'data-command': action.command,
        'data-owned-launch': '',
        onClick: (event: MouseEvent & { readonly currentTarget: HTMLElement }) => {
          event.stopPropagation();
          handlers.onLaunch?.(event.currentTarget, action);
        },
      })}
    >
      {action.label || 'Approve'}
    </Button>
  );
}
