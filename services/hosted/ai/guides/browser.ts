import { createHash, randomUUID } from 'node:crypto';

import type { AIOperation } from '#shared/ai/operations.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { OperationQuestion } from '../operation.ts';
import { anyRecord, choice, flag, list, number, record, text, told } from './form.ts';
import { asData, asWritten, type OperationGuide } from './guide.ts';

const effect = choice('read', 'navigate', 'prepare', 'commit', 'blocked');

const EFFECTS = `Effects: read looks, navigate goes somewhere, prepare fills in or selects without sending, commit sends, buys,
publishes, deletes or saves something for others, blocked is not allowed.`;

const nextStep: OperationGuide = {
  purpose: `Choose the next step towards goal on the page in context.snapshot, with one of context.tools. Refer to elements
by the references in the snapshot only. journal tells what was done before; completionFeedback tells why the last
proposal was refused, so don't repeat it.
Say complete as soon as the goal is met: message is then the answer for the person, evidence the words on the page
that prove it, and arguments is {"evidence":[{"criterion":"…","target":"a reference"}]} when
completionEvidenceContract.required is true.
Say blocked when only the person can go on, for example to sign in, and ask in message.
${EFFECTS}`,
  form: record({
    status: choice('action', 'complete', 'blocked'),
    effect,
    'tool?': told(text, 'The name of a tool, for an action.'),
    'arguments?': told(text, 'The arguments as JSON text, by the schema of the tool.'),
    message: told(text, 'What the step is for, the answer, or the question.'),
    'evidence?': text,
    'needs_user_input?': flag,
  }),
  finish: asWritten,
};

const review: OperationGuide = {
  purpose: `Review context.proposal as somebody who guards the person's interests. Allow it only when it serves goal, fits
the page in context.snapshot and does no more than the goal asks. Give it the effect it really has.
For a proposal that says complete, judge from the page and completionEvidence alone whether the goal is met, and set
completed. For a question to the person, set needs_user_input when only the person can answer it.
${EFFECTS}`,
  form: record({
    allowed: flag,
    effect,
    reason: text,
    'replan?': told(flag, 'It needs correcting.'),
    'ready?': told(flag, 'For a commit: everything is filled in for approval.'),
    'completed?': flag,
    'needs_user_input?': flag,
    'input_question?': text,
  }),
  finish(written, { facts }) {
    const { proposal, batchReviewVersion } = membersOf(membersOf(facts).context);
    if (batchReviewVersion !== 1) return { result: written };
    // Says which group of edits was reviewed, so that no other slips in.
    const edits = textOf(membersOf(proposal).arguments);
    return { result: { ...written, batchReview: createHash('sha256').update(edits).digest('hex') } };
  },
};

export function browserDecisionGuide({ facts }: OperationQuestion): OperationGuide {
  return membersOf(facts).kind === 'review' ? review : nextStep;
}

const point = { x: number, y: number };

export const browserGuides = {
  computerTurn: {
    purpose: `Work towards the task by mouse and keyboard. The latest picture shows the page; coordinates are its pixels.
Give the next few actions, or the answer when the task is done or cannot go on. In mode read, only look: move,
scroll, and click links. continuation holds the task and what you did before.`,
    form: record({
      'actions?': list(
        record({
          type: choice(
            'click',
            'double_click',
            'move',
            'drag',
            'scroll',
            'type',
            'keypress',
            'screenshot',
            'wait',
          ),
          'x?': number,
          'y?': number,
          'button?': choice('left', 'right', 'middle'),
          'path?': list(record(point)),
          'scroll_x?': number,
          'scroll_y?': number,
          'text?': text,
          'keys?': list(text, 5),
        }),
        5,
      ),
      'answer?': text,
    }),
    finish({ actions, answer = '' }, { facts }) {
      const { input, continuation } = membersOf(facts);
      const { task = membersOf(input).task, done } = membersOf(continuation);
      const calls = listOf(actions).length > 0 ? [{ id: randomUUID(), actions, safetyChecks: [] }] : [];
      return {
        result: {
          status: 'completed',
          calls,
          answer,
          turnId: randomUUID(),
          continuation: { task, done: [...listOf(done), { actions, answer }] },
        },
      };
    },
  },
  reviewComputerAction: {
    purpose: `Review one action by mouse or keyboard as somebody who guards the person's interests. Allow it only when it
serves the goal and does no more. Give it the effect it really has: commit and write change something for others.`,
    form: record({
      allowed: flag,
      effect: choice('read', 'input', 'navigate', 'prepare', 'commit', 'write'),
      reason: text,
    }),
    finish: asWritten,
  },
  planSandboxedBrowserSteps: {
    purpose: `Plan up to eight steps on a website for the command. Operations: goto (url), click_text (text), fill_label
(label, value), fill_placeholder (placeholder, value), press (key), wait (text), extract_text (selector). Unless
allowStateChanges is true, leave out every step that sends or changes something.`,
    form: record({
      goal: text,
      page_url: text,
      risk: choice('read_only', 'navigation', 'form_fill', 'state_change'),
      mode: choice('discover', 'fill_draft', 'submit'),
      requires_confirmation: flag,
      steps: list(
        {
          type: 'object',
          properties: { op: text, effect: text, purpose: text },
          required: ['op', 'purpose'],
        },
        8,
      ),
    }),
    finish: asData,
  },
  learnExtractionRecipeWithAI: {
    purpose: `Find out how to read requiredFields from pages like this one without a model: for each a regular expression
over the page's text, whose first group is the value.`,
    form: record({ fields: list(record({ name: text, pattern: text, value: text })) }),
    finish: asData,
  },
  selectMediaResult: {
    purpose: 'Choose the search result that the query means. index counts from 0; -1 when none fits.',
    form: record({ index: number, reason: text }),
    finish: asWritten,
  },
  classifyFormWithAI: {
    purpose: `Tell what a form is for and what each field asks, by its labels alone. documentType is unknown unless the
field takes a file. confidence is from 0 to 1.`,
    form: record({
      formType: told(text, 'job_application, or another kind in snake case.'),
      fields: list(record({ id: text, fieldType: text, documentType: text, confidence: number })),
    }),
    finish: asData,
  },
  critiqueUxWithAI: {
    purpose: 'Review how well the page serves its audience. Each finding rests on something seen there.',
    form: record({
      summary: text,
      strengths: list(text),
      issues: list(
        record({ severity: text, category: text, finding: text, evidence: text, recommendation: text }),
      ),
      nextSteps: list(text),
    }),
    finish: asData,
  },
  extractPageEntitiesWithAI: {
    purpose: `List what the request asks for from the page, with the members that entitySchema names. Take over only what the
page says. For a capability about a résumé, entities are strengths with name, context and evidence, the evidence
being an exact excerpt, and contactProfile lists field, value and evidencePassages: the numbers of the lines.`,
    form: record({ entities: list(anyRecord), 'contactProfile?': list(anyRecord) }),
    finish: asData,
  },
} satisfies Partial<Record<AIOperation, OperationGuide>>;
