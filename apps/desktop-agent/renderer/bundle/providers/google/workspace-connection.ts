// The Google Workspace row of the Connections page: what it knows, and what its buttons do.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { GOOGLE_PERMISSIONS, type GooglePermission, type GoogleStatus } from '#shared/integrations/google.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { broadcastConnectionsChanged } from '../../integrations/contract.ts';
import { askPerson } from '../../settings/contract.ts';
import { answerOf, openAuthorizationTab } from './google-requests.ts';

export interface GoogleConnectionState {
  /** Null until it is loaded. */
  readonly status: GoogleStatus | null;
  readonly selected: readonly GooglePermission[];
  /** What the sign-in that is under way asks for. */
  readonly requested: readonly GooglePermission[] | null;
  readonly checking: boolean;
  /** Stands in place of what the status would say. */
  readonly message: string;
}

export type WorkspaceConnection = ReturnType<typeof createGoogleWorkspaceConnection>;

const PATH = '/api/connections/google-workspace';
const POLL_MS = 2000;
const NOT_UPDATED = 'Google access could not be updated.';
const NOT_CHECKED = 'Could not check Google access. Try again or cancel the connection.';

export function createGoogleWorkspaceConnection(apiRequest: ApiRequest) {
  const state = createObservableStore<GoogleConnectionState>({
    status: null,
    selected: [],
    requested: null,
    checking: false,
    message: '',
  });
  /** Rises when a sign-in begins or ends: answers from before are dropped. */
  let generation = 0;
  let poll: ReturnType<typeof setTimeout> | undefined;

  function endRequest(message = ''): void {
    generation++;
    clearTimeout(poll);
    state.patch({ requested: null, checking: false, message });
  }

  async function load(): Promise<GoogleStatus | null> {
    const began = generation;
    const { requested, status: before } = state.snapshot();
    state.patch({ checking: !requested && !before });
    const answer = await answerOf(apiRequest(PATH), '').catch(() => null);
    if (began !== generation) return null;
    if (!answer) {
      state.patch({ checking: false, message: NOT_CHECKED });
      return null;
    }
    const status = answer as unknown as GoogleStatus;
    const { message } = state.snapshot();
    // The words that tell of a change are true until access changes again, here or elsewhere.
    const isStillTrue = message !== NOT_CHECKED && grantOf(status) === grantOf(before);
    state.patch({ status, checking: false, message: isStillTrue ? message : '' });
    if (requested && status.mode === 'disabled') await cancel();
    return status;
  }

  async function start(): Promise<void> {
    if (state.snapshot().requested) return;
    const permissions = chosenPermissions(state.snapshot());
    const mine = ++generation;
    state.patch({ requested: permissions, message: '' });
    try {
      const request = apiRequest(`${PATH}/start`, { method: 'POST', body: { permissions } });
      const { authorizationUrl } = await answerOf(request, 'Could not start Google authorization.');
      if (mine !== generation) return;
      if (!(await openAuthorizationTab(authorizationUrl))) {
        await apiRequest(`${PATH}/cancel`, { method: 'POST' });
        throw new Error(`Could not open the Google authorization tab in ${BRAND_NAME}.`);
      }
      await follow(permissions, mine);
    } catch (error) {
      if (mine === generation) endRequest(errorMessage(error) || 'Could not connect Google.');
    }
  }

  async function follow(requested: readonly GooglePermission[], mine: number): Promise<void> {
    const status = mine === generation ? await load() : null;
    if (mine !== generation) return;
    const progress = status?.authorization?.status ?? 'authorizing';
    if (progress === 'authorizing') {
      poll = setTimeout(follow, POLL_MS, requested, mine);
    } else if (progress === 'connected') {
      const isWhole = requested.every((permission) => status?.permissions[permission]);
      endRequest(
        isWhole
          ? ''
          : 'Google connected, but some requested permissions were not granted. Select access and try again.',
      );
      state.patch({ selected: [] });
      broadcastConnectionsChanged();
    } else {
      // A runtime that has started anew knows of no request.
      const hasExpired = isOneOf(progress, ['expired', 'idle']);
      endRequest(
        hasExpired
          ? 'The connection request expired. Connect again when you’re ready.'
          : 'Google authorization was cancelled or could not finish. Existing access was kept.',
      );
    }
  }

  /** Says what came of a change once the new status is shown. */
  async function update(request: Parameters<typeof answerOf>[0], done: string): Promise<boolean> {
    state.patch({ checking: true, message: '' });
    try {
      await answerOf(request, NOT_UPDATED);
      endRequest();
      await load();
      state.patch({ message: done });
      return true;
    } catch (error) {
      state.patch({ checking: false, message: errorMessage(error) });
      return false;
    }
  }

  const cancel = () =>
    update(
      apiRequest(`${PATH}/cancel`, { method: 'POST' }),
      'Connection cancelled. Existing Google access was kept.',
    );

  async function remove(
    question: { title: string; detail: string; confirmLabel: string },
    send: () => Promise<boolean>,
  ) {
    if (!(await askPerson({ ...question, tone: 'danger' }))?.confirmed || !(await send())) return;
    state.patch({ selected: [] });
    broadcastConnectionsChanged();
  }

  return Object.freeze({
    state,
    load,
    start,
    cancel,
    select(permission: GooglePermission, isChosen: boolean): void {
      const others = state.snapshot().selected.filter((one) => one !== permission);
      state.patch({ selected: isChosen ? [...others, permission] : others });
    },
    disconnect: () =>
      remove(
        {
          title: 'Disconnect Google?',
          detail:
            'Remove the shared Calendar, Drive, Sheets, and Gmail grant from this device. Google access on other devices is kept.',
          confirmLabel: 'Disconnect',
        },
        () => update(apiRequest(PATH, { method: 'DELETE' }), 'Disconnected from this device.'),
      ),
    revoke: () =>
      remove(
        {
          title: 'Revoke Google access?',
          detail: `Remove ${BRAND_NAME}’s Google grant for this account, including other devices using the same app. Calendar, Drive, Sheets, and Gmail tasks will need a new connection.`,
          confirmLabel: 'Revoke access',
        },
        () => update(apiRequest(`${PATH}/revoke`, { method: 'POST' }), 'Google access revoked.'),
      ),
    dispose: () => endRequest(),
  });
}

const grantOf = (status: GoogleStatus | null) =>
  status && JSON.stringify([status.connected, status.hasGrant, status.email, status.permissions]);

/** What is ticked. What was granted stays so: a new sign-in never narrows it. */
export function chosenPermissions({ selected, status }: GoogleConnectionState): GooglePermission[] {
  return GOOGLE_PERMISSIONS.filter(
    (permission) => selected.includes(permission) || status?.permissions[permission],
  );
}
