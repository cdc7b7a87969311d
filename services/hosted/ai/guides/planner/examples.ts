/*
 * Pairs requests, worded as a person would put them, with the plan that fits each. There is no
 * logic here: `given` holds the quoted message plus any circumstance that matters, such as an open
 * page or ids in waiting, and `reply` holds the plan as a model would write it. The replies take
 * the same form that `finishPlan` reads, so a change to what it expects of a plan has to be
 * followed here.
 */
import { ANSWER, BROWSE } from '../actions.ts';
import type { Example } from '../guide.ts';
import type { Plan } from './plan.ts';

/**
 * A lone answer step can do without input. Among several steps `taskPlan` throws `UnfitReply` if
 * it has no description.
 */
export const LONG_ANSWER: Example<Plan> = {
  given: '"Explain how tides work."',
  reply: { steps: [{ action: ANSWER }] },
};

export const EXAMPLES: readonly Example<Plan>[] = [
  { given: '"What is the capital of Peru?"', reply: { answer: 'The capital of Peru is Lima.' } },
  {
    given: '"What time is it in Oslo?"',
    reply: { steps: [{ action: 'get_current_time', input: { timeZone: 'Europe/Oslo' } }] },
  },
  {
    given: '"Put a blue kettle into my basket at shop.example."',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { url_or_query: 'https://shop.example', description: 'Put a blue kettle into the basket.' },
          service: 'shop.example',
          changes: true,
        },
      ],
    },
  },
  {
    given: '"Fill in this form for Ana Ruiz, but don’t send it." A page is open.',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { description: 'Fill in the form for Ana Ruiz. Do not send it.' },
          changes: true,
        },
      ],
    },
  },
  {
    given: '"What do kettles cost at shop.example?"',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { url_or_query: 'https://shop.example', description: 'Find out what kettles cost.' },
          service: 'shop.example',
          changes: false,
        },
      ],
    },
  },
  {
    given: '"Write a poem about rain and save it as rain.txt."',
    reply: {
      steps: [
        {
          id: 'poem',
          action: ANSWER,
          input: { description: 'Write a poem about rain. Give only the poem.' },
        },
        {
          action: 'create_workspace_file',
          input: { path: 'rain.txt', content: '$steps.poem.output.message' },
        },
      ],
    },
  },
  {
    given: '"Make a file todo.txt."',
    reply: {
      steps: [{ action: 'create_workspace_file', input: { path: 'todo.txt' } }],
      question: 'What should todo.txt say?',
    },
  },
  { given: '"Water my plants."', reply: { cannot: 'I can’t water plants: I only work on this computer.' } },
];

/**
 * The app is given by `service` alone, without an address. Reading and adding are separate steps
 * because `changes` holds for a whole step.
 */
export const IN_APPS: readonly Example<Plan>[] = [
  {
    given: '"What is on my list in Basket? And add eggs."',
    reply: {
      steps: [
        {
          action: BROWSE,
          input: { description: 'Tell what is on the list.' },
          service: 'Basket',
          changes: false,
        },
        { action: BROWSE, input: { description: 'Add eggs to the list.' }, service: 'Basket', changes: true },
      ],
    },
  },
];

/**
 * Ids are strings, as `tasksGoneOnWith` compares them as text. No reply states a relationship:
 * `asOfSeveral` derives it, so `replaces: ['1', '2']` becomes `continue_pending`, and `refuses:
 * ['1']` sets `refuses_pending`.
 */
export const OF_SEVERAL: readonly Example<Plan>[] = [
  {
    given: '"No, not the first one." Its id in waiting is 1.',
    reply: { answer: 'All right, I leave that one.', refuses: ['1'] },
  },
  {
    given: '"Say 5 pm in both files." Their ids in waiting are 1 and 2.',
    reply: {
      steps: [
        { action: 'create_workspace_file', input: { path: 'ana.txt', content: 'Tea at 5 pm' } },
        { action: 'create_workspace_file', input: { path: 'ben.txt', content: 'Cake at 5 pm' } },
      ],
      replaces: ['1', '2'],
    },
  },
];
