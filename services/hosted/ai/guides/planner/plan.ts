// The plan that a model writes.
import { listOf, textOf } from '#shared/checks.ts';
import { MAX_TASK_PLAN_STEPS } from '#shared/tasks/task-plan.ts';
import { ACTION_GUIDES, ANSWER, BROWSE, type Effect, type GuidedAction } from '../actions.ts';
import { onlyReads } from '../claims.ts';
import {
  choice,
  choiceAmong,
  details,
  type Form,
  flag,
  list,
  record,
  remark,
  text,
  told,
  type Written,
  withSynonyms,
} from '../form.ts';
import type { StepInput } from '../step-inputs.ts';
import { appTools, namesConnectedApp } from './connected-apps.ts';
import { type Facts, mayAnswer } from './facts.ts';
import { hasRest, isOneOfSeveral, waitingList } from './waiting.ts';

/** What the model wrote, and what it stands by. */
export type Plan = Written<ReturnType<typeof planForm>> & StoodBy;

/**
 * What the model has been asked about and stands by, so that it isn't asked again. No form has these: they are set on what
 * counts when the model gives the same once more.
 */
type StoodBy = {
  /** One step of a longer task, which then changes the one that waits. */
  readonly keepsRest?: boolean;
  /** A service that is none of the connected apps. */
  readonly namesSite?: boolean;
  /** What waits is no longer for one of those who were to get it, or nothing is to be done for one whom the person names. */
  readonly dropsPeople?: boolean;
  /** Words alone where the person agrees to what waits. */
  readonly keepsWaiting?: boolean;
  /** Words about what nobody has looked at. */
  readonly looksNowhere?: boolean;
  /** Words alone for what may be an order to a connected app. */
  readonly keepsWords?: boolean;
  /** Nothing here can tell what the person wants to know. */
  readonly standsByRefusal?: boolean;
  /** A text that seems to lack something. */
  readonly keepsText?: boolean;
  /** A detail that its action doesn't have. */
  readonly keepsDetails?: boolean;
  /** One more meeting beside one that was sent. */
  readonly isSecondMeeting?: boolean;
  /** Whatever it says on whether the steps take the place of what waits. */
  readonly isSettled?: boolean;
  /** Asked that, it didn't say. */
  readonly isGuessed?: boolean;
};

export type Step = NonNullable<Plan['steps']>[number];

/** The form of a plan, with only the members that can apply to this turn. */
export function planForm(actions: readonly GuidedAction[], facts: Facts) {
  const open = actions.filter((action) => ACTION_GUIDES.get(action)?.effect === 'depends');
  const step = record({
    'id?': told(remark, 'A short name, when a later step needs this one.'),
    action: withSynonyms(
      choiceAmong('one of the actions', actions),
      actions.includes(BROWSE) ? { [BROWSE]: appTools(facts).map(({ tool }) => tool) } : {},
    ),
    'input?': told(
      details as Form<StepInput>,
      '"$steps.ID.output.message" in it stands for the text that step ID gave.',
    ),
    'needs?': told(list(remark), 'Ids of earlier steps whose results this one works with.'),
    'service?': told(
      remark,
      'The website or app that the person names for it. Of mcpConnections, the label.',
    ),
    ...(open.length > 0 && {
      'changes?': told(
        flag,
        `For ${open.join(', ')}: true when it fills in, chooses, adds, sends, buys, deletes or saves something, also when it is not to be sent yet, and when the person says to go ahead with what you were only allowed to read. Otherwise it may only read.`,
      ),
    }),
  });
  // Servers that enforce the form have it written in this order, and what comes first is written most readily.
  return record({
    'steps?': told(list(step, MAX_TASK_PLAN_STEPS), 'In the order in which they are done.'),
    ...(mayAnswer(facts) && {
      'answer?': told(text, 'The whole answer, in at most 300 characters. Never with steps.'),
    }),
    'question?': told(remark, 'What you must know first. Give the step too, with the input that you have.'),
    'cannot?': told(remark, 'Why it cannot be done, said to the person.'),
    'requires_private_data?': told(
      flag,
      "It needs something from the person's mail, calendar or other accounts.",
    ),
    'workflow_required?': told(flag, 'The same is to be done in connected apps for each of several things.'),
    ...(isOneOfSeveral(facts) && {
      'replaces?': told(list(waitingId(facts)), 'Ids in waiting of what these steps take the place of.'),
      'refuses?': told(list(waitingId(facts)), 'Ids in waiting of what the person no longer wants.'),
    }),
    ...(Boolean(facts.pendingTask) &&
      !isOneOfSeveral(facts) && {
        'relationship?': told(
          choice('continue_pending', 'related_request', 'new_task'),
          '"related_request" is a side request, after which pendingTask goes on waiting.',
        ),
        'refuses_pending?': told(flag, 'The person no longer wants pendingTask: it is given up for good.'),
      }),
    ...(waitingList(facts).some(hasRest) && {
      'drops_rest?': told(
        flag,
        'For a taskPlan that waits: the person no longer wants those of its steps that are not in steps.',
      ),
    }),
    ...(listOf(facts.savedWorkflows).length > 0 && {
      'saved_workflow_id?': told(
        remark,
        'One of savedWorkflows that does exactly this. It can only repeat the words and values of its recording: leave it out when the person gives others, and let the steps begin at its domain. What else was entered in it is not shown to you: ask for what neither its name nor the message says. Give the steps all the same.',
      ),
    }),
  });
}

const waitingId = (facts: Facts) =>
  choiceAmong(
    'an id in waiting',
    waitingList(facts).map(({ waitingId }) => textOf(waitingId)),
  );

/** Whether the steps only write something for the person. */
export const isWords = (steps: readonly Step[]) => steps.every(({ action }) => action === ANSWER);

/** The effect of a step. What the model doesn't declare a change may only read. */
export function effectOf({ action, changes, input }: Step): Effect {
  const effect = ACTION_GUIDES.get(action)?.effect ?? 'depends';
  if (effect !== 'depends') return effect;
  // Whatever sends something changes something, also when the model says only the one.
  return changes || input?.changes === true || input?.sends === true ? 'state_change' : 'read';
}

/** The effect of several steps: that of the one that does most. */
export function strongestEffect(steps: readonly Step[]): Effect {
  const effects = steps.map(effectOf);
  return (['state_change', 'read', 'navigate'] as const).find((effect) => effects.includes(effect)) ?? 'none';
}

/**
 * Whether a step may change something. In a connected app, work that may only read is not even shown the
 * tools that do.
 */
export function mayChange(step: Step, facts: Facts): boolean {
  const { action, changes, input } = step;
  const isOpen = (action === BROWSE && namesConnectedApp(step, facts)) || action === 'dynamic_api';
  // Who puts a task on a list sends nothing, and changes the list all the same.
  const isTold = changes !== undefined || input?.changes !== undefined || input?.sends === true;
  return isOpen && !isTold && !onlyReads(textOf(input?.description) || textOf(facts.message));
}
