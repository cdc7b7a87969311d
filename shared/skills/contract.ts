import type { AreaContract } from '../contracts/area-contract.ts';
import type { AgentBrief } from '../turns/execution.ts';

export interface SkillsContract extends AreaContract {
  execution: {
    agentId?: string;
    /** Set when a personal agent answered. */
    agentName?: string;
    personalAgentId?: string | null;
    personalAgentDraftId?: string | null;
    personalAgentRevision?: number;
    agentBrief?: AgentBrief;
  };
}
