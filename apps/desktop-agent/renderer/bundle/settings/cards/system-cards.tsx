import { Bell, Globe, Power } from 'lucide-preact';
import { useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { DefaultBrowserRewardsSnapshot, LaunchAtLoginStatus } from '#shared/installation/contract.ts';
import { AgentEnabledControl } from '../../core/controls/agent-enabled-control.tsx';
import { Button } from '../../core/controls/button.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { defaultBrowserRewards } from '../../installation/contract.ts';
import { NOTHING_YET, SettingCard, useReadOnFocus } from './setting-card.tsx';

export function DefaultBrowserSetting() {
  const rewards = useObservableStore(defaultBrowserRewards);
  useReadOnFocus(() => defaultBrowserRewards.refresh());
  if (!window.orvanBrowser?.getDefaultBrowserRewards) return null;

  const { native, busy, error, actionMessage } = rewards;
  const isDefault = native?.isDefault === true;
  const action = isDefault ? 'Default browser' : `Make ${BRAND_NAME} default`;
  return (
    <SettingCard
      icon={Globe}
      category="Browser"
      title="Default browser"
      text={`Open links from email and other apps in ${BRAND_NAME}.`}
      status={{
        text: actionMessage || native?.message || error || 'Checking your default browser…',
        tone: isDefault ? 'success' : undefined,
      }}
      below={rewards.policy?.enabled && <DefaultBrowserRewardDetails {...rewards} />}
    >
      <Button
        variant="primary"
        disabled={busy || !native?.available || (isDefault && !error)}
        onClick={() => void defaultBrowserRewards.makeDefault()}
      >
        {busy ? 'Checking…' : action}
      </Button>
    </SettingCard>
  );
}

function DefaultBrowserRewardDetails({ policy, allowance }: DefaultBrowserRewardsSnapshot) {
  const { standardCredits, defaultCredits } = allowance ?? {};
  return (
    <>
      <p>
        {allowance?.eligible
          ? `Your monthly free allowance is now ${allowance.recurringCredits ?? allowance.currentCredits} AI credits`
          : `Get ${policy?.increaseCredits} extra free AI credits every month when ${BRAND_NAME} is your default browser.`}
      </p>
      <details>
        <summary>Monthly allowance details</summary>
        <ul>
          {standardCredits !== undefined && defaultCredits !== undefined && (
            <li>{`Your free monthly allowance increases from ${standardCredits} to ${defaultCredits} AI credits.`}</li>
          )}
          <li>Your purchased credits stay unchanged.</li>
          <li>Your free credit allowance resets monthly.</li>
          <li>If you switch browsers, your free monthly allowance returns to the standard amount.</li>
        </ul>
      </details>
    </>
  );
}

export function NotificationsCard() {
  const host: { platform?: string; openBrowserNotificationSettings?: () => unknown } | undefined =
    window.orvanBrowser;
  const system = { darwin: 'macOS', win32: 'Windows' }[host?.platform ?? ''];
  if (!system || !host?.openBrowserNotificationSettings) return null;
  return (
    <SettingCard
      icon={Bell}
      category="System"
      title="Desktop notifications"
      text={`Manage whether ${BRAND_NAME} can show notifications on this device. Website permissions are managed from each site's address bar.`}
    >
      <Button
        onClick={() => host.openBrowserNotificationSettings?.()}
      >{`Open ${system} notification settings`}</Button>
    </SettingCard>
  );
}

const NOT_CHECKED: LaunchAtLoginStatus = {
  available: true,
  enabled: false,
  error: true,
  message: 'Could not check launch at login. Try again.',
};

export function LaunchAtLoginSetting() {
  const host = window.orvanBrowser;
  /** Null while the system is being asked. */
  const [status, setStatus] = useState<LaunchAtLoginStatus | null>(null);
  const [requests] = useState(createEpoch);
  const isChanging = useRef(false);
  const read = async () => (await host?.getLaunchAtLogin?.().catch(() => null)) ?? NOT_CHECKED;

  async function show(answer: Promise<LaunchAtLoginStatus | undefined>): Promise<void> {
    const isLatest = requests.begin();
    setStatus(null);
    const next = await answer;
    if (isLatest()) setStatus(next ?? NOT_CHECKED);
  }

  async function change(enabled: boolean) {
    const message = 'Could not change launch at login. Try again.';
    isChanging.current = true;
    return host
      ?.setLaunchAtLogin?.(enabled)
      .catch(async () => ({ ...(await read()), ok: false, message }))
      .finally(() => (isChanging.current = false));
  }

  // The answer to a change says more than what is read meanwhile.
  useReadOnFocus(() => isChanging.current || show(read()));
  if (!host?.getLaunchAtLogin) return null;
  return (
    <SettingCard
      icon={Power}
      category="System"
      title="Launch at login"
      text={`Open ${BRAND_NAME} automatically when you sign in to your computer.`}
      status={{ text: status ? status.message || NOTHING_YET.text : 'Checking…' }}
    >
      {(status?.error || status?.pending || status?.ok === false) && (
        <Button onClick={() => show(read())}>Try again</Button>
      )}
      <AgentEnabledControl
        label={`Launch ${BRAND_NAME} at login`}
        enabled={status?.enabled === true}
        disabled={!status?.available || status.error}
        onChange={(enabled) => show(change(enabled))}
      />
    </SettingCard>
  );
}
