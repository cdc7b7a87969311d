import { randomUUID } from 'node:crypto';

import type { AIOperation } from '#shared/ai/operations.ts';
import { listOf, membersOf } from '#shared/checks.ts';
import { anyRecord, choice, flag, fraction, list, number, record, text, told, whole } from './form.ts';
import { asData, asWritten, guide, type OperationGuide } from './guide.ts';

const point = { x: number, y: number };

export const browserGuides = {
  computerTurn: guide({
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
    examples: [
      {
        given: 'The task is to open the prices; the picture shows that link at 412, 88.',
        reply: { actions: [{ type: 'click', x: 412, y: 88 }] },
      },
      {
        given: 'The picture shows what the task asks for.',
        reply: { answer: 'The team plan costs $12 a month.' },
      },
    ],
    needsPictures: true,
    show: (facts) => ({ ...facts, task: membersOf(facts.continuation).task ?? membersOf(facts.input).task }),
    orders: ['task'],
    finish({ actions, answer = '' }, { input, continuation }) {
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
  }),
  reviewComputerAction: guide({
    purpose: `Review one action by mouse or keyboard as somebody who guards the person's interests. Allow it only when it
serves the goal and does no more. Give it the effect it really has: commit and write change something for others.`,
    form: record({
      reason: text,
      effect: choice('read', 'input', 'navigate', 'prepare', 'commit', 'write'),
      allowed: flag,
    }),
    examples: [
      {
        given: 'The goal is to read the prices; the action clicks Buy now.',
        reply: { reason: 'The goal does not ask to buy.', effect: 'commit', allowed: false },
      },
    ],
    finish: asWritten,
  }),
  planSandboxedBrowserSteps: guide({
    purpose: `Plan up to eight steps on a website for the command. Operations: goto (url), click_text (text), fill_label
(label, value), fill_placeholder (placeholder, value), press (key), wait (text), extract_text (selector). Unless
allowStateChanges is true, leave out every step that sends or changes something.`,
    form: record({
      goal: text,
      page_url: text,
      risk: choice('read_only', 'navigation', 'form_fill', 'state_change'),
      mode: choice('discover', 'fill_draft', 'submit'),
      steps: list(
        record({
          op: choice('goto', 'click_text', 'fill_label', 'fill_placeholder', 'press', 'wait', 'extract_text'),
          purpose: text,
          'effect?': text,
          'url?': text,
          'text?': text,
          'label?': text,
          'placeholder?': text,
          'value?': text,
          'key?': text,
          'selector?': text,
        }),
        8,
      ),
    }),
    examples: [
      {
        given: 'Search shop.example for kettles.',
        reply: {
          goal: 'Search for kettles',
          page_url: 'https://shop.example',
          risk: 'form_fill',
          mode: 'discover',
          steps: [
            { op: 'fill_placeholder', placeholder: 'Search', value: 'kettle', purpose: 'Enter the words' },
            { op: 'press', key: 'Enter', purpose: 'Search' },
          ],
        },
      },
    ],
    finish: (written) => asData({ ...written, requires_confirmation: written.risk === 'state_change' }),
  }),
  learnExtractionRecipeWithAI: guide({
    purpose: `Find out how to read requiredFields from pages like this one without a model: for each a regular expression
over the page's text, whose first group is the value.`,
    form: record({ fields: list(record({ name: text, pattern: text, value: text })) }),
    examples: [
      {
        given: 'balance is required; the page says Balance: $1,204.',
        reply: { fields: [{ name: 'balance', pattern: 'Balance: (\\S+)', value: '$1,204' }] },
      },
    ],
    finish: asData,
  }),
  selectMediaResult: guide({
    purpose: 'Choose the search result that the query means. index counts from 0; -1 when none fits.',
    form: record({ reason: text, index: whole }),
    examples: [
      {
        given: 'The query is Blue Train; the second candidate is that recording.',
        reply: { reason: 'It is the recording itself, not a review.', index: 1 },
      },
    ],
    finish: asWritten,
  }),
  classifyFormWithAI: guide({
    purpose: `Tell what a form is for and what each field asks, by its labels alone. documentType is unknown unless the
field takes a file.`,
    form: record({
      formType: told(text, 'job_application, or another kind in snake case.'),
      fields: list(record({ id: text, fieldType: text, documentType: text, confidence: fraction })),
    }),
    examples: [
      {
        given: 'A form Apply now, whose field f1 is labelled Email.',
        reply: {
          formType: 'job_application',
          fields: [{ id: 'f1', fieldType: 'email', documentType: 'unknown', confidence: 0.98 }],
        },
      },
    ],
    finish: asData,
  }),
  critiqueUxWithAI: guide({
    purpose: 'Review how well the page serves its audience. Each finding rests on something seen there.',
    form: record({
      summary: text,
      strengths: list(text),
      issues: list(
        record({ severity: text, category: text, finding: text, evidence: text, recommendation: text }),
      ),
      nextSteps: list(text),
    }),
    examples: [
      {
        given: 'A shop’s page whose prices are hard to see.',
        reply: {
          summary: 'Clear, but the prices are easy to miss.',
          strengths: ['One clear button'],
          issues: [
            {
              severity: 'medium',
              category: 'readability',
              finding: 'Prices are faint.',
              evidence: 'Light grey on white.',
              recommendation: 'Darken them.',
            },
          ],
          nextSteps: ['Check the contrast of all text'],
        },
      },
    ],
    finish: asData,
  }),
  extractPageEntitiesWithAI: guide({
    purpose: `List what the request asks for from the page, with the members that entitySchema names. Take over only what the
page says. For a capability about a résumé, entities are strengths with name, context and evidence, the evidence
being an exact excerpt, and contactProfile lists field, value and evidencePassages: the numbers of the lines.`,
    form: record({ entities: list(anyRecord), 'contactProfile?': list(anyRecord) }),
    examples: [
      {
        given: 'entitySchema names name and role; the page lists Ada Byron, engineer.',
        reply: { entities: [{ name: 'Ada Byron', role: 'engineer' }] },
      },
    ],
    finish: asData,
  }),
} satisfies Partial<Record<AIOperation, OperationGuide>>;
