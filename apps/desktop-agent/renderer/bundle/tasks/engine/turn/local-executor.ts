/*
 * Chooses, from the execution a task carries, the page agent that answers its next message, and
 * wraps it as a function that takes only a signal and a context. Undefined means that no page
 * agent takes the message.
 */
import { textOf } from '#shared/checks.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { LocalAgentOperations } from '../../../../contracts/tasks/operations.ts';
import type { TaskResult, TaskTurnOptions } from '../../../../contracts/tasks/task-turn.ts';

type Executor = NonNullable<TaskTurnOptions['execute']>;

/** The agent that a task is talking to answers itself; for all other tasks the runtime does. */
export function localExecutor(
  execution: TaskResult['execution'],
  message: string,
  agents: LocalAgentOperations,
): Executor | undefined {
  if (!execution) return undefined;
  const { jobSearch } = agents;
  // Job search state wins over the action. Without a jobSearch agent the choice falls through to
  // the action.
  if (execution.jobSearchState && jobSearch) {
    const state = execution.jobSearchState;
    return (signal, context) => jobSearch({ state, message }, signal, context);
  }
  return BY_ACTION[actionFrom(execution.action)]?.(execution, message, agents);
}

/** Whether the task talks to such an agent. */
export function isAnsweredByPage(execution: TaskResult['execution']): boolean {
  // Looks at the execution alone, not at which agents are there, so it can be true where
  // localExecutor returns undefined.
  return Boolean(execution?.jobSearchState) || Object.hasOwn(BY_ACTION, actionFrom(execution?.action));
}

/**
 * An entry returns undefined when its agent is absent. What the agent will be given, such as
 * draftId, is read when the executor is made, not when it runs.
 */
const BY_ACTION: {
  readonly [Action in ActionName]?: (
    execution: NonNullable<TaskResult['execution']>,
    message: string,
    agents: LocalAgentOperations,
  ) => Executor | undefined;
} = {
  form_assistance: (execution, _message, { formAssistance }) =>
    formAssistance && ((signal, context) => formAssistance({ execution }, signal, context)),
  writing_assistant: (execution, _message, { writing }) =>
    writing && ((signal, context) => writing({ execution }, signal, context)),
  cookie_controls: (_execution, message, { cookieControls }) =>
    cookieControls && ((signal, context) => cookieControls({ message }, signal, context)),
  personal_agent_builder: ({ personalAgentDraftId }, message, { personalAgentDraft }) => {
    const draftId = textOf(personalAgentDraftId);
    return (
      personalAgentDraft && ((signal, context) => personalAgentDraft({ message, draftId }, signal, context))
    );
  },
};
