import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { MAX_TASK_PLAN_STEPS, TASK_PLAN_SCHEMA_VERSION, validateTaskPlan } from '#shared/tasks/task-plan.ts';
import { answeredPlan, type ConversationPlan, conversationPlan } from '../conversation-plan.ts';
import type { OperationQuestion, OperationResult } from '../operation.ts';
import { ACTION_GUIDE } from './actions.ts';
import { anyRecord, choice, type Form, flag, list, record, text, told } from './form.ts';
import type { OperationGuide } from './guide.ts';

/** Plans with the actions that the application offers this time. */
export function planningGuide({ facts }: OperationQuestion): OperationGuide {
  const offered = listOf(membersOf(facts).actionCatalog).map((entry) => textOf(membersOf(entry).action));
  const actions = [...new Set(['direct_answer', 'unsupported', ...offered])];
  return {
    purpose: `${PURPOSE}\n\nActions:\n${actions.map(describe).join('\n')}`,
    form: record({
      status: choice('ready', 'needs_input', 'unsupported'),
      action: choice(...actions),
      'inline_answer?': told(
        text,
        'The whole answer, when action is direct_answer and you know it. Markdown.',
      ),
      'task?': told(anyRecord, 'What the action needs, with the member names given there.'),
      'service?': told(text, 'The website or app that the person names.'),
      effect: told(choice('none', 'navigate', 'read', 'write', 'state_change'), 'What it does to the world.'),
      'outcome?': told(text, 'What the person has in the end, in one sentence.'),
      'relationship?': told(
        choice('new_task', 'continue_pending', 'related_request'),
        'continue_pending when the message answers what pendingTask still needs.',
      ),
      'request_kind?': choice('information', 'private_data', 'external_action', 'chat'),
      'missing_fields?': told(list(text), 'Members of task that only the person can tell.'),
      'assistant_message?': told(text, 'The question about what is missing, or why it cannot be done.'),
      'requires_current_data?': told(flag, 'Only what is true today can answer it.'),
      'requires_private_data?': told(flag, 'It needs something from the accounts of the person.'),
      'saved_workflow_id?': told(text, 'One of savedWorkflows that does exactly this.'),
      'steps?': told(
        list(step(actions), MAX_TASK_PLAN_STEPS),
        'Only when it takes several actions: what each of them does, while action names the main one.',
      ),
    }),
    finish: (written, question) => finishPlan(written, question, actions),
  };
}

const PURPOSE = `Decide what to do with the person's latest message.
Choose exactly one action. Answer at once whatever can be answered from general knowledge or from the
conversation. You cannot look anything up yourself: for current facts such as news, prices or weather choose
sandboxed_browser_steps, with the address of a page that will tell. When the message is about the page that is
open, choose direct_answer and leave inline_answer out; the page is read then.
Anything that sends, buys, deletes or changes something is carried out only after the person approved it: plan
it all the same, and never say that it is done.`;

function step(actions: readonly string[]): Form {
  return record({
    id: told(text, 'A short name.'),
    capability: choice(...actions),
    input: told(anyRecord, 'What the action needs. "$steps.NAME.output" stands for what another step gave.'),
    dependsOn: told(list(text), 'Ids of the steps that have to be done before.'),
    approvalRequired: told(flag, 'It sends, buys, deletes or changes something.'),
    verification: told(text, 'How to tell that it is done.'),
  });
}

function describe(action: string): string {
  return `- ${action}: ${ACTION_GUIDE[action] ?? 'What its name says.'}`;
}

function finishPlan(
  written: JsonRecord,
  { facts }: OperationQuestion,
  actionIds: readonly string[],
): OperationResult {
  const {
    status,
    action,
    task,
    service,
    effect,
    outcome,
    inline_answer: answer,
    steps,
    ...details
  } = written;
  const isCompound = listOf(steps).length > 1;
  if (action === 'direct_answer' && !isCompound && textOf(answer).trim()) {
    return answeredPlan(facts, textOf(answer));
  }
  const plan = { status, action, task, service, effect, outcome, details } as ConversationPlan;
  const goal = textOf(outcome) || textOf(membersOf(facts).message);
  const taskPlan = { schemaVersion: TASK_PLAN_SCHEMA_VERSION, goal, steps };
  // Steps that don't fit together are worth nothing, but the main action still is.
  const isUsable = isCompound && validateTaskPlan(taskPlan, { actionIds }).ok;
  const data = isUsable
    ? conversationPlan({ ...plan, action: 'task_plan', details: { ...details, task_plan: taskPlan } })
    : conversationPlan(plan);
  return { result: { ok: true, data } };
}
