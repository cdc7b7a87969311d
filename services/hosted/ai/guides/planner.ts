import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { answeredPlan, type ConversationPlan, conversationPlan } from '../conversation-plan.ts';
import type { OperationQuestion, OperationResult } from '../operation.ts';
import { ACTION_GUIDE } from './actions.ts';
import { anyRecord, choice, flag, list, record, text, told } from './form.ts';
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
    }),
    finish: finishPlan,
  };
}

const PURPOSE = `Decide what to do with the person's latest message.
Choose exactly one action. Answer at once whatever can be answered from general knowledge or from the
conversation. You cannot look anything up yourself: for current facts such as news, prices or weather choose
sandboxed_browser_steps, with the address of a page that will tell. When the message is about the page that is
open, choose direct_answer and leave inline_answer out; the page is read then.
Anything that sends, buys, deletes or changes something is carried out only after the person approved it: plan
it all the same, and never say that it is done.`;

function describe(action: string): string {
  return `- ${action}: ${ACTION_GUIDE[action] ?? 'What its name says.'}`;
}

function finishPlan(written: JsonRecord, { facts }: OperationQuestion): OperationResult {
  const { status, action, task, service, effect, outcome, inline_answer: answer, ...details } = written;
  if (action === 'direct_answer' && textOf(answer).trim()) return answeredPlan(facts, textOf(answer));
  const plan = { status, action, task, service, effect, outcome, details } as ConversationPlan;
  return { result: { ok: true, data: conversationPlan(plan) } };
}
