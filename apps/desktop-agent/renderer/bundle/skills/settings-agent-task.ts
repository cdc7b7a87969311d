import type { AgentBrief, TaskExecution } from '#shared/turns/execution.ts';
import type { GuidingAgentTask } from '../../contracts/skills/settings-agents.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';

type Execution = Partial<TaskExecution>;

/** An answer of a settings agent, in the form of the runtime's results. */
export function settingsAgentResult(assistantMessage: string, execution: Execution, ok = true): TaskResult {
  return {
    ok,
    mode: 'agent_turn',
    status: ok ? 'completed' : 'blocked',
    assistantMessage,
    execution: { ...execution, ok, presentation: 'conversation' },
  };
}

interface Guidance {
  readonly action: 'form_assistance' | 'writing_assistant';
  /** Chooses the settings that stand beside the conversation. */
  readonly panel: Pick<AgentBrief, 'formAssistance' | 'writingAgent'>;
  readonly text: string;
}

/** The task of an agent whose every answer is the same guidance. */
export function createGuidingAgentTask({ action, panel, text }: Guidance): GuidingAgentTask {
  const turn = ({ agentId, agentName, agentBrief }: Execution) =>
    settingsAgentResult(text, { action, agentId, agentName, agentBrief });
  return {
    turn: (execution) => turn(execution ?? {}),
    init:
      ({ startNewTask }) =>
      ({ id, name, description = '', facts = [] }, taskId) => {
        const brief = { title: name, description, capabilities: [], facts };
        const agentBrief = { agentName: name, ...panel, presentation: 'settings' as const, brief };
        const execute = async () => turn({ agentId: id, agentName: name, agentBrief });
        return startNewTask(name, '', { taskId, agentBrief, execute });
      },
  };
}
