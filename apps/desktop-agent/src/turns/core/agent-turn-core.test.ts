/*
 * Runs whole turns through a core with faked services, executors and pages, and checks what the
 * person is told and what each helper was asked. A test queues plans with plan or raw replies with
 * service.reply, sends messages with say, and reads from told the facts that a service operation
 * received. Plans are taken in the order in which they were queued, so they have to match the
 * order of the messages, though a single plan can serve several. A task that waits after one
 * message is still there for the next one in the same core. Where a step is approved outside a
 * message, the test calls the core itself with the stored continuation.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { type ActionName, actionFrom } from '#shared/turns/action-names.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import { type PlannedTask, parsePlannedTask } from '#shared/turns/plan.ts';
import { answeredPlan, conversationPlan } from '../../../../../services/hosted/ai/conversation-plan.ts';
import { connectedProviders } from '../../../../../services/hosted/providers/reviewed-providers.ts';
import { refusal } from '../../browser/reading/page-source.ts';
import { rankReviewedProviders } from '../../planner/reviewed-providers.ts';
import { createFakePage } from '../../testing/fake-browser.ts';
import { vacantAreas } from '../../testing/vacant-areas.ts';
import { INCOMPLETE_TASK } from '../approvals/proposal-file.ts';
import type { ExecuteAction } from '../executors/action-executor.ts';
import { openTestCore } from './open-test-core.ts';

/**
 * Wraps a text as an accepted answer of the service. The extra data is spread after the text, so a
 * test can add sources, follow-up suggestions or a remark beside it.
 */
const answer = (text: string, data: object = {}) => ({
  result: { ok: true, acceptance: { accepted: true }, data: { answer: text, ...data } },
});

test('the planner may answer a conversation that is longer than what it is told', async () => {
  const { say, service, told } = await openTestCore();
  const conversationMessages = Array.from({ length: 30 }, (_, index) => ({
    role: 'user' as const,
    text: `Message ${index}`,
  }));
  // The reply is a function because the plan is built from the facts that the planner was sent,
  // and these exist only once the turn runs.
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Gladly.'));
  expect(await say('Sum it up', { conversationMessages })).toMatchObject({ assistantMessage: 'Gladly.' });
  // An empty list shows that the planner's own answer was used and that no second call to a model
  // was made for it.
  expect(told('answerWithOpenAI')).toEqual([]);
});

test('what the planner does not answer itself is asked for', async () => {
  const { say, plan, service, told } = await openTestCore();
  plan({ status: 'ready', action: 'direct_answer', details: { requires_current_data: true } });
  const sources = [{ title: 'News', url: 'https://news.example/' }];
  // Two suggestions go in and one is expected to come out: the empty one would otherwise be
  // offered as something to say next.
  service.reply(
    'answerWithOpenAI',
    answer('It rains.', { sources, followUpSuggestions: ['And tomorrow?', ''] }),
  );
  expect(await say('How is the weather?')).toMatchObject({
    status: 'completed',
    assistantMessage: 'It rains.',
    execution: { sources, followUpSuggestions: ['And tomorrow?'] },
  });
  // The flag starts as requires_current_data in the details of the plan. The answering service has
  // to receive it, or it could answer about the weather from what it happens to know.
  expect(told('answerWithOpenAI')).toMatchObject([
    { message: 'How is the weather?', requiresCurrentData: true },
  ]);
});

test('who wants the last post changed need not repeat its text', async () => {
  const { say, plan, service, told } = await openTestCore();
  plan({ status: 'ready', action: 'direct_answer' });
  service.reply('answerWithOpenAI', answer('A loaf costs 6.20.'));
  const read = { title: 'Bread', visibleText: 'A loaf costs 5.90.' };
  // This message and the next one have the same cached reading and differ in its action alone.
  // What was published goes along as currentResult, while a document that was merely read does
  // not.
  await say('Make it 6.20', { evidenceCache: { ...read, action: 'publish_wordpress_document' } });
  await say('Make it 6.20', { evidenceCache: { ...read, action: 'read_google_doc' } });
  // The cached page text says 5.90 and the published body says 4.10. The expectation for the third
  // message starts with the body, so what was published comes before what the page showed.
  const extractedData = { published: { title: 'Bread', body: 'A loaf costs 4.10.' } };
  const refused = { ...read, extractedData, action: 'publish_wordpress_document' } as const;
  await say('In the published post, make it 4.20', { evidenceCache: refused });
  // One entry for each of the three messages, in the order in which they were sent.
  const [post, document, published] = told('answerWithOpenAI');
  expect(post).toMatchObject({ currentResult: expect.stringContaining('A loaf costs 5.90.') });
  expect(document).not.toHaveProperty('currentResult');
  expect(published).toMatchObject({
    currentResult: expect.stringMatching(/^What stands on the blog, “Bread”:\n\nA loaf costs 4\.10\./),
  });
});

test('who asks for an app in an incognito tab is told that none can be used there', async () => {
  const listConnectedApps = async () => [{ id: 'hearth', label: 'Hearth', domain: 'hearth.example' }];
  const connectedProviders = { ...vacantAreas.connectedProviders, listConnectedApps };
  const { say, plan, told } = await openTestCore({ connectedProviders });
  plan({ status: 'ready', action: 'sandboxed_browser_steps', service: 'Hearth', task: {} });
  // The plan names the service by the label of a connected app. The messages below pass no
  // function for going on with an app, so the app is known but can't be used.
  const besidePage = { activePageContext: true, activeBrowserUrl: 'https://news.example/' };
  // With a page open, that page could pass for the place to do the work. The person has to get the
  // same explanation with it and without it.
  for (const place of [besidePage, {}]) {
    expect(await say('Turn the heating up in Hearth', place)).toMatchObject({
      status: 'needs_input',
      assistantMessage: expect.stringMatching(/^Connected apps can’t be used in an incognito tab/),
    });
  }
  // All facts that the planner got are searched as one text, so the domain of the app may not turn
  // up in any field, however deep.
  expect(JSON.stringify(told('planConversationTurn'))).not.toContain('hearth.example');
});

test('who is asked which of their apps is meant is not asked for a website', async () => {
  const apps = ['Hearth', 'Boiler'].map((label) => ({ id: label, label, domain: `${label}.example` }));
  const connectedProviders = { ...vacantAreas.connectedProviders, listConnectedApps: async () => apps };
  const { say, plan } = await openTestCore({ connectedProviders });
  const question = (assistant_message: string) => ({
    status: 'needs_input' as const,
    action: 'sandboxed_browser_steps' as const,
    task: {},
    details: { assistant_message },
  });
  // Both plans have an empty task and differ in the wording of the question alone. One names two
  // connected apps, so no field is reported as missing. The other names none of them, and then the
  // address is what is missing.
  plan(question('In Hearth or in Boiler?'), question('At which shop?'));
  // With this function present, the connected apps count as usable in the turn. Without it the
  // question about Hearth and Boiler would not be about anything that the person can use.
  const turn = { resumeConnectedProviderTurn: async () => null };
  const asked = await say('Turn it up', turn);
  expect(asked).toMatchObject({ status: 'needs_input', assistantMessage: 'In Hearth or in Boiler?' });
  // The absence is checked on its own, since toMatchObject passes over properties that it does not
  // name.
  expect(asked).not.toHaveProperty('missingFields');
  expect(await say('Buy a kettle', turn)).toMatchObject({ missingFields: ['url_or_query'] });
});

test('a task that lacks something is asked about, and goes on with the reply', async () => {
  const sent: unknown[] = [];
  const send: ExecuteAction = async ({ action, parameters }) => {
    sent.push(parameters);
    return { ok: true, action, message: 'Sent.', verified: true };
  };
  const { say, plan } = await openTestCore({ executors: { send_email: send } });
  const task = { recipient: 'ada@example.com', body: 'See you at noon.' };
  // The first plan has a recipient and a body but no subject, and the second has nothing but the
  // subject. A complete mail can therefore only come from joining the second plan to the task that
  // waits.
  plan(
    { status: 'ready', action: 'send_email', task },
    {
      status: 'ready',
      action: 'send_email',
      task: { subject: 'Lunch' },
      details: { relationship: 'continue_pending' },
    },
  );
  // A question is no failure: ok is true while the status is needs_input. The waiting task keeps
  // the first message as its originalCommand, since the reply alone would not say what it is all
  // for.
  expect(await say('Write to Ada that I come at noon')).toMatchObject({
    ok: true,
    status: 'needs_input',
    missingFields: ['subject'],
    pendingTask: { action: 'send_email', ...task, originalCommand: 'Write to Ada that I come at noon' },
    assistantMessage: expect.stringMatching(/\?$/),
  });
  // The null clears what waits, so a later message can't go on with a mail that has been sent.
  expect(await say('Lunch')).toMatchObject({
    status: 'completed',
    assistantMessage: 'Sent.',
    pendingTask: null,
  });
  // The list has one entry, which also shows that the executor was not called while the subject
  // was missing.
  expect(sent).toMatchObject([{ ...task, subject: 'Lunch' }]);
});

test('an invitation that could be sent waits for the address of one more guest', async () => {
  const { say, plan } = await openTestCore();
  const task = { title: 'Lunch', attendees: ['bob@example.com'], startsAt: '2027-01-04T13:00:00' };
  // The task already has a title, a guest and a start, so it looks complete. The field that the
  // planner reports as missing has to hold it back, or the invitation would go out without Joe.
  const question = { assistant_message: 'What is Joe’s email address?', missing_fields: ['recipient'] };
  plan({ status: 'needs_input', action: 'send_calendar_invite', task, details: question });
  expect(await say('Make it 1 pm, and Joe comes, too')).toMatchObject({
    status: 'needs_input',
    assistantMessage: question.assistant_message,
    pendingTask: task,
  });
});

test('an action that nobody here knows is declined', async () => {
  const { say, plan } = await openTestCore();
  plan({ status: 'ready', action: actionFrom('fold_laundry') });
  const execution = { ok: false, reason: 'unsupported' };
  // An unknown action ends as blocked and not as a question, because no reply of the person could
  // make it possible.
  expect(await say('Fold the laundry')).toMatchObject({ ok: false, status: 'blocked', execution });
});

test('a plan that the language model could not make says what ails it, and may be tried again', async () => {
  const { say, service } = await openTestCore();
  const message = 'The language model refused with status 500. Try again in a moment.';
  // The message of the service has to reach the person word for word, and its retryable flag has
  // to survive into the execution so that another try can be offered.
  service.reply('planConversationTurn', {
    status: 502,
    error: { message, code: 'AI_MODEL_FAILED', retryable: true },
  });
  expect(await say('Hello')).toMatchObject({ assistantMessage: message, execution: { retryable: true } });
});

/** Its browser notes where it is sent, and always finds the same. */
async function openBrowsingCore(message: string) {
  // Holds the url_or_query of each run of the browser, so a test can check where the work was sent
  // apart from what was answered.
  const visited: unknown[] = [];
  const browse: ExecuteAction = async ({ action, parameters }) => {
    visited.push(parameters.url_or_query);
    return { ok: true, action, message, verified: true };
  };
  // The ranking is the real one over the reviewed providers, so a name such as GitHub finds its
  // true entry. Each entry that uses OAuth gets a configuration error, as there is no client here
  // to connect it with.
  const bundledProviderConnectionsForSearch = (service: string) =>
    rankReviewedProviders(connectedProviders, service).map((app) => ({
      ...app,
      configurationError: app.oauth ? 'It has no OAuth client.' : null,
    }));
  const core = await openTestCore({
    executors: { browser: browse },
    connectedProviders: { ...vacantAreas.connectedProviders, bundledProviderConnectionsForSearch },
  });
  return { ...core, visited };
}

test('a named site is opened where the user saved it', async () => {
  const { say, plan, visited } = await openBrowsingCore('Found three notes.');
  // The planner asks for input here, yet the turn completes: the saved app of the same name
  // supplies the address that was missing.
  plan({ status: 'needs_input', action: 'sandboxed_browser_steps', service: 'My Notes', effect: 'read' });
  const notes = { id: 'n', title: 'My Notes', domain: 'notes.example', source: 'saved_app', aliases: [] };
  // The saved address has a path that the domain alone would not give. Seeing /all in the visited
  // list proves that the stored url is opened and not one made from the domain.
  const savedApps = [{ ...notes, url: 'https://notes.example/all' }];
  expect(await say('What is in my notes?', { savedApps })).toMatchObject({
    status: 'completed',
    assistantMessage: 'Found three notes.',
    planSteps: [{ title: 'Open My Notes', status: 'done' }],
  });
  expect(visited).toEqual(['https://notes.example/all']);
});

// Each row gives the service, the open page and the place where the work is expected. The open
// page is the place when it belongs to the service, by its host for shop.example and by its
// Atlassian address for Jira. Beside the page of a shop, GitHub gets its known address, while Jira
// is passed on by its bare name.
test.each([
  ['shop.example', 'https://shop.example/lamp', 'https://shop.example/lamp'],
  ['Jira', 'https://acme.atlassian.net/browse/WEB-1', 'https://acme.atlassian.net/browse/WEB-1'],
  ['Jira', 'https://shop.example/lamp', 'Jira'],
  ['GitHub', 'https://shop.example/lamp', 'https://github.com/'],
])('work in %s for which no address is named, beside %s, is done at %s', async (service, page, place) => {
  const { say, plan, visited } = await openBrowsingCore('It is done.');
  plan({ status: 'ready', action: 'sandboxed_browser_steps', service, effect: 'read' });
  await say('Do it', { activePageContext: true, activeBrowserUrl: page });
  expect(visited).toEqual([place]);
});

test('the planner is told of connected apps only where they can be used', async () => {
  const notes = { id: 'notes', label: 'Notes', domain: 'notes.example' };
  const { say, plan, told } = await openTestCore({
    connectedProviders: { ...vacantAreas.connectedProviders, listConnectedApps: async () => [notes] },
  });
  // The action is one that nobody can carry out, because the test looks at what the planner was
  // told and not at what came of the plan.
  plan({ status: 'ready', action: actionFrom('fold_laundry') });
  await say('Add a note');
  // The two messages differ in this one function. Without it the planner gets an empty list of
  // apps, and with it the one that is connected.
  await say('Add a note', { resumeConnectedProviderTurn: async () => null });
  expect(told('planConversationTurn')).toMatchObject([{ mcpConnections: [] }, { mcpConnections: [notes] }]);
});

test('a page is opened in the browser of the user, and what is no address is searched for', async () => {
  const { say, plan } = await openTestCore();
  // The four targets cover a bare domain, which gets https, a local address with a port, which
  // gets http, plain words, which become a search, and a file address, which is not opened.
  plan(
    { status: 'ready', action: 'open_url', task: { url_or_query: 'example.com/news' } },
    { status: 'ready', action: 'open_url', task: { url_or_query: '127.0.0.1:8791' } },
    { status: 'ready', action: 'open_url', task: { url_or_query: 'red shoes' } },
    { status: 'ready', action: 'open_url', task: { url_or_query: 'file:///etc/passwd' } },
  );
  // The message is the same each time, and each call takes the next plan. The expectations
  // therefore have to stand in the order of the plans.
  const opened = async () => (await say('Open it')).execution;
  expect(await opened()).toMatchObject({
    url: 'https://example.com/news',
    browserHandoff: { autoOpen: true },
  });
  expect(await opened()).toMatchObject({ url: 'http://127.0.0.1:8791/' });
  expect(await opened()).toMatchObject({ url: 'https://www.google.com/search?q=red+shoes' });
  // A file address must not fall through to the search either. It comes back as a refusal that
  // needs the person.
  expect(await opened()).toMatchObject({ ok: false, needsUserInput: true });
});

test('a plan cannot approve itself', async () => {
  const { say, plan } = await openTestCore();
  // The plan claims its own approval. In carry-out-action.ts, actionParameters sets
  // approvedStateChange to false after it has spread the task, so the claim is overwritten and the
  // step still has to ask.
  const task = { path: 'a.txt', content: 'Hello', approvedStateChange: true };
  plan({ status: 'ready', action: 'create_workspace_file', task });
  expect(await say('Save a greeting')).toMatchObject({ execution: { reason: 'permission_required' } });
});

/**
 * Makes a ready plan out of steps. The const assertion keeps status and action as literal types,
 * which a plain object would widen to string.
 */
const taskPlan = (...steps: object[]) =>
  ({
    status: 'ready',
    action: 'task_plan',
    details: { task_plan: { schemaVersion: 1, goal: 'Note the weather', steps } },
  }) as const;

/**
 * Makes one step that depends on nothing unless told otherwise. Each capability but direct_answer
 * is marked as needing approval, and a test that wants it otherwise overrides the field after a
 * spread, as pdf does below.
 */
const step = (id: string, capability: string, input: object, dependsOn: string[] = []) => ({
  id,
  capability,
  input,
  dependsOn,
  approvalRequired: capability !== 'direct_answer',
  verification: 'It is there.',
});

test('a longer task stops where it needs leave, and goes on from there', async () => {
  const { core, say, plan, service, permissions, root, told } = await openTestCore();
  // The three steps form a chain: save takes its content from the answer of ask, and tell needs
  // both. The wait therefore falls in the middle, with one step done and one still to come.
  plan(
    taskPlan(
      step('ask', 'direct_answer', { description: 'How is the weather?' }),
      step('save', 'create_workspace_file', { path: 'w.txt', content: '$steps.ask.output.answer' }, ['ask']),
      step('tell', 'direct_answer', { description: 'Say what was noted' }, ['ask', 'save']),
    ),
  );
  const remark = 'Only a part of the report was read.';
  service.reply('answerWithOpenAI', answer('It rains.', { remark }), answer('I noted that it rains.'));
  // The question is answered at once, and the file has to wait for leave. By then the reference in
  // its content has been replaced, so the waiting step shows the text itself, which is what the
  // person is asked to approve.
  const asked = await say('Note the weather');
  expect(asked).toMatchObject({
    status: 'needs_input',
    assistantMessage: expect.stringContaining(remark),
    pendingTask: { action: 'task_plan', pendingStep: { id: 'save', task: { content: 'It rains.' } } },
    execution: {
      reason: 'permission_required',
      taskPlanContinuation: { outputs: { ask: {} } },
      textRemark: remark,
    },
  });

  // From here on the test does what happens after a yes: it grants the permission, runs the
  // approved step as a known action and hands the result to the continuation. The order matters,
  // since the step would ask again without the grant.
  const { permission, approvedStep, taskPlanContinuation } = asked.execution!;
  // The grant is meant to be used up by the one run that follows.
  await permissions.grantPermission(permission!, { consumeOnUse: true });
  const saved = await core.runKnownAction(null, approvedStep!.action, approvedStep!.parameters);
  const page = {
    activeBrowserUrl: null,
    activePageContext: false,
    activeBrowserPage: null,
    conversationAttachments: [],
    conversationMessages: [],
    resolveProviderTurn: null,
  };
  // The result of the file step is handed in from outside, so the continuation can take it as the
  // outcome of the step that waited and go on with tell.
  expect(await core.runTaskPlanContinuation(null, taskPlanContinuation!, saved, page)).toMatchObject({
    ok: true,
    message: 'I noted that it rains.',
  });
  expect(await readFile(join(root, 'workspace', 'w.txt'), 'utf8')).toBe('It rains.');
  // One call for the whole task: what follows the approval comes from the stored plan and is not
  // planned again.
  expect(told('planConversationTurn')).toHaveLength(1);
  expect(told('answerWithOpenAI')).toMatchObject([
    // Its text may be what they want translated, and beside a page the conversation comes without it.
    {
      message: 'How is the weather?',
      hasDependentSteps: true,
      conversationMessages: [{ role: 'user', text: 'Note the weather' }],
    },
    { taskEvidence: { dependencies: { ask: { answer: 'It rains.' } } } },
  ]);
});

test('a mail goes to the address that an earlier step has found, whatever is said around it', async () => {
  const { say, plan, service } = await openTestCore();
  // The recipient refers to the whole message of the earlier step, not to a field that holds just
  // an address.
  const letter = { recipient: '$steps.find.output.message', subject: 'Ill', body: 'I am ill.' };
  plan(taskPlan(step('find', 'direct_answer', {}), step('send', 'send_email', letter, ['find'])));
  // The reply puts the address into a sentence, between bold marks and before a full stop. All of
  // that has to go, while the umlaut and the apostrophe, which belong to the address, have to
  // stay.
  service.reply('answerWithOpenAI', answer("Jörg’s email address is **jörg.o'neil@example.com**."));
  expect(await say('Mail Jörg that I am ill')).toMatchObject({
    pendingTask: { pendingStep: { task: { recipient: "jörg.o'neil@example.com" } } },
  });
});

/**
 * This step and the next two are shared by the rows of the table below, which differ in how they
 * combine them and in what the PDF depends on.
 */
const rain = step('ask', 'direct_answer', { description: 'How is the weather?' });
const sent = step('send', 'send_email', { body: '$steps.ask.output.answer' }, ['ask']);
/**
 * The spread comes first, so that the false below it wins over the true that step sets for each
 * capability other than an answer.
 */
const pdf = (...dependsOn: string[]) => ({
  ...step('pdf', 'export_conversation_pdf', {}, dependsOn),
  approvalRequired: false,
});
// The last two columns are the text that is shown and where the PDF gets its content. In the first
// five rows this turn has an answer, so the source is self, whichever steps the PDF names. In the
// last row there is a sent mail and no answer, so the source is the answer before.
test.each([
  ['an answer that only the PDF needs', [rain, pdf('ask')], 'It rains.', 'self'],
  ['one beside it', [rain, pdf()], 'It rains.', 'self'],
  ['one that was sent, too', [rain, sent, pdf('ask')], 'It rains.\n\nSent.', 'self'],
  ['one that was sent, also when it names nothing', [rain, sent, pdf()], 'It rains.\n\nSent.', 'self'],
  ['one that was sent, also when it names the mail', [rain, sent, pdf('send')], 'It rains.\n\nSent.', 'self'],
  [
    'the answer before',
    [{ ...sent, input: { body: 'Hi' }, dependsOn: [] }, pdf()],
    'Sent.\n\nHere you can save the answer as a PDF.',
    'previous',
  ],
])('a PDF asked for with other work shows %s', async (_what, steps, message, pdfSource) => {
  // The mail succeeds without asking, so the turn gets to the PDF step in one go.
  const send: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'Sent.' });
  const { say, plan, service } = await openTestCore({ executors: { send_email: send } });
  plan(taskPlan(...steps));
  service.reply('answerWithOpenAI', answer('It rains.'));
  expect(await say('How is the weather? As a PDF, please')).toMatchObject({
    status: 'completed',
    assistantMessage: message,
    execution: { pdfSource },
  });
});

test('a step that goes on with what another has found out has the attached files, too', async () => {
  const { say, plan, service, told } = await openTestCore();
  plan(
    taskPlan(
      step('ask', 'direct_answer', { description: 'How is the weather?' }),
      step('tell', 'direct_answer', { description: 'Does the attached plan fit it?' }, ['ask']),
    ),
  );
  service.reply('answerWithOpenAI', answer('It rains.'), answer('Stay in.'));
  const conversationAttachments = [{ filename: 'plans.txt', mimeType: 'text/plain', text: 'A picnic.' }];
  await say('Does my plan fit the weather?', { conversationAttachments });
  // The second call is the dependent question. It has to bring both the answer of the first step
  // and the file, since it can't compare the plan with the weather if either is missing.
  expect(told('answerWithOpenAI')[1]).toMatchObject({
    taskEvidence: { dependencies: { ask: { answer: 'It rains.' } } },
    attachments: conversationAttachments,
  });
});

test('what is wrong with a text stands beside its button also when only its file gets another name', async () => {
  const { say, plan, service } = await openTestCore();
  // Makes a reply that changes the waiting file step. Whether the task has content decides if the
  // text itself is replaced or just the name of the file.
  const renamed = (task: object) =>
    ({
      status: 'ready',
      action: 'create_workspace_file',
      task,
      details: { relationship: 'continue_pending' },
    }) as const;
  plan(
    taskPlan(
      step('ask', 'direct_answer', { description: 'How is the weather?' }),
      step('save', 'create_workspace_file', { path: 'w.txt', content: '$steps.ask.output.answer' }, ['ask']),
    ),
    renamed({ path: 'rain.txt' }),
    renamed({ path: 'rain.txt', content: 'Sun' }),
  );
  // The remark belongs to the answer whose text goes into the file, not to the file. It has to
  // follow that text through the changes that the person makes.
  const remark = 'The text is not whole.';
  service.reply('answerWithOpenAI', answer('It rains and', { remark }));
  expect(await say('Note the weather')).toMatchObject({ execution: { textRemark: remark } });
  // The new name leaves the text as it was, so the remark still applies and has to be shown again
  // beside the new question.
  expect(await say('Call it rain.txt')).toMatchObject({
    execution: { reason: 'permission_required', textRemark: remark },
  });
  const { execution } = await say('Write only: Sun');
  expect(execution).toMatchObject({ reason: 'permission_required' });
  // The text is now Sun, which the person gave, so a remark about the old one would be wrong. A
  // matcher that ignores extra properties would miss it if it were left over.
  expect(execution).not.toHaveProperty('textRemark');
});

test('a reply to one step of a longer task goes on with all of it', async () => {
  const sent: unknown[] = [];
  const send: ExecuteAction = async ({ action, parameters }) => {
    sent.push(parameters);
    // The mail succeeds once it has a subject. Until then the executor asks, which leaves the
    // second of three steps waiting.
    if (parameters.subject) return { ok: true, action, message: 'Sent.' };
    return { ok: false, action, needsUserInput: true, message: 'What is it about?' };
  };
  const { say, plan, service, told } = await openTestCore({ executors: { send_email: send } });
  const mail = { recipient: 'ada@example.com', body: '$steps.ask.output.answer' };
  const continued = { relationship: 'continue_pending' };
  // The plans are for the three messages in turn: the longer task, a question back because the
  // reply was unclear, and the missing subject for the step that waits.
  plan(
    taskPlan(
      step('ask', 'direct_answer', { description: 'How is the weather?' }),
      step('send', 'send_email', mail, ['ask']),
      step('tell', 'direct_answer', { description: 'Say what was sent' }, ['send']),
    ),
    { status: 'needs_input', action: 'send_email', details: { ...continued, assistant_message: 'Pardon?' } },
    { status: 'ready', action: 'send_email', task: { subject: 'Weather' }, details: continued },
  );
  service.reply('answerWithOpenAI', answer('It rains.'), answer('Ada knows.'));
  expect(await say('Tell Ada the weather')).toMatchObject({ assistantMessage: 'What is it about?' });
  // The unclear reply in between must not replace or drop the longer task. The next message still
  // has to find the waiting step together with the steps after it.
  expect(await say('Hm')).toMatchObject({ status: 'needs_input', assistantMessage: 'Pardon?' });
  expect(await say('The weather')).toMatchObject({ status: 'completed', assistantMessage: 'Ada knows.' });
  // The spread of mail still has the reference as its body, so the text is given again after it:
  // the mail that was sent has to hold the answer and not the reference.
  expect(sent.at(-1)).toMatchObject({ ...mail, body: 'It rains.', subject: 'Weather' });
  // One answer is for the weather and one for telling what was sent. A third would mean that the
  // first step was done again after the wait.
  expect(told('answerWithOpenAI')).toHaveLength(2);
});

test.each([
  ['the one that waits, as it is', 'ada', 'post'],
  ['a later one', 'bob', undefined],
])('of a longer task only what is left goes on: %s', async (_, recipient, place) => {
  const ran: JsonRecord[] = [];
  const send: ExecuteAction = async ({ action, parameters }) => {
    ran.push(parameters);
    // The first run asks and leaves a destination_id in the task that waits. Later runs succeed,
    // so what the second one receives shows what was taken over.
    if (ran.length > 1) return { ok: true, action, message: 'Sent.' };
    return {
      ok: false,
      action,
      needsUserInput: true,
      message: 'Sure?',
      pendingTask: { destination_id: 'post' },
    };
  };
  const { say, plan } = await openTestCore({ executors: { send_email: send } });
  // The step that is left has the id one in both rows, also when it is the mail to Bob, which was
  // called two before. The id alone therefore can't tell whether it is the step that waited.
  const left = taskPlan(step('one', 'send_email', { recipient }));
  plan(
    taskPlan(
      step('one', 'send_email', { recipient: 'ada' }),
      step('two', 'send_email', { recipient: 'bob' }),
    ),
    { ...left, details: { ...left.details, relationship: 'continue_pending' } },
  );
  await say('Write to Ada and Bob');
  expect(await say('Only to one of them')).toMatchObject({ status: 'completed' });
  expect(ran).toHaveLength(2);
  // Ada is the one who waited, so her step keeps the destination post. Bob's step had not begun,
  // and the undefined shows that nothing of Ada's has passed to it.
  expect([ran[1]?.recipient, ran[1]?.destination_id]).toEqual([recipient, place]);
});

test.each<[string, ActionName]>([
  ['another action takes its place', 'create_workspace_file'],
  ['it did without them before', 'send_email'],
])('the step that waits may be changed to use what is done: %s', async (_, action) => {
  const ran: JsonRecord[] = [];
  const run: ExecuteAction = async ({ action, parameters }) => {
    ran.push(parameters);
    // One executor serves both actions, so ran counts their runs together: the first one asks, and
    // the next one succeeds whichever action it is for.
    if (ran.length > 1) return { ok: true, action, message: 'Done.' };
    return { ok: false, action, needsUserInput: true, message: 'Sure?' };
  };
  const executors = { send_email: run, create_workspace_file: run };
  const { say, plan, service } = await openTestCore({ executors });
  service.reply('answerWithOpenAI', answer('Fog on the hill'));
  // The text refers to the poem among the completed outputs and has a line of its own before it,
  // so the reference has to be replaced inside a longer text.
  const text = 'By me:\n$completedOutputs.poem.message';
  // The mail has a fixed body and depends on nothing. The reply then makes it, or the file that
  // takes its place, use the poem, which the first plan did not foresee.
  plan(
    taskPlan(
      step('poem', 'direct_answer', { description: 'Write a poem' }),
      step('send', 'send_email', { recipient: 'ada', subject: 'Fog', body: 'Hello' }),
    ),
    {
      status: 'ready',
      action,
      task: { path: 'fog.txt', content: text, body: text },
      details: { relationship: 'continue_pending' },
    },
  );
  await say('Write a poem, and greet Ada');
  expect(await say('Use the poem')).toMatchObject({ status: 'completed' });
  // The reply fills both body and content, so one expectation serves the mail and the file: the
  // reference has to be replaced in either field.
  expect(ran[1]).toMatchObject({ body: 'By me:\nFog on the hill', content: 'By me:\nFog on the hill' });
});

test.each([
  ['nothing that was written for us', false, {}, ''],
  ['what the person has added', true, { description: 'It blinks.' }, 'It blinks.'],
])('others read %s in a step that had to wait', async (_, isTaskKept, changes, read) => {
  const ran: JsonRecord[] = [];
  const file: ExecuteAction = async ({ action, parameters }) => {
    ran.push(parameters);
    if (ran.length > 1) return { ok: true, action, message: 'Filed.' };
    // In the second row the executor hands its parameters back as the task that waits, and in the
    // first it gives none. Waiting works both ways, and what others may read has to be right in
    // each.
    const pendingTask = isTaskKept ? (parameters as PlannedTask) : undefined;
    return { ok: false, action, needsUserInput: true, message: 'Where?', pendingTask };
  };
  const { say, plan } = await openTestCore({ executors: { create_jira_issue: file } });
  // What a step is for is told by its description, where it has one.
  const both = (first: { readonly description?: string }) =>
    taskPlan(
      {
        ...step('logo', 'create_jira_issue', { summary: 'Logo', ...first }),
        verification: first.description ?? 'File an issue',
      },
      step('login', 'create_jira_issue', { summary: 'Login' }),
    );
  // The details are taken out so that the relationship can be added beside the steps. Writing new
  // details over the plan would lose the steps.
  const { details, ...changed } = both(changes);
  plan(both({}), { ...changed, details: { ...details, relationship: 'continue_pending' } });
  await say('File two bugs');
  expect(await say('There')).toMatchObject({ status: 'completed' });
  // The words File an issue are the planner's note on how to check the step, so the content stays
  // empty in the first row. It blinks is a description that came with the change, so it is passed
  // on.
  expect(ran[1]).toMatchObject({ summary: 'Logo', content: read });
});

test('a step that is added to a longer task takes nothing over from one that is done', async () => {
  const ran: JsonRecord[] = [];
  const send: ExecuteAction = async ({ action, parameters }) => {
    ran.push(parameters);
    // The second run is Bob's first one, and it is the one that asks. Ada's mail is done by then.
    if (ran.length !== 2) return { ok: true, action, message: 'Sent.' };
    return { ok: false, action, needsUserInput: true, message: 'Sure?' };
  };
  const { say, plan } = await openTestCore({ executors: { send_email: send } });
  // The recipient is also the id of the step, so the ids of the two plans can be compared by name.
  const mail = (recipient: string, more = {}) => step(recipient, 'send_email', { recipient, ...more });
  // The changed plan lists Bob, who waits, and Eva, who is new. Ada is not in it, as her mail has
  // been sent.
  const { details, ...changed } = taskPlan(mail('bob'), mail('eva'));
  plan(taskPlan(mail('ada', { subject: 'For Ada' }), mail('bob')), {
    ...changed,
    details: { ...details, relationship: 'continue_pending' },
  });
  await say('Write to Ada and Bob');
  expect(await say('And to Eva')).toMatchObject({ status: 'completed' });
  const sent = ran.map(({ recipient, subject = 'no subject' }) => `${recipient}: ${subject}`);
  // Bob stands there twice because his first run stopped to ask. Eva has no subject, so the
  // subject of the finished mail to Ada has not passed to the step that was added.
  expect(sent).toEqual(['ada: For Ada', 'bob: no subject', 'bob: no subject', 'eva: no subject']);
});

test('what a longer task has done is not done again when the rest goes on at a website', async () => {
  const ran: unknown[] = [];
  const run: ExecuteAction = async ({ action }) => {
    ran.push(action);
    return { ok: true, action, message: 'Done.' };
  };
  // This is what an executor leaves behind when an app has to be connected first. It names the
  // app, so that the person can choose between connecting it and using its website.
  const pendingTask = { connectedProvider: true, connectionRequired: true, service: 'Boards' };
  const connect: ExecuteAction = async ({ action }) => {
    return { ok: false, action, reason: 'provider_connection_required', message: 'Connect it.', pendingTask };
  };
  const executors = { send_email: run, create_jira_issue: connect, browser: run };
  const { say, plan } = await openTestCore({ executors });
  // The route says that the website is to be used. The second plan brings no steps of its own, so
  // those that are left have to come from the task that waits.
  const details = { relationship: 'continue_pending', execution_route: 'browser' };
  plan(taskPlan(step('send', 'send_email', {}), step('post', 'create_jira_issue', {}, ['send'])), {
    status: 'ready',
    action: 'task_plan',
    details,
  });
  expect(await say('Tell Ada and post it')).toMatchObject({ status: 'needs_input' });
  expect(await say('Use the website')).toMatchObject({ status: 'completed' });
  // The mail appears once, so it was not sent again. The second step was planned as
  // create_jira_issue and ends up as browser steps, since that is the route that the reply chose.
  expect(ran).toEqual(['send_email', 'sandboxed_browser_steps']);
});

test('who works by a description is told once what the steps before found, also after a wait', async () => {
  const told: unknown[] = [];
  const pendingTask = { connectedProvider: true, connectionRequired: true, service: 'Boards' };
  const work: ExecuteAction = async ({ action, parameters }) => {
    told.push(parameters.description);
    // There are three runs: the first finds the weather, the second stops for a connection, and
    // the third does the same step again at the website.
    if (told.length === 1) return { ok: true, action, message: 'Oslo has snow.' };
    if (told.length > 2) return { ok: true, action, message: 'Noted.' };
    return { ok: false, action, reason: 'provider_connection_required', message: 'Connect it.', pendingTask };
  };
  const { say, plan } = await openTestCore({ executors: { browser: work } });
  const browse = 'sandboxed_browser_steps';
  const details = { relationship: 'continue_pending', execution_route: 'browser' };
  plan(
    taskPlan(
      step('look', browse, { description: 'Find the weather.' }),
      step('note', browse, { description: 'Note the weather.' }, ['look']),
    ),
    { status: 'ready', action: 'task_plan', details },
  );
  expect(await say('Note the weather of Oslo')).toMatchObject({ status: 'needs_input' });
  expect(await say('Use the website')).toMatchObject({ status: 'completed' });
  const informed = 'Note the weather.\n\nEarlier steps gave this:\n\nOslo has snow.';
  // What the earlier step found is added below the description. The last two entries are equal, so
  // the second try starts from the description as it was and does not add the findings once more.
  expect(told).toEqual(['Find the weather.', informed, informed]);
});

// For the page the content is plain text. The document has HTML as its content and the plain words
// under text, and the steps after it are expected to get the plain words in both cases.
test.each([
  ['page', 'read_page_content', { content: 'Open at nine.', format: 'text' }],
  ['document', 'read_google_doc', { content: '<p>Open at nine.</p>', format: 'html', text: 'Open at nine.' }],
] as const)(
  'the text of a %s that was read goes on to the steps after it',
  async (_what, reading, output) => {
    const told: unknown[] = [];
    const read: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'I read it.', output });
    const work: ExecuteAction = async ({ action, parameters }) => {
      told.push(parameters.description);
      return { ok: true, action, message: 'Noted.' };
    };
    const { say, plan } = await openTestCore({ executors: { [reading]: read, browser: work } });
    const note = (id: string, description: string) =>
      step(id, 'sandboxed_browser_steps', { description }, ['read']);
    // The first note depends on the reading without saying where its text belongs, so the text is
    // added at the end. The second puts a reference into its description, and then the text takes
    // that place and is not added again.
    plan(
      taskPlan(
        step('read', reading, {}),
        note('one', 'Note it'),
        note('two', 'Note: $steps.read.output.message'),
      ),
    );
    await say('Note this twice');
    expect(told).toEqual(['Note it\n\nEarlier steps gave this:\n\nOpen at nine.', 'Note: Open at nine.']);

    // Here no step uses what was read, so the executor's own message is what the person is told
    // first.
    plan(taskPlan(step('read', reading, {}), step('time', 'get_current_time', {})));
    expect((await say('Read this and tell me the time')).assistantMessage).toMatch(/^I read it\.\n/);
  },
);

test('others read an answer and its links without the marks of Markdown, and a document as it is', async () => {
  const sent: unknown[] = [];
  const read: ExecuteAction = async ({ action }) => {
    return { ok: true, action, message: 'I read it.', output: { content: '* 2 *eggs*' } };
  };
  const send: ExecuteAction = async ({ action, parameters }) => {
    sent.push(parameters.body);
    return { ok: true, action, message: 'Sent.' };
  };
  const { say, plan, service } = await openTestCore({
    executors: { read_google_doc: read, send_email: send },
  });
  // The body has marks of its own around Ana, which have to stay as they were written. Below them
  // come an answer, which loses its marks, and a document, which keeps them.
  const body = 'Hi *Ana*\n\n$steps.list.output.message\n\n$steps.doc.output.message';
  plan(
    taskPlan(
      step('list', 'direct_answer', { description: 'A packing list' }),
      step('doc', 'read_google_doc', {}),
      step('mail', 'send_email', { body }, ['list', 'doc']),
    ),
  );
  // The list mixes marks with characters that merely look like them. The stars in 2*3*4 are no
  // emphasis, the numbering starts at 3, and the last line is a bare link in angle brackets.
  const list =
    '**Food**\n\n3. 2*3*4 rolls\n4. [Mix](https://food.example/mix)\n   - no _nuts_\n\n<https://food.example>';
  service.reply('answerWithOpenAI', answer(list));
  await say('Mail a packing list and my notes');
  const plain =
    'Food\n\n3. 2*3*4 rolls\n4. Mix (https://food.example/mix)\n  - no nuts\n\nhttps://food.example';
  // The stars of the sum and the number 3 have survived, while bold and italic marks are gone. The
  // named link has become Mix with its address in brackets, so that nothing is lost for a reader
  // of plain text.
  expect(sent).toEqual([`Hi *Ana*\n\n${plain}\n\n* 2 *eggs*`]);
});

test('an invitation that follows the reading of a mail knows the mail and who wrote to whom', async () => {
  const invited: unknown[] = [];
  const metadata = { provider: 'gmail', messages: [{ from: { address: 'ada@example.com' } }] };
  const output = { title: 'Renewal', content: 'Shall we meet?', metadata };
  const read: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'I read it.', output });
  const invite: ExecuteAction = async ({ action, parameters }) => {
    // The executor finds what the earlier step read under source. The plan does not set this
    // field, so it has to be filled in from the step that the invitation depends on.
    invited.push(parameters.source);
    return { ok: true, action, message: 'Sent.' };
  };
  const { say, plan } = await openTestCore({
    executors: { read_page_content: read, send_calendar_invite: invite },
  });
  const input = { title: 'Renewal', startsAt: '2027-04-02T10:00' };
  plan(
    taskPlan(step('mail', 'read_page_content', {}), step('invite', 'send_calendar_invite', input, ['mail'])),
  );
  await say('Invite everybody in this mail, Friday at 10');
  // The output arrives whole, metadata included. With the content alone the executor would know
  // the question but not the address of the person who wrote it.
  expect(invited).toEqual([output]);
});

test.each([
  ['picture', { generatedImage: { assetId: 'a'.repeat(32) } }],
  ['file', { path: '/workspace/cat.txt', bytes: 4 }],
])('a %s that one step has made is offered at the end of a longer task', async (_what, made) => {
  // The picture or the file is spread into the result beside its message, so one executor serves
  // both rows.
  const draw: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'Here.', ...made });
  const { say, plan, service } = await openTestCore({ executors: { generate_image: draw } });
  plan(
    taskPlan(
      step('draw', 'generate_image', { description: 'A cat' }),
      step('write', 'direct_answer', { description: 'A poem about it' }),
    ),
  );
  service.reply('answerWithOpenAI', answer('Purr.'));
  // The last step is a poem and has made no file. The result of the whole task therefore has to
  // take the picture or the file over from the step before, or it could not be offered.
  expect(await say('Draw a cat, with a poem')).toMatchObject({ execution: made });
});

test('a picture comes with the text of its step when the next one waits, and not once more at the end', async () => {
  const generatedImage = { assetId: 'a'.repeat(32) };
  const draw: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'Here.', generatedImage });
  const pendingTask = { connectedProvider: true, connectionRequired: true, service: 'Boards' };
  // Switched between the two messages, so the same executor first asks for the connection and then
  // does the work.
  let isConnected = false;
  const note: ExecuteAction = async ({ action }) =>
    isConnected
      ? { ok: true, action, message: 'Noted.' }
      : { ok: false, action, reason: 'provider_connection_required', message: 'Connect it.', pendingTask };
  const { say, plan } = await openTestCore({ executors: { generate_image: draw, browser: note } });
  const browse = 'sandboxed_browser_steps';
  const details = { relationship: 'continue_pending', execution_route: 'browser' };
  plan(
    taskPlan(
      step('draw', 'generate_image', { description: 'A cat' }),
      step('note', browse, { description: 'Note it' }),
    ),
    { status: 'ready', action: 'task_plan', details },
  );
  // The person sees the text of the finished step before the question of the next one. The picture
  // has to come with that text, since it would otherwise be announced and not shown.
  expect(await say('Draw a cat and note it')).toMatchObject({
    assistantMessage: 'Here.\n\nConnect it.',
    execution: { generatedImage },
  });
  isConnected = true;
  const { status, execution } = await say('Use the website');
  expect(status).toBe('completed');
  // The picture was shown with the earlier message. If it were still in this result, the person
  // would get it twice.
  expect(execution).not.toHaveProperty('generatedImage');
});

test('a bare no is answered as it was planned, whatever page is open', async () => {
  const url = 'https://shop.example/order';
  const { say, plan, service, told } = await openTestCore({
    browserAutomation: {
      ...vacantAreas.browserAutomation,
      // The page can be read, and a reply for questions about it is set up below as well. That the
      // refusal is answered without it is therefore a choice and not the result of a failed
      // reading.
      readPageForQuestion: async () => ({ ok: true as const, evidence: { url, visibleText: 'Order now' } }),
    },
  });
  // The plan is an ordinary answer but for refuses_pending. That flag is what tells a no to
  // something that waits from a question that the open page could answer.
  plan({ status: 'ready', action: 'direct_answer', details: { refuses_pending: true } });
  service.reply('answerWithOpenAI', answer('All right.'));
  service.reply('answerAskPageWithAI', answer('The page says nothing of that.'));
  const about = { activePageContext: true, activeBrowserPage: createFakePage(url), activeBrowserUrl: url };
  expect(await say('No, forget it', about)).toMatchObject({ assistantMessage: 'All right.' });
  expect(told('answerAskPageWithAI')).toEqual([]);
});

test('a task may end on another page than it began on', async () => {
  let url = 'https://museum.example/visit';
  const browserAutomation = {
    ...vacantAreas.browserAutomation,
    // Each reading of the page is refused. The task has to finish all the same, since the last
    // step can work from the result of the booking and does not need the page.
    readPageForQuestion: async () => ({ ok: false as const, message: 'The source page changed.' }),
  };
  const book: ExecuteAction = async ({ action }) => {
    url = 'https://museum.example/booked';
    return { ok: true, action, message: 'Booked.' };
  };
  const { say, plan, service } = await openTestCore({ browserAutomation, executors: { browser: book } });
  const booking = step('book', 'sandboxed_browser_steps', { description: 'Book a ticket' });
  // The last step depends on the booking, so it is told what came of it and need not look it up.
  plan(taskPlan(booking, step('tell', 'direct_answer', { description: 'Say when' }, ['book'])));
  service.reply('answerWithOpenAI', answer('You go at nine.'));
  const page = createFakePage(url);
  const about = { activePageContext: true, activeBrowserPage: page, activeBrowserUrl: url };
  expect(await say('Book a ticket', about)).toMatchObject({ assistantMessage: 'You go at nine.' });
});

test('an app that has begun a task goes on with it itself', async () => {
  const { say } = await openTestCore();
  const pendingTask = {
    action: 'sandboxed_browser_steps' as const,
    service: 'Boards',
    originalCommand: 'Move my card',
    providerSequence: { transcript: [] },
  };
  const resumed: unknown[] = [];
  const result = await say('I am signed in', {
    pendingTask,
    continuation: 'login_complete',
    // A rejection makes the turn fail if the browser is asked. In carryOutAction a
    // providerSequence is looked at first, and such a task goes to resumeConnectedProviderTurn
    // without reaching this function.
    resolveGenericBrowserTurn: () => Promise.reject(new Error('Asked the browser')),
    async resumeConnectedProviderTurn(request) {
      resumed.push(request);
      return { ok: true, status: 'completed', assistantMessage: 'Moved.' };
    },
  });
  expect(result.assistantMessage).toBe('Moved.');
  expect(resumed).toMatchObject([{ message: 'Move my card', userRequest: 'I am signed in' }]);
});

// The work was begun by the app Notes. The first service is its own address in another form, the
// second is another connected app, and the third belongs to no app, which is what sends the work
// elsewhere.
test.each([
  ['notes.example', 'In an app'],
  ['Lists', 'In an app'],
  ['shop.example', 'Elsewhere'],
])(
  'what an app has begun stays with apps, unless the person names a place without one: %s',
  async (service, where) => {
    const connected = [{ id: 'l', label: 'Lists', domain: 'lists.example' }];
    const { say, plan } = await openTestCore({
      connectedProviders: { ...vacantAreas.connectedProviders, listConnectedApps: async () => connected },
    });
    const action = 'sandboxed_browser_steps';
    // The empty object is enough to count as begun by an app, since carryOutAction tests whether
    // providerSequence is truthy and not what it holds.
    const pendingTask = { action, service: 'Notes', connectedProvider: true, providerSequence: {} } as const;
    const task = { url_or_query: 'https://shop.example/' };
    // The address is that of the shop in each row. It must not decide by itself, as the planner
    // may name it while the service still points to an app.
    plan({
      status: 'ready',
      action,
      service,
      task,
      effect: 'read',
      details: { relationship: 'continue_pending' },
    });
    const done = (assistantMessage: string) => async () => ({
      ok: true,
      status: 'completed' as const,
      assistantMessage,
    });
    // Both ways are open and each answers with its own words, so the answer tells which of them
    // was taken.
    const { assistantMessage } = await say('No, there', {
      pendingTask,
      resumeConnectedProviderTurn: done('In an app'),
      resolveGenericBrowserTurn: done('Elsewhere'),
    });
    expect(assistantMessage).toBe(where);
  },
);

test('an answer that also asks for more loses nothing that the app has told', async () => {
  const { say, plan } = await openTestCore();
  const action = 'sandboxed_browser_steps';
  // What the app has told so far is two people named Kim. The reply Roth makes sense only together
  // with this list.
  const providerSequence = { transcript: [{ tool: 'find_contacts', result: 'c1: Kim Lee, c2: Kim Roth' }] };
  const { details, ...planned } = taskPlan(
    step('tell', action, { service: 'Contacts', description: 'Tell the number of Kim Roth' }),
    step('note', action, { service: 'Contacts', description: 'Note that Kim Roth calls' }, ['tell']),
  );
  plan({ ...planned, details: { ...details, relationship: 'continue_pending' } });
  const asked: unknown[] = [];
  // One function serves both ways, so the order of the entries is that of the steps, whichever way
  // each of them took.
  const done = async ({ planned }: { readonly planned: { readonly task?: PlannedTask | null } }) => {
    asked.push(planned.task?.providerSequence);
    return { ok: true, status: 'completed' as const, assistantMessage: 'Done.' };
  };
  await say('Roth, and note that she calls', {
    pendingTask: { action, service: 'Contacts', connectedProvider: true, providerSequence },
    resumeConnectedProviderTurn: done,
    resolveGenericBrowserTurn: done,
  });
  // The first step answers what was asked and gets the transcript, so the app need not search
  // again. The second is new work and starts without one, or it would pass for something that the
  // app has begun.
  expect(asked).toEqual([providerSequence, undefined]);
});

test('the website of an app may be used in its place, and keeps the task when it has a question', async () => {
  const visited: unknown[] = [];
  // The website has a question of its own, so the turn ends with a task that waits and not with a
  // result.
  const browse: ExecuteAction = async ({ action, parameters }) => {
    visited.push(parameters.url_or_query);
    return {
      ok: false,
      action,
      reason: 'browser_input_required',
      needsUserInput: true,
      message: 'Which board?',
    };
  };
  const { say, told } = await openTestCore({ executors: { browser: browse } });
  const pendingTask = {
    action: 'create_jira_issue' as const,
    connectedProvider: true,
    connectionRequired: true,
    service: 'Boards',
    url_or_query: 'https://boards.example/',
  };
  // The choice comes in fields of the turn and not just in words, so it does not have to be
  // planned. The last expectation of this test relies on that.
  const chosen = { pendingTask, continuation: 'browser_fallback', providerRouteChoice: 'browser' } as const;
  // The action of the waiting task has changed from the one for the app to the one for the
  // browser. Otherwise the answer to Which board would go back to the app that the person has just
  // passed over. The address stays, so the work goes on at the same site.
  expect(await say('Use the website', chosen)).toMatchObject({
    status: 'needs_input',
    assistantMessage: 'Which board?',
    pendingTask: { action: 'sandboxed_browser_steps', url_or_query: 'https://boards.example/' },
    execution: { browserFallbackAvailable: true },
  });
  expect(visited).toEqual(['https://boards.example/']);
  expect(told('planConversationTurn')).toEqual([]);
});

test('a research of the catalog is done in the words of the catalog', async () => {
  const { say, service, told } = await openTestCore();
  service.reply('answerWithOpenAI', answer('All is well.'));
  // The context brings the instruction to carry out and a capability that asks for research. What
  // the person sees as the message, Weekly brief, is merely its title.
  const launchContext = {
    type: 'catalog_workflow',
    workflowId: 'default.brief',
    capability: 'direct_answer.research',
    instruction: 'Research the market.',
  } as const;
  expect(await say('Weekly brief', { launchContext })).toMatchObject({ assistantMessage: 'All is well.' });
  expect(told('planConversationTurn')).toEqual([]);
  // The instruction has replaced the title, and current data is required although no plan has said
  // so: it follows from the capability.
  expect(told('answerWithOpenAI')).toMatchObject([
    { message: 'Research the market.', requiresCurrentData: true },
  ]);
});

// The last column is the page text that the second step is expected to get. After a change to the
// page it has to see the page, while undefined means that it works from what the first step has
// found.
test.each([
  ['that was changed for it', 'edit_google_doc', 'Bring a salad.'],
  ['but not where a step has read something for it', 'direct_answer', undefined],
])('a later step of a task sees the open page %s', async (_when, capability, seen) => {
  const url = 'https://docs.example/plan';
  const evidence = { url, title: 'Plan', visibleText: 'Bring a salad.' };
  const { say, plan, service, told } = await openTestCore({
    executors: { edit_google_doc: async ({ action }) => ({ ok: true, action, message: 'Changed.' }) },
    browserAutomation: {
      ...vacantAreas.browserAutomation,
      readPageForQuestion: async () => ({ ok: true as const, evidence }),
    },
  });
  // The step refers to the other one as first in both rows, so the capability of that step is the
  // one thing that differs.
  const tell = step('tell', 'direct_answer', { description: 'What is left to do?' }, ['first']);
  plan(taskPlan(step('first', capability, { description: 'April is now May' }), tell));
  service.reply('answerAskPageWithAI', answer('Read.'));
  service.reply('answerWithOpenAI', answer('A salad.'));
  await say('Do it', {
    activePageContext: true,
    activeBrowserPage: createFakePage(url),
    activeBrowserUrl: url,
  });
  // Where the service was not asked at all, the empty object lets the expectation on taskEvidence
  // fail with a clear message, in place of an error while the fields are taken out.
  const { taskEvidence, pageEvidence } = told('answerWithOpenAI').at(-1) ?? {};
  expect(taskEvidence).toBeTruthy();
  expect(membersOf(pageEvidence).visibleText).toBe(seen);
});

test('a question about the open page is answered from what it says', async () => {
  const url = 'https://museum.example/visit';
  const page = createFakePage(url);
  const source = { url, title: 'Visit', visibleText: 'Open from nine.' };
  const browserAutomation = {
    ...vacantAreas.browserAutomation,
    readPageForQuestion: async () => ({ ok: true as const, evidence: source }),
  };
  const { say, plan, service, told } = await openTestCore({ browserAutomation });
  plan({ status: 'ready', action: 'direct_answer' });
  service.reply('answerAskPageWithAI', answer('From nine.'));
  const about = { activePageContext: true, activeBrowserPage: page, activeBrowserUrl: url };
  // The text of the page is kept in the result as well, so that a later message can refer to what
  // was read.
  expect(await say('When does it open?', about)).toMatchObject({
    assistantMessage: 'From nine.',
    execution: { evidenceCache: { url, visibleText: 'Open from nine.' } },
  });
  expect(told('answerAskPageWithAI')).toMatchObject([{ pageEvidence: { visibleText: 'Open from nine.' } }]);

  // With a file in the conversation the question goes to the general answering service, which gets
  // the page and the file together. The reply for questions about a page alone would leave out the
  // file.
  const conversationAttachments = [{ filename: 'plans.txt', mimeType: 'text/plain', text: 'Come at eight.' }];
  service.reply('answerWithOpenAI', answer('An hour too early.'));
  expect(await say('Does my plan fit?', { ...about, conversationAttachments })).toMatchObject({
    assistantMessage: 'An hour too early.',
  });
  expect(told('answerWithOpenAI')).toMatchObject([
    { pageEvidence: { visibleText: 'Open from nine.' }, attachments: conversationAttachments },
  ]);

  // A link is followed while the turn is planned.
  const readPageText = async () =>
    page.url() === url ? { ok: true as const, evidence: source } : refusal('source_page_unavailable');
  const moved = await openTestCore({ browserAutomation: { ...vacantAreas.browserAutomation, readPageText } });
  // The reply moves the page on before it gives the plan. From then on readPageText refuses, so an
  // answer from the page is possible only if its text was read before the planner was done.
  moved.service.reply('planConversationTurn', async () => {
    await page.goto('https://museum.example/shop');
    return { result: { ok: true, data: conversationPlan({ status: 'ready', action: 'direct_answer' }) } };
  });
  moved.service.reply('answerAskPageWithAI', answer('From nine.'));
  expect(await moved.say('When does it open?', about)).toMatchObject({ assistantMessage: 'From nine.' });

  // An order that was stopped on its way has led the page on, which could not be read meanwhile.
  const ordered = 'https://museum.example/ordered';
  // One address can be read and any other is refused, so the outcome depends on where the turn
  // looks.
  const readPage = async (_page: unknown, address: string) =>
    address === ordered
      ? { ok: true as const, evidence: { url: ordered, visibleText: 'Ordered.' } }
      : refusal('source_page_unavailable');
  const left = await openTestCore({
    browserAutomation: { ...vacantAreas.browserAutomation, readPageForQuestion: readPage },
  });
  left.plan({ status: 'ready', action: 'direct_answer' }, { status: 'ready', action: 'direct_answer' });
  // The page is shared with the parts above and stands at the shop by now. Neither that address
  // nor the one in the fields is one that readPage accepts, so the first answer has to do without
  // the page.
  const stopped = { ...about, isStepUnconfirmed: true };
  left.service.reply('answerWithOpenAI', answer('It may have gone out.'));
  expect(await left.say('Stop', stopped)).toMatchObject({ assistantMessage: 'It may have gone out.' });
  // The page moves on while the fields of the turn still name the old address. The next answer
  // comes from the page, so it is the present address that is read.
  await page.goto(ordered);
  left.service.reply('answerAskPageWithAI', answer('It has gone out.'));
  expect(await left.say('Stop', stopped)).toMatchObject({ assistantMessage: 'It has gone out.' });

  // This core has no reading set up. The question must not be answered as if the page had been
  // seen, so the person is told that it is gone, in a turn that asks and does not fail.
  const closed = await openTestCore();
  closed.plan({ status: 'ready', action: 'direct_answer' });
  expect(await closed.say('When does it open?', about)).toMatchObject({
    ok: true,
    status: 'needs_input',
    assistantMessage: expect.stringContaining('no longer available'),
  });
});

test('what was found is told in a sentence, with what may come next', async () => {
  const found = { ok: true, message: '3 rows' };
  const { say, plan, service } = await openTestCore({
    executors: {
      // The result is a bare count of rows. That is not what the person is told: the summary below
      // takes its place in the answer.
      list_jira_projects: async () => found,
      get_stripe_balance: async () => ({ ...found, followUpSuggestions: [' And last week? ', ''] }),
    },
  });
  const next = { label: 'Open it', command: 'Open the first', risk: 'navigation' };
  service.reply('summarizeCompletedExecution', { result: 'You have three.' });
  service.reply('suggestNextActions', { result: { ok: true, data: { nextActions: [next] } } });
  plan({ status: 'ready', action: 'list_jira_projects' }, { status: 'ready', action: 'get_stripe_balance' });
  expect(await say('What is there?')).toMatchObject({
    assistantMessage: 'You have three.',
    execution: { nextActions: [next] },
  });
  // The second executor brings suggestions itself. The first is trimmed and serves as both label
  // and command, with a risk of read_only, and the empty one is dropped. The result has this one
  // entry, so the suggestion of the service is not added to it.
  const asked = { label: 'And last week?', command: 'And last week?', risk: 'read_only' };
  expect(await say('How much is it?')).toMatchObject({ execution: { nextActions: [asked] } });
});

test('what was found is told although nobody says what may come next', async () => {
  const { say, plan, service } = await openTestCore({
    executors: { list_jira_projects: async () => ({ ok: true, message: '3 rows' }) },
  });
  service.reply('summarizeCompletedExecution', { result: 'You have three.' });
  // This promise is never settled. The turn has to finish without the suggestions, so an answer
  // that is ready is not held back by an extra, and the test would run into its time limit if it
  // were.
  service.reply('suggestNextActions', () => new Promise(() => {}));
  plan({ status: 'ready', action: 'list_jira_projects' });
  expect(await say('What is there?')).toMatchObject({ ok: true, assistantMessage: 'You have three.' });
});

test('a question about browsing time is answered from its sums', async () => {
  const browsingTime = {
    range: 'week',
    from: '2025-03-03',
    to: '2025-03-09',
    trackingEnabled: true,
    totalMs: 7,
    previousTotalMs: 0,
    sites: [],
    siteCount: 0,
    spaces: [],
    days: [],
  };
  const sums = {
    ok: true,
    action: 'get_browsing_time' as const,
    presentation: 'conversation',
    message: 'No answer.',
    extractedData: { browsingTime },
  };
  const { say, plan, service } = await openTestCore({ executors: { get_browsing_time: async () => sums } });
  // The executor has a message of its own, No answer, which is what the person would read if the
  // sums were not passed on. The expectation asks for the sentence that was made from them.
  service.reply('answerBrowsingTime', { result: { message: 'All of it went to one site.' } });
  plan({ status: 'ready', action: 'get_browsing_time' });
  expect(await say('Where did my week go?')).toMatchObject({
    assistantMessage: 'All of it went to one site.',
  });
});

test('a chosen workflow takes the place of the plan', async () => {
  const { say, plan } = await openTestCore();
  // The details name a saved workflow beside an ordinary browser task. The id has to win, or the
  // person would get steps made up for the bank in place of those that they saved.
  const details = { request_kind: 'external_action', saved_workflow_id: 'rent' };
  plan({
    status: 'ready',
    action: 'sandboxed_browser_steps',
    task: { url_or_query: 'https://bank.example/' },
    details,
  });
  const result = await say('Pay the rent', {
    savedWorkflows: [{ id: 'rent', command: 'Pay my rent' }],
    // The answer repeats the id that it was given, which shows that the workflow was looked up in
    // the list and passed on.
    replaySavedWorkflow: async ({ id }) => ({
      ok: true,
      status: 'completed',
      assistantMessage: `Ran ${id}.`,
    }),
  });
  expect(result.assistantMessage).toBe('Ran rent.');
});

test('steps that do not fit together are not begun', async () => {
  const { say, plan, told } = await openTestCore();
  // The two steps wait for each other, so there is no order in which they could be done.
  plan(taskPlan(step('one', 'direct_answer', {}, ['two']), step('two', 'direct_answer', {}, ['one'])));
  expect(await say('Go round')).toMatchObject({
    status: 'blocked',
    execution: { reason: 'invalid_task_plan' },
  });
  // Nothing was asked, so the steps were checked together before the first one began. A task that
  // can't be finished must not be half done.
  expect(told('answerWithOpenAI')).toEqual([]);
});

test('a step whose input was not found is not begun', async () => {
  const { say, plan, service } = await openTestCore();
  const ask = step('ask', 'direct_answer', { description: 'What does it cost?' });
  // An answer has a text but no field named price here, so this reference leads nowhere.
  const content = '$steps.ask.output.price';
  plan(taskPlan(ask, step('save', 'create_workspace_file', { path: 'p.txt', content }, ['ask'])));
  service.reply('answerWithOpenAI', answer('Nobody knows.'));
  const execution = { ok: false, reason: 'step_output_missing' };
  // The step ends as blocked. If it went on, the file would hold the reference itself in place of
  // a price.
  expect(await say('Note the price')).toMatchObject({ status: 'blocked', execution });
});

test('who asks about a step that waits for approval is answered by what it holds', async () => {
  const { say, plan, told, service } = await openTestCore();
  // A related request asks about what waits and does not go on with it, so the steps have to be
  // told to whoever answers, and none of them is done.
  plan({ status: 'ready', action: 'direct_answer', details: { relationship: 'related_request' } });
  service.reply('answerWithOpenAI', answer('It thanks Rosa.'));
  const note = { action: 'create_workspace_file', path: 'rosa.txt', content: 'Dear Rosa' } as const;
  const pendingStep = { id: 'save', task: note };
  const mail = { service: 'Post', tool: 'send_mail', arguments: { body: 'Dear Kim' } };
  // The two take different ways through proposalIn in waiting-tasks.ts. For the longer task it
  // goes down to the task in pendingStep, and for the step of an app it tells the proposedCall,
  // since nothing else of such a task is told.
  const waiting = [
    { action: 'task_plan', pendingStep } as const,
    { action: 'sandboxed_browser_steps', connectedProvider: true, proposedCall: mail } as const,
  ].map((task, at) => ({ waitingId: String(at), task, isProposed: true }));
  await say('What do they say?', { waiting });
  const [facts] = told('answerWithOpenAI');
  // Both texts come after the words that nothing of this has been done, in the order of the list.
  // Without those words the answer could speak of a mail that was sent.
  expect(JSON.stringify(facts?.conversationMessages)).toMatch(/not been done.*Dear Rosa.*Dear Kim/);
});

test('a text that goes into a file and a mail is changed for both', async () => {
  const { say, plan, service } = await openTestCore();
  // The file and the mail both refer to the output of one step. That shared output is the place
  // where a change has to arrive if both are to get it.
  const content = '$steps.list.output.message';
  const list = step('list', 'direct_answer', { description: 'Make a packing list' });
  const save = step('save', 'create_workspace_file', { path: 'p.txt', content }, ['list']);
  const mail = { recipient: 'eva@a.test', subject: 'Packing', body: content };
  const details = { relationship: 'continue_pending' };
  // Makes a reply that names the file step alone. The mail is not mentioned in it, just as the
  // person does not mention it.
  const change = (text: string) => {
    const task = { path: 'p.txt', content: text };
    return { status: 'ready', action: 'create_workspace_file', task, details } as const;
  };
  plan(
    taskPlan(list, save, step('send', 'send_email', mail, ['list'])),
    change('Tent, book'),
    change('Tent'),
  );
  service.reply('answerWithOpenAI', answer('Tent, boots'));
  await say('Make a packing list, save it and mail it to Eva');
  // The second round changes a text that has been changed once already, so the waiting step has to
  // be matched with its present text and not with the first answer.
  for (const [said, message] of [
    ['A book, no boots', 'Tent, book'],
    ['No book', 'Tent'],
  ] as const) {
    const { execution } = await say(said);
    // The changed text is looked for in the output of the list and not in the file step. The mail
    // takes its body from there after the approval, and Eva would get the boots if it still held
    // the first answer.
    expect(execution).toMatchObject({ taskPlanContinuation: { outputs: { list: { message } } } });
  }
});

test('a task that ends at a failed step tells what it has found out, and names what else was not done', async () => {
  const { say, plan, service } = await openTestCore();
  const ask = step('ask', 'direct_answer', { description: 'What does it cost?' });
  const content = '$steps.ask.output.price';
  const save = step('save', 'create_workspace_file', { path: 'p.txt', content }, ['ask']);
  const list = step('list', 'create_workspace_file', { path: 'list.txt', content: 'Milk' });
  // The third step fails because the answer has no price. The fourth depends on nothing and could
  // have been done, yet it is not begun, so the person has to be told of it.
  plan(taskPlan(step('age', 'direct_answer', { description: 'How old is it?' }), ask, save, list));
  service.reply('answerWithOpenAI', answer('Nobody knows.'));
  const { assistantMessage } = await say('How old is it? Note the price, and make a list');
  // Both questions get the same reply, and it is expected once. After it come the reason for the
  // stop and then the step that was left, named with its file so that the person can ask for it
  // again.
  expect(assistantMessage).toMatch(
    /^Nobody knows\.\n\nAn earlier .*\n\nThe rest of this task was not done: Create local file “list.txt”\.$/,
  );
});

test('a step that waited for an answer and is done since is not told as waiting', async () => {
  const invite: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'Invited.' });
  const { say, plan, told, service } = await openTestCore({ executors: { send_calendar_invite: invite } });
  const pendingTask = parsePlannedTask({
    action: 'task_plan',
    pendingStep: { id: 'invite', task: { action: 'send_calendar_invite', title: 'Tea' } },
  }) as PendingTask;
  const { details, ...planned } = taskPlan(
    step('invite', 'send_calendar_invite', { title: 'Tea' }),
    step('tell', 'direct_answer', { description: 'Say who comes' }, ['invite']),
  );
  plan({ ...planned, details: { ...details, relationship: 'continue_pending' } });
  service.reply('answerWithOpenAI', answer('Ana comes.'));
  const note = { action: 'create_workspace_file', path: 'rosa.txt', content: 'Dear Rosa' } as const;
  // The invitation stands last, which makes it the one that a message is about when it names none.
  // The note before it is a proposal that still waits for a yes.
  const waiting = [
    { waitingId: '1', task: note, isProposed: true },
    { waitingId: '2', task: pendingTask },
  ];
  await say('At 9', { pendingTask, waiting });
  const [facts] = told('answerWithOpenAI');
  // The facts are turned into one line, so the pattern reaches across all of them. After the words
  // for what has not been done, Tea may not occur anywhere, while the note has to, and the result
  // of the invitation comes behind it.
  expect(JSON.stringify(facts)).toMatch(/has not been done(?!.*Tea).*Dear Rosa.*Invited/);
});

const FIRST = 'Save yes, and enter tea at 9';

// The last column is what the app hears as the words of the person. Work that is yet to begin gets
// the first message, and work that an app has begun keeps the command that it began with.
test.each([
  ['yet to begin', {}, FIRST],
  ['begun before', { providerSequence: { toolCallCount: 1 }, originalCommand: 'Enter tea' }, 'Enter tea'],
])('what the user says at one step is no word about a later one: %s', async (_, begun, userRequest) => {
  const { core, say, plan } = await openTestCore();
  const file = step('save', 'create_workspace_file', { path: 'w.txt', content: 'Yes' });
  // What the row gives for begun is spread into the input, so the row decides whether an app is
  // already at work on this step.
  const enter = (time: string) =>
    step('enter', 'sandboxed_browser_steps', { description: `Tea at ${time}`, ...begun });
  const change = (time: string) => {
    const { details, ...changed } = taskPlan(file, enter(time));
    return { ...changed, details: { ...details, relationship: 'continue_pending' } };
  };
  // The first plan starts the task and the second moves the tea to 10. The third is the same as
  // the second, so saving under another name brings no change to the later step.
  plan(taskPlan(file, enter('9')), change('10'), change('10'));
  await say(FIRST);
  await say('Tea rather at 10');
  const { taskPlanContinuation } = (await say('Save it as v.txt')).execution!;
  const heard: unknown[] = [];
  // The file step is reported as saved, which leaves entering the tea as the step to go on with.
  // It goes to resolveProviderTurn, where the request is noted.
  await core.runTaskPlanContinuation(
    null,
    taskPlanContinuation!,
    { ok: true, message: 'Saved.' },
    {
      activeBrowserUrl: null,
      activePageContext: false,
      activeBrowserPage: null,
      conversationAttachments: [],
      conversationMessages: [],
      async resolveProviderTurn(request) {
        heard.push(request);
        // No app takes the step here. The test needs the request and not what becomes of it.
        return null;
      },
    },
  );
  expect(heard).toMatchObject([
    { message: FIRST, userRequest, planned: { task: { description: 'Tea at 10' } } },
  ]);
  // The new file name was said about the file step, so it may not appear anywhere in what the app
  // hears. The change to 10 does arrive, but through the description in the plan and not as words
  // of the person.
  expect(JSON.stringify(heard)).not.toContain('v.txt');
});

test('a step that waits for a sign-in tells what was done before it, and does not deny it', async () => {
  // The second sentence is true as long as the mail is the whole task. Once an invitation has gone
  // out before it, the same sentence would deny what was done.
  const message = 'Sign in to Gmail. No changes were made.';
  const signIn: ExecuteAction = async ({ action }) => ({ ok: false, action, needsLogin: true, message });
  const invite: ExecuteAction = async ({ action }) => ({ ok: true, action, message: 'Invited.' });
  const { say, plan } = await openTestCore({
    executors: { send_email: signIn, send_calendar_invite: invite },
  });
  const mail = step('mail', 'send_email', {});
  // The first message has the mail alone and the second has the invitation before it, so the same
  // executor result is told in two situations.
  plan(taskPlan(mail), taskPlan(step('invite', 'send_calendar_invite', {}), mail));
  expect((await say('Mail Ana')).execution?.message).toBe(message);
  // The invitation is told first, and the sentence about no changes is gone. The request to sign
  // in stays, as the person still has to act on it.
  expect((await say('Invite Ana and mail her')).execution?.message).toBe('Invited.\n\nSign in to Gmail.');
});

test('whoever allowed a step sees the rest of its task done, by their own words', async () => {
  const said: unknown[] = [];
  const invite: ExecuteAction = async ({ action, turn }) => {
    // Notes which words of the person an executor is given when it runs after an approval, where
    // no new message started the turn.
    said.push(turn.message);
    return { ok: true, action, message: 'Invited.' };
  };
  const { core, service } = await openTestCore({ executors: { send_calendar_invite: invite } });
  service.reply('answerWithOpenAI', answer('All is noted.'));
  // The steps are taken out of the plan because a continuation holds them under another name, next
  // to its outputs and the step that waited.
  const { task_plan } = taskPlan(
    step('send', 'send_email', {}),
    step('invite', 'send_calendar_invite', { description: 'Bring your laptop' }, ['send']),
    step('tell', 'direct_answer', { description: 'Say what was done' }, ['send', 'invite']),
  ).details;
  // This is the state that is kept while the first step waits. The outputs are empty since nothing
  // was done before it, and saidSince holds what the person added after the first command.
  const continuation = parsePlannedTask({
    taskPlan: task_plan,
    outputs: {},
    pendingStep: { id: 'send' },
    originalCommand: 'Write to Ana, then invite her after my last meeting',
    saidSince: ['Tomorrow'],
  });
  const sent = { ok: true, message: 'Sent.' };
  const page = {
    activeBrowserUrl: null,
    activePageContext: false,
    activeBrowserPage: null,
    conversationAttachments: [],
    conversationMessages: [],
    resolveProviderTurn: null,
  };
  expect(await core.runTaskPlanContinuation(null, continuation, sent, page)).toMatchObject({
    ok: true,
    message: 'All is noted.',
    outputs: { send: { message: 'Sent.' } },
  });
  // The two things that the person said are joined with a blank line between them. The description
  // of the step is not part of it: the planner wrote that, and an executor must not take it for
  // the person's wish.
  expect(said).toEqual(['Write to Ana, then invite her after my last meeting\n\nTomorrow']);
});

// The first reply is known by its status alone, as it brings no code, and the second by its code.
// In both the short message of the service gives way to a text that tells the person what has run
// out.
test.each([
  [{ status: 402, error: { message: 'None left' } }, 'No AI credits are available', 'ASK-BILLING-REQUIRED'],
  [
    { status: 429, error: { message: 'Used up', code: 'ai_usage_budget_exceeded' } },
    'daily AI usage allowance',
    'ASK-BUDGET-EXCEEDED',
  ],
])('without a plan the user reads why: %j', async (reply, message, supportCode) => {
  const { say, service } = await openTestCore();
  service.reply('planConversationTurn', reply);
  const result = await say('Hello');
  // The turn is blocked but may be tried again, since credits and allowances can be there at a
  // later time without a change to the message.
  expect(result).toMatchObject({ ok: false, status: 'blocked', execution: { ok: false, retryable: true } });
  expect(result.assistantMessage).toContain(message);
  expect(result.execution?.supportCode).toBe(supportCode);
});

test('a device that is revoked during a turn is offered the way back', async () => {
  const { say, service } = await openTestCore();
  // The devices are revoked before the first call to the service, so the turn starts normally and
  // learns of it on the way.
  service.revokeDevices();
  const { assistantMessage, execution } = await say('Hello');
  expect(assistantMessage).toContain('Choose Restore account access');
  // Another try would fail in the same way until access is restored. That is why retryable is
  // false here and authRequired is set in its place.
  expect(execution).toMatchObject({
    reason: 'hosted_access_unavailable',
    retryable: false,
    authRequired: true,
  });
});

test('what concerns the account is left to whoever runs the turn', async () => {
  const { say, service } = await openTestCore();
  const error = { message: 'Verify your email.', code: 'EMAIL_VERIFICATION_REQUIRED' };
  // The status is the same 402 that means missing credits when it comes without a code, so the
  // code has to be looked at first.
  service.reply('planConversationTurn', { status: 402, error });
  // The turn rejects in place of giving a result, with message and code unchanged. Whoever runs it
  // can then start the verification, which a line of text in the conversation could not do.
  await expect(say('Hello')).rejects.toMatchObject(error);
});

test('"open the second source" opens what stood under that number', async () => {
  const { plan, say } = await openTestCore();
  // The plan gives a number and no address, because the planner has not been asked to copy the
  // address. It has to be looked up in what the assistant said.
  plan({ status: 'ready', action: 'open_url', task: { source_number: 2 }, effect: 'navigate' });
  // The number is the one at the start of the line. The address comes with its path, so the page
  // of that source is opened and not just its site.
  const text = '1. One - https://one.example/\n2. Two - https://two.example/page';
  const { execution } = await say('Open the second source', {
    conversationMessages: [{ role: 'assistant', text }],
  });
  expect(execution).toMatchObject({ ok: true, url: 'https://two.example/page' });
});

test.each([
  'Tell Ada that the wifi password is [redacted]',
  'Create ci.env with the line TOKEN=[redacted GitHub token]',
])(
  '"%s", asked again without its secret, is not carried out, but said about such a mark it is',
  async (text) => {
    const { say, plan } = await openTestCore();
    plan({ status: 'chat', action: 'direct_answer', details: { inline_answer: 'Left out.' } });
    // The mark stands where a secret was taken out before the message was kept. A task that is
    // carried out with it would tell Ada the mark and not the password.
    const said = { role: 'user', text } as const;
    // With the text twice in the conversation it counts as asked again, and the missing secret has
    // to be said once more. With the text there once, it is taken as it was planned, even though
    // it has the same mark.
    expect(await say(text, { conversationMessages: [said, said] })).toMatchObject({
      assistantMessage: expect.stringContaining('the whole task again'),
    });
    expect(await say(text, { conversationMessages: [said] })).toMatchObject({
      assistantMessage: 'Left out.',
    });
  },
);

test('only who goes on with a task that was not kept whole is asked for all of it', async () => {
  const { say, plan } = await openTestCore();
  // This action marks a task of which not everything could be kept, so there is nothing here that
  // could be completed by a reply.
  const pendingTask = { action: INCOMPLETE_TASK } as const;
  // The first plan does not touch what waits and is answered as usual. The second goes on with it,
  // and then the missing parts would be lost without notice if the turn did not stop.
  plan(
    { status: 'chat', action: 'direct_answer', details: { inline_answer: 'Lima.' } },
    { status: 'ready', action: 'send_email', details: { relationship: 'continue_pending' } },
  );
  expect(await say('What is the capital of Peru?', { pendingTask })).toMatchObject({
    assistantMessage: 'Lima.',
  });
  expect(await say('To Ada', { pendingTask })).toMatchObject({
    status: 'needs_input',
    assistantMessage: expect.stringContaining('the whole task again'),
  });
});
