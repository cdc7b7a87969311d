import type { JobSearchTiming } from '#shared/jobs/job-search-controls.ts';
import type { AgentProfile, PersonalAgentDraft } from '#shared/skills/contract.ts';

/** The panel beside a task in which its agent tells of itself and is set up. */
export interface AgentPreferencesFeature {
  /** An `AgentPanel`, or the brief that an execution carries. */
  render(panel: unknown): void;
  /** With a name only that agent's panel. */
  clear(agentName?: string): void;
  setDisabled(isDisabled: boolean): void;
  setStatus(text: string, options?: { readonly busy?: boolean }): void;
  /** Hears that a panel has begun or ceased to offer a conversation about its settings. */
  configureConversation(onChange: () => void): void;
  conversationAvailable(): boolean;
  /** False when no panel offers one. */
  toggleConversation(): boolean;
}

/** What an agent shows there. Whatever an operation fails with is for the user to read. */
export interface AgentPanel {
  readonly agentName: string;
  /** Whose preferences they are. */
  readonly taskId?: string;
  /** Whether what is half-written there outlives the application. */
  readonly keepsDrafts?: boolean;
  readonly brief?: {
    readonly title: string;
    readonly description: string;
    readonly capabilities: readonly string[];
    readonly facts?: readonly string[];
    readonly boundary?: string;
  };
  readonly status?: string;
  readonly fields: readonly AgentPanelField[];
  readonly schedule?: AgentPanelSchedule;
  /** `shown` is the text that the person began from: it may have changed since. */
  onSave(fieldId: string, value: string | readonly string[], shown?: string): Promise<unknown>;
  onAction(actionId: string): Promise<unknown>;
  onResumeUpload?(file: File): Promise<unknown>;
  onSchedule?(choiceId: string, timing?: JobSearchTiming): Promise<unknown>;
}

/** The settings of a built-in agent. Their area offers the component for them. */
export type SettingsPanelName = 'cookieControls' | 'formAssistance' | 'writingAgent';

/** All that a panel may be told. Briefs come with finished turns, and have only some of it. */
export interface PanelDescriptor
  extends Partial<AgentPanel>,
    Readonly<Partial<Record<SettingsPanelName, boolean>>> {
  readonly title?: string;
  readonly disabled?: boolean;
  /** Shows the draft of a personal agent, and nothing else. */
  readonly builder?: { readonly draft: PersonalAgentDraft; readonly onDiscard?: () => Promise<unknown> };
  /** Settings fill the workspace instead of standing beside the conversation. */
  readonly presentation?: string;
  /** Settings can be changed in a conversation, which then stands in the Ask panel. */
  readonly settingsConversation?: boolean;
}

/** The form of an agent that is being built. */
export interface AgentBuilderForm {
  readonly draft: PersonalAgentDraft;
  /** Something is at work that may still change the draft. */
  readonly busy: boolean;
  readonly isSaving?: boolean;
  readonly error: string;
  /** Fields that somebody else has changed since the person began to type there. */
  readonly changedMeanwhile?: readonly string[];
  /** With each key: the fields that were typed into, and what they were `shown` with before. */
  onUpdate(fields: Partial<AgentProfile>, shown: Partial<AgentProfile>): unknown;
  onLeave(): unknown;
  onSave(): Promise<unknown>;
  onPreview(message: string): Promise<unknown>;
  onDiscard?(): Promise<unknown>;
}

export interface AgentPanelField {
  readonly id: string;
  readonly label: string;
  readonly value: string | readonly string[];
  /** Free text unless told. */
  readonly editor?: 'token-list' | 'resume';
  readonly editable?: boolean;
  readonly maxLength?: number;
  readonly maxItems?: number;
  readonly itemMaxLength?: number;
  readonly placeholder?: string;
  readonly emptyLabel?: string;
  /** A text that the agent can do without. */
  readonly canBeEmptied?: boolean;
  readonly action?: PanelChoice;
}

export interface PanelChoice {
  readonly id: string;
  readonly label: string;
}

export interface AgentPanelSchedule {
  readonly status: string;
  readonly timingLabel?: string;
  /** ISO times. */
  readonly nextRunAt?: string | null;
  readonly lastRunAt?: string | null;
  readonly value: JobSearchTiming & { readonly cadence?: string };
  readonly editableTime: boolean;
  readonly choices: readonly PanelChoice[];
  readonly cadenceChoices: readonly PanelChoice[];
  readonly disabled: boolean;
  readonly note?: string;
}
