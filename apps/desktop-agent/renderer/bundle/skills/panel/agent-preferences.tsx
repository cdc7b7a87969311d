import { isRecord, textOf } from '#shared/checks.ts';
import type {
  AgentPreferencesFeature,
  PanelDescriptor,
} from '../../../contracts/skills/agent-preferences.ts';
import { mountStore } from '../../core/mount.tsx';
import { AgentPanelView, type SettingsConversation } from './panel-view.tsx';
import { managesSettings, settingsPanelsOf } from './settings-panels.ts';

const PLACE = 'agent-preferences';

/** The panel beside a task's conversation. It shows what it was told last. */
export function createAgentPreferences(): AgentPreferencesFeature {
  const place = document.getElementById(PLACE);
  let conversation: SettingsConversation | null = null;
  let onConversationChange = () => {};

  const shown = mountStore<{ readonly panel: PanelDescriptor | null }>(PLACE, { panel: null }, ({ panel }) =>
    panel ? <AgentPanelView key={identityOf(panel)} panel={panel} onConversation={takeConversation} /> : null,
  );

  function show(panel: PanelDescriptor | null): void {
    place?.classList.toggle('is-agent-details-mount', panel !== null);
    // Without its settings there would be nothing in place of the conversation.
    place?.classList.toggle('is-settings', panel !== null && settingsPanelsOf(panel).length > 0);
    shown.patch({ panel });
  }

  function change(fields: Partial<PanelDescriptor>): void {
    const { panel } = shown.snapshot();
    if (panel) show({ ...panel, ...fields });
  }

  function takeConversation(offered: SettingsConversation): () => void {
    conversation = offered;
    onConversationChange();
    return () => {
      if (conversation !== offered) return;
      conversation = null;
      onConversationChange();
    };
  }

  return {
    render: (panel) => show(isRecord(panel) ? (panel as PanelDescriptor) : null),
    clear(agentName) {
      if (!agentName || shown.snapshot().panel?.agentName === agentName) show(null);
    },
    setDisabled: (disabled) => change({ disabled }),
    setStatus: (status, { busy } = {}) => change({ status, ...(busy !== undefined && { disabled: busy }) }),
    configureConversation(onChange) {
      onConversationChange = onChange;
    },
    conversationAvailable: () => conversation !== null,
    toggleConversation() {
      conversation?.toggle();
      return conversation !== null;
    },
  };
}

/** What tells one panel from the next. With the same one, whatever the user is doing in it goes on. */
function identityOf(panel: PanelDescriptor): string {
  const { agentName, taskId, brief, fields, builder, presentation, settingsConversation } = panel;
  const { cookieControls, formAssistance, writingAgent } = panel;
  return JSON.stringify([
    textOf(agentName),
    // A value that changes meanwhile must not take away what the user is writing.
    fields && !managesSettings(panel) ? [taskId, ...fields.map(({ id }) => id)] : brief,
    builder?.draft.id,
    [cookieControls, formAssistance, writingAgent, presentation, settingsConversation],
  ]);
}
