import { AudioLines, Mic } from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { Done } from '#shared/contracts/area-contract.ts';
import type { VoiceSwitch } from '#shared/voice/contract.ts';
import { AgentEnabledControl } from '../../core/controls/agent-enabled-control.tsx';
import { Button } from '../../core/controls/button.tsx';
import { failed, pending, SettingCard, type Status, useReadOnFocus } from './setting-card.tsx';

const TONES: { readonly [Name in VoiceSwitch['status']]?: Status['tone'] } = {
  ready: 'success',
  listening: 'success',
  starting: 'pending',
  restarting: 'pending',
  activating: 'pending',
  permission_required: 'error',
  restart_required: 'error',
  error: 'error',
};

/** A switch of the host that takes a while to follow, and tells how it stands by itself. */
function useVoiceSwitch<State extends VoiceSwitch>(
  name: string,
  host: {
    readonly read?: () => Promise<State>;
    readonly write?: (enabled: boolean) => Promise<State & Done>;
    readonly follow?: (listener: (state: State) => void) => () => void;
  },
) {
  const [state, setState] = useState<State | null>(null);
  const [notice, setNotice] = useState<Status | null>(null);
  const [saving, setSaving] = useState(false);

  function show(next: State): void {
    setState(next);
    setNotice(null);
  }

  async function save(enabled: boolean, meanwhile: string): Promise<void> {
    setSaving(true);
    setNotice(pending(meanwhile));
    const answer = await host.write?.(enabled).catch(() => null);
    if (answer?.ok) show(answer);
    else setNotice(failed(`Could not save ${name} preference.`));
    setSaving(false);
  }

  function status(starting: string, off: string): Status | null {
    if (notice || !state) return notice;
    return { text: state.message || (state.enabled ? starting : off), tone: TONES[state.status] };
  }

  useReadOnFocus(() =>
    host.read?.().then(show, () => setNotice(failed(`Could not load ${name} preference`))),
  );
  useEffect(() => host.follow?.(show), []);
  const isAvailable = state?.available === true;
  const control = { enabled: isAvailable && state.enabled, disabled: saving || !isAvailable };
  /** Whether the system can't do it at all, so that there is nothing to choose. */
  const isAbsent = state?.available === false && state.status === 'off';
  return { state, isAbsent, control, save, status, setNotice };
}

export function DictationCard() {
  const host = window.orvanBrowser;
  const { state, isAbsent, control, save, status, setNotice } = useVoiceSwitch('dictation', {
    read: host?.getDictationSettings,
    write: host?.setDictationEnabled,
    follow: host?.onDictationStatus,
  });
  if (isAbsent || !host?.getDictationSettings) return null;

  function openAccessibility(): void {
    setNotice(pending(`Enable ${BRAND_NAME} in Accessibility, then return here`));
    void host?.openDictationAccessibilitySettings?.();
  }

  function restart(): void {
    setNotice(pending(`Restarting ${BRAND_NAME}…`));
    void host?.restartForDictationPermission?.();
  }

  return (
    <SettingCard
      id="voice-settings"
      icon={Mic}
      category="Voice"
      title="Cross-app dictation"
      text="Use Fn Space to dictate into the active text field. Turn this off if you prefer another dictation tool."
      status={status(`Starting ${state?.shortcut || 'Fn Space'}…`, 'Dictation is off')}
    >
      {state?.recoveryAction === 'open_accessibility' && (
        <Button onClick={openAccessibility}>Open Accessibility</Button>
      )}
      {state?.recoveryAction === 'restart' && <Button onClick={restart}>Restart {BRAND_NAME}</Button>}
      <AgentEnabledControl
        label="Cross-app dictation"
        {...control}
        onChange={(enabled) => save(enabled, 'Saving…')}
      />
    </SettingCard>
  );
}

export function WakeWordCard() {
  const host = window.orvanBrowser;
  const { isAbsent, control, save, status } = useVoiceSwitch('wake-word', {
    read: host?.getWakeWordSettings,
    write: host?.setWakeWordEnabled,
    follow: host?.onWakeWordStatus,
  });
  if (isAbsent || !host?.getWakeWordSettings) return null;
  const starting = 'Starting local listener…';
  return (
    <SettingCard
      icon={AudioLines}
      category="Voice"
      title="Wake phrases"
      text={`Say “Hey Orvan” or “Hey ${BRAND_NAME}” to start Ask ${BRAND_NAME}. Detection runs on this device; ambient audio is never stored or uploaded.`}
      status={status(starting, 'Wake word is off')}
    >
      <AgentEnabledControl
        label="Wake phrase activation"
        {...control}
        onChange={(enabled) => save(enabled, enabled ? starting : 'Turning off…')}
      />
    </SettingCard>
  );
}
