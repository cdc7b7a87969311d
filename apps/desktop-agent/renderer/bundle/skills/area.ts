import type { SkillsContract } from '../../contracts/skills/contract.ts';
import { type BundleArea, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { surfaceState } from '../core/surface-state.ts';
import { createCatalogLoader } from './agents/agent-catalog.ts';
import { AgentsPanel } from './agents/agents-panel.tsx';
import { createPersonalAgents } from './agents/personal-agents.ts';
import { createAgentBuilderPage } from './builder/agent-builder-page.tsx';
import { createAgentDocument } from './documents/agent-document.ts';
import { createSharedAgentReview } from './documents/shared-agent-review.ts';
import { createAgentPreferences } from './panel/agent-preferences.tsx';
import { createSettingsAsk } from './panel/settings-ask.ts';

export const skillsArea: BundleArea<SkillsContract> = {
  features: {
    agents: () => surfaceState('agents'),
    agentBuilderPage: createAgentBuilderPage,
    agentCatalog: () => ({ createCatalogLoader }),
    agentDocument: createAgentDocument,
    agentPreferences: createAgentPreferences,
    personalAgents: createPersonalAgents,
    settingsAsk: createSettingsAsk,
    sharedAgentReview: createSharedAgentReview,
  },
  islands: { 'agents-panel': whenFirstShown(AgentsPanel, () => useIsShown('agents', 'agents-panel')) },
};
