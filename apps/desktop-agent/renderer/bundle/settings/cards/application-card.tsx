import { AppWindow } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { UpdaterState } from '#shared/installation/contract.ts';
import type { AppInfo } from '#shared/settings/contract.ts';
import { Button } from '../../core/controls/button.tsx';
import { askPerson } from '../ask-person.ts';
import { failed, pending, SettingCard, type Status, succeeded } from './setting-card.tsx';

const UPDATE_TONES: Partial<Record<UpdaterState['status'], Status['tone']>> = {
  checking: 'pending',
  downloading: 'pending',
  installing: 'pending',
  current: 'success',
  ready: 'success',
};

/** The version and its updates, the file for support, and erasing everything. */
export function ApplicationCard() {
  const host = window.orvanBrowser;
  const [info, setInfo] = useState<AppInfo | null>(null);
  const [updater, setUpdater] = useState<UpdaterState | null>(null);
  const [status, setStatus] = useState<Status | null>(null);
  const [busy, setBusy] = useState(false);

  function showUpdate(state: UpdaterState): void {
    setUpdater(state);
    setStatus({ text: state.message, tone: UPDATE_TONES[state.status] });
  }

  async function run(work: () => Promise<unknown>, failure: string): Promise<void> {
    setBusy(true);
    await work().catch((error) => setStatus(failed(`${failure} ${errorMessage(error)}`)));
    setBusy(false);
  }

  async function load(): Promise<void> {
    const loaded = await host?.getAppInfo?.();
    if (!loaded) return;
    setInfo(loaded);
    showUpdate(loaded.updater);
  }

  async function update(method: 'checkForUpdates' | 'installUpdate'): Promise<void> {
    const answer = await host?.[method]?.();
    if (answer) showUpdate(answer.state);
  }

  async function exportDiagnostics(): Promise<void> {
    if (!(await host?.exportDiagnostics?.())?.ok) return;
    setStatus(
      succeeded(
        'Diagnostics exported with recent redacted runtime and AI exchange logs; credentials are excluded.',
      ),
    );
  }

  async function deleteLocalData(): Promise<void> {
    if (!(await confirmDeletion(info?.usesOwnService))) return;
    setStatus(pending('Deleting…'));
    const isAccountGone = await window.OrvanApi.json('/api/release/access', { method: 'DELETE' }).catch(
      () => null,
    );
    if (isAccountGone || (await confirmLeavingAccount())) await host?.deleteLocalData?.();
    else setStatus(null);
  }

  useEffect(() => {
    void run(load, 'Could not load the app’s details.');
    return host?.onUpdateStatus?.(showUpdate);
  }, []);

  const isReady = updater?.status === 'ready';
  const isUpdating = isReady || (updater !== null && UPDATE_TONES[updater.status] === 'pending');
  const unknownVersion = host?.getAppInfo
    ? `${BRAND_NAME} desktop`
    : `Available in the ${BRAND_NAME} desktop app.`;
  return (
    <SettingCard
      icon={AppWindow}
      category="Application"
      title="App and data"
      text={info ? versionLine(info) : unknownVersion}
      status={status}
    >
      {updater?.enabled && (
        <Button
          disabled={busy || isUpdating}
          onClick={() => run(() => update('checkForUpdates'), 'Could not check for updates.')}
        >
          Check for updates
        </Button>
      )}
      <Button disabled={!info} onClick={() => run(exportDiagnostics, 'Could not export diagnostics.')}>
        Export diagnostics
      </Button>
      {isReady && (
        <Button
          variant="primary"
          disabled={busy}
          onClick={() => run(() => update('installUpdate'), 'Could not install the update.')}
        >
          {updater.availableVersion
            ? `Restart to update to ${updater.availableVersion}`
            : 'Restart to update'}
        </Button>
      )}
      <Button
        variant="danger"
        disabled={!info || busy}
        onClick={() => run(deleteLocalData, 'Could not delete local data.')}
      >
        Delete local data
      </Button>
    </SettingCard>
  );
}

function versionLine({ version, environment, releaseChannel }: AppInfo): string {
  const labels = [...new Set([environment, releaseChannel])].map((label) => label.replaceAll('_', ' '));
  return [`${BRAND_NAME} ${version}`, ...labels].join(' · ');
}

function confirmDeletion(isAccountLocal = false) {
  return askPerson({
    title: `Delete all local ${BRAND_NAME} data?`,
    detail: `This removes browser sessions, recent tasks, automations, approvals, imported bookmarks, and saved credentials from this device, and with them your uploaded documents, meeting notes, and all files that ${BRAND_NAME} has made in its workspace. It also permanently deletes your ${BRAND_NAME} account${isAccountLocal ? '' : ' online'}. ${BRAND_NAME} will restart signed out.`,
    confirmLabel: 'Delete and restart',
    tone: 'danger',
  });
}

/**
 * Asks before the data is deleted though the account could not be. The device's credential is the only way to that, and
 * goes with the data.
 */
function confirmLeavingAccount() {
  return askPerson({
    title: 'Your account could not be deleted',
    detail:
      'You can try again later, or delete only the data on this device. Your account then stays online.',
    confirmLabel: 'Delete local data anyway',
    tone: 'danger',
  });
}
