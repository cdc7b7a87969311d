import { Bug, Clock, FlaskConical, ShieldCheck } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { type PermissionSettings, RETENTION_DAYS } from '#shared/turns/permissions.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { AgentEnabledControl } from '../../core/controls/agent-enabled-control.tsx';
import { Button } from '../../core/controls/button.tsx';
import { Select } from '../../core/controls/select.tsx';
import { askPerson } from '../ask-person.ts';
import { failed, NOTHING_YET, pending, SettingCard, type Status, succeeded } from './setting-card.tsx';

// The host answers these switches at once, so each card draws what is stored and keeps no copy.

export function BetaFeaturesCard() {
  const host = window.orvanBrowser;
  const [status, setStatus] = useState<Status | null>(null);

  function save(enabled: boolean): void {
    const saved = host?.setUiPreference?.('betaFeaturesEnabled', String(enabled));
    setStatus(saved ? { text: '' } : failed('Could not save Beta Features setting.'));
    if (saved) sendPageEvent('beta-features-changed');
  }

  return (
    <SettingCard
      icon={FlaskConical}
      category="Early access"
      title="Beta Features"
      text="Enable Google Workspace connections for Gmail, Drive, Calendar, and Sheets. You can turn this off at any time."
      status={status}
    >
      <AgentEnabledControl
        label="Beta Features"
        enabled={host?.getUiPreference?.('betaFeaturesEnabled') !== 'false'}
        onChange={save}
      />
    </SettingCard>
  );
}

export function DiagnosticsCard() {
  const host = window.orvanBrowser;
  const [status, setStatus] = useState<Status | null>(null);
  const enabled = host?.getDiagnosticsEnabled?.() ?? null;
  if (enabled === null) return null;

  function save(chosen: boolean): void {
    const saved = host?.setDiagnosticsEnabled?.(chosen);
    setStatus(
      saved
        ? succeeded(`Saved. Restart ${BRAND_NAME} to apply.`)
        : failed('Could not save diagnostics preference.'),
    );
  }

  return (
    <SettingCard
      icon={Bug}
      category="Privacy"
      title="Crash diagnostics"
      text="Optionally send scrubbed main-app crash details. Signed-in websites, page URLs, content, breadcrumbs, email, and local paths are excluded. Changes apply after restart."
      status={status ?? NOTHING_YET}
    >
      <AgentEnabledControl
        label="Crash diagnostics sharing"
        onLabel={status ? 'On after restart' : 'On'}
        enabled={enabled}
        onChange={save}
      />
    </SettingCard>
  );
}

export function BrowsingTimeCard() {
  const host = window.orvanBrowser;
  const [status, setStatus] = useState(NOTHING_YET);
  if (!host?.getBrowsingActivityEnabled) return null;
  const enabled = host.getBrowsingActivityEnabled();
  const isUnavailable = enabled === null;

  function save(chosen: boolean): void {
    const done = chosen ? 'Browsing time is on.' : 'Browsing time is off. Nothing new will be counted.';
    const saved = host?.setBrowsingActivityEnabled?.(chosen);
    setStatus(saved ? succeeded(done) : failed('Could not save browsing time preference.'));
  }

  async function clear(): Promise<void> {
    const confirmed = await askPerson({
      title: 'Clear browsing time?',
      detail: 'This permanently removes all saved browsing time on this device.',
      confirmLabel: 'Clear browsing time',
      tone: 'danger',
    });
    if (!confirmed) return;
    const answer = await host?.clearBrowsingActivity?.().catch(() => null);
    setStatus(answer?.ok ? succeeded('Browsing time cleared.') : failed('Could not clear browsing time.'));
  }

  return (
    <SettingCard
      icon={Clock}
      category="Privacy"
      title="Browsing time"
      text="Counts active time per site on this device. Only site names and totals are saved, never page addresses or content."
      status={isUnavailable ? failed("Browsing time settings aren't available right now.") : status}
    >
      <Button disabled={isUnavailable} onClick={clear}>
        Clear browsing time
      </Button>
      <AgentEnabledControl
        label="Browsing time tracking"
        enabled={enabled !== false}
        disabled={isUnavailable}
        onChange={save}
      />
    </SettingCard>
  );
}

type RetentionDays = PermissionSettings['retentionDays'];

const RETENTION_LABELS = { 1: '1 day', 30: '30 days', 90: '90 days', 365: '1 year' };

export function ApprovalDurationCard() {
  const [days, setDays] = useState<RetentionDays>(365);
  const [status, setStatus] = useState(pending(NOTHING_YET.text));

  useEffect(() => {
    window.OrvanApi.json('/api/permissions').then(
      ({ settings }) => {
        setDays(settings.retentionDays);
        setStatus(NOTHING_YET);
      },
      () => setStatus(failed('Could not load approval duration')),
    );
  }, []);

  async function save(retentionDays: RetentionDays): Promise<void> {
    setDays(retentionDays);
    setStatus(pending('Saving...'));
    try {
      await window.OrvanApi.json('/api/permissions/settings', { method: 'POST', body: { retentionDays } });
      setStatus(succeeded('Saved'));
    } catch (error) {
      setDays(days);
      setStatus(failed(errorMessage(error) || 'Could not save approval duration.'));
    }
  }

  return (
    <SettingCard
      icon={ShieldCheck}
      category="Safety"
      title="Approval duration"
      text={`Choose how long ${BRAND_NAME} may read your other browsers’ bookmarks and history again without asking. Changes are approved one by one.`}
      status={status}
    >
      <Select
        aria-label="Approval duration"
        value={days}
        disabled={status.tone === 'pending'}
        onChange={(event) => save(RETENTION_DAYS[event.currentTarget.selectedIndex] ?? days)}
      >
        {RETENTION_DAYS.map((option) => (
          <option key={option} value={option}>
            {RETENTION_LABELS[option]}
          </option>
        ))}
      </Select>
    </SettingCard>
  );
}
