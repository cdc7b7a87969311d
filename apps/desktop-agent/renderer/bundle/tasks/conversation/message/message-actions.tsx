import type {
  ConversationHandlers,
  MessageAction,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../../../core/controls/button.tsx';
import { classNames } from '../../../core/controls/class-names.ts';
import { ConnectionSetupCard } from '../../../integrations/contract.ts';
import { actionAttributes } from '../../answers/action-attributes.ts';
import { ConnectedActionReview } from '../../answers/connected-action-review.tsx';
import { ResultActionButton } from '../../answers/result-action-button.tsx';

const APPROVE = 'grant_permission';

export interface MessageActionsProps {
  readonly actions: readonly MessageAction[];
  readonly messageId: string;
  readonly handlers: ConversationHandlers;
}

/** What can be done after a message. A step that waits for approval stands first, in full. */
export function MessageActions({ actions, messageId, handlers }: MessageActionsProps) {
  if (actions.length === 0) return null;
  const approval = actions.find(({ action, approvalPreview }) => action === APPROVE || approvalPreview);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row of buttons is no form.
    <div className="message-actions" role="group" aria-label="Suggested next actions">
      {approval && (
        <ConnectedActionReview
          key={approval.permission?.approvalToken}
          approvalAction={approval}
          messageId={messageId}
          onApprove={handlers.approvePermission}
          onAction={({ action }, control) => action && handlers.runAction?.(action, control)}
          onLaunch={handlers.launchCommand}
        />
      )}
      {actions
        .filter((action) => action !== approval)
        .map((action) => actionButton(action, messageId, handlers))}
    </div>
  );
}

function actionButton(action: MessageAction, messageId: string, handlers: ConversationHandlers) {
  const shared = {
    key: [action.action, action.command, action.label].join('\0'),
    className: classNames(action.primary && 'primary answer-action-primary'),
    title: action.reason,
  };
  if (action.action === 'connect_service') {
    return (
      <ConnectionSetupCard
        key={`${shared.key}\0${JSON.stringify(action.connectionSetup)}`}
        action={action}
        renderAction={(way, perform) => (
          <ResultActionButton
            key={way.label}
            action={way}
            messageId={messageId}
            onAction={({ action: name }, control) =>
              perform(() => name && handlers.runAction?.(name, control))
            }
          />
        )}
      />
    );
  }
  if (action.action) {
    return (
      <ResultActionButton
        {...shared}
        action={action}
        messageId={messageId}
        onAction={({ action: name }, control) => name && handlers.runAction?.(name, control)}
        wrapLabel
      />
    );
  }
  const isLaunch = Boolean(action.command && !action.authorizationUrl && !action.continuation);
  return (
    <Button
      {...shared}
      type="button"
      variant={action.primary ? 'primary' : 'secondary'}
      {...actionAttributes(action, messageId)}
      {...(isLaunch && {
        // Tells the page's own click handling that this click is taken care of.
        'data-owned-launch': '',
        onClick: (event: MouseEvent & { readonly currentTarget: HTMLElement }) => {
          event.stopPropagation();
          handlers.launchCommand?.(event.currentTarget, action);
        },
      })}
    >
      <span>{action.label}</span>
    </Button>
  );
}
