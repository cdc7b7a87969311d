import type { SkillsContract } from '../../contracts/skills/contract.ts';
import { type BundleArea, stub } from '../core/bundle-area.tsx';

export const skillsArea: BundleArea<SkillsContract> = {
  features: {
    agents: stub,
    agentBuilderPage: stub,
    agentCatalog: stub,
    agentComposer: stub,
    agentDocument: stub,
    agentPreferences: stub,
    personalAgents: stub,
    sharedAgentReview: stub,
  },
};
