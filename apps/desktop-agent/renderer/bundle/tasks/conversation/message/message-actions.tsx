import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type {
  ConversationHandlers,
  MessageAction,
} from '../../../../contracts/tasks/conversation/conversation.ts';
import { Button } from '../../../core/controls/button.tsx';
import { classNames } from '../../../core/controls/class-names.ts';
import { ConnectionSetupCard } from '../../../integrations/contract.ts';
import { actionAttributes } from '../../answers/action-attributes.ts';
import { ApproveButton } from '../../answers/approve-button.tsx';
import { ConnectedActionReview } from '../../answers/connected-action-review.tsx';
import { ResultActionButton } from '../../answers/result-action-button.tsx';

export interface MessageActionsProps {
  readonly actions: readonly MessageAction[];
  readonly messageId: string;
  readonly handlers: ConversationHandlers;
}

/** What can be done after a message. A proposal that waits for approval stands first, in full. */
export function MessageActions({ actions, messageId, handlers }: MessageActionsProps) {
  const [isDiscarded, setDiscarded] = useState(false);
  if (actions.length === 0) return null;
  const approval = actions.find(({ approvalPreview }) => approvalPreview);
  const preview = approval?.approvalPreview;

  if (isDiscarded) {
    return <DiscardedProposal kind={preview?.kind} onRetry={() => setDiscarded(false)} />;
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row of buttons is no form.
    <div className="message-actions" role="group" aria-label="Suggested next actions">
      {approval && preview && (
        <ConnectedActionReview
          preview={preview}
          approvalAction={approval}
          messageId={messageId}
          onDiscard={() => setDiscarded(true)}
          onApprove={handlers.approvePermission}
          onAction={(action, control) => handlers.runAction?.(action.action ?? '', control)}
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
  if (action.action === 'grant_permission') {
    const { approvePermission } = handlers;
    return (
      <ApproveButton
        {...shared}
        action={action}
        messageId={messageId}
        onApprove={approvePermission}
        wrapLabel
      />
    );
  }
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
            onAction={({ action: name = '' }, control) => perform(() => handlers.runAction?.(name, control))}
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
        onAction={({ action: name = '' }, control) => handlers.runAction?.(name, control)}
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

/** An invitation can be taken up again; any other proposal would have to be made anew. */
function DiscardedProposal({ kind, onRetry }: { readonly kind?: string; readonly onRetry: () => void }) {
  const isInvitation = kind === 'calendar_invitation';
  const note = useRef<HTMLElement>(null);
  // The button that had the keyboard is gone.
  useLayoutEffect(() => note.current?.focus({ preventScroll: true }), []);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row of buttons is no form.
    <div
      className="message-actions message-actions-discarded"
      role="group"
      aria-label="Suggested next actions"
    >
      <small ref={note} tabIndex={-1}>
        {isInvitation
          ? 'Invitation discarded. Nothing was sent.'
          : 'Proposal discarded. No changes were made.'}
      </small>
      {isInvitation && (
        <Button type="button" size="compact" onClick={onRetry}>
          Retry
        </Button>
      )}
    </div>
  );
}
