import type { AgentsFeatures } from './features/agents-features.ts';
import type { AskPanelFeatures } from './features/ask-panel-features.ts';
import type { BrowserWorkspaceFeatures } from './features/browser-workspace-features.ts';
import type { ComposerFeatures } from './features/composer-features.ts';
import type { ConnectionsFeatures } from './features/connections-features.ts';
import type { ConversationFeatures } from './features/conversation-features.ts';
import type { HomeFeatures } from './features/home-features.ts';
import type { OnboardingFeatures } from './features/onboarding-features.ts';
import type { SettingsFeatures } from './features/settings-features.ts';
import type { ShellFeatures } from './features/shell-features.ts';
import type { TaskExecutionFeatures } from './features/task-execution-features.ts';
import type { VoiceFeatures } from './features/voice-features.ts';
import type { WorkflowsFeatures } from './features/workflows-features.ts';

/**
 * Every feature the component bundle registers, by name. Components and page controller meet here and
 * nowhere else. An area completes a feature by giving it an interface in a file of its own beside its
 * area's list, and naming that interface in the list.
 */
export interface RendererFeatures
  extends ShellFeatures,
    ConversationFeatures,
    ComposerFeatures,
    TaskExecutionFeatures,
    HomeFeatures,
    BrowserWorkspaceFeatures,
    AskPanelFeatures,
    ConnectionsFeatures,
    WorkflowsFeatures,
    AgentsFeatures,
    VoiceFeatures,
    OnboardingFeatures,
    SettingsFeatures {}

export type FeatureName = keyof RendererFeatures;
