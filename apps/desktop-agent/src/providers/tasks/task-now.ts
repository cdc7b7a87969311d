// What a task is about now: all that the user has said of it, and what the planner makes of that.

import type { PlannedGoal, PlannedTask } from '#shared/turns/plan.ts';
import { wordsSince } from '../../planner/retained-task.ts';
import type { ProviderTurn } from './types.ts';

/**
 * The task as the planner is told it now. Once its app has begun, that is the first words and all since: "The second
 * one" says nothing.
 */
export function asItIsNow(turn: ProviderTurn): ProviderTurn {
  const { task, goal } = turn.planned;
  if (!task?.originalCommand && !task?.providerSequence) return turn;
  const saidSince = wordsSince(task, turn.userRequest || turn.message);
  return {
    ...turn,
    message: task.originalCommand || task.description || turn.message,
    userRequest: saidSince.join('\n\n'),
    planned: {
      ...turn.planned,
      task: { ...task, saidSince },
      goal: task.providerSequence ? goalNow(task, goal) : goal,
    },
  };
}

/**
 * What the task is for now. An answer such as "20 stamps" is planned without the other things that were asked
 * for, and perhaps without saying that it is for a change.
 */
function goalNow({ providerGoal: before, service }: PlannedTask, goal?: PlannedGoal | null): PlannedGoal {
  const said = Object.entries(goal ?? {}).filter(([, value]) => (value ?? '') !== '');
  const effects = [goal?.effect, before?.effect];
  return {
    ...before,
    ...Object.fromEntries(said),
    outcome: outcomeNow(before?.outcome ?? '', goal?.outcome ?? ''),
    service: goal?.service || service || before?.service,
    effect: ['state_change', 'write', 'read'].find((effect) => effects.includes(effect)) ?? goal?.effect,
  };
}

function outcomeNow(before: string, now: string): string {
  if (before.includes(now)) return before;
  return now.includes(before) ? now : `${before}\n\n${now}`;
}
