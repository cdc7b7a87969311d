import { Button } from '../../core/controls/button.tsx';

export function ApprovalDiscardButton({ onDiscard }: { readonly onDiscard?: () => void }) {
  if (!onDiscard) return null;
  return (
    <Button type="button" className="message-approval-discard" onClick={onDiscard}>
      Discard
    </Button>
  );
}
