import { Button } from '../../core/controls/button.tsx';

export interface ApprovalDiscardButtonProps {
  readonly onDiscard?: () => void;
  readonly disabled?: boolean;
}

export function ApprovalDiscardButton({ onDiscard, disabled }: ApprovalDiscardButtonProps) {
  if (!onDiscard) return null;
  return (
    <Button type="button" className="message-approval-discard" disabled={disabled} onClick={onDiscard}>
      Discard
    </Button>
  );
}
