// The Google Cloud Billing row of the Connections page: a sign-in of its own, for reading billing exports.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { broadcastConnectionsChanged } from '../../integrations/contract.ts';
import { askPerson } from '../../settings/contract.ts';
import { answerOf, openAuthorizationTab } from './google-requests.ts';

export type CloudConnection = ReturnType<typeof createGoogleCloudConnection>;

const PATH = '/api/connections/google-cloud';

export function createGoogleCloudConnection(apiRequest: ApiRequest) {
  const state = createObservableStore({
    connected: false,
    configured: true,
    usesBrowser: false,
    checking: false,
    /** The row's status, and the line under its form. */
    message: '',
    hint: '',
    projectId: '',
    datasetId: '',
  });

  /**
   * Does something while the row shows that it is being checked. A failure is told there and under the form.
   */
  async function whileChecking(hint: string, work: () => Promise<void>, failure?: string): Promise<void> {
    state.patch({ checking: true, hint });
    await work().catch((error) =>
      state.patch({ message: failure ?? errorMessage(error), hint: errorMessage(error) }),
    );
    state.patch({ checking: false });
  }

  async function load(): Promise<void> {
    const draft = state.snapshot();
    state.patch({ checking: true });
    try {
      const { connected, configured, mode, preferences, error } = membersOf(
        await (await apiRequest(PATH)).json(),
      );
      for (const field of ['projectId', 'datasetId'] as const) {
        const stored = textOf(membersOf(preferences)[field]);
        // What was typed meanwhile stays.
        if (stored && state.snapshot()[field] === draft[field]) state.patch({ [field]: stored });
      }
      const lack =
        configured === false && (textOf(error) || 'This build is missing Google Cloud OAuth configuration.');
      state.patch({
        connected: connected === true,
        configured: !lack,
        usesBrowser: mode === 'browser_fallback',
        message: lack ? textOf(error) : '',
        ...(!connected && { hint: lack || 'Connect Google Cloud, then check a billing export project.' }),
      });
    } catch {
      state.patch({ configured: false, message: 'Could not check Google Cloud' });
    }
    state.patch({ checking: false });
  }

  const start = () =>
    whileChecking('Opening Google authorization...', async () => {
      const request = apiRequest(`${PATH}/start`, { method: 'POST', body: {} });
      const { authorizationUrl: url } = await answerOf(
        request,
        'Could not start Google Cloud authorization.',
      );
      if (url && !(await openAuthorizationTab(url))) window.open(textOf(url), '_blank', 'noopener');
      broadcastConnectionsChanged();
      await load();
      state.patch({
        hint: url
          ? 'Finish Google authorization, then return here and check access.'
          : 'Google Cloud is connected.',
      });
    });

  async function checkAccess(): Promise<void> {
    const body = {
      projectId: state.snapshot().projectId.trim(),
      datasetId: state.snapshot().datasetId.trim(),
    };
    if (!body.projectId)
      return void state.patch({ hint: 'Enter the project id that contains the billing export dataset.' });
    async function check(): Promise<void> {
      const answer = await answerOf(
        apiRequest(`${PATH}/preflight`, { method: 'POST', body }),
        'Could not check Google Cloud access.',
      );
      if (answer.authorizationUrl) {
        await openAuthorizationTab(answer.authorizationUrl);
        return void state.patch({ hint: 'Finish Google authorization, then check access again.' });
      }
      const tables = listOf(answer.billingTables)
        .slice(0, 3)
        .map(membersOf)
        .map(({ datasetId, tableId }) => `${datasetId}.${tableId}`);
      const count = Number(answer.datasetCount ?? 0);
      const found = answer.ready ? tables.join(', ') : `Checked ${count} dataset${count === 1 ? '' : 's'}.`;
      const message = answer.ready ? 'Ready · billing export found' : 'Ready · BigQuery access';
      state.patch({ connected: true, message, hint: `${answer.message} ${found}` });
    }
    await whileChecking('Checking BigQuery metadata access...', check, 'Needs setup · check access failed');
  }

  async function disconnect(): Promise<void> {
    const detail = `${BRAND_NAME} will remove the local OAuth token from this device. Revoke Google access separately from your Google Account permissions if needed.`;
    if (
      !(await askPerson({ title: 'Disconnect Google Cloud?', detail, confirmLabel: 'Disconnect' }))?.confirmed
    )
      return;
    await whileChecking('', async () => {
      await answerOf(apiRequest(PATH, { method: 'DELETE' }), 'Could not disconnect Google Cloud.');
      broadcastConnectionsChanged();
      const hint =
        "Disconnected locally. Revoke access in Google Account permissions if you want to remove Google's grant too.";
      state.patch({ connected: false, message: '', hint });
    });
  }

  return Object.freeze({ state, load, start, checkAccess, disconnect });
}
