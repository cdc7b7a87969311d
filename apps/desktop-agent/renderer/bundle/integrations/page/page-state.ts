import type {
  ConnectionsPageFeature,
  ConnectionsPageHost,
} from '../../../contracts/integrations/connecting.ts';
import type {
  ConnectionWorkflowFeature,
  PendingIntegrationWorkflow,
} from '../../../contracts/integrations/connection-workflow.ts';
import { createObservableStore } from '../../core/observable-store.ts';

interface ConnectionsPageState {
  readonly isShown: boolean;
  readonly host?: ConnectionsPageHost;
  readonly pending?: PendingIntegrationWorkflow | null;
  readonly onContinue?: () => unknown;
  readonly isJiraConnected?: boolean;
}

export const pageState = createObservableStore<ConnectionsPageState>({ isShown: false });

export const connectionsPage: ConnectionsPageFeature = Object.freeze({
  configure: (host) => void pageState.patch({ host }),
  setShown: (isShown) => void pageState.patch({ isShown }),
} satisfies ConnectionsPageFeature);

export const connectionWorkflow: ConnectionWorkflowFeature = Object.freeze({
  renderPending: (pending, onContinue) => void pageState.patch({ pending, onContinue }),
} satisfies ConnectionWorkflowFeature);

/** Opens the section around a form or card, and hands it the keyboard. False when it is not on the page. */
export function reveal(id: string): boolean {
  const element = document.getElementById(id);
  if (!element || element.closest('[hidden]')) return false;
  element.closest('details')?.setAttribute('open', '');
  element.scrollIntoView({ behavior: 'smooth', block: 'center' });
  element.querySelector<HTMLElement>('summary, input, button')?.focus({ preventScroll: true });
  return true;
}
