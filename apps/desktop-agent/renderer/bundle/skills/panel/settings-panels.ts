import type { ComponentChildren, ComponentType } from 'preact';
import type { SettingsPanelName } from '../../../contracts/skills/agent-preferences.ts';

type SettingsPanel = ComponentType<{
  /** Draws the agent's name and description with one control in their row. */
  readonly renderHeader: (control: ComponentChildren) => ComponentChildren;
}>;

const NAMES: readonly SettingsPanelName[] = ['cookieControls', 'formAssistance', 'writingAgent'];

const panels = new Map<SettingsPanelName, SettingsPanel>();

/** An area calls this when it starts, and the agent's page shows its settings. */
export function offerSettingsPanel(name: SettingsPanelName, panel: SettingsPanel): void {
  panels.set(name, panel);
}

/** The settings panels that are asked for and that some area has offered. */
export function settingsPanelsOf(asked: Readonly<Partial<Record<SettingsPanelName, boolean>>>) {
  return NAMES.filter((name) => asked[name]).flatMap((name) => {
    const Panel = panels.get(name);
    return Panel ? [{ name, Panel }] : [];
  });
}

export function managesSettings(
  asked: Readonly<Partial<Record<SettingsPanelName, boolean>>> & { readonly presentation?: string },
): boolean {
  return asked.presentation === 'settings' || NAMES.some((name) => asked[name]);
}
