import { brandText } from '../core/brand-text.ts';
import { Button } from '../core/controls/button.tsx';
import './request-panel.css';

const SUBJECTS = { automation: 'Automation%20submission', agent: 'Agent%20submission' };

export interface AgentsRequestPanelProps {
  readonly kind: keyof typeof SUBJECTS;
  readonly requestId: string;
  readonly onRequest: () => void;
}

/** Invites builders to send in what they made, and users to ask for what is missing. */
export function AgentsRequestPanel({ kind, requestId, onRequest }: AgentsRequestPanelProps) {
  const address = brandText('{{BRAND_SUPPORT_EMAIL}}');
  return (
    <section className="ui-card agents-request-panel" aria-label={`Request or submit an ${kind}`}>
      <div>
        <small>For builders & developers</small>
        <h2>Want to create an {kind}?</h2>
        <p>Email us with the {kind} you want to build and submit.</p>
        <a href={`mailto:${address}?subject=${SUBJECTS[kind]}`}>Email {address}</a>
      </div>
      <div>
        <small>For users</small>
        <h2>Missing an {kind}?</h2>
        <p>More {kind}s are being added soon. Tell us which one you would like us to add.</p>
        <Button
          type="button"
          variant="quiet"
          id={requestId}
          className="agents-request-panel-link"
          onClick={onRequest}
        >
          Request an {kind}
        </Button>
      </div>
    </section>
  );
}
