/*
 * Checks how results of a turn become words for the user, with fixed inputs in place of the
 * network. A stubbed `answer` stands in for the model in the research tests, and the other helpers
 * are called directly with small hand-made records. Model replies pass through `parseReply` first,
 * so the helpers get the parsed form and not the bare literals. The fixtures are shared between
 * tests, which vary them by spreading and do not change them in place.
 */
import { expect, test } from 'vitest';

import { parseReply } from '#shared/ai/replies/replies.ts';
import type { TaskPlan } from '#shared/tasks/task-plan.ts';
import { completedTaskPlanPresentation, retainedProviderPresentation } from './provider-presentation.ts';
import { answerResearchObservations, incompleteResearchMessage } from './research-observations.ts';
import { taskEvidenceContext } from './task-evidence-context.ts';
import { mergedTaskAnswerSources, unverifiedTaskAnswer } from './unverified-answer.ts';

const answerOf = (reply: object) => parseReply('answerWithOpenAI', reply);

/**
 * The texts are 8, 8 and 10 characters long, so that a small budget has to cut each of them.
 */
const observations = ['One', 'Two', 'Three'].map((question) => ({
  question,
  observedText: `${question} page`,
  url: `https://${question.toLowerCase()}.test/`,
}));
/**
 * Ten characters for three pages give 3 each, rounded down, and the one left over is not handed
 * out.
 */
const research = {
  message: 'Compare',
  action: 'sandboxed_browser_steps',
  observations,
  textBudget: 10,
} as const;
/**
 * The spaces around the answer are there to be trimmed: the outcome must read `Two wins.`.
 */
const accepted = { ok: true, acceptance: { accepted: true }, data: { answer: ' Two wins. ' } };

test('a research becomes one answer, made from an equal share of every page', async () => {
  const asked: object[] = [];
  const answer = async (request: object) => {
    asked.push(request);
    return answerOf(accepted);
  };
  // Verified takes three things together: `ok`, an accepted `acceptance` and an answer that is not
  // blank. The cases of the next test each take one of them away.
  const outcome = await answerResearchObservations({ ...research, answer });
  expect(outcome).toMatchObject({ ok: true, verified: true, message: 'Two wins.' });
  expect(outcome.researchResults?.map(({ observedText }) => observedText)).toEqual(['One', 'Two', 'Thr']);
  // Comparing the whole list also proves that one request was enough for three pages. It must
  // carry the same evidence that the outcome returns, so a follow-up builds on what the answer was
  // made from.
  expect(asked).toEqual([
    { message: 'Compare', evidenceCache: outcome.evidenceCache, completionContext: 'iterative_research' },
  ]);
  // With several pages, the evidence bears the address of the last one.
  expect(outcome.evidenceCache).toMatchObject({ url: 'https://three.test/', contextPartial: true });
});

test.each([
  [{ ...accepted, acceptance: {} }],
  [{ ...accepted, ok: false }],
  [{ ...accepted, data: { answer: ' ' } }],
  [null],
])('the reply %j leaves a research unverified', async (reply) => {
  // The null case stands for a call that throws. The failure must not escape, since the pages that
  // were read are still worth returning.
  const answer = async () => {
    if (!reply) throw new Error('offline');
    return answerOf(reply);
  };
  const outcome = await answerResearchObservations({ ...research, answer });
  // `toMatchObject` compares the length of arrays, so the two empty objects require that all three
  // observations are kept.
  expect(outcome).toMatchObject({
    ok: false,
    researchResults: [{ verification: 'unverified_observation' }, {}, {}],
  });
});

// A budget of 2 leaves less than one character for each of three pages. 3.5 would leave one, but
// is not a whole number. The last two cases have no page or no text to answer from.
test.each([
  { textBudget: 2 },
  { textBudget: 3.5 },
  { observations: [] },
  { observations: [{ question: 'One', observedText: '' }] },
])('nothing is asked with %o', async (change) => {
  // A call would be caught like the offline one above and leave `researchResults` in the outcome.
  // The exact `{ ok: false }` therefore shows that no call was made.
  const answer = () => Promise.reject(new Error('asked'));
  expect(await answerResearchObservations({ ...research, ...change, answer })).toEqual({ ok: false });
});

// The second question has neither text nor address: it still counts among the 2 of 3, but gets a
// placeholder and no source line.
test('an unfinished research shows what was seen and from where', () => {
  expect(incompleteResearchMessage([{ ...observations[0] }, { question: 'Two' }], 3)).toBe(
    [
      'Collected page observations for 2 of 3 research questions. The combined answer is not verified.',
      '**1. One**\nUnverified page observation:\nOne page\nSource: https://one.test/',
      '**2. Two**\nUnverified page observation:\nNo readable observation.',
      'The research needs another attempt.',
    ].join('\n\n'),
  );
});

/**
 * `ok` is true although the completion is incomplete, so `ok` alone must not let a draft pass. The
 * padded texts have to come out trimmed, and the satisfied check must not be listed as unmet.
 */
const incomplete = {
  ok: true,
  completion: {
    status: 'incomplete',
    message: 'Not confirmed.',
    verificationFailure: {
      reason: ' No price. ',
      checks: [
        { satisfied: false, requirement: ' The price ' },
        { satisfied: true, requirement: 'A name' },
      ],
    },
  },
  data: { answer: 'It costs 5.', sources: [{ title: 'A', url: 'https://a.test' }] },
};

test('a rejected draft is kept, but not shown as the answer', () => {
  const sources = incomplete.data.sources;
  expect(unverifiedTaskAnswer(answerOf(incomplete))).toEqual({
    message: 'Not confirmed.',
    answerVerification: { status: 'unverified', reason: 'No price.', unmetRequirements: ['The price'] },
    unverifiedAnswer: { text: 'It costs 5.', sources },
    sources,
  });
  // With the source `research_limited` the draft itself is the message, and without a completion
  // message a stock sentence takes its place. A complete status gives null, which tells the caller
  // to go on with the normal answer.
  expect(unverifiedTaskAnswer(answerOf({ ...incomplete, source: 'research_limited' }))?.message).toBe(
    'It costs 5.',
  );
  expect(
    unverifiedTaskAnswer(answerOf({ ...incomplete, completion: { status: 'incomplete' } }))?.message,
  ).toContain('I couldn’t confirm');
  expect(unverifiedTaskAnswer(answerOf({ ...incomplete, completion: { status: 'complete' } }))).toBeNull();
});

test('an answer that asks is a question to the user, unless the agent can find out', () => {
  const data = { answer: 'Which shop?', needs_input: true, missing_fields: ['shop'] };
  expect(unverifiedTaskAnswer(answerOf({ ...incomplete, data }))).toEqual({
    message: 'Which shop?',
    needsUserInput: true,
    reason: 'clarification_required',
    missingFields: ['shop'],
  });
  // `needs_research` outweighs `needs_input`: the draft is kept as unverified instead of the
  // question going to the user.
  const findable = unverifiedTaskAnswer(answerOf({ ...incomplete, data: { ...data, needs_research: true } }));
  expect(findable).toHaveProperty('unverifiedAnswer');
});

// The first entry wins, so `Same` is dropped for `A` at the same address. Entries without an
// address are told apart by what else they hold. A missing list, null and bare text are skipped
// without an error.
test('a source that several answers name stands once', () => {
  const first = { url: 'https://a.test', title: 'A' };
  const untitled = { title: 'Book' };
  const lists = [
    [first, null],
    undefined,
    [{ ...first, title: 'Same' }, untitled, 'text'],
    [{ ...untitled }],
  ];
  expect(mergedTaskAnswerSources(...lists)).toEqual([first, untitled]);
});

// References are JSON pointers, in which `/` is written `~1` and `~` is written `~0`: the key
// `a/b~c` becomes `a~1b~0c`. The `source` is a separate object with the same content as `owner`,
// so content counts and not identity.
test('evidence that comes again is pointed to', () => {
  const account = { id: 1, owner: { name: 'Jo' } };
  const context = taskEvidenceContext({
    goal: 'Report',
    dependencies: { 'a/b~c': account, next: { accounts: [account] } },
    source: { name: 'Jo' },
  });
  expect(context).toMatchObject({
    goal: 'Report',
    dependencies: { 'a/b~c': account, next: { accounts: [{ evidenceRef: '/dependencies/a~1b~0c' }] } },
    priorEvidence: {},
    source: { evidenceRef: '/dependencies/a~1b~0c/owner' },
  });
  // `toMatchObject` ignores the order of keys, hence this check. A reference points back to
  // something already read, so `dependencies` must come before the parts that refer to it.
  expect(Object.keys(context)).toEqual([
    'goal',
    'referenceFormat',
    'dependencies',
    'priorEvidence',
    'source',
  ]);
  expect(taskEvidenceContext({})).toMatchObject({
    dependencies: {},
    priorEvidence: { evidenceRef: '/dependencies' },
    source: null,
  });
});

const nextActions = [{ label: 'Open', command: 'Open it', risk: 'navigation' }];
const issue = {
  resultPresentation: {
    source: 'connected_provider',
    message: 'Created.',
    url: 'https://tracker.test/<1>?a=<b>',
    nextActions,
  },
};
/**
 * `write` depends on `read`, which makes `write` the last step and also the one that needed
 * approval.
 */
const steps = [
  { id: 'read', dependsOn: [], approvalRequired: false },
  { id: 'write', dependsOn: ['read'], approvalRequired: true },
] as unknown as TaskPlan['steps'];

// The text of `read` is left out because a later step worked with it. Angle brackets in the
// address are escaped, as they would end the `<...>` of the Markdown link early.
test('a finished plan links the one result that a follow-up can mean', () => {
  const link = 'https://tracker.test/%3C1%3E?a=%3Cb%3E';
  expect(completedTaskPlanPresentation({ steps }, { read: 'Read.', write: issue }, null)).toEqual({
    message: `Created.\n\n[Open result](<${link}>)`,
    source: 'connected_provider',
    url: link,
    nextActions,
  });
  // A final answer that already holds the link does not get it a second time.
  const told = { message: `Done: ${link}` };
  expect(completedTaskPlanPresentation({ steps }, { write: issue }, told).message).toBe(told.message);
});

test('of several results none is picked, but the one that was written', () => {
  const [read, write] = steps as [TaskPlan['steps'][0], TaskPlan['steps'][0]];
  // Without the dependency both steps are last, and two provider results among the last steps give
  // no target. The choice then falls to the approved steps, where `write` is alone.
  const apart = [read, { ...write, dependsOn: [] }];
  const outputs = { read: issue, write: { ...issue, answer: 'Unused' } };
  const oneWritten = completedTaskPlanPresentation({ steps: apart }, outputs, null);
  expect(oneWritten).toMatchObject({ source: 'connected_provider' });
  // Two approved results are again ambiguous, so neither source, address nor actions are returned,
  // just both texts joined. The presentation message goes before `answer`, so `Unused` does not
  // show.
  const bothWritten = apart.map((step) => ({ ...step, approvalRequired: true }));
  expect(completedTaskPlanPresentation({ steps: bothWritten }, outputs, null)).toEqual({
    message: 'Created.\n\nCreated.',
  });
  expect(completedTaskPlanPresentation({ steps }, {}, null).message).toBe(
    'Completed all 2 planned steps with verified results.',
  );
});

// The plain `http` address is dropped to null while the result itself is kept. Without `verified:
// true` in the evidence nothing is kept, even though `ok` is true.
test('only a verified result of a connected app is retained', () => {
  const execution = {
    source: 'connected_provider',
    ok: true,
    evidence: { verified: true },
    url: 'http://tracker.test',
    nextActions,
  };
  expect(retainedProviderPresentation(execution)).toEqual({
    source: 'connected_provider',
    url: null,
    nextActions,
  });
  expect(retainedProviderPresentation({ ...execution, evidence: {} })).toBeNull();
});
