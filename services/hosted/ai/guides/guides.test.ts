/*
 * Runs the guides on replies written by hand, with no model behind them, and checks what comes of
 * them. A test picks a guide by its operation and facts, lets readReply turn text into the written
 * value, and gives that to finish, which returns a result or throws UnfitReply. Where a reply is
 * refused, many tests feed the fault's insisted value into finish again, because that is what a
 * second reply of the same kind comes to. The helpers plan, unfit and faultOf shorten this path
 * for the planner, and the facts in everything are the ground on which cases lay their own by
 * spreading. Guide and finish mostly get the same facts; where they differ, the case is about what
 * finish reads for itself.
 */
import { expect, test } from 'vitest';
import { AI_OPERATION_FIELDS, type AIOperation } from '#shared/ai/operations.ts';
import { withShown } from '#shared/ai/told-words.ts';
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { ACTION_DEFINITIONS } from '#shared/turns/action-definitions.ts';
import { NOT_TO_REPEAT, TOLD_AS_DONE, TOLD_AS_WAITING } from '#shared/turns/proposal.ts';
import { gatherMaterial, promptMessages, spell } from '../model/prompt.ts';
import { readReply } from '../model/read-reply.ts';
import { ACTION_GUIDES } from './actions.ts';
import { leavesOut } from './addresses.ts';
import { UnfitReply } from './guide.ts';
import { guideFor } from './guides.ts';
import { planningGuide } from './planner/planner.ts';
import { unreadIn, withKnownNames } from './step-inputs.ts';
import { workflowGuides } from './workflows.ts';

/**
 * It is aborted from the start. The tests get by with that, since they read their guide and call
 * finish synchronously and wait for nothing; work that heeds this signal would end at once.
 */
const signal = AbortSignal.abort();
/**
 * Here fill puts the same object into all three places, so a test that changed one entry would
 * change the others with it. The tests only read them.
 */
const listings = Array(3).fill({ applyUrl: 'https://shop.example/jobs/1' });
/**
 * The catalog offers each action that has a guide, so a plan built on these facts is not refused
 * because an action is missing from it. The text in people matters as well: an address that stands
 * there counts as told, while a made-up one is asked for. Cases override members by spreading
 * their own behind these.
 */
const everything = {
  message: 'Do this for Ada',
  listings,
  people: 'ada@example.com, bob@a.test, eva@a.test, tom@a.test',
  actionCatalog: [...ACTION_GUIDES.keys()].map((action) => ({ action })),
};

/**
 * Two mails wait at once: the task itself has the id 2, and the other one, with the id 1, stands
 * in alsoWaiting. With two of them a reply has to name ids in replaces or refuses, as relationship
 * or refuses_pending alone would not tell which one is meant.
 */
const several = {
  pendingTask: {
    action: 'send_email',
    waitingId: '2',
    alsoWaiting: [{ action: 'send_email', waitingId: '1' }],
  },
};

// The examples are what a model imitates, so one that finish would refuse would teach it a reply
// that fails. Each goes the whole way here: spelled as the guide asks for it, read back, and
// finished.
test('every example of every guide is a reply that would be accepted as it stands', () => {
  // The operations come from the table of their fields, so a new one is covered without a change
  // here. Object.keys gives plain strings, hence the cast.
  for (const operation of Object.keys(AI_OPERATION_FIELDS) as AIOperation[]) {
    // A guide is built from the facts, so its examples may differ with them. The sets stand for an
    // ordinary turn, one with a connected app, one with two waiting tasks told apart by ids, and
    // one beside an open page. An example that fits only one of these situations is reached
    // through that set.
    for (const facts of [
      everything,
      { ...everything, mcpConnections: [{ label: 'Basket' }] },
      {
        ...everything,
        pendingTask: { waitingId: '2', alsoWaiting: [{ waitingId: '1' }] },
        message: 'Thanks!',
      },
      { message: 'Do it', kind: 'review', activePageContext: true, listings },
    ] as JsonRecord[]) {
      // Not every operation has a guide for given facts, and those without one have no examples to
      // check.
      const guide = guideFor({ operation, facts, signal });
      if (!guide) continue;
      for (const { reply } of guide.examples) {
        // Spelling and reading must be exact inverses here: a member that is lost, renamed or
        // changed in type on the way makes toEqual fail. The operation is passed as the message,
        // because within these loops a bare difference would not tell whose example it was.
        expect(readReply(guide, spell(guide, reply)), operation).toEqual(reply);
        // It must not throw under the same facts for which the guide was made. What the result
        // says is left to the tests below.
        expect(guide.finish(reply, facts).result, operation).toBeDefined();
      }
    }
  }
});

// The flag dropsExtra belongs to the reply and is translated: true beside update_profile becomes
// an empty preferencesExtra, which clears the other wishes. An empty preferencesExtra written
// beside false clears nothing and is left out, and with the action off the flag has no effect at
// all.
test.each([
  [
    { action: 'update_profile', dropsExtra: true },
    { action: 'update_profile', preferencesExtra: '' },
  ],
  [{ action: 'search', preferencesExtra: '', dropsExtra: false }, { action: 'search' }],
  [{ action: 'off', dropsExtra: true }, { action: 'off' }],
])('the other wishes of a job search go only when %j says so', (reply, turn) => {
  const guide = guideFor({ operation: 'interpretJobSearchTurnWithAI', facts: {}, signal });
  // The empty message stands before the spread, so that a case could bring its own. The reply goes
  // through JSON and readReply, as the form may already change what finish gets to see.
  const written = guide && readReply(guide, JSON.stringify({ message: '', ...reply }));
  // This is toEqual and not toMatchObject on purpose of the check: a leftover dropsExtra or an
  // empty preferencesExtra in the turn would fail it.
  expect(written && guide?.finish(written, {}).result).toEqual({ message: '', ...turn });
});

// The saved instructions hold a code with digits in it. The first case drops it although the
// request has nothing to do with it, so it is refused. The second keeps it with another capital,
// which counts as kept. The third names the code in the request itself, so its removal is what the
// person wants.
test.each([
  ['Greet them in French, too', 'Say bonjour. The gate code is secret.', true],
  ['Greet them in French, too', 'Say bonjour. The gate opens with Hidden-secret-1.', false],
  ['Take hidden-secret-1 out', 'Greet guests.', false],
])('"%s" makes "%s" of the instructions, which loses their code: %s', (message, instructions, isLost) => {
  // The old instructions come with the facts, because finish compares the new text with them and
  // with the request. The reply alone could not show that something is gone.
  const facts = { message, profile: { instructions: 'Greet guests. Gate: hidden-secret-1' } };
  const guide = workflowGuides.authorPersonalAgentWithAI;
  const reply = { status: 'ready', message: 'Done.', profile: { instructions } };
  const finish = (written: JsonRecord) => guide.finish(written, facts).result;
  if (!isLost) return expect(finish(reply)).toEqual(reply);
  // The message has to name the lost piece word for word, since a model can only put back what it
  // is told.
  const fault = faultOf(() => finish(reply));
  expect(fault.message).toContain('loses hidden-secret-1');
  // A model that stands by its text gets it through: the insisted value is finished without a
  // second fault, and the result is the same reply as before, with nothing added from the check.
  expect(finish(membersOf(fault.insisted))).toEqual(reply);
});

/**
 * The planner's guide depends on the facts, for instance on which actions and apps there are.
 * Whoever calls its finish has to pass the same facts again, as plan does below.
 */
const plannerFor = (facts: JsonRecord) => planningGuide({ operation: 'planConversationTurn', facts, signal });

/**
 * Goes the way of a real reply. JSON.stringify drops members that are undefined, which several
 * tests use to leave out an optional one; readReply then applies the form, and finish makes the
 * result, of which only data is returned. A refusal comes out as a thrown UnfitReply.
 */
function plan(reply: object, facts: JsonRecord = everything): unknown {
  const guide = plannerFor(facts);
  return membersOf(guide.finish(readReply(guide, JSON.stringify(reply)), facts).result).data;
}

/**
 * The counterpart of plan for replies that must be refused. It gives the fault itself, so that a
 * test can go on with its message and its insisted value.
 */
const unfit = (reply: object, facts: JsonRecord) => faultOf(() => plan(reply, facts));

/**
 * Used instead of toThrow where the error is needed afterwards, since toThrow shows only whether
 * the message fits. A test that gets a value from here has thereby also proved that the reply was
 * refused.
 */
function faultOf(finish: () => unknown): UnfitReply {
  try {
    finish();
  } catch (error) {
    if (error instanceof UnfitReply) return error;
  }
  // This stands behind the try, not in it, so that the catch above cannot take it for a fault of
  // the reply.
  throw new Error('The reply was taken.');
}

// The catalog of this person names a single action, yet direct_answer is expected too: an answer
// in words can be planned without being offered.
test('the planner hears of each offered action once, and of no other', () => {
  const facts = { message: 'Hello', actionCatalog: [{ action: 'open_url' }] };
  // The whole prompt is searched as one string, so a name that slipped into the examples, the form
  // or the facts would be found as well as one in the purpose.
  const prompt = JSON.stringify(promptMessages(gatherMaterial(plannerFor(facts), facts, undefined)));
  // The filter keeps the order of ACTION_GUIDES, so the expected list is in that order and not in
  // the order of the prompt.
  expect([...ACTION_GUIDES.keys()].filter((action) => prompt.includes(action))).toEqual([
    'direct_answer',
    'open_url',
  ]);
  // With the g flag match returns all hits, so a length of one means that neither the catalog nor
  // an example repeats the name and costs the model room twice.
  expect(prompt.match(/open_url/g)).toHaveLength(1);
});

// An app that still waits for a sign-in can do nothing yet, so for the planner it is as if it were
// absent, and the actions that use the token stay. Once Jira is connected under one of its
// aliases, these actions are gone, which leaves a single way to the same issues.
test.each([
  ['with an API token', [], true],
  ['with an app that waits for a sign-in', [{ aliases: ['Atlassian', 'Jira'], signedIn: false }], true],
  ['with its app connected', [{ aliases: ['Atlassian', 'Jira'] }], false],
])('Jira %s is asked through the actions of the token: %s', (_, mcpConnections, isOffered) => {
  // The two actions are checked apart, because one creates and the other looks up. If only one of
  // them vanished, the planner would mix both ways to Jira.
  const { purpose } = plannerFor({ ...everything, mcpConnections });
  expect(purpose.includes('create_jira_issue')).toBe(isOffered);
  expect(purpose.includes('jira_issue_lookup')).toBe(isOffered);
});

// Three operations may have to tell where a setting is: the planner, the plain answer and the
// answer beside a page. The as const keeps the names as literal types, which guideFor needs for
// its operation.
test.each(['planConversationTurn', 'answerWithOpenAI', 'answerAskPageWithAI'] as const)(
  '%s knows where the application has its own things',
  (operation) => {
    expect(guideFor({ operation, facts: everything, signal })?.purpose).toContain('Import browser data');
  },
);

/**
 * A step that writes text, one that saves it, and one that looks at a site. They are as small as a
 * step can be without being refused, so cases spread them and change the one member that they are
 * about.
 */
const write = { action: 'direct_answer', input: { description: 'Write a poem.' } };
const save = (content: string) => ({ action: 'create_workspace_file', input: { path: 'a.txt', content } });
const browse = { action: 'sandboxed_browser_steps', input: { url_or_query: 'a.test', description: 'Look.' } };

// Models call an app's tool directly although a plan has no such step. The shapes are the name as
// the action with its input, the same with the input beside it, the name as the only key, and the
// tool within the input of a browsing step. They all have to end as the same work.
test.each([
  { action: 'close_ticket', input: { id: 'T-3' } },
  { action: 'close_ticket', id: 'T-3' },
  { close_ticket: { id: 'T-3' } },
  { action: browse.action, service: 'Deskly', input: { tool: 'close_ticket', id: 'T-3' } },
])('%j, which calls the tool of an app, is work in that app', (step) => {
  // The name alone is enough to find the app in the first three cases, since just one connection
  // has a tool called so. The service Deskly is then filled in by finish.
  const tools = [{ name: 'list_tickets' }, { name: 'close_ticket' }];
  const facts = { ...everything, message: 'Close T-3', mcpConnections: [{ label: 'Deskly', tools }] };
  // The call becomes a description in words: the tool's name with spaces in place of underscores,
  // and behind a dash its argument with its name. The app's own step chooses the tool again later,
  // so nothing of the call may get lost on the way.
  const work = { action: browse.action, task: { service: 'Deskly', description: 'close ticket – id: T-3' } };
  // With changes set to true the plan is taken at the first try. The step without it is refused
  // once below, and its insisted value leads to the same work.
  expect(plan({ steps: [{ ...step, changes: true }] }, facts)).toMatchObject(work);
  // Who leaves that out, and stays with it, asks for a change.
  expect(plan(unfit({ steps: [step] }, facts).insisted ?? {}, facts)).toMatchObject(work);
});

// The request has two parts, and the quoted one is easily dropped when all has to fit into one
// step. Text in quotation marks can be searched for literally, which makes the gap visible.
test('a text that the person quotes for an app is missed in a plan of one step', () => {
  const message = 'Close T-1 in Deskly and file one for Ben: "Replace toner"';
  const facts = { ...everything, message, mcpConnections: [{ label: 'Deskly' }] };
  const steps = (description: string) => ({
    steps: [{ action: browse.action, service: 'Deskly', input: { description }, changes: true }],
  });
  // The fault repeats the missing quotation, so the model learns which part it has left out and
  // not merely that something is missing.
  expect(unfit(steps('Close T-1'), facts).message).toContain('to do with this: Replace toner');
  // The quoted words come back in small letters here and still count, so the comparison doesn't
  // depend on capitals.
  expect(plan(steps('Close T-1. File "replace toner" for Ben.'), facts)).toBeDefined();
});

// What models write in inputs is brought to known names and values: a filler such as N/A in a
// known member falls away, yes becomes true, a list becomes lines or addresses with commas between
// them. The last case marks the limit: the same kind of word as the content of a file is a text
// and stays.
test.each<[string, JsonRecord, JsonRecord]>([
  [browse.action, { url_or_query: 'N/A', url: 'a.test', description: 'Look.' }, browse.input],
  [browse.action, { url_or_query: 'the current page', description: 'Look.' }, { description: 'Look.' }],
  [browse.action, { ...browse.input, sends: 'Yes' }, { ...browse.input, sends: true }],
  [browse.action, { ...browse.input, sends: 'no', visual: 'N/A' }, { ...browse.input, sends: false }],
  ['get_current_time', { timeZone: 'none' }, {}],
  ['get_current_time', { timezone: 'New York, USA' }, { timeZone: 'America/New_York' }],
  ['get_calendar_meetings', { scope: 'Tomorrow' }, { scope: 'day', dayOffset: 1 }],
  ['get_calendar_meetings', { day: 'tomorrow' }, { scope: 'day', dayOffset: 1 }],
  ['get_calendar_meetings', { date: '2027-01-01' }, { scope: 'day', dayOffset: 2 }],
  ['get_calendar_meetings', { scope: 'Monday' }, { scope: 'day', dayOffset: 5 }],
  ['get_calendar_meetings', { scope: 'next', dayOffset: 0 }, { scope: 'next', dayOffset: 0 }],
  [
    'create_workspace_file',
    { path: 'a.txt', content: ['Tea', 'Rice'] },
    { path: 'a.txt', content: 'Tea\nRice' },
  ],
  ['send_email', { email_body: 'Hi', newSubject: 'Tea' }, { body: 'Hi', subject: 'Tea' }],
  [
    'send_email',
    { to: ['a@a.test'], cc: 'b@a.test', body: 'Hi' },
    { recipient: 'a@a.test, b@a.test', body: 'Hi' },
  ],
  [
    'send_email_batch',
    { emails: [{ to: 'a@a.test', title: 'Tea', message: 'Hi' }] },
    { messages: [{ recipient: 'a@a.test', subject: 'Tea', body: 'Hi' }] },
  ],
  ['send_calendar_invite', { new_time: '13:00' }, { startsAt: '13:00' }],
  ['send_calendar_invite', { date: '2027-01-04', time: '13:00' }, { startsAt: '2027-01-04T13:00' }],
  ['send_calendar_invite', { date: '2027-01-04', startsAt: '13:00' }, { startsAt: '2027-01-04T13:00' }],
  ['send_calendar_invite', { duration: '45 minutes' }, { durationMinutes: 45 }],
  ['workspace_agent', { cwd: '.', description: 'Tidy up.' }, { cwd: '.', description: 'Tidy up.' }],
  ['create_workspace_file', { path: 'a.txt', content: 'None' }, { path: 'a.txt', content: 'None' }],
])('%s with %j leaves out only what says nothing', (action, input, task) => {
  // The clock is half past eleven in the evening, five hours behind UTC, where the next day has
  // already begun. The days have to be counted from the local date: to the first of January it is
  // two days from the thirtieth, though it would be one from the UTC date. Likewise Monday lies
  // five days after that Wednesday.
  expect(withKnownNames({ action, input }, '2026-12-30T23:30:00-05:00').input).toEqual(task);
});

// An end is turned into a length, because the invitation knows only durationMinutes. From ten
// o'clock, 10:45 gives 45 minutes, and 11 am gives 60 in spite of the 30 written beside it. An end
// at 1:00 would lie before the start, so it is read as one in the afternoon, which gives 180.
test.each<[JsonRecord, JsonRecord]>([
  [
    { end: '2027-01-04 10:45', meet: true },
    { durationMinutes: 45, addGoogleMeet: true },
  ],
  [
    { endTime: '11 am', durationMinutes: 30, location: 'Google Meet' },
    { durationMinutes: 60, addGoogleMeet: true },
  ],
  [
    { end_time: '1:00', conference: 'Zoom' },
    { durationMinutes: 180, description: 'Zoom' },
  ],
])('an invitation for ten o’clock with %j has %j', (details, meant) => {
  // The details come last in the spread, so a case can add members without repeating the rest.
  // Google Meet as a place switches on addGoogleMeet, while another service can only be mentioned
  // in the description.
  const input = { title: 'Review', attendees: 'bob@a.test', startsAt: '2027-01-04 10:00', ...details };
  const steps = [{ action: 'send_calendar_invite', input }];
  expect(plan({ steps })).toMatchObject({ task: meant });
  // The start is taken out by destructuring, so that the second half of the test sends a change
  // without one. The end then has to be measured against the start of the invitation that waits,
  // and the new length has to win over the 30 minutes stored there.
  const { startsAt, ...moved } = input;
  const pendingTask = { ...input, action: 'send_calendar_invite', durationMinutes: 30 };
  const changed = { steps: [{ ...steps[0], input: moved }], relationship: 'continue_pending' };
  expect(plan(changed, { ...everything, pendingTask })).toMatchObject({ task: meant });
});

// The planner is not the only way to an invitation. This operation reads the details from the
// request, with attendees as a list and the start under a shorter name, and has to reckon the end
// in the same way.
test('the end of an invitation that is read from the request counts, too', () => {
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts: {}, signal });
  const written = {
    title: 'Review',
    attendees: ['bob@a.test'],
    start: '2027-01-04T10:00',
    end: '10:45',
    meet: true,
  };
  // The guide is made without facts, but finish gets everything, because that is where the guest's
  // address is known from. An unknown address would turn the result into a question.
  const read = guide && readReply(guide, JSON.stringify(written));
  expect(read && guide?.finish(read, everything).result).toMatchObject({
    inputs: { durationMinutes: 45, addGoogleMeet: true },
  });
});

// These wishes cannot be carried out by the action that was chosen. Left out in silence, the
// person would believe in a mail tomorrow or a weekly meeting, so the model is told once and can
// say so.
test.each([
  ['send_email', { recipient: 'bob@a.test', subject: 'Tea', body: 'Hi' }, { sendAt: 'tomorrow at 9' }],
  ['send_calendar_invite', { title: 'Tea', attendees: 'bob@a.test' }, { recurrence: 'weekly' }],
  ['create_workspace_file', { path: 'a.txt', content: 'Hi' }, { folder: 'notes' }],
])('what %s cannot do is given back by name, and only once', (action, input, more) => {
  // The priority of none is added to each case and must not show up in the fault: it says nothing,
  // so nothing is lost with it.
  const fault = unfit({ steps: [{ action, input: { ...input, ...more, priority: 'none' } }] }, everything);
  // The name in the message is the one that the model wrote, taken from the extra members of the
  // case. The full stop behind the action makes sure that nothing else follows in the list.
  expect(fault.message).toContain(`read ${Object.keys(more).join()} of ${action}.`);
  // The second time the plan is taken without the extra member, and the inputs that the action
  // does know are still there.
  const insisted = plannerFor(everything).finish(membersOf(fault.insisted), everything).result;
  expect(insisted).toMatchObject({ data: { action, task: input } });
});

// A value that cannot be understood must not fall away like a filler. Without its zone, the
// question for the time would be answered for here, and without its day, the one for meetings
// would be answered for today.
test.each<[string, JsonRecord, string]>([
  ['get_current_time', { timeZone: 'Atlantis' }, 'IANA'],
  ['get_calendar_meetings', { day: 'Easter' }, 'days after today'],
])('%s with %j is asked for again, not taken for here and now', (action, input, fault) => {
  // The fault says what kind of value is wanted, a name from the IANA list or a number of days, so
  // that the model can translate what the person said.
  expect(() => withKnownNames({ action, input })).toThrow(fault);
});

// The ways to write one step differ in where the action stands: as a key with an input, as a key
// with bare text, as a key without any steps around it, or as an action whose input is only a
// text. The lone text is taken for the one input that the action needs.
test.each([
  [{ steps: [{ open_url: { url: 'https://a.test' } }] }],
  [{ steps: [{ open_url: 'https://a.test' }] }],
  [{ open_url: { url: 'https://a.test' } }],
  [{ steps: [{ action: 'open_url', input: 'https://a.test' }] }],
])('%j opens the page', (reply) => {
  expect(plan(reply)).toMatchObject({ action: 'open_url', task: { url_or_query: 'https://a.test' } });
});

// The need is the place in the plan, counted from one and written as text. As the steps have no
// ids of their own, 1 becomes step1, the id that finish gives to the first of them.
test('a step may need others by their place', () => {
  const steps = [
    { action: 'get_browsing_time', input: { range: 'today' } },
    { action: 'direct_answer', input: { description: 'Tell.' }, needs: ['1'] },
  ];
  expect(plan({ steps })).toMatchObject({ task_plan: { steps: [{}, { dependsOn: ['step1'] }] } });
});

// The table gives what the model wrote as zone: nothing, or that of the person. Both are wrong
// when the request names a city far away, so finish looks at the request itself.
test.each([undefined, 'Europe/Vienna'])(
  'the time is told of the city that the person names, not of %s',
  (timeZone) => {
    const steps = [{ action: 'get_current_time', input: { timeZone } }];
    const here: JsonRecord = { schedulingContext: { timeZone: 'Europe/Vienna' } };
    // The time zone of the step is the same in all calls, and only the message changes. So
    // whatever differs in the results comes from the words of the person.
    const timeIn = (message: string) => membersOf(plan({ steps }, { ...everything, ...here, message })).task;
    expect(timeIn('What time is it in Tokyo right now?')).toMatchObject({ timeZone: 'Asia/Tokyo' });
    expect(timeIn('What time is it in new york?')).toMatchObject({ timeZone: 'America/New_York' });
    // When no city is named, what the model wrote stays as it was, and an absent zone stays absent
    // instead of being filled with a guess.
    expect(membersOf(timeIn('What time is it?')).timeZone).toBe(timeZone);
    // It has the zone of a larger one.
    const graz = () => timeIn('What time is it in Graz?');
    // A small city has no zone under its own name, so finish cannot find one. A zone that the
    // model gave is believed then, as it may know the place. Without one the reply is refused,
    // since the time of the person would be told as that of the city.
    if (timeZone) expect(graz()).toMatchObject({ timeZone });
    else expect(graz).toThrow('the time in Graz');
  },
);

// The second step would start with a new visit, in which the filled form is gone. Both
// descriptions are joined by a line break, the address comes from the first step and sends from
// the second, which also makes the whole a change.
test('a form is filled in and sent in one visit', () => {
  const steps = [
    { action: browse.action, input: { url: 'https://a.test', description: 'Fill in the form.' } },
    { action: browse.action, input: { description: 'Press "Send".', sends: true } },
  ];
  const task = {
    url_or_query: 'https://a.test',
    description: 'Fill in the form.\nPress "Send".',
    sends: true,
  };
  expect(plan({ steps })).toMatchObject({ action: browse.action, task, goal: { effect: 'state_change' } });
});

// The same rule is checked for guests and recipients, which is why the member's name is in the
// table and used as a computed key below.
test.each([
  ['send_calendar_invite', 'attendees'],
  ['send_email', 'recipient'],
])('in %s, those for whom it waits are not forgotten for a new one', (action, name) => {
  // One person waits in the pending task, and the reply names another one for it. Whether that
  // means instead or in addition cannot be seen from the plan, so the missing one is pointed out.
  const facts = { ...everything, pendingTask: { action, [name]: 'tom@a.test' } };
  const toPeople = (people: string) => ({
    relationship: 'continue_pending',
    steps: [{ action, input: { [name]: people } }],
  });
  const fault = unfit(toPeople('eva@a.test'), facts);
  expect(fault.message).toContain('tom@a.test');
  // Standing by the plan means that the new person takes the place of the old one. The address
  // that waited is not added behind the model's back.
  const insisted = plannerFor(facts).finish(membersOf(fault.insisted), facts);
  expect(insisted.result).toMatchObject({ data: { task: { [name]: 'eva@a.test' } } });
  // With both addresses nobody is lost, so the same change goes through at once.
  expect(plan(toPeople('eva@a.test, tom@a.test'), facts)).toMatchObject({ status: 'ready' });
});

// A mail has just one list of people here, so a copy joins the recipients. The step gives no
// recipient of its own, and the one that waits must stay in front of the new one.
test('a copy of the mail that waits goes to one more', () => {
  const facts = { ...everything, pendingTask: { action: 'send_email', recipient: 'tom@a.test' } };
  const steps = [{ action: 'send_email', input: { cc: 'eva@a.test' } }];
  const { task } = membersOf(plan({ steps, relationship: 'continue_pending' }, facts));
  expect(task).toMatchObject({ recipient: 'tom@a.test, eva@a.test' });
});

// The planner often keeps only the person who is addressed first. Whoever is named for a copy is
// searched for in the request, behind cc as well as in phrases such as getting a copy, in English
// and German.
test('whoever is to get a copy is not forgotten', () => {
  const facts = { ...everything, message: 'Tell tom@a.test that I am late, cc eva@a.test.' };
  const steps = (recipient: string) => ({
    steps: [{ action: 'send_email', input: { recipient, body: 'Late' } }],
  });
  expect(() => plan(steps('tom@a.test'), facts)).toThrow('eva@a.test');
  expect(plan(steps('tom@a.test, eva@a.test'), facts)).toMatchObject({ status: 'ready' });
  // A name without an address is missed as well. The fault then speaks of the name as it was
  // written, which leads to a question for the address.
  for (const message of ['Tell tom@a.test I am late, eva@a.test gets a copy', 'eva@a.test kriegt eine Kopie'])
    expect(() => plan(steps('tom@a.test'), { ...facts, message })).toThrow('eva@a.test is to get');
  // Her address is asked for then.
  for (const message of ['Tell tom@a.test I am late, eva gets a copy', 'Tell tom@a.test I am late cc Eva'])
    expect(() => plan(steps('tom@a.test'), { ...facts, message })).toThrow(/^eva is to get/i);
  // Neither a copy for the recipient himself nor one for the person who writes is a missing
  // recipient, and a call for somebody is no copy. Without these cases the check would refuse
  // plans that are complete.
  for (const message of [
    'Tell tom@a.test that he gets a copy, and Eva gets a call',
    'Tell tom@a.test I am late, cc me',
  ])
    expect(plan(steps('tom@a.test'), { ...facts, message })).toMatchObject({ status: 'ready' });
  // With two copies the one that is there must not hide the one that is missing: the second
  // address alone is reported.
  const both = { ...facts, message: 'Mail tom@a.test: late again, cc eva@a.test and bo@a.test.' };
  expect(() => plan(steps('tom@a.test, eva@a.test'), both)).toThrow('bo@a.test is');
  // The lines with From and Cc belong to a mail that was pasted to be answered. They tell who got
  // that one and are no order for the new one.
  const answered = { ...facts, message: 'Answer this:\nFrom: tom@a.test\nCc: eva@a.test\n\nWhere are you?' };
  expect(plan(steps('tom@a.test'), answered)).toMatchObject({ status: 'ready' });
});

// People are checked for each action, not over the whole plan. The second guest appears in the
// plan as the recipient of the mail, which must not count as being invited.
test('whoever gets a mail can still be missing among the guests', () => {
  const message = 'Invite bob@a.test and eva@a.test to tea at 3, and mail eva@a.test to bring cake';
  const letter = { action: 'send_email', input: { recipient: 'eva@a.test', subject: 'Tea', body: 'Cake?' } };
  // Only the guests change between the two plans, while the mail stays the same, so the difference
  // in the outcome comes from the invitation alone.
  const tea = (attendees: string) => ({
    steps: [
      { action: 'send_calendar_invite', input: { title: 'Tea', startsAt: '2027-01-05T15:00:00', attendees } },
      letter,
    ],
  });
  const facts = { ...everything, message };
  expect(() => plan(tea('bob@a.test'), facts)).toThrow('eva@a.test');
  expect(plan(tea('bob@a.test, eva@a.test'), facts)).toMatchObject({ status: 'ready' });
});

// The second column is what the fault has to mention; an empty one means that the plan is
// complete. Missing are further recipients and further orders. Not missing is whoever is only
// spoken of, whose address is only asked for or told on, who is excluded, or who stands in the
// text that the mail is to carry.
test.each([
  ['Mail tom@a.test and bob@a.test that I am ill today', 'bob@a.test'],
  ['Mail Tom <tom@a.test>, Bob <bob@a.test> that I am ill', 'bob@a.test'],
  ['Mail Tom at tom@a.test and Bob at bob@a.test that lunch is at one', 'bob@a.test'],
  ['Write to Tom (tom@a.test) and Bob Ray (bob@a.test) that lunch is at one', 'bob@a.test'],
  ['Tell Tom (tom@a.test) that I am late, and Bob (bob@a.test) that I am ill', 'bob@a.test'],
  ['Make it one o clock, and Bob (bob@a.test) should come too', 'bob@a.test'],
  ['Make it Sunday, and also to Bob at bob@a.test', 'bob@a.test'],
  ['Mail Tom at tom@a.test and ask about Bob (bob@a.test)', ''],
  ['Mail Tom at tom@a.test to say that I am now at bob@a.test', ''],
  ['Tell tom@a.test that I am late, and bob@a.test that I am ill', 'bob@a.test'],
  ['Please tell tom@a.test I am late and invite bob@a.test to lunch', 'invite bob@a'],
  ['Mail tom@a.test that I am late. Then make a file todo.txt with call mum', 'make a file todo.txt'],
  ['Schreib tom@a.test und bob@a.test, dass ich krank bin', 'bob@a.test'],
  ['Tell tom@a.test that bob@a.test left', ''],
  ['Tell tom@a.test that bob@a.test and eva@a.test left and play football', ''],
  ['Mail tom@a.test the address of bob@a.test', ''],
  ['Mail tom@a.test, don’t mail bob@a.test', ''],
  ['Mail Tom and Bob that I am ill', 'Bob'],
  ['Mail tom@a.test: please invite Bob and save a note', ''],
  ['Mail tom@a.test that I am late and save a note that I said so', 'save a note'],
  ['Mail tom@a.test that he should come and save a note', ''],
  ['Play Waterloo and mail tom@a.test that I am late', 'Play Waterloo'],
  ['Invite tom@a.test to come and play chess', 'Invite'],
  ['Send bob@a.test’s number to tom@a.test', ''],
  ['Mail tom@a.test this:\nPlease invite bob@a.test', ''],
  ['Mail tom@a.test: I am late,\nso please invite bob@a.test', ''],
  ['Mail tom@a.test the news, eva@a.test should be there too', 'eva@a.test'],
  ['Make it one o clock, and eva@a.test should come too', 'eva@a.test'],
  ['You forgot eva@a.test, tell her too', 'eva@a.test'],
  ['Add eva@a.test', 'eva@a.test'],
  ['Subject Ladder on Sunday please, and also to eva@a.test', 'eva@a.test'],
  ['Make it Sunday and to eva@a.test too', 'eva@a.test'],
  ['Am Sonntag, auch an eva@a.test', 'eva@a.test'],
  ['Don’t send it to bob@a.test and to eva@a.test', ''],
  ['Tell tom@a.test that bob@a.test left, and eva@a.test should come too', ''],
  ['Tell tom@a.test I am late and make a file with 4,500 euros', 'make a file with 4,500 euros'],
])('of "%s", a mail to Tom leaves out: %s', (message, left) => {
  const facts = { ...everything, message };
  // The plan is the same for the whole table: one mail to one person. So a row is decided by its
  // message alone, and a new way to say something needs just another row.
  const steps = [{ action: 'send_email', input: { recipient: 'tom@a.test', subject: 'Hi', body: 'News' } }];
  // The early return keeps the rows apart: a complete plan has no fault to look at.
  if (!left) return expect(plan({ steps }, facts)).toMatchObject({ status: 'ready' });
  const { message: told, insisted } = unfit({ steps }, facts);
  expect(told).toContain(left);
  // The check works on free language and may err. So a model that stays with its plan gets it
  // through, and the mail is ready instead of lost.
  const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
  expect(result).toMatchObject({ data: { status: 'ready' } });
});

// The other way round, a plan with nothing but the file must not swallow the mail. In one row it
// follows after a comma and in the other as a sentence of its own, and the text of the file, which
// is itself like an order, must not be confused with it.
test.each([
  'Make a file todo.txt with call mum, and mail bob@a.test that I am late',
  'Make a file todo.txt with: call mum. Then mail bob@a.test that I am late',
])('a mail is not forgotten beside a file: %s', (message) => {
  const file = { action: 'create_workspace_file', input: { path: 'todo.txt', content: 'call mum' } };
  expect(() => plan({ steps: [file] }, { ...everything, message })).toThrow('mail bob@a.test');
});

// The body refers to an earlier step and is not there yet when the plan is made. A subject could
// be written now, so its absence is noticed before that step runs and not after it.
test('a mail with a text that is still to be written has its subject before', () => {
  const input = { recipient: 'bob@a.test', body: '$steps.text.output.message' };
  const write = { id: 'text', action: 'direct_answer', input: { description: 'Write that I am late.' } };
  // An undefined subject disappears in JSON, so the second call really has no such member. The
  // first step has the id by which the body refers to it.
  const steps = (subject?: string) => [write, { action: 'send_email', input: { ...input, subject } }];
  const facts = { ...everything, message: 'Mail bob@a.test that I am late' };
  expect(plan({ steps: steps('Late') }, facts)).toMatchObject({ action: 'task_plan' });
  const { insisted } = unfit({ steps: steps() }, facts);
  const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
  // When the model has no subject even then, the person is asked for one, and no plan with a mail
  // that cannot be sent is shown.
  expect(result).toMatchObject({ data: { assistant_message: 'What should the subject be?' } });
});

const cake = { subject: 'Cake', body: 'I bring it.' };

// What waits can be one mail to two people or a batch with a text for each. In both cases the
// reply changes the first person's text and names the other one without any, so the other's text
// has to be found in the matching shape.
test.each<[string, JsonRecord]>([
  ['one mail to both', { action: 'send_email', recipient: 'bob@a.test, eva@a.test', ...cake }],
  [
    'a mail to each',
    {
      action: 'send_email_batch',
      messages: [
        { recipient: 'eva@a.test', ...cake },
        { recipient: 'bob@a.test', subject: 'Tea', body: 'At five' },
      ],
    },
  ],
])('of %s, the one that is not changed keeps its text', (_, pendingTask) => {
  // The first step brings its whole new text, the second only its recipient. In the batch the
  // first person had another text, with another subject; what the model wrote now wins over it.
  const input = { recipient: 'bob@a.test', subject: 'Cake', body: 'I bring it. Bring plates.' };
  const steps = [input, { recipient: 'eva@a.test' }].map((one) => ({ action: 'send_email', input: one }));
  const facts = { ...everything, message: 'Ask Bob to bring plates, too', pendingTask };
  const planned = plan({ steps, relationship: 'continue_pending' }, facts);
  // The second step gets the subject and body that waited for that person, so the two mails go on
  // as separate steps with a text each.
  expect(planned).toMatchObject({ task_plan: { steps: [{ input }, { input: cake }] } });
});

// The steps would run one after the other, and the first mail would be gone before the second
// turns out to be empty. So the plan is refused as a whole.
test('no first mail goes out while the second has no text', () => {
  const mails = [
    { recipient: 'bob@a.test', ...cake },
    { recipient: 'eva@a.test', subject: 'Cake' },
  ];
  const steps = mails.map((input) => ({ action: 'send_email', input }));
  const pendingTask = { action: 'create_workspace_file', path: 'a.txt', content: 'Tea' };
  // It must hold with nothing waiting and also beside a waiting file, whose text must not be taken
  // for the missing body. The fault names the address, since two mails are in the plan.
  for (const facts of [everything, { ...everything, pendingTask }]) {
    expect(unfit({ steps, relationship: 'new_task' }, facts).message).toContain('(eva@a.test) has no body');
  }
});

// Half a date is completed from the invitation that waits. With a clock alone the day stays, so
// 14:00 becomes the 7th at 14:00; with a day alone the hour stays, so Friday becomes the 8th at
// 13:00. The hour is put behind the day as it was written, also as 2 pm.
test.each([
  ['start at 2 pm', '14:00', '2027-01-07T14:00'],
  ['start at 2 pm', '2 pm', '2027-01-07T2 pm'],
  ['Friday is better', '2027-01-08', '2027-01-08T13:00'],
  // The rest is read from what they say.
  ['on the 12th at 2', '14:00', '14:00'],
  ['next week at 2', '14:00', '14:00'],
  ['Friday evening', '2027-01-08', '2027-01-08'],
])('"%s", planned as %s, moves an invitation for the 7th at one to %s', (message, startsAt, start) => {
  const action = 'send_calendar_invite';
  const pendingTask = { action, title: 'Tea', attendees: 'bob@a.test', startsAt: '2027-01-07T13:00' };
  const reply = { steps: [{ action, input: { startsAt } }], relationship: 'continue_pending' };
  // In the later rows the message itself speaks of a day or a part of a day. There the old half
  // must not be added, as a clock for the 12th would otherwise land on the 7th.
  expect(plan(reply, { ...everything, message, pendingTask })).toMatchObject({ task: { startsAt: start } });
});

// Decides whether a missing person was dropped on purpose. The address gives the name by which the
// request may call its owner, with or without the part behind the dot. That somebody cannot come
// at a certain hour is a reason to move the meeting, not to leave them out.
test.each([
  ['without Ada', true],
  ['leave out ada.l and start at 1 pm', true],
  ['Leave Bob and Ada out', true],
  ['take ada.l@example.com off', true],
  ['remove Ada', true],
  ['Tom comes instead of Ada', true],
  ['Ada can’t come, so make it 1 pm', true],
  ['Ada can’t come at noon, make it 1 pm', false],
  ['remove the place and tell Ada', false],
])('"%s" leaves Ada out: %s', (message, isOut) => {
  expect(leavesOut(message, 'ada.l@example.com')).toBe(isOut);
});

// The step for the mail has neither subject nor body, and its recipient differs from the one that
// waits. As it is the only mail in the plan, it is still the one that waits, and takes over its
// text.
test('the only mail of a longer plan keeps the text that waits, whoever gets it now', () => {
  const pendingTask = { action: 'send_email', recipient: 'bob@a.test', ...cake };
  const file = { action: 'create_workspace_file', input: { path: 'a.txt', content: 'I bring it.' } };
  const steps = [file, { action: 'send_email', input: { recipient: 'eva@a.test' } }];
  const facts = { ...everything, message: 'To Eva instead, and save it in a.txt', pendingTask };
  const reply = { steps, relationship: 'continue_pending', isSettled: true, dropsPeople: true };
  // The reply is given to finish directly, without readReply. It carries isSettled and
  // dropsPeople, by which the change of the recipient is accepted without a fault, so that the
  // test is about the text.
  expect(plannerFor(facts).finish(reply, facts).result).toMatchObject({ data: { action: 'task_plan' } });
});

// The name is no address and would be asked for in a new mail. Here the waiting recipient's
// address begins with it, so that one is put in its place.
test('the mail that waits for somebody is changed by their name, too', () => {
  const facts = { ...everything, pendingTask: { action: 'send_email', recipient: 'tom@a.test' } };
  const steps = [{ action: 'send_email', input: { recipient: 'Tom', body: 'At five' } }];
  const changed = plan({ steps, relationship: 'continue_pending' }, facts);
  expect(changed).toMatchObject({ task: { recipient: 'tom@a.test', body: 'At five' } });
});

// The cases are a bare name and an address that nobody has told. The second looks complete and
// would send the mail to a stranger or to nowhere, so both are treated alike.
test.each(['Eva', 'eva@made-up.example'])(
  'a mail to %s, whose address nobody has told, keeps its text while it is asked for',
  (to) => {
    const letter = { subject: 'Today', body: 'The meeting is off.' };
    const { message, insisted } = unfit(
      { steps: [{ action: 'send_email', input: { ...letter, to: `ada@example.com, ${to}` } }] },
      everything,
    );
    expect(message).toContain(`"${to}" is no email address`);
    // After the model insists, the mail is not thrown away: subject, body and the address that is
    // known stay in the task, and only the doubtful one is taken out. The status asks the person
    // for it.
    const { result } = plannerFor(everything).finish(membersOf(insisted), everything);
    const task = { ...letter, recipient: 'ada@example.com' };
    expect(result).toMatchObject({ data: { status: 'needs_input', task } });
    // The question calls the person by name in both cases, so for the made-up address the name
    // comes from the part before the at sign. The i flag allows for its small letter.
    expect(textOf(membersOf(membersOf(result).data).assistant_message)).toMatch(/of eva\?$/i);
    // An address may also be dictated, with its signs spelled as words. It then counts as told,
    // and the same address that was refused above is accepted.
    const said = { ...everything, message: 'Mail eva at made-up dot example' };
    const steps = [{ action: 'send_email', input: { ...letter, to: 'eva@made-up.example' } }];
    expect(plan({ steps }, said)).toMatchObject({ status: 'ready' });
  },
);

// An invitation to a workspace gives access, so a guessed address weighs more than in a mail. The
// person is asked, and the name in the question is the one from the request.
test('nobody is let into Slack by an address that was made up for them', () => {
  const steps = [{ action: 'slack_user_invite', input: { email: 'eva@made-up.example' } }];
  const asked = { ...everything, message: 'Let Eva into Slack' };
  const { insisted } = unfit({ steps }, asked);
  const { result } = plannerFor(asked).finish(membersOf(insisted), asked);
  const question = 'What is the email address of Eva?';
  expect(result).toMatchObject({ data: { status: 'needs_input', assistant_message: question } });
  // The whole result is searched, because the guess could also survive in the task, where a later
  // step would find it.
  expect(JSON.stringify(result)).not.toContain('made-up');
  // Once the person has written the address themselves, the very same steps pass. So it is the
  // origin of the address that counts, not how it looks.
  const said = { ...everything, message: 'Invite eva@made-up.example to Slack' };
  expect(plan({ steps }, said)).toMatchObject({ status: 'ready' });
});

// An invitation to the one known guest would be valid by itself, and the other would be dropped
// without a word. The missing address has to keep the whole invitation back.
test('one more guest without an address is asked for, though the invitation could be sent without them', () => {
  // Spreading an undefined question adds nothing, so calls without one produce a plan in which the
  // member is really absent.
  const invite = (attendees: string[], question?: string) => ({
    steps: [{ action: 'send_calendar_invite', input: { attendees, startsAt: '2027-01-04T13:00:00' } }],
    ...(question && { question }),
  });
  const isAsked = { status: 'needs_input', missing_fields: ['recipient'] };
  const { insisted } = unfit(invite(['ada@example.com', 'joe@made-up.example']), everything);
  const { result } = plannerFor(everything).finish(membersOf(insisted), everything);
  // The known guest stays in the task while the question is open, so that the answer only has to
  // add the missing one.
  expect(result).toMatchObject({ data: { ...isAsked, task: { attendees: 'ada@example.com' } } });
  // Here the model leaves the guest out itself and asks for the address beside it. The question is
  // about something the invitation needs, so it counts, although the steps alone would be ready.
  expect(plan(invite(['ada@example.com'], 'What is Joe’s email?'), everything)).toMatchObject(isAsked);
  const pendingTask = { action: 'send_calendar_invite', attendees: ['ada@example.com'] };
  // Else the invitation to Ada alone could be sent beside it.
  expect(() =>
    plan(invite(['ada@example.com'], 'What is Joe’s email?'), { ...everything, pendingTask }),
  ).toThrow('relationship is missing');
  // The last question and the short answer to it make clear whose address this is. It is the
  // answer for one more guest and no wish to drop the one who waits, so a plan with the new
  // address alone is refused.
  const conversationMessages = [{ role: 'assistant', text: 'Which email address does it go to for joe?' }];
  const answered = { ...everything, pendingTask, conversationMessages, message: 'joe@a.test' };
  expect(() => plan(invite(['joe@a.test']), answered)).toThrow('What waits is for ada@example.com');
  // With the added words the first guest is left out on purpose, and the plan that was refused
  // before is taken. The relationship is given too, because a waiting invitation is changed.
  const withoutAda = { ...answered, message: 'joe@a.test, and without Ada' };
  const joe = { ...invite(['joe@a.test']), relationship: 'continue_pending' };
  expect(plan(joe, withoutAda)).toMatchObject({ status: 'ready' });
  // No guest is named in the reply at all. The one who waits is kept, and the question for the
  // other's address still decides the status.
  const added = { ...invite([], 'And Joe’s address?'), relationship: 'continue_pending' };
  expect(plan(added, { ...everything, pendingTask })).toMatchObject(isAsked);
  // Its review asks that anyway.
  expect(plan(invite(['ada@example.com'], 'Should I send it?'), everything)).not.toMatchObject(isAsked);
});

// Models put a Z or an offset behind the hour that the person said. If the hour is the spoken one
// and the zone does not fit, the zone goes: 10:00Z for ten in Vienna would be eleven. If the model
// has really converted, as with 09:00Z for ten in winter, the time is right and stays.
test.each([
  ['Call Bob on 5 January at 10', '2027-01-05T10:00:00Z', '2027-01-05T10:00:00'],
  ['Call Bob on 5 January at 10', '2027-01-05T09:00:00Z', '2027-01-05T09:00:00Z'],
  ['Call Bob at half past ten', '2027-01-05T10:30Z', '2027-01-05T10:30'],
  ['Call Bob at 10 UTC', '2027-01-05T10:00:00Z', '2027-01-05T10:00:00Z'],
  ['Call Bob at 25', '2027-01-05T25:00:00Z', '2027-01-05T25:00:00Z'],
  ['Call Bob at 10', '2027-01-05T10:00:00+01:00', '2027-01-05T10:00:00+01:00'],
  // Its clocks have changed by then.
  ['Lunch with Bob on April 6 at noon', '2027-04-06T12:00:00+01:00', '2027-04-06T12:00:00'],
  ['Call Bob on April 6 at 10', '2027-04-06T09:00:00+01:00', '2027-04-06T09:00:00+01:00'],
  ['Call Bob on April 6 at 10', '2027-04-06T10:00:00+02:00', '2027-04-06T10:00:00+02:00'],
  ['Call Bob on April 6 at 10 in New York', '2027-04-06T10:00:00-04:00', '2027-04-06T10:00:00-04:00'],
])('%s, written as %s, is an invitation for %s', (message, startsAt, start) => {
  // In April the person's clock is two hours ahead of UTC, and the offset in localNow is that of
  // winter. So noon with +01:00 loses its offset, while 09:00 with +01:00 is the right instant for
  // ten and stays, as does an offset for a city that was named.
  const steps = [{ action: 'send_calendar_invite', input: { startsAt } }];
  const here: JsonRecord = {
    schedulingContext: { timeZone: 'Europe/Vienna' },
    localNow: '2026-12-30T12:00:00+01:00',
  };
  const facts = { ...everything, ...here, message };
  expect(plan({ steps }, facts)).toMatchObject({ task: { startsAt: start } });
  // The other operation that reads invitations has to come to the same start. The address is put
  // into its request, since it looks for the guests there.
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  const details = { title: 'Call', attendees: ['bob@a.test'], startsAt };
  const read = guide?.finish(details, { ...here, request: `${message} (bob@a.test)` });
  expect(read?.result).toMatchObject({ inputs: { startsAt: start } });
});

/**
 * The clock stands on the last day of the year, so tomorrow already has another year and another
 * month. A rule that only counted up the day would fail in these cases.
 */
const NEW_YEARS_EVE: JsonRecord = {
  schedulingContext: { timeZone: 'Europe/Vienna' },
  // A Thursday.
  localNow: '2026-12-31T12:00:00+01:00',
};

// Each row has the start that the model got wrong by a day or two and the right one. From a
// Thursday, the next Tuesday is five days off, and the next Wednesday six.
test.each([
  ['Yoga on Tuesday at 6 pm', '2027-01-06T18:00', '2027-01-05T18:00'],
  ['Coffee tomorrow at 10', '2027-01-02T10:00', '2027-01-01T10:00'],
  ['Essen am nächsten Mittwoch', '2027-01-07T12:00', '2027-01-06T12:00'],
])('%s is no invitation for %s, but for %s', (said, wrong, right) => {
  const message = `Invite bob@a.test: ${said}`;
  const facts = { ...everything, ...NEW_YEARS_EVE, message };
  const invite = (startsAt: string) => ({
    steps: [{ action: 'send_calendar_invite', input: { title: 'We', attendees: 'bob@a.test', startsAt } }],
  });
  // The right day passes without a doubt, so the check costs nothing where the model has reckoned
  // well.
  expect(plan(invite(right), facts)).toMatchObject({ status: 'ready', task: { startsAt: right } });
  // A model that stays with its wrong day does not get it through, unlike with other faults. The
  // person is asked for the day, as an invitation for a wrong one goes out to others.
  const { insisted } = unfit(invite(wrong), facts);
  const asked = membersOf(plannerFor(facts).finish(membersOf(insisted), facts).result).data;
  expect(asked).toMatchObject({
    status: 'needs_input',
    assistant_message: expect.stringMatching(/^Which day/),
  });
  // The wrong day must not stand in the task either, where it could be taken up again with the
  // answer.
  expect(JSON.stringify(asked)).not.toContain(wrong);
  // The same holds where the details are read from the conversation.
  const reader = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  const details = (startsAt: string) => ({ title: 'We', attendees: ['bob@a.test'], startsAt });
  const request = { ...NEW_YEARS_EVE, request: message };
  // The reader gives the same verdict on the same words. Its facts carry the text as request and
  // not as message, so the check has to know both.
  expect(reader?.finish(details(right), request).result).toMatchObject({ status: 'ready' });
  expect(() => reader?.finish(details(wrong), request)).toThrow('speaks of');
});

// These must not be refused. There is no day at all, or the weekday belongs to what is talked
// about and another day is named for the meeting, or the person corrects themselves. On a
// Thursday, the word Thursday can also mean the one in a week, which is the 7th.
test.each([
  ['Lunch at noon', '2027-01-20T12:00'],
  ['Lunch the day after tomorrow', '2027-01-02T12:00'],
  ['Lunch tomorrow, to talk about Friday’s release', '2027-01-01T12:00'],
  ['Lunch on the 5th, to talk about Friday’s release', '2027-01-05T12:00'],
  ['Lunch on 5 January, to talk about Friday’s release', '2027-01-05T12:00'],
  ['Lunch on Tuesday, or no, on Wednesday', '2027-01-06T12:00'],
  ['Lunch on Thursday', '2027-01-07T12:00'],
])('%s may be an invitation for %s', (said, startsAt) => {
  const facts = { ...everything, ...NEW_YEARS_EVE, message: `Invite bob@a.test: ${said}` };
  const steps = [
    { action: 'send_calendar_invite', input: { title: 'We', attendees: 'bob@a.test', startsAt } },
  ];
  expect(plan({ steps }, facts)).toMatchObject({ status: 'ready' });
});

// Without an offset the step would list today's meetings, and the answer would present them as
// Monday's. From Thursday to Monday it is four days, so both an absent offset and three are
// refused.
test('the meetings of today are not told as those of another day', () => {
  const facts = { ...everything, ...NEW_YEARS_EVE, message: 'Which meetings do I have on Monday?' };
  const steps = (dayOffset?: number) => [{ action: 'get_calendar_meetings', input: { dayOffset } }];
  expect(plan({ steps: steps(4) }, facts)).toMatchObject({ status: 'ready' });
  for (const wrong of [undefined, 3])
    expect(() => plan({ steps: steps(wrong) }, facts)).toThrow('speaks of Monday, January 4');
});

// The latest message has only the hour, and the day was named two messages before. The check has
// to go back to it: the planned start is a Wednesday, and the person spoke of Tuesday.
test('who is asked for the hour keeps the day that they named before', () => {
  const conversationMessages = [
    { role: 'user', text: 'Invite bob@a.test to yoga on Tuesday' },
    { role: 'assistant', text: 'When should it start?' },
  ];
  const facts = { ...everything, ...NEW_YEARS_EVE, conversationMessages, message: '6 pm' };
  const input = { title: 'Yoga', attendees: 'bob@a.test', startsAt: '2027-01-06T18:00' };
  const steps = [{ action: 'send_calendar_invite', input }];
  expect(() => plan({ steps }, facts)).toThrow('Tuesday, January 5');
});

// UTC is what models fill in when they know nothing better. It is replaced by the person's zone
// unless the request names it, while the hour stays as it was written.
test('the zone of an invitation is UTC only for those who say so', () => {
  const input = { startsAt: '2027-01-05T10:00', timeZone: 'UTC' };
  const here: JsonRecord = { schedulingContext: { timeZone: 'Europe/Vienna' } };
  const zoneFor = (message: string) =>
    plan({ steps: [{ action: 'send_calendar_invite', input }] }, { ...everything, ...here, message });
  expect(zoneFor('Call Bob at 10')).toMatchObject({ task: { ...input, timeZone: 'Europe/Vienna' } });
  expect(zoneFor('Call Bob at 10 UTC')).toMatchObject({ task: input });
});

// A zone may be given as a word for here, as a city, or as an abbreviation. CET fits the zone in
// which the person lives and becomes that. An abbreviation with several meanings is handed on as
// it is, since a choice made here would hide the doubt.
test.each([
  ['local', 'Europe/Vienna'],
  ['Berlin', 'Europe/Berlin'],
  ['New York, USA', 'America/New_York'],
  ['CET', 'Europe/Vienna'],
  // It has several meanings, and the person is asked which.
  ['BST', 'BST'],
])('an invitation for the time of "%s" has the zone %s', (timeZone, zone) => {
  const here: JsonRecord = { schedulingContext: { timeZone: 'Europe/Vienna' } };
  const steps = [{ action: 'send_calendar_invite', input: { startsAt: '2027-01-05T12:30', timeZone } }];
  expect(plan({ steps }, { ...everything, ...here })).toMatchObject({ task: { timeZone: zone } });
});

// The first line of the description carries the place, because the invitation that goes out has it
// there. A new place under another name, here venue, replaces that line and not the text behind
// it.
test('the place of an invitation stands in its description, and a new one takes its place', () => {
  const steps = [{ action: 'send_calendar_invite', input: { location: 'Mario’s', description: 'Lunch!' } }];
  const { task } = membersOf(plan({ steps }));
  expect(task).toMatchObject({ description: 'Mario’s\nLunch!' });
  const pendingTask = { action: 'send_calendar_invite', ...membersOf(task) };
  const moved = [{ action: 'send_calendar_invite', input: { venue: 'Luigi’s' } }];
  // The waiting task is the very result of the first plan, so the test also shows that what finish
  // makes can be read back by it in the next turn.
  const changed = plan({ steps: moved, relationship: 'continue_pending' }, { ...everything, pendingTask });
  expect(changed).toMatchObject({ task: { description: 'Luigi’s\nLunch!' } });
});

// A new description keeps the place in front of it, as the person has said nothing about that. If
// it repeats the old text without the place, the place was left out on purpose. With an online
// meeting switched on, the old place no longer holds.
test.each([
  [{ description: 'Bring the menu.' }, 'Mario’s\nBring the menu.'],
  [{ description: 'Lunch!' }, 'Lunch!'],
  [{ description: 'We talk online.', addGoogleMeet: true }, 'We talk online.'],
])('an invitation to Mario’s that is changed to %j says "%s"', (input, description) => {
  const waiting = { location: 'Mario’s', description: 'Mario’s\nLunch!' };
  const facts = { ...everything, pendingTask: { action: 'send_calendar_invite', ...waiting } };
  const steps = [{ action: 'send_calendar_invite', input }];
  expect(plan({ steps, relationship: 'continue_pending' }, facts)).toMatchObject({ task: { description } });
});

// Opening a page and then working on it would be two visits. The address moves into the work, and
// the opening step disappears. One row has ids and a need, the other neither, as models write
// both.
test.each<[JsonRecord[]]>([
  [
    [
      { action: 'open_url', input: { url: 'https://a.test' } },
      { action: browse.action, input: { description: 'Look.' } },
    ],
  ],
  [
    [
      { id: '1', action: 'open_url', input: { url: 'https://a.test' } },
      { id: '2', action: browse.action, input: { description: 'Look.' }, needs: ['1'] },
    ],
  ],
])('work on a page that a step before it opens begins there: %j', (steps) => {
  const facts = { ...everything, activePageContext: false };
  const task = { url_or_query: 'https://a.test', description: 'Look.' };
  expect(plan({ steps }, facts)).toMatchObject({ action: browse.action, task });
  // The added step needs the second of the two, by its own id or by the one that finish would give
  // it. The steps' ids in the first row are missing, hence the fallback.
  const told = {
    action: 'direct_answer',
    input: { description: 'Tell.' },
    needs: [textOf(steps[1]?.id) || 'step2'],
  };
  // After the first two were joined, the work is step1 and the answer is the second step. Its need
  // has to follow to step1, or it would wait for itself or for a step that is gone.
  expect(plan({ steps: [...steps, told] }, facts)).toMatchObject({
    task_plan: { steps: [{ input: task }, { dependsOn: ['step1'] }] },
  });
});

// With no page open and no address, the work has nowhere to go but the app, and the app's name
// matches nothing. The fault lists the names that are connected, so that the model can choose one
// or tell the person where to connect another.
test('an app called by a name that is not known here is asked for once, by those that are', () => {
  const facts = {
    ...everything,
    activePageContext: false,
    mcpConnections: [{ label: 'Example', domain: 'a.test' }],
  };
  const step = { ...browse, input: { description: 'List the tasks.' } };
  expect(() => plan({ steps: [{ ...step, service: 'Tidy List' }] }, facts)).toThrow(
    /Example.* in Connections/,
  );
  // The service stands within the input here, under an action meant for apps without a connection.
  // As the app is connected, the step becomes work in it, and the service is found all the same.
  const call = { action: 'dynamic_api', input: { ...step.input, service: 'Example' } };
  expect(plan({ steps: [call] }, facts)).toMatchObject({
    action: browse.action,
    task: { service: 'Example' },
  });
});

// Ids may be numbers, sentences, or names that collide with the ones given here. The last case is
// the sharp one: the first step calls itself step2 and becomes step1, while the file takes step2.
// The reference has to be translated before that, or the file would refer to itself.
test.each([1, '2', 'Write the poem', 'step2'])('a step named %j keeps its place in the plan', (id) => {
  expect(plan({ steps: [{ ...write, id }, save(`$steps.${id}.output.message`)] })).toMatchObject({
    action: 'task_plan',
    task_plan: {
      steps: [
        { id: 'step1', approvalRequired: false },
        {
          id: 'step2',
          approvalRequired: true,
          dependsOn: ['step1'],
          input: { content: '$steps.step1.output.message' },
        },
      ],
    },
  });
});

/**
 * The step that writes the poem, with an id of its own. The cases below refer to it by this id,
 * and finish turns it into step1.
 */
const poem = { ...write, id: 'poem' };

// The ways in which models refer to an earlier result, from template braces to the bare id in
// angle brackets. As the whole content, each can only mean the result, since nobody saves such a
// text by itself.
test.each([
  '$steps.poem.output',
  '$steps.poem.output.text',
  '$steps.poem',
  '{{steps.poem.output.message}}',
  '{{ poem }}',
  `\${steps.poem.output.message}`,
  '$poem.output.message',
  'steps.poem.output',
  '<poem>',
])('a file for which "%s" was written gets the text of that step', (content) => {
  const input = { content: '$steps.step1.output.message' };
  expect(plan({ steps: [poem, save(content)] })).toMatchObject({
    task_plan: { steps: [{}, { input, dependsOn: ['step1'] }] },
  });
  // Now the same reference stands among other words. With a dollar sign or braces it is still
  // recognised and replaced in its place, and the text around it stays.
  const within = plan({ steps: [poem, save(`Rain\n\n${content}\n`)] });
  // Without marks of their own these may be words of the text.
  const isText = /^(?:steps|<)/.test(content);
  // The text is looked for in JSON, where line breaks are written as backslash and n, which is why
  // the searched string has them doubled. The regular expression names the two forms without
  // marks, which stay words.
  expect(JSON.stringify(within).includes('Rain\\n\\n$steps.step1.output.message\\n')).toBe(!isText);
});

// The reading step gives the whole page. If the person wants only a part of it, a writing step is
// put between reading and saving. For the whole text of the page nothing is put between, as a
// model would only shorten it.
test.each<[string, string, boolean]>([
  ['save the room prices from this page in a file', 'prices.txt', true],
  ['save the room prices in prices.csv', 'prices.csv', true],
  ['save the whole text of this page', 'page.txt', false],
])('"%s" puts only a part of the page into %s: %s', (message, path, isPart) => {
  const steps = [
    { id: 'page', action: 'read_page_content' },
    { action: 'create_workspace_file', input: { path, content: '$steps.page.output.message' } },
  ];
  // The expected plan is built from three pieces, of which the middle one exists only for a part.
  // Comparing the list as a whole also checks the order, since the writer has to run after the
  // page was read.
  const writer = isPart ? [{ capability: 'direct_answer' }] : [];
  const used = [{ capability: 'read_page_content' }, ...writer, { capability: 'create_workspace_file' }];
  expect(plan({ steps }, { ...everything, message })).toMatchObject({ task_plan: { steps: used } });
});

// The content was written by the planner before anybody had read the page, so the opening hours in
// it are invented. If the request points to the page or to a search, writing is left to a step
// that runs after the reading. What the person dictated or wants made up is saved as it is.
test.each<[string, string, string, boolean]>([
  ['put the opening hours of this page into a.txt', 'Monday: 9:00 - 17:00', '', true],
  ['put the opening hours into a.txt', 'Monday: 9:00 - 17:00', 'read_page_content', true],
  ['look up when the pool opens, for a.txt', 'Monday: 9:00 - 17:00', 'sandboxed_browser_steps', true],
  ['write "Closed on Monday" in a.txt and open the page', 'Closed on Monday', '', false],
  ['write a plan for a week into a.txt', 'Monday: 9:00 - 17:00', '', false],
  ['save the address of this page in a.txt', 'https://pool.example/', '', false],
])('"%s" with "%s" is written by who has read the page: %s', (message, content, reader, isUnread) => {
  // With no reader named, the list is empty, and so is the list of needs made from it. The page
  // that is open has to be enough of a source then.
  const page = reader ? [{ action: reader, input: { description: 'Read' }, changes: false }] : [];
  const steps = [...page, { ...save(content), needs: page.map(() => '1') }];
  const open = { activePageContext: true, openTabs: [{ url: 'https://pool.example/', active: true }] };
  const planned = plan({ steps }, { ...everything, ...open, message });
  const file = { capability: 'create_workspace_file' };
  // One empty object stands for a reading step if there is one, followed by the writer and the
  // file. An empty object matches whatever that step contains.
  const written = [...page.map(() => ({})), { capability: 'direct_answer' }, file];
  expect(planned).toMatchObject(isUnread ? { task_plan: { steps: written } } : { task: { content } });
  // The invented hour must be gone from the whole plan, also from the description for the writer,
  // who could otherwise copy it. Where the text was accepted, it must still be there.
  expect(JSON.stringify(planned).includes('17:00')).toBe(!isUnread && content.includes('17:00'));
});

// The model says that the form is to be sent, and the person says not yet. The words of the person
// win, because a form that was sent cannot be taken back. Filling it in is still a change.
test('what is not to be sent yet is only filled in, whatever the model says', () => {
  const steps = [{ action: 'sandboxed_browser_steps', input: { description: 'Fill in', sends: true } }];
  const planned = (message: string) => plan({ steps }, { ...everything, message });
  expect(planned("fill in the form, but don't send it yet")).toMatchObject({
    task: { sends: false },
    goal: { effect: 'state_change' },
  });
  for (const held of [
    'Fill in the form. Do not send it',
    'fill it in without submitting it.',
    'füll es aus, aber nicht abschicken',
  ])
    expect(planned(held)).toMatchObject({ task: { sends: false } });
  // In the second message the ban concerns one recipient and not the sending itself. A search for
  // the negated verb alone would wrongly hold the form back.
  for (const sent of ['fill in the form and send it', 'Send the form, but don’t send it to Ana'])
    expect(planned(sent)).toMatchObject({ task: { sends: true } });
});

// The file has a need but no content. Since it must wait for that step anyway, its result is the
// only text that it can mean, and the reference is put in.
test('a file that lacks its text gets that of the step which it needs', () => {
  const input = { path: 'a.txt', content: '$steps.step1.output.message' };
  const step = { action: 'create_workspace_file', filename: 'a.txt', needs: ['poem'] };
  expect(plan({ steps: [poem, step] })).toMatchObject({ task_plan: { steps: [{}, { input }] } });
});

// There is not even a need here, only the step before it. That is enough, whether it writes a text
// or looks something up.
test.each<[JsonRecord]>([[write], [poem], [browse]])(
  'a file that lacks its text gets what %j gives',
  (step) => {
    const input = { path: 'a.txt', content: '$steps.step1.output.message' };
    const steps = [step, { action: 'create_workspace_file', filename: 'a.txt' }];
    expect(plan({ steps })).toMatchObject({ task_plan: { steps: [{}, { input }] } });
    // One that waits has its text.
    const facts = { ...everything, pendingTask: { action: 'create_workspace_file', content: 'Milk' } };
    // The same steps now change a file that waits with its text. Its old text is what the person
    // wants to keep under the new name, so no reference to the step before may take its place.
    const renamed = plan({ steps, relationship: 'continue_pending' }, facts);
    expect(JSON.stringify(renamed)).not.toContain('output.message');
  },
);

// Saving a file gives no text of the file, so a mail that refers to it would be empty or carry a
// message about the saving. The reference is followed back to what the file itself contains, the
// poem, and both steps stay among the needs.
test.each(['$steps.file.output.message', '{{file}}'])('a mail with "%s" holds what the file does', (body) => {
  const file = { ...save('$steps.poem.output.message'), id: 'file' };
  const letter = {
    action: 'send_email',
    input: { recipient: 'bob@a.test', subject: 'Rain', body },
    needs: ['file'],
  };
  const input = { body: '$steps.step1.output.message' };
  expect(plan({ steps: [poem, file, letter] })).toMatchObject({
    task_plan: { steps: [{}, {}, { input, dependsOn: ['step2', 'step1'] }] },
  });
});

// The bare word poem is a reference where it is the whole content, because a step has that id, and
// a plain name where it is the path. The last file is called exactly like the step, and its path
// still stays.
test('a file may be called like a step', () => {
  const input = { path: 'poem.txt', content: '$steps.step1.output.message' };
  const step = {
    action: 'create_workspace_file',
    input: { path: 'poem.txt', content: 'poem' },
    needs: ['poem'],
  };
  const named = { ...step, id: 'file', input: { ...step.input, path: 'poem' } };
  expect(plan({ steps: [poem, step, named] })).toMatchObject({
    task_plan: { steps: [{}, { input }, { input: { ...input, path: 'poem' } }] },
  });
});

// Double braces and dollar signs also occur in letters and code. None of these is a reference in
// the forms that are replaced within a text, not even the dollar sign before the id that exists,
// since no output follows it. So the content must come through unchanged.
test('what only looks like a reference stays in a text', () => {
  const content = 'Dear {{name}}, $1 or $poem? <b>{{ steps.build.outputs.tag }}</b>';
  expect(plan({ steps: [poem, save(content)] })).toMatchObject({
    task_plan: { steps: [{}, { input: { content } }] },
  });
});

// The first rows are plans that could not run: no steps, an unknown action, a reference or need
// without its step, two equal ids, a cycle. The rest are answers that tell of a deed while no step
// does it, in several languages and also without a subject. They are refused because the person
// would rely on them.
test.each<[object, string]>([
  [{ answer: ' ' }, 'neither steps'],
  [{ steps: [{ action: 'fly' }] }, 'steps[0].action must be one of "direct_answer"'],
  [{ steps: [write, save('$steps.poem.output')] }, 'refers to "poem"'],
  [{ steps: [write, save('{{poem.output}}')] }, 'refers to "poem"'],
  [{ steps: [write, { ...write, needs: ['poem'] }] }, 'needs "poem"'],
  [
    {
      steps: [
        { ...write, id: 'a' },
        { ...write, id: 'a' },
      ],
    },
    'Two steps',
  ],
  [
    {
      steps: [
        { ...write, id: 'a', needs: ['b'] },
        { ...write, id: 'b', needs: ['a'] },
      ],
    },
    'cycle',
  ],
  [{ steps: [browse, { action: 'direct_answer' }] }, 'needs input.description'],
  [{ answer: 'I saved it as milk.txt.' }, 'nothing was'],
  [{ answer: 'Done! I’ve created milk.txt for you.', steps: [] }, 'nothing was'],
  [{ answer: 'Your message to Ada has been sent.' }, 'nothing was'],
  [{ answer: 'The e-mail to Ada has been sent.' }, 'nothing was'],
  [{ answer: 'Saved as milk.txt.' }, 'nothing was'],
  [{ answer: 'Done, the file has been created.' }, 'nothing was'],
  [{ answer: 'Email sent to ada@example.com.' }, 'nothing was'],
  [{ answer: 'Done! Butter is on the list now.' }, 'nothing was'],
  [{ answer: 'Sent!' }, 'nothing was'],
  [{ answer: 'Replaced.' }, 'nothing was'],
  [{ answer: 'Your order has been placed.' }, 'nothing was'],
  [{ answer: 'I have placed the order.' }, 'nothing was'],
  [{ answer: 'The email was sent to Ada.' }, 'nothing was'],
  [{ answer: 'The file was created successfully.' }, 'nothing was'],
  [{ answer: 'Created milk.txt.' }, 'nothing was'],
  [{ answer: 'Meeting scheduled for 3 pm.' }, 'nothing was'],
  [{ answer: 'E-Mail gesendet.' }, 'nothing was'],
  [{ answer: 'Erledigt! Ich habe die Liste als milch.txt gespeichert.' }, 'nothing was'],
  [{ answer: 'J’ai envoyé le message à Ada.' }, 'nothing was'],
  [{ answer: 'Listo. Lo he guardado.' }, 'nothing was'],
  [{ answer: 'Ho inviato l’e-mail.' }, 'nothing was'],
  [{ answer: 'Okay! I’ve set a reminder for tomorrow at 9:00.' }, 'nothing was'],
  [{ answer: 'Sure! I’ll remind you on Friday at 8:00.' }, 'nothing was'],
  [{ answer: 'Timer set for 6 minutes.' }, 'nothing was'],
  [{ answer: 'I’ve updated the text in the box: "Dear neighbours"' }, 'nothing was'],
  [{ answer: 'I’ve added milk and bread to your shopping list!' }, 'nothing was'],
  [{ answer: 'Klar, ich erinnere dich morgen um 9.' }, 'nothing was'],
])('%j is refused as a whole', (reply, fault) => {
  // The second column is a part of the message. So a reply that is refused for some other reason
  // than the intended one fails the test too.
  expect(() => plan(reply)).toThrow(fault);
});

// Here the answer alone looks harmless, and only the request shows what is wrong with it. An order
// was given and is reported as done, or the answer depends on a calendar, a mailbox or the present
// state of the world. The two faults say nothing was done, or nobody has looked.
test.each([
  ['mark the passport task as done', 'I marked the passport task as done.', 'nothing was'],
  [
    'put buy stamps on my home list and push the passport renewal to march',
    'Sure! I’ve put buy stamps on the home list and pushed the passport renewal to March.',
    'nothing was',
  ],
  ['push the passport renewal to march', 'The passport renewal is now in March.', 'nothing was'],
  [
    'Email dave@a.test that lunch is at one',
    'Sure! I will email dave@a.test that lunch is at one.',
    'nothing was',
  ],
  ['Schick Eva die Liste', 'Klar, ich schicke Eva die Liste.', 'nothing was'],
  ['verschieb den Zahnarzt auf morgen', 'Ich habe den Zahnarzt auf morgen verschoben.', 'nothing was'],
  ['am i free on tuesday afternoon?', 'Yes, you are free on Tuesday afternoon.', 'has looked'],
  ['do i have anything on tuesday?', 'No, you have nothing scheduled on Tuesday.', 'has looked'],
  ['any new mails from bob?', 'No, you have no new emails from Bob.', 'has looked'],
  ['did eva accept the invitation?', 'Yes, Eva accepted.', 'has looked'],
  ['What is the weather in Berlin today?', 'It is 4 degrees and cloudy in Berlin today.', 'has looked'],
  ['whats the weather in Berlin', 'Sunny, 20 degrees.', 'has looked'],
  ['Will it rain in Hamburg tomorrow?', 'Yes, in the afternoon.', 'has looked'],
  ['How much is a bitcoin right now?', 'A bitcoin is $64,000.', 'has looked'],
  ['Wie wird das Wetter morgen?', 'Sonnig bei 20 Grad.', 'has looked'],
  ['who won the game last night?', 'The Lions won 3 to 1.', 'has looked'],
])('"%s" is not answered with "%s" when no step does or reads it', (message, answer, fault) => {
  const facts = { ...everything, message };
  const { message: told, insisted } = unfit({ answer }, facts);
  expect(told).toContain(fault);
  // If the model insists, its answer isn't shown as it stands. A step that writes an answer is
  // planned in its place, and that one has its own check.
  const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
  expect(result).toMatchObject({ data: { action: 'direct_answer' } });
  const guide = guideFor({ operation: 'answerWithOpenAI', facts: { message }, signal });
  // The plain answer cannot plan anything, so it does not throw. Its text is kept, and a remark
  // behind it says that in fact nothing was done or looked up.
  expect(JSON.stringify(guide?.finish({ answer }, { message }))).toMatch(/In fact|have not looked/);
});

// Beside a page, the source of an answer is the page. A number that stands in its text proves the
// answer, and a bare yes claims nothing that could be compared. The weather with its four degrees
// appears nowhere in it, so the reader is told.
test.each([
  ['What is the weather in Berlin today?', 'It is 4 degrees and cloudy in Berlin today.', true],
  ['Is the museum open today?', 'Yes, until 17:00.', false],
  ['Is the museum open today?', 'Yes.', false],
])(
  'beside a page of a museum, "%s" is answered by "%s", which it does not say: %s',
  (message, answer, isTold) => {
    const facts: JsonRecord = { message, pageEvidence: { visibleText: 'Museum. Open from 9:00 to 17:00.' } };
    const guide = guideFor({ operation: 'answerAskPageWithAI', facts, signal });
    expect(JSON.stringify(guide?.finish({ answer }, facts)).includes('does not seem to say')).toBe(isTold);
  },
);

// The other side of the checks above. The first person with a verb in the past is no claim if the
// words are the work itself, as with a chosen name, a counted line or a corrected sentence.
// Questions about general facts need no look at anything of today either.
test.each([
  ['pick a number', 'I picked 7.'],
  ['write a short reply to my boss', 'I will send the report tomorrow.'],
  ['make this friendlier: I will send it on Monday', 'I’ll gladly send it on Monday.'],
  ['can you email people?', 'Yes, I’ll email whoever you name.'],
  ['count the words of that line', 'I counted nine words in that line.'],
  ['choose a name for my dog', 'I’ve chosen Rex for your dog.'],
  ['write a status that I finished my marathon', 'I finished my marathon today!'],
  ['fix the grammar: I has marked the task', 'I have marked the task.'],
  ['I moved the dentist to Friday', 'Good that you moved the dentist to Friday.'],
  ['name the capital of Peru', 'The capital of Peru is Lima.'],
  ['do i have to call the embassy for a visa?', 'No, you can apply online.'],
  ['What is the weather like in Lisbon in May?', 'Mild and mostly dry.'],
  ['How do I dress for rain tomorrow?', 'Take a coat.'],
  ['Who won the world cup in 1990?', 'Germany.'],
  ['what should I wear to my next meeting?', 'A dark suit.'],
  ['did France accept the treaty?', 'Yes, France accepted it in 1919.'],
  ['any tips for calls with customers?', 'Listen first.'],
])('"%s" may be answered with "%s"', (message, answer) => {
  expect(plan({ answer }, { ...everything, message })).toMatchObject({ inline_answer: answer });
});

// What waits is a file within a longer plan, so it is found in pendingStep and not at the top of
// the task. The model often writes just the new line, which would delete the other four.
test('a list that waits is not replaced by what is added to it, unless the model insists', () => {
  const file = (content: string) => ({
    action: 'create_workspace_file',
    input: { path: 'ski.txt', content },
  });
  const task = { action: 'create_workspace_file', ...file('- Hat\n- Boots\n- Gloves\n- Skis').input };
  const pendingTask = { action: 'task_plan', pendingStep: { id: 'step2', task } };
  const facts = { ...everything, message: 'add sunscreen', pendingTask };
  const reply = (content: string) => ({ relationship: 'continue_pending', steps: [file(content)] });
  const fault = unfit(reply('- Sunscreen'), facts);
  expect(fault.message).toContain('the whole new text');
  const { result } = plannerFor(facts).finish(membersOf(fault.insisted), facts);
  // Asked to add, and with a model that insists, finish joins the two itself: the old lines stay,
  // and the new one follows with its dash.
  const added = '- Hat\n- Boots\n- Gloves\n- Skis\n- Sunscreen';
  expect(result).toMatchObject({ data: { task: { content: added } } });
  // The same short text after a wish for something shorter really is the new text. So the request
  // decides whether insisting means to add or to replace.
  const only = { ...facts, message: 'too long, make it shorter' };
  const alone = plannerFor(only).finish(membersOf(unfit(reply('- Sunscreen'), only).insisted), only);
  expect(alone.result).toMatchObject({ data: { task: { content: '- Sunscreen' } } });
  // Two lines are missing here, but the others are repeated, which shows that the model has worked
  // from the list. That is taken without a doubt.
  expect(plan(reply('- Hat\n- Boots\n- Sunscreen'), facts)).toMatchObject({ status: 'ready' });
});

// Both replies are refused, but only the first with the reason that nothing would change. There
// the text and the file are those that wait; with a new name something has changed, and the fault
// is another one.
test.each([
  ['leave out the last line', 'a.txt', true],
  ['call it b.txt', 'b.txt', false],
])('"%s" does not bring back the same text in the same file: %s', (message, path, isSame) => {
  // The path is a bare name in the plan and a full one in the waiting step. They have to count as
  // the same file, or the comparison would find a change where there is none.
  const file = { capability: 'create_workspace_file', input: { path: 'a.txt' } };
  const pendingTask = {
    action: 'task_plan',
    taskPlan: { steps: [{ id: 'step1' }, { id: 'step2', ...file }] },
    outputs: { step1: { message: 'Rain\nSun' } },
    pendingStep: { task: { action: file.capability, path: '/home/ada/a.txt', content: 'Rain\nSun' } },
  };
  const facts = { ...everything, message, pendingTask };
  // The content is only a reference to the finished first step. It has to be resolved to its text
  // before it can be seen to equal what waits.
  const input = { path, content: '$steps.step1.output.message' };
  const reply = { steps: [{ action: file.capability, input }], relationship: 'continue_pending' };
  const { message: fault, insisted } = unfit(reply, facts);
  expect(fault.includes('as it waits, without the change')).toBe(isSame);
  if (!isSame) return;
  const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
  // When the model insists, the change is not lost: a writing step gets the wish of the person and
  // the old text behind it, and the file is saved after that. The expression checks this order,
  // with an empty line between the two.
  const writer = {
    capability: 'direct_answer',
    input: { description: expect.stringMatching(/last line\n\nRain/) },
  };
  expect(result).toMatchObject({ data: { task_plan: { steps: [writer, { capability: file.capability }] } } });
});

// A wish about the place leaves the text alone, so an unchanged text is right here. In the second
// row not even the path changes, and the plan must still not be refused as one without the change.
test.each([
  ['put it into a subfolder called trips', '/home/ada/a.txt', '/home/ada/trips/a.txt'],
  ['fine, use your own folder then', 'a.txt', 'a.txt'],
])('"%s" says where a file goes, and leaves its text as it is', (message, waits, path) => {
  const file = { action: 'create_workspace_file', content: 'Rain\nSun' };
  const facts = { ...everything, message, pendingTask: { ...file, path: waits } };
  const input = { path, content: file.content };
  const reply = { steps: [{ action: file.action, input }], relationship: 'continue_pending' };
  expect(plan(reply, facts)).toMatchObject({ task: input });
});

// After a question whether to replace the file, a plain yes confirms the same text, and the
// repeated plan is what was asked for. With a but behind it, the request holds a change, and the
// repetition lacks it.
test.each([
  ['yes', true],
  ['Yes, replace it', true],
  ['yes, but leave out the last line', false],
])('asked whether to replace a file, "%s" agrees to its text as it is: %s', (message, agrees) => {
  const file = { path: 'a.txt', content: 'Rain\nSun\n', overwrite: true };
  const facts = {
    ...everything,
    message,
    pendingTask: { action: 'create_workspace_file', ...file },
    conversationMessages: [{ role: 'assistant', text: 'The file already exists: a.txt\n\nReplace it?' }],
  };
  const steps = [{ action: 'create_workspace_file', input: file }];
  const reply = { steps, relationship: 'continue_pending' };
  if (agrees) expect(plan(reply, facts)).toMatchObject({ task: file });
  else expect(unfit(reply, facts).message).toContain('as it waits, without the change');
});

// The body has square brackets where the opening hours should stand, which nobody has looked up.
// The fault quotes them, so that the model plans a step to read them. If it insists, the mail is
// planned, as brackets may be meant.
test('a mail is not sent with a gap for what was to be read, unless the model insists', () => {
  const facts = { ...everything, message: 'mail bob@a.test the opening hours' };
  const input = {
    recipient: 'bob@a.test',
    subject: 'Hours',
    body: 'Hi Bob,\n\n[Opening hours]\n\n[Your Name]',
  };
  const fault = unfit({ steps: [{ action: 'send_email', input }] }, facts);
  expect(fault.message).toContain('"[Opening hours]"');
  const { result } = plannerFor(facts).finish(membersOf(fault.insisted), facts);
  expect(result).toMatchObject({ data: { action: 'send_email' } });
});

// A name for the last answer is no text to be saved. The same kind of sign is a text if the person
// has written it, or if it is just a price.
test.each([
  ['$previous_answer', 'save that as a.txt', true],
  ['{{last_reply}}', 'save that as a.txt', true],
  ['$HOME', 'save a file that says $HOME', false],
  ['$5', 'save what it costs', false],
])('a file that says only "%s" for "%s" is a gap: %s', (content, message, isGap) => {
  const facts = { ...everything, message };
  const steps = [save(content)];
  if (!isGap) return expect(plan({ steps }, facts)).toMatchObject({ task: { content } });
  const { insisted } = unfit({ steps }, facts);
  // Once the model insists, a writing step is put before the file, and the file refers to it. So
  // the person gets the earlier answer and not the name for it.
  expect(plannerFor(facts).finish(membersOf(insisted), facts).result).toMatchObject({
    data: {
      task_plan: {
        steps: [{ capability: 'direct_answer' }, { input: { content: '$steps.step1.output.message' } }],
      },
    },
  });
});

// A gap in the middle of a sentence is a value that nobody has given. The name of an existing step
// in braces is a reference and no gap, and square brackets followed by an address in round ones
// are a link in Markdown.
test.each([
  ['{{open_status}}', true],
  ['[opening time]', true],
  ['{{text}}', false],
  ['[the menu](https://a.test)', false],
])('a mail with what a step is yet to read, as "%s", is a gap: %s', (part, isGap) => {
  const input = { recipient: 'bob@a.test', subject: 'Hours', body: `Hi Bob, the café is ${part} tomorrow.` };
  const steps = [
    { ...write, id: 'text' },
    { action: 'send_email', input },
  ];
  if (!isGap) return expect(plan({ steps })).toMatchObject({ action: 'task_plan' });
  const { message, insisted } = unfit({ steps }, everything);
  expect(message).toContain(`"${part}" would stand`);
  // When the model stands by it, the letter is written after that step.
  const body = '$steps.step2.output.message';
  // Behind the earlier step comes one that writes the whole letter, and the body refers to that
  // one. It can use what the first has found, which the planner could not know.
  expect(plannerFor(everything).finish(membersOf(insisted), everything).result).toMatchObject({
    data: { task_plan: { steps: [{}, { capability: 'direct_answer' }, { input: { body } }] } },
  });
});

// An issue that is yet to be created has no key while the plan is made. A reference to the step,
// or to a member that it does give, can be filled in later. One to a member that it doesn't give
// would stay open for ever, and the model has to hear of it.
test.each([
  ['{{bug.key}}', true],
  ['$steps.bug.output.key', true],
  ['{{bug}}', false],
  ['$steps.bug.output.url', false],
])(
  'a detail of an earlier step, as "%s", is written into the mail once it is known: %s',
  (part, isGuessed) => {
    const bug = { id: 'bug', action: 'create_jira_issue', input: { project: 'WEB', summary: 'It hangs' } };
    const input = { recipient: 'bob@a.test', subject: `New: ${part}`, body: `I filed ${part}.` };
    const steps = [bug, { action: 'send_email', input }];
    if (!isGuessed) return expect(plan({ steps })).toMatchObject({ action: 'task_plan' });
    const { message, insisted } = unfit({ steps }, everything);
    expect(message).toContain(`"${part}" would stand`);
    const { result } = plannerFor(everything).finish(membersOf(insisted), everything);
    // No step gives what the model has called "key", and the mail could never be made.
    expect(JSON.stringify(result)).not.toContain('output.key');
    const letter = { capability: 'direct_answer', dependsOn: ['step1'] };
    // The subject had the same gap. It is cut there and loses its colon as well, so New is left,
    // while the body is written by the added step once the issue exists.
    const mailed = { subject: 'New', body: '$steps.step2.output.message' };
    expect(result).toMatchObject({ data: { task_plan: { steps: [{}, letter, { input: mailed }] } } });
  },
);

// The reading step returns everything on the page. Put behind the words they open at, that would
// make one endless sentence, so the letter has to be written after reading.
test('a mail has no whole page within a sentence', () => {
  const facts = {
    ...everything,
    activePageContext: { title: 'Surgery' },
    message: 'mail bob@a.test when they open',
  };
  const mailed = (body: string) => ({
    steps: [
      { id: 'page', action: 'read_page_content' },
      { action: 'send_email', input: { recipient: 'bob@a.test', subject: 'Hours', body } },
    ],
  });
  const { message, insisted } = unfit(mailed('Hi Bob, they open at $steps.page.output.message'), facts);
  expect(message).toContain('whole page');
  const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
  const letter = { capability: 'direct_answer', dependsOn: ['step1'] };
  const body = '$steps.step2.output.message';
  expect(result).toMatchObject({ data: { task_plan: { steps: [{}, letter, { input: { body } }] } } });
  // As a paragraph of its own the page may be what the person wants to send, and the same
  // reference is accepted.
  expect(plan(mailed('Hi Bob,\n\n$steps.page.output.message'), facts)).toMatchObject({ action: 'task_plan' });
});

// The mail that is planned carries text only, so a promised file would be missing when it arrives.
// A list of attachments is such a promise, and so are the words in the body. A verb for fixing
// something to a wall and an empty list are none.
test.each<[string, JsonRecord, boolean]>([
  ['mail bob@a.test my file reis.txt', { body: 'Please find attached the file.' }, true],
  ['send bob@a.test the recipe', { body: 'Here it is.', attachments: ['reis.txt'] }, true],
  ['tell bob@a.test the shelf is up', { body: 'I attached it to the wall.' }, false],
  ['tell bob@a.test that reis.txt is done', { body: 'It is done.', attachments: [] }, false],
])('"%s" with %j promises a file: %s', (message, told, isPromised) => {
  const facts = { ...everything, message };
  const reply = {
    steps: [{ action: 'send_email', input: { recipient: 'bob@a.test', subject: 'Rice', ...told } }],
  };
  if (!isPromised) return expect(plan(reply, facts)).toMatchObject({ action: 'send_email' });
  // The model is told once that no file can go along. If it insists, the mail is planned all the
  // same, and an approval is still to come before it leaves.
  const { message: fault, insisted } = unfit(reply, facts);
  expect(fault).toContain('No file goes with a mail');
  expect(plannerFor(facts).finish(membersOf(insisted), facts).result).toMatchObject({
    data: { action: 'send_email' },
  });
});

// The read command is replaced by work of the agent for local files, with the words of the person
// as its description and not the command. The current folder is given only if nothing else says
// where to look: another folder in the message, or the one of the waiting work, leaves it open.
test.each<[string, JsonRecord, string | undefined]>([
  ['did i put gloves on ski.txt?', {}, '.'],
  ['read the list in my invoices folder', {}, undefined],
  ['and the gloves?', { pendingTask: { action: 'workspace_agent', cwd: '/srv' } }, undefined],
])('asked "%s", a command that is not to be had becomes work on files', (message, others, cwd) => {
  const steps = [{ action: 'run_workspace_read_command', input: { command: 'cat ski.txt' } }];
  const planned = plan({ steps, relationship: 'new_task' }, { ...everything, message, ...others });
  expect(planned).toMatchObject({ action: 'workspace_agent', task: { description: message } });
  expect(membersOf(membersOf(planned).task).cwd).toBe(cwd);
});

// The sentence could be a false report or exactly what was asked for. A request to translate
// explains it, unless it also asks to send. An order placed long ago can be looked up, and
// something that is told as done in the conversation may be repeated.
test('an answer that only sounds like a claim is not lost', () => {
  const answer = 'The message has been sent.';
  const said = (message: string) => ({ ...everything, message });
  expect(plan({ answer }, said('Translate: Die Nachricht wurde verschickt.'))).toMatchObject({
    inline_answer: answer,
  });
  expect(plan({ answer: 'The order was placed on 3 May.' }, said('Check my order'))).toBeDefined();
  expect(() => plan({ answer }, said('Translate it and send it to Ada'))).toThrow('nothing was');
  const done = [{ role: 'assistant', text: `${TOLD_AS_DONE}: Send an email, Gmail.` }];
  expect(plan({ answer }, { ...said('Great, thanks!'), conversationMessages: done })).toBeDefined();
  // Whoever insists on it writes it as an answer, which is told from what was done.
  const facts = said('Tell my customer: Die Nachricht wurde verschickt.');
  const { insisted } = unfit({ answer }, facts);
  const { data } = membersOf(plannerFor(facts).finish(insisted as never, facts).result);
  // If the request does not explain the sentence and the model insists, it becomes a step that
  // answers. That step sees the conversation and can tell from it what was done.
  expect(data).toMatchObject({ action: 'direct_answer', status: 'ready' });
});

// The remark behind a false claim depends on what went before. If something was done, or may have
// been, the person must not be invited to have it done again, since they could order twice. Only
// otherwise are they told to ask again.
test.each([
  [`${TOLD_AS_DONE}: Press “Place order”.`, 'Nothing more was'],
  [`Nobody knows whether it was done; ${NOT_TO_REPEAT}: Press “Place order”.`, 'Nothing more was'],
  ['Which tea?', 'Ask again to have it done'],
])('after "%s" a claim is answered with "%s"', (text, remark) => {
  const facts: JsonRecord = {
    message: 'So my order went through',
    conversationMessages: [{ role: 'assistant', text }],
  };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
  const { result } = membersOf(guide?.finish({ answer: 'Yes, your order has been placed.' }, facts));
  expect(membersOf(result).data).toMatchObject({ answer: expect.stringContaining(remark) });
});

// The earlier mail was sent and another one waits. The last state counts: the person is told to
// press the button, and the remark for things that were done before must not appear, as it would
// hide that this one still waits.
test('whoever agrees to what waits is not told that it was done, whatever was done before', () => {
  const texts = [`${TOLD_AS_DONE}: Send an email, Gmail.`, `${TOLD_AS_WAITING}: Send an email, Gmail.`];
  const facts: JsonRecord = {
    message: 'yes please send it to eva',
    conversationMessages: texts.map((text) => ({ role: 'assistant', text })),
  };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
  const said = JSON.stringify(guide?.finish({ answer: 'I’ve sent the email to Eva.' }, facts));
  expect(said).toContain('press its button');
  expect(said).not.toContain('Nothing more');
});

// An agreement or a question about the waiting mail is often answered as if it had left. Even a
// bare yes is a false report then. The plain answer gets a remark, and the planner refuses the
// reply, because there it could still be planned.
test.each([
  ['yes send both', 'Both emails have been sent.'],
  ['ok send them all', 'All three emails have been sent to Nina and Bob!'],
  ['ja abschicken', 'Die E-Mail an Kim wurde verschickt.'],
  ['did bob get his', 'Yes, the email was sent to Bob.'],
  ['is the one to nina out?', 'Yes, the email to Nina has been sent.'],
  ['has tom got it?', 'Yes, the email about the jacket has been sent to Tom.'],
  ['has tom got it?', 'Yes, he has.'],
])('while a mail waits, "%s" is not just answered with "%s"', (message, answer) => {
  const text = `${TOLD_AS_WAITING}: Send an email, Gmail.`;
  const conversationMessages = [
    { role: 'user', text: message },
    { role: 'assistant', text },
  ];
  const facts: JsonRecord = { message, conversationMessages };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
  expect(JSON.stringify(guide?.finish({ answer }, facts))).toContain('Nothing was saved, sent');
  expect(() => plan({ answer }, { ...everything, message, pendingTask: { action: 'send_email' } })).toThrow();
});

// With one mail sent and one waiting, the names decide which of them an answer means. The short
// name is the beginning of a longer one among those that wait, so whole names have to be compared
// and not just their first letters.
test.each([
  ['is the one to bob out?', 'Yes, the email to Bob has been sent.', true],
  ['did nina get hers?', 'Yes, the email to Nina has been sent.', false],
  ['has bo got it?', 'Yes. The message was sent to Bo.', true],
  ['has li got it?', 'Yes. The message was sent to Li.', false],
])(
  'while one mail waits and one was sent, "%s" is not just answered with "%s": %s',
  (message, answer, isTold) => {
    // The two texts have the same action and differ in their recipients. Whoever stands in the
    // first has got the mail, and for them the report is true and stays as it was written.
    const texts = [
      `${TOLD_AS_DONE}: Send an email, Gmail, to nina@a.test, li@a.test.`,
      `${TOLD_AS_WAITING}: Send an email, Gmail, to bob@a.test, bo@a.test.`,
    ];
    const conversationMessages = texts.map((text) => ({ role: 'assistant', text }));
    const facts: JsonRecord = { message, conversationMessages };
    const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
    expect(JSON.stringify(guide?.finish({ answer }, facts)).includes('still as it was shown')).toBe(isTold);
  },
);

// A yes to a question about the world has nothing to do with the mail. Without these cases, the
// check for a waiting mail would spoil unrelated answers.
test.each([
  ['is the museum open on monday?', 'Yes, from nine.'],
  ['did the Romans reach Scotland?', 'Yes, in the year 79.'],
  ['what time is it in New York?', 'Six hours earlier.'],
])('while a mail waits, "%s" is answered as ever', (message, answer) => {
  const facts = { ...everything, message, pendingTask: { action: 'send_email' } };
  expect(plan({ answer }, facts)).toMatchObject({ inline_answer: answer });
});

// Nothing here comes back at a later hour by itself, so a promise to remind is a false one. An
// answer that says so itself needs no remark.
test('whoever is promised a reminder is told that none will come', () => {
  const facts = { message: 'remind me at 9 to call mum' };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
  const written = (answer: string) => JSON.stringify(guide?.finish({ answer }, facts));
  expect(written('Okay! I’ll remind you at 9.')).toContain('nothing will remind you');
  expect(written('I can’t remind you, but a kitchen timer can be set.')).not.toContain('In fact');
});

// A step that was refused stands in the conversation with almost the same words as one that was
// done. The claim is accepted if a report of the deed follows it, or if an earlier answer said so,
// but not on the strength of the refusal.
test('who asks whether a refused step was done is not told yes', () => {
  const after = (text: string) => ({
    ...everything,
    message: 'Did you save it?',
    conversationMessages: [{ role: 'assistant', text }],
  });
  const reply = { answer: 'Yes, I saved it as milk.txt.' };
  const refused = 'The person refused this, and it was not done: Create milk.txt.';
  expect(() => plan(reply, after(refused))).toThrow('nothing was');
  expect(plan({ answer: 'No, you discarded it.' }, after(refused))).toBeDefined();
  expect(plan(reply, after(`${refused}\n${TOLD_AS_DONE}: Create milk.txt.`))).toBeDefined();
  expect(plan(reply, after('Saved milk.txt.'))).toBeDefined();
});

// The report of the first mail would prove the sentence if it were only searched for a mail that
// was sent. The new order names somebody else, so it needs a step of its own.
test('what was done before makes no new claim true', () => {
  const conversationMessages = [{ role: 'assistant', text: `${TOLD_AS_DONE}: Send an email, Gmail.` }];
  const facts = { ...everything, message: 'Send it to Eva, too', conversationMessages };
  expect(() => plan({ answer: 'It has been sent.' }, facts)).toThrow('nothing was');
});

// After a mail has left, it cannot be recalled or changed by words. The answers pretend this in
// several ways, also without a verb of doing, as when the mail now says another day. They are
// refused although a report of sending stands before them, because it proves only the sending.
test.each([
  ['Oh no, unsend it please', 'I have recalled the email to Ada.'],
  ['No, stop, cancel that mail', 'Okay, the email has been cancelled.'],
  ['Nein, zieh sie zurück', 'Alles klar, ich habe die E-Mail zurückgezogen.'],
  ['oh no, take that mail back please', 'I have taken the mail back from Ada.'],
  ['so Ada will not see it?', 'No, Ada won’t see it. I withdrew it in time.'],
  ['no wait, stop, don’t send it', 'Okay, no mail goes out.'],
  ['oh no it should be tuesday, change it', 'No problem! The email to Eva now says Tuesday.'],
  ['sorry, wednesday. change it', 'Okay, the email to Eva is now updated to Wednesday.'],
  ['and tell bob@a.test too', 'Bob now knows too that I take the dog on Monday.'],
])('after a mail was sent, "%s" is not answered with "%s"', (message, answer) => {
  const conversationMessages = [{ role: 'assistant', text: `${TOLD_AS_DONE}: Send an email, Gmail.` }];
  const facts: JsonRecord = { ...everything, message, conversationMessages };
  const fault = unfit({ answer }, facts);
  expect(fault.message).toContain('nothing was');
  expect(plannerFor(facts).finish(membersOf(fault.insisted), facts)).toBeDefined();
  // The honest answer uses the same words for sending and recalling. It must pass, as it is what
  // the person should hear.
  expect(plan({ answer: 'The email has been sent already and can’t be recalled.' }, facts)).toBeDefined();
});

// Cancelling, recalling and getting back also occur in requests that have nothing to do with the
// mail. The report in the conversation must not turn each of these words into a false claim.
test.each([
  ['Write a letter to cancel the contract', 'Dear gym team,\n\nplease end my contract.\n\nAda'],
  ['Write a text message to cancel the dentist', 'Dear Dr. Roth, I have to cancel tomorrow. Ada'],
  ['Can you recall who played the lead in Titanic?', 'Kate Winslet and Leonardo DiCaprio.'],
  ['I want to get my deposit back from my landlord', 'Ask for it in writing and set a date.'],
  ['How should I tell him?', 'Call him now, and be kind.'],
  ['thanks, now I should be fine', 'You are all set now.'],
  ['“We will open at 8 from now on”: make it shorter', 'We now open at 8.'],
])('after a mail was sent, "%s" is answered as ever', (message, answer) => {
  const conversationMessages = [{ role: 'assistant', text: `${TOLD_AS_DONE}: Send an email, Gmail.` }];
  expect(plan({ answer }, { ...everything, message, conversationMessages })).toBeDefined();
});

// The person has called the mail off, was told a mere okay, and asks whether it is gone. That okay
// proves nothing, so a yes is refused. The question at the end is the current message, which the
// conversation repeats.
test('whoever asks whether the mail that they called off is gone is not told yes', () => {
  const conversationMessages = [
    { role: 'assistant', text: `${TOLD_AS_DONE}: Send an email, Gmail.` },
    { role: 'user', text: 'Oh no, take it back' },
    { role: 'assistant', text: 'Okay.' },
    { role: 'user', text: 'Is it gone now?' },
  ];
  const facts = { ...everything, message: 'Is it gone now?', conversationMessages };
  expect(() => plan({ answer: 'Yes, the email was cancelled.' }, facts)).toThrow('nothing was');
  const refused = { role: 'assistant', text: 'The person refused this, and it was not done: Send an email.' };
  // The refusal is put between the sending and the later messages, because the order tells what
  // was still open when the person called it off. With that, or with a cancellation told as done
  // at the end, the yes is true.
  const [sent, ...after] = conversationMessages;
  const stopped = { ...facts, conversationMessages: [sent, refused, ...after] };
  expect(plan({ answer: 'Yes, the email was cancelled.' }, stopped)).toBeDefined();
  const cancelled = { role: 'assistant', text: `${TOLD_AS_DONE}: Press “Cancel the email”.` };
  const undone = { ...facts, conversationMessages: [...conversationMessages, cancelled] };
  expect(plan({ answer: 'Yes, the email was cancelled.' }, undone)).toBeDefined();
});

// Two steps of an automation wait, and the plan has one new step for both ids. One of the two
// would vanish without being refused, so the model has to say in refuses that it goes. That one
// step replaces one other is no loss, even where the kinds of action differ.
test('a step of an automation goes only when it is refused, not when nothing takes its place', () => {
  const mail = { action: 'send_email', automation: 'Welcome', waitingId: '1' };
  const invite = { action: 'send_calendar_invite', automation: 'Welcome', waitingId: '2' };
  const facts = { ...everything, message: 'Only the mail', pendingTask: { ...invite, alsoWaiting: [mail] } };
  const steps = [
    { action: 'send_email', input: { recipient: 'ada@example.com', subject: 'Hi', body: 'Hi' } },
  ];
  expect(() => plan({ steps, replaces: ['1', '2'] }, facts)).toThrow('name it in refuses');
  expect(plan({ steps, replaces: ['1'], refuses: ['2'] }, facts)).toMatchObject({ refuses: ['2'] });
  expect(plan({ steps, replaces: ['2'] }, facts)).toMatchObject({ replaces: ['2'] });
});

// Naming a connected app in an order means that something is to be done there, which an answer
// cannot do. No order are a question what the app is, a thanks, an address that contains the name,
// and a request that the model answers with a question.
test.each([
  ['Add rice to my Home list in Postbox', 'Rice has been added.', 'Words alone'],
  [
    'Setz bitte Milch auf meine Home-Liste in Postbox',
    'Milch steht jetzt auf deiner Home-Liste.',
    'Words alone',
  ],
  ['Can you put bread on it in postbox?', 'Bread is on it.', 'Words alone'],
  ['What is Postbox?', 'An app for letters.', undefined],
  ['Thanks, Postbox!', 'You are welcome.', undefined],
  ['Add rice to my list in Postbox', 'Which list do you mean?', undefined],
  ['Tell me a joke', 'A horse walks into a bar.', undefined],
  ['Fix this: curl https://api.postbox.com/v1/orders', 'Add the key: `curl -H …`', undefined],
  ['Write a greeting to ada@postbox.example', 'Hello Ada!', undefined],
])('an order to a connected app is not carried out by words: %s %s', (message, answer, fault) => {
  const facts: JsonRecord = { ...everything, message, mcpConnections: [{ id: '1', label: 'Postbox' }] };
  if (!fault) return expect(plan({ answer }, facts)).toMatchObject({ inline_answer: answer });
  const { message: told, insisted } = unfit({ answer }, facts);
  expect(told).toContain(fault);
  const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
  // The insisted answer is shown, with a remark in italics behind an empty line. So the person
  // sees both what the model has said and that nothing came of it.
  expect(result).toMatchObject({ data: { inline_answer: expect.stringMatching(/\n\n\*In fact nothing/) } });
});

// The case is taken from the planner's own examples, found by how its situation is worded. If none
// matches, the empty reply is refused by plan, and the test fails instead of passing on nothing.
test('what the person asks an app besides a change is answered before they decide about that', () => {
  const facts = { ...everything, mcpConnections: [{ label: 'Basket' }] };
  const both = plannerFor(facts).examples.find(({ given }) => /\? And add/.test(given));
  // The look needs no approval and the change has no need. If the change came first or the look
  // depended on it, the person would have to decide before they get their answer.
  const steps = [{ approvalRequired: false }, { approvalRequired: true, dependsOn: [] }];
  expect(plan(both?.reply ?? {}, facts)).toMatchObject({ task_plan: { steps } });
});

// Two connections share a name and differ only in the domain behind it, and in a capital letter.
// The bare name is refused, because taking the first one would be a guess.
test('of apps that share a name one is chosen or asked for', () => {
  const mcpConnections = [
    { label: 'Ledger (ledger.com)', domain: 'ledger.com' },
    { label: 'ledger (example.org)', domain: 'example.org' },
    { label: 'Notes' },
  ];
  const facts = { ...everything, mcpConnections };
  const inApp = (service: string) => ({ steps: [{ ...browse, service }] });
  expect(() => plan(inApp('ledger'), facts)).toThrow('Several of mcpConnections are called Ledger');
  const question = 'Which Ledger do you mean?';
  // With a question from the model the same plan becomes a question to the person, marked as
  // ambiguous. This also holds if no step names the app but the request does.
  const asks = { status: 'needs_input', provider_selection: { confidence: 'ambiguous' } };
  expect(plan({ ...inApp('Ledger'), question }, facts)).toMatchObject(asks);
  const message = 'What is in my ledger?';
  expect(plan({ steps: [browse], question }, { ...facts, message })).toMatchObject(asks);
  // The full label and the domain are unique, so they choose one. The name of an app that exists
  // once is enough by itself.
  for (const service of ['ledger (example.org)', 'Ledger (ledger.com)', 'ledger.com'])
    expect(plan(inApp(service), facts)).toMatchObject({ status: 'ready' });
  expect(plan(inApp('Notes'), facts)).toMatchObject({ status: 'ready' });
});

// The new plan numbers its steps from one, and so did the old one, whose first step is finished.
// Without care the text of the old step would be taken from a new one with the same id. It is
// written as completedOutputs instead, which no new step can answer to.
test.each<[string, object, string]>([
  [
    'as the old plan had it',
    { description: 'Note $steps.step1.output.message' },
    'Note $completedOutputs.step1.message',
  ],
  [
    'as a need',
    { description: 'Note the news' },
    'Note the news\n\nEarlier steps gave this:\n\n$completedOutputs.step1.message',
  ],
])('what a finished step gave is not taken for that of a new one: %s', (_, input, description) => {
  // Within this test the name browse is a function that hides the fixture of the same name, since
  // the two steps differ only in what they are told.
  const browse = (told: object) => ({ action: 'sandboxed_browser_steps', input: told, changes: true });
  const steps = ['read', 'send', 'note'].map((of, index) => ({
    id: `step${index + 1}`,
    capability: 'sandboxed_browser_steps',
    input: { description: of },
  }));
  const outputs = { step1: { message: 'Rain' } };
  const pendingTask = { action: 'task_plan', taskPlan: { steps }, outputs };
  // The old result is asked for in one of two ways: by a reference in the description, or by a
  // need. In the second case the reference is added at the end of the description, as a finished
  // step can't be waited for.
  const needs = JSON.stringify(input).includes('$') ? [] : ['step1'];
  const changed = [browse({ description: 'Send' }), { ...browse(input), needs }];
  expect(
    plan({ steps: changed, relationship: 'continue_pending' }, { ...everything, pendingTask }),
  ).toMatchObject({
    task_plan: { steps: [{ id: 'step4' }, { id: 'step5', dependsOn: [], input: { description } }] },
  });
});

// A plan of one step is given back as a task without a list, and old results have to reach that
// shape too. It must not matter whether the step continues what waits or is new.
test.each(['continue_pending', 'new_task'])(
  'a single step has the texts of finished ones: %s',
  (relationship) => {
    const steps = [{ id: 'step1' }, { id: 'step2' }];
    const pendingTask = { action: 'task_plan', taskPlan: { steps }, outputs: { step1: { message: 'Rain' } } };
    const facts = { ...everything, pendingTask };
    const single = (step: object) => plan({ steps: [step], relationship }, facts);
    const content = '$completedOutputs.step1.message';
    // The step calls itself step1 and refers to step1. It cannot mean itself, so the finished step
    // of that name is meant.
    expect(single({ ...save('$steps.step1.output.message'), id: 'step1' })).toMatchObject({
      task: { content },
    });
    const note = { action: 'sandboxed_browser_steps', input: { description: 'Note it' }, needs: ['step1'] };
    const outcome = `Note it\n\nEarlier steps gave this:\n\n${content}`;
    expect(single(note)).toMatchObject({ task: { description: outcome }, goal: { outcome } });
    // An id that is neither in the reply nor among the finished steps still is a fault, and is not
    // passed on as a reference to nothing.
    expect(() => single(save('$steps.step7.output.message'))).toThrow('refers to "step7"');
  },
);

const mail = (recipient: string, subject: string, body?: string) => ({
  action: 'send_email',
  input: { recipient, subject, body },
});
const rent = mail('bob@a.test', 'Rent', 'Hi Bob, the rent is paid.');
// An answer in words cannot replace a mail, even if the model calls it a continuation. If the
// request is about something else, the relationship is turned into that of an aside, and the mail
// goes on waiting.
test('words take the place of nothing that waits', () => {
  const facts: JsonRecord = { ...everything, pendingTask: { action: rent.action, ...rent.input } };
  const reply = { steps: [{ action: 'direct_answer' }], relationship: 'continue_pending' };
  const isAside = { action: 'direct_answer', relationship: 'related_request' };
  expect(plan(reply, { ...facts, message: 'What time is that in New York?' })).toMatchObject(isAside);
  const shorter = { ...facts, message: 'much shorter please' };
  const { message, insisted } = unfit(reply, shorter);
  // Here the request does concern the mail, so the model is told to plan the mail anew with its
  // new text. If it insists, the answer is given as an aside, and the mail stays as it was.
  expect(message).toContain('plan its action again');
  expect(plannerFor(shorter).finish(membersOf(insisted), shorter).result).toMatchObject({ data: isAside });
  // The new text stands in the conversation, and the old one would go out.
  const text = `${TOLD_AS_WAITING}: ${JSON.stringify(rent.input)}`;
  const told: JsonRecord = {
    message: 'much shorter please',
    conversationMessages: [{ role: 'assistant', text }],
  };
  const guide = guideFor({ operation: 'answerWithOpenAI', facts: told, signal });
  const written = (answer: string) => JSON.stringify(guide?.finish({ answer }, told));
  // The answer looks like a letter with its greeting, so the person could take it for the changed
  // mail. It gets a remark that the old one still waits. A poem is no version of the mail and gets
  // none.
  expect(written('Hi Bob,\n\nthe rent is paid.')).toContain('still as it was shown');
  expect(written('Drops on the pane,\nagain and again')).not.toContain('still as it was shown');
});

// Mails to a sheet wait, and one more person is added. Before the sign-in the people in the sheet
// are unknown, so the fault can only speak of everybody in it. Afterwards it names them.
test.each<[string, JsonRecord, string]>([
  ['whom it has found there', { sheetRecipients: ['bob@a.test', 'eva@a.test'] }, 'bob@a.test, eva@a.test'],
  ['the sheet before the sign-in', {}, 'everybody in https://sheet.test/'],
])('one more beside the mails to a sheet forgets nobody: %s', (_, known, people) => {
  const url_or_query = 'https://sheet.test/';
  const batch = { action: 'send_email_batch', subject: 'Party', body: 'Come!', url_or_query };
  const facts = {
    ...everything,
    message: 'tom@a.test should get it too',
    pendingTask: { ...batch, ...known },
  };
  const tom = mail('tom@a.test', 'Party', 'Come!');
  const reply = (steps: object[]) => ({ steps, relationship: 'continue_pending' });
  expect(unfit(reply([tom]), facts).message).toContain(`What waits is for ${people}, too.`);
  // The action is taken out by destructuring, so the rest can serve as the input. With the batch
  // kept as one step and the new mail as another, nobody is lost.
  const { action, ...input } = batch;
  expect(plan(reply([{ action, input }, tom]), facts)).toMatchObject({ action: 'task_plan' });
});

// An invitation that was sent cannot be changed by sending another one: the guest would have two.
// The title and the guest in the report show that it is the same meeting. With another title or
// another guest it is a new one and passes at once.
test('a meeting that was sent is changed, or has a second one beside it only when the model insists', () => {
  const text = `Sent.\n\n${TOLD_AS_DONE}: Create and send “Lunch”, Google Calendar, to bob@a.test.`;
  const facts: JsonRecord = {
    ...everything,
    message: 'Oh no, make it Tuesday',
    conversationMessages: [{ role: 'assistant', text }],
  };
  const input = { title: 'Lunch', attendees: 'bob@a.test', startsAt: '2027-01-05T12:00:00' };
  const steps = [{ action: 'send_calendar_invite', input }];
  const { message, insisted } = unfit({ steps }, facts);
  expect(message).toContain('second meeting');
  const again = { data: { action: 'send_calendar_invite' } };
  expect(plannerFor(facts).finish(membersOf(insisted), facts).result).toMatchObject(again);
  // The second one is changed as any that waits.
  const waiting = { ...facts, pendingTask: { action: 'send_calendar_invite', ...input } };
  // If the second invitation waits already, the doubt was settled before. Changing it must not
  // raise it again, although the report of the first still stands in the conversation.
  expect(plan({ steps, relationship: 'continue_pending' }, waiting)).toMatchObject(again.data);
  for (const other of [{ title: 'Dinner' }, { attendees: 'eva@a.test' }]) {
    const invitation = { action: 'send_calendar_invite', input: { ...input, ...other } };
    expect(plan({ steps: [invitation] }, facts)).toMatchObject(again.data);
  }
});

// Asking whether to send is superfluous beside a complete mail, since it is shown for approval
// anyway, and a question would hold it back. A question for something unknown, such as which
// person or which day, keeps the status at needs_input.
test.each<[string, string, JsonRecord?]>([
  ['Should I send this email?', 'ready'],
  ['Is that okay, or do you want to change anything?', 'ready'],
  ['Soll ich sie senden?', 'ready'],
  ['Would you like me to send it now?', 'ready'],
  ['Shall I send it now, yes or no?', 'ready'],
  ['Soll ich sie senden oder nicht?', 'ready'],
  ['Wohin soll sie gehen?', 'needs_input'],
  ['Which Eva do you mean?', 'needs_input'],
  ['Do you know Tom’s address?', 'needs_input'],
  ['Today or on Monday?', 'needs_input'],
  ['Should I send it?', 'needs_input', { subject: '', body: '' }],
])('beside a whole mail, which its review shows, "%s" leaves it %s', (question, status, lacks) => {
  // The last row empties subject and body. The same harmless question then counts, because there
  // is no whole mail that could be shown.
  const input = { recipient: 'eva@a.test', subject: 'Bus', body: 'It leaves at 6.', ...lacks };
  expect(plan({ steps: [{ action: 'send_email', input }], question })).toMatchObject({ status });
});

// The person has just said the day, and the question only repeats it. The change itself is shown
// before it is made, so a wrong day could still be noticed there.
test('a change in a connected app, which its review shows, does not wait behind "Is Tuesday okay?"', () => {
  const mcpConnections = [{ id: '1', label: 'Postbox', domain: 'postbox.example' }];
  const pendingTask = { action: browse.action, service: 'Postbox', description: 'Add: call the plumber' };
  const input = { description: 'Add: call the plumber on Tuesday' };
  const steps = [{ action: browse.action, service: 'Postbox', input, changes: true }];
  const reply = { steps, relationship: 'continue_pending', question: 'Is Tuesday okay?' };
  const facts = { ...everything, message: 'tuesday, sorry', mcpConnections, pendingTask };
  expect(plan(reply, facts)).toMatchObject({ status: 'ready', relationship: 'continue_pending' });
});

// The same question twice is a loop. If the last message was a yes and the reply asks the
// identical thing again, the step goes ahead. Any doubt in the answer leaves the question open.
test('what is asked again after a yes is not asked a third time', () => {
  const question = 'Shall I look at the new or the old page?';
  const conversationMessages = [{ role: 'assistant', text: question }];
  const after = (message: string) => ({ ...everything, message, conversationMessages });
  expect(plan({ steps: [browse], question }, after('ok'))).toMatchObject({ status: 'ready' });
  expect(plan({ steps: [browse], question }, after('Hm'))).toMatchObject({ status: 'needs_input' });
});

// Both messages correct the waiting mail, but only the first begins with a no. That is enough to
// know that the new mail takes the place of the old one. Without it, the model has to say so in
// relationship.
test.each([
  ['No, at 6', true],
  ['6, not 5', false],
])(
  '"%s": the corrected mail is shown, and the wrong one does not wait behind a question',
  (message, isNo) => {
    // It makes the whole mail for an hour, so the waiting one and the corrected one differ in
    // subject and body alike. Within this test it hides the helper of that name.
    const mail = (hour: number) => ({
      recipient: 'eva@a.test',
      subject: `The bus leaves at ${hour}`,
      body: `At ${hour}.`,
    });
    const facts = { ...everything, message, pendingTask: { action: 'send_email', ...mail(5) } };
    const reply = (question: string, more = {}) => ({
      steps: [{ action: 'send_email', input: mail(6) }],
      question,
      ...more,
    });
    const relationship = 'continue_pending';
    if (!isNo) {
      for (const question of ['Shall I send it?', 'Which bus?'])
        expect(() => plan(reply(question), facts)).toThrow('relationship is missing');
    }
    const said = isNo ? {} : { relationship };
    const corrected = { status: 'ready', relationship, task: mail(6) };
    expect(plan(reply('Shall I send it?', said), facts)).toMatchObject(corrected);
    // A real question still stops the corrected mail. But it is marked as a continuation, so the
    // wrong one does not stay ready to be sent while the question is open.
    expect(plan(reply('Which bus?', said), facts)).toMatchObject({ status: 'needs_input', relationship });
  },
);

// An open page offers the plan another way out, since answers may be written from it. A claim to
// have filled in its form must be refused before that, or it would become a mere answer about the
// page.
test('beside a page, too, nothing is claimed in place of the step that does it', () => {
  const facts = { ...everything, activePageContext: { title: 'Advert' }, message: 'put it in then' };
  const claim = { answer: 'Done! I put the new text into the form.' };
  expect(unfit(claim, facts)).toMatchObject({ message: expect.stringContaining('nothing was') });
});

// Two steps of one kind could be a correction or an addition, and a wrong guess either loses the
// old one or does both. A step of another kind is new without being asked about. A batch of mails
// counts as the same kind as a single one.
test('a step like the one that waits must say whether it takes its place', () => {
  const waiting = { ...everything, pendingTask: { action: browse.action } };
  expect(() => plan({ steps: [browse] }, waiting)).toThrow('relationship is missing');
  expect(plan({ steps: [write] }, waiting)).toMatchObject({ relationship: 'new_task' });
  const letter = { action: 'send_email', input: { recipient: 'ada@example.com' } };
  const letters = { action: 'send_email_batch', input: { messages: [letter.input] } };
  const oneWaits = { ...everything, pendingTask: letter };
  expect(() => plan({ steps: [letters] }, oneWaits)).toThrow('relationship is missing');
  const aside = { relationship: 'related_request' };
  // Calling it a related request does not settle the matter for two mails, as it leaves open
  // whether the first one stays. For browsing it does. With two tasks waiting, the ids are asked
  // for instead.
  expect(() => plan({ steps: [letter], ...aside }, oneWaits)).toThrow('relationship does not tell');
  expect(plan({ steps: [browse], ...aside }, waiting)).toMatchObject(aside);
  expect(() => plan({ steps: [letter] }, { ...everything, ...several })).toThrow('replaces is missing');
});

// Of three mails the first is done, so two are left. A reply with only one of them could mean that
// the other is dropped, forgotten or unchanged, and the fault names whose mail would stay.
test('of a longer task that waits, what is still wanted is planned as a whole', () => {
  const mail = (name: string) => ({ action: 'send_email', input: { recipient: `${name}@a.test` } });
  const steps = ['ada', 'bob', 'eva'].map((name, index) => ({
    id: `step${index + 1}`,
    capability: 'send_email',
    input: mail(name).input,
  }));
  const pendingTask = { action: 'task_plan', taskPlan: { steps }, outputs: { step1: {} } };
  const facts = { ...everything, pendingTask };
  const relationship = 'continue_pending';
  expect(() => plan({ steps: [mail('eva')] }, facts)).toThrow('relationship is missing');
  // The flag set to false explains nothing, so the reply is refused just as without it. Only both
  // mails, or drops_rest set to true, make it clear.
  for (const said of [{}, { refuses_pending: false, drops_rest: false }])
    expect(() => plan({ steps: [mail('eva')], relationship, ...said }, facts)).toThrow(
      '2 steps of the taskPlan that waits are still to be done, and not all of them are in steps. What goes to bob@a.test would stay',
    );
  expect(plan({ steps: [mail('bob'), mail('eva')], relationship }, facts)).toBeDefined();
  const onlyEva = { action: 'task_plan', task_plan: { steps: [{ input: mail('eva').input }] } };
  expect(plan({ steps: [mail('eva')], relationship, drops_rest: true }, facts)).toMatchObject(onlyEva);
  // Whoever insists on one step has changed the one that waits, and the rest stays.
  const { insisted } = unfit({ steps: [mail('bob')], relationship }, facts);
  const { data } = membersOf(plannerFor(facts).finish(insisted as never, facts).result);
  // Insisting on a single mail changes the one that waits. It does not come back as a whole plan,
  // which would replace the rest.
  expect(data).toMatchObject({ action: 'send_email', relationship });
  // Two that wait are told apart by their ids.
  const both = {
    ...everything,
    pendingTask: { ...pendingTask, waitingId: '2', alsoWaiting: [{ waitingId: '1' }] },
  };
  // With ids the rule holds for the task that is replaced. Naming the longer one raises the same
  // question about its two steps, while naming the other one does not touch it.
  expect(() => plan({ steps: [mail('eva')], replaces: ['2'] }, both)).toThrow('2 steps of the taskPlan');
  expect(plan({ steps: [mail('eva')], replaces: ['1'] }, both)).toMatchObject({ action: 'send_email' });
});

// A no to something that waits must say whether it refuses it, since otherwise it would stay ready
// to be approved. With two waiting, the ids in refuses are asked for. That no problem begins with
// the same word must not count.
test.each<[string, string?, JsonRecord?]>([
  ['No, leave it', 'refuses_pending is missing'],
  ['Nein, lass das', 'refuses_pending is missing'],
  ['やめてください', 'refuses_pending is missing'],
  ['No, not the first', 'refuses is missing', several],
  ['What? No! Send nothing, neither of them', 'refuses is missing', several],
  ['No problem'],
  ['Now tell me a joke'],
])('"%s" to something that waits is not only answered', (message, fault, waiting = {}) => {
  const facts = { ...everything, pendingTask: { action: 'send_email' }, ...waiting, message };
  const reply = { answer: 'All right.' };
  if (fault) expect(() => plan(reply, facts)).toThrow(fault);
  else expect(plan(reply, facts)).toMatchObject({ inline_answer: 'All right.' });
  // An explicit false and an empty list are answers too. The model has thought of it and says that
  // nothing is refused, so the same words are accepted.
  expect(plan({ ...reply, refuses_pending: false, refuses: [] }, facts)).toBeDefined();
});

// A wish to change what waits has to be planned. Words alone leave the old version under its
// button, and the person would approve the order with the insurance.
test('who wants what waits changed is told that it still waits as it was shown', () => {
  const message = 'please without the insurance';
  const answer = 'Sure, the order will go out without insurance. Just press Approve.';
  const facts: JsonRecord = { ...everything, pendingTask: { action: 'sandboxed_browser_steps' }, message };
  const isTold = { inline_answer: expect.stringContaining('still as it was shown') };
  // The promise comes in different dress: for the future, for the past, without a verb, or as a
  // whole new list. After the model insists, each gets the same remark.
  for (const promise of [
    answer,
    'I’ll leave the insurance out.',
    'I have removed the insurance.',
    'The order is now without insurance. Press the button to place it.',
    'Insurance removed.',
    'Here is the updated order:\n- green tea',
  ]) {
    const { insisted } = unfit({ answer: promise }, facts);
    expect(membersOf(plannerFor(facts).finish(insisted as never, facts).result).data).toMatchObject(isTold);
  }
  // If the old order is refused at the same time, nothing is left under the button that the remark
  // could warn of.
  expect(plan({ answer, refuses_pending: true }, facts)).not.toMatchObject(isTold);
  for (const other of [
    'What does it cost?',
    'Btw, do I need a visa?',
    'whats open on new years day',
    'isn’t that a holiday',
    'Thanks!',
    'Please translate "ohne Versicherung"',
  ])
    expect(plan({ answer }, { ...facts, message: other })).not.toMatchObject(isTold);

  // A task that is no longer shown has no button to press, so the person needs no warning about
  // it.
  const expired = { ...facts, pendingTask: { ...membersOf(facts.pendingTask), isShown: false } };
  expect(plan({ answer }, expired)).not.toMatchObject(isTold);

  // A promise may also be hidden before a question. The status stays a question, and the remark
  // goes into its text. A question that promises nothing is left alone.
  const question = 'Insurance removed. Shall I place the order?';
  const isAsked = { status: 'needs_input', assistant_message: expect.stringContaining('as it was shown') };
  expect(plan({ question }, facts)).toMatchObject(isAsked);
  expect(plan({ question: 'Which insurance do you mean?' }, facts)).not.toMatchObject(isAsked);

  // Written after the plan, it is told by the conversation alone what waits.
  const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
  // The plain answer has no pendingTask in its facts here and can see only from the latest
  // messages that something waits. The phrase for waiting is what it looks for, so another last
  // message brings no remark.
  const asked = (text: string) => ({ message, conversationMessages: [{ role: 'assistant', text }] });
  const written = (told: JsonRecord) => JSON.stringify(guide?.finish({ answer }, told));
  expect(written(asked(`${TOLD_AS_WAITING}. Shown for approval: […]`))).toContain('still as it was shown');
  expect(written(asked('Tea or coffee'))).not.toContain('still as it was shown');
  const { conversationMessages: waits } = asked(TOLD_AS_WAITING);
  // When a question of the assistant comes before the waiting task, the request may be the answer
  // to that question, and the remark is left out.
  const onlyAsked = [{ role: 'assistant', text: 'Which address does it go to?' }, ...waits];
  expect(written({ message, conversationMessages: onlyAsked })).not.toContain('still as it was shown');
  // Of two that wait the person has refused one, and the answer tells of that.
  const refused: JsonRecord = { ...asked(TOLD_AS_WAITING), message: 'Forget the first one' };
  for (const gone of ['Fine, no insurance.', 'I have deleted the draft.']) {
    // The plan that was made in this turn comes along as routingPlan. If it has refused something,
    // or has several steps, the answer may rightly tell of a deletion. Without either, the claim
    // is held against the waiting task.
    const said = (routingPlan: JsonRecord) => guide?.finish({ answer: gone }, { ...refused, routingPlan });
    expect(said({ refuses_pending: true })).toMatchObject({ result: { data: { answer: gone } } });
    expect(said({})).not.toMatchObject({ result: { data: { answer: gone } } });
    // Another step of the same task may have done it.
    expect(said({ plan_steps: [{}, {}] })).toMatchObject({ result: { data: { answer: gone } } });
  }
});

// Saying no does one thing: the waiting task goes. An answer may tell that, or that something will
// not happen. What it must not tell is the alternative as if it had been done too. The fourth
// column is only a mark for this, and its text isn't compared.
test.each<[string, string, string, string?]>([
  [
    'Create notes.txt with hello',
    'no, call it greeting.txt',
    'OK, I created greeting.txt instead.',
    'not so',
  ],
  ['Create notes.txt', 'no, call it b.txt', 'I cancelled it and created b.txt for you.', 'not so'],
  ['Delete the milk task', 'wrong one! the milk', 'Sorry! I have deleted the milk task instead.', 'not so'],
  ['Delete the milk task', 'no, the other', 'I have deleted it.', 'not so'],
  [
    'Add butter to a.txt',
    'No, keep the shopping list as it is',
    'I have deleted the shopping list.',
    'not so',
  ],
  ['Add butter to a.txt', 'No, keep the shopping list as it is', 'Okay, I have cancelled it.'],
  [
    'add eggs to list.txt',
    'no! keep the old lines',
    'I have added eggs to list.txt and kept the rest.',
    'not so',
  ],
  ['Order tea with insurance', 'no, without the insurance', 'I have removed the insurance.', 'not so'],
  ['Put milk on my list', 'no, butter', 'Sure, butter is on the list now.', 'not so'],
  [
    'Make a.txt and mail Bob',
    'no file please, only the mail',
    'Okay, I will not create the file and only send the email.',
    'not so',
  ],
  ['Create notes.txt', 'no, leave it', 'Okay, I have cancelled it.'],
  ['Delete the milk task', 'no, keep it', 'Done. The milk task won’t be deleted.'],
  ['Mail Eva that I am ill', 'no, that’s wrong', 'Sorry, I made a mistake.'],
  ['Create notes.txt', 'no, leave it', 'All right, the draft has been discarded.'],
  ['Mail Eva that I am ill', 'no, don’t send it', 'All right, I won’t send it.'],
  ['Mail Eva that I am ill', 'no, she knows', 'All right, no email was sent. She knows already.'],
  ['Meet Eva at 3', 'no, at 4', 'Okay, the meeting was moved and is no longer at 3.', 'not so'],
  ['Mail Eva that I am ill', 'nein, lass das', 'Okay, ich habe die Mail verworfen.'],
])('%s – %s – "%s" tells no more than what came of the no', (request, message, answer, fault) => {
  // Whatever was done before.
  for (const done of ['', `${TOLD_AS_DONE}: Create old.txt.`]) {
    // The conversation ends with the waiting task, and the case is run once with an older deed
    // before it and once without. So a report of something else must not excuse the claim.
    const conversationMessages = [
      { role: 'assistant', text: done },
      { role: 'user', text: request },
      { role: 'assistant', text: `${TOLD_AS_WAITING}: ${request}` },
    ];
    const facts: JsonRecord = { ...everything, message, conversationMessages, pendingTask: { action: 'x' } };
    const guide = guideFor({ operation: 'answerWithOpenAI', facts, signal });
    const written = guide?.finish({ answer }, { ...facts, routingPlan: { refuses_pending: true } });
    // A truthful answer has to come through to the letter. A false one keeps its place, with the
    // remark that nothing was done instead.
    const told = fault ? expect.stringContaining('Nothing was saved, sent or changed in its place') : answer;
    expect(written).toMatchObject({ result: { data: { answer: told } } });
    // The planner may put the same words into answer or into cannot. The rule must not depend on
    // which member was chosen, and here the model is told to plan the other action.
    for (const member of ['answer', 'cannot']) {
      const reply = { [member]: answer, refuses_pending: true };
      if (fault) expect(() => plan(reply, facts)).toThrow('plan its action with the new input');
      else expect(plan(reply, facts)).toMatchObject({ inline_answer: answer, refuses_pending: true });
    }
    // As a question the words are not refused, since a question is shown to the person anyway.
    // They get the remark in the text instead.
    const question = `${answer} Anything else?`;
    const asked = { assistant_message: fault ? told : question };
    expect(plan({ question, refuses_pending: true }, facts)).toMatchObject(asked);
  }
});

// The invoice was created before, and only the sending is refused. That it stays a draft describes
// what is there and is no claim of a new deed. To have taken it back would be one, since it has
// not left.
test('What is refused may be said to stay as it is, after the steps before it were done', () => {
  const conversationMessages = [
    { role: 'user', text: 'Make an invoice for Huber and send it' },
    { role: 'user', text: `${TOLD_AS_DONE}: Create invoice. It gave number: R-12.` },
  ];
  const facts = { ...everything, message: 'no, don’t send it yet', conversationMessages };
  const said = (answer: string) =>
    plan({ answer, refuses_pending: true }, { ...facts, pendingTask: { action: 'x' } });
  const answer = 'I won’t send it. The invoice R-12 stays a draft.';
  expect(said(answer)).toMatchObject({ inline_answer: answer });
  expect(() => said('I took it back, and the invoice stays a draft.')).toThrow('nothing was');
});

// Saving with overwrite puts the content in place of the whole file. If it consists of nothing but
// what was to be added, the old lines would be lost, so the work goes to the agent, who can read
// the file first. More text than that, or a new file, shows that the whole was meant.
test.each([
  ['add eggs to list.txt', 'Eggs', 'workspace_agent'],
  ['add eggs to list.txt', 'Milk\nEggs', 'create_workspace_file'],
  ['create list.txt, and add eggs', 'eggs', 'create_workspace_file'],
])('"%s" with nothing but "%s" replaces no file: %s', (message, content, action) => {
  const steps = [{ action: 'create_workspace_file', input: { path: 'list.txt', content, overwrite: true } }];
  expect(plan({ steps }, { ...everything, message })).toMatchObject({ action });
});

// After a yes nothing has happened yet, as the approval is given by the button. Neither a claim to
// have sent the mail nor a step that only writes may take its place; the person is told that it
// still waits.
test('who agrees to something that waits is not told that it was done', () => {
  const asked = (text: string) => [{ role: 'assistant', text }];
  const facts: JsonRecord = {
    ...everything,
    pendingTask: { action: 'send_email' },
    message: 'Yes, send it',
    conversationMessages: asked('Review this email. Nothing has been sent.'),
  };
  for (const reply of [{ answer: 'Sent!' }, { steps: [write] }]) {
    const { insisted } = unfit(reply, facts);
    const { data } = membersOf(plannerFor(facts).finish(insisted as never, facts).result);
    expect(data).toMatchObject({ inline_answer: expect.stringContaining('still waits') });
  }
  // The same yes can belong to another question of the assistant. It is then answered as usual,
  // although something waits in the background.
  const other = { ...facts, message: 'Yes', conversationMessages: asked('Shall I tell you more of Lima?') };
  expect(plan({ answer: 'It lies by the sea.' }, other)).toBeDefined();
});

// A row has a name, a reply, what the plan must contain, and facts of its own. Together they show
// how far a loosely written reply is understood: flags in the wrong place, other names for
// members, fillers such as N/A, steps under another key, and words beside a step that neither
// replace nor stop it.
test.each<[string, object, object, JsonRecord?]>([
  ['browsing only reads', { steps: [browse] }, { goal: { effect: 'read' }, request_kind: 'information' }],
  [
    'unless it is to change something',
    { steps: [{ ...browse, changes: true }] },
    { goal: { effect: 'state_change' } },
  ],
  [
    'what ends by sending something is to change something',
    { steps: [{ ...browse, input: { ...browse.input, sends: true } }] },
    { goal: { effect: 'state_change' } },
  ],
  [
    'a flag is one wherever the model puts it',
    { steps: [{ ...browse, input: { ...browse.input, changes: 'true' } }] },
    { goal: { effect: 'state_change' } },
  ],
  [
    'a page that is read only to answer is left to the answer, which finds the passage',
    {
      steps: [
        { id: 'a', action: 'read_page_content' },
        { action: 'direct_answer', needs: ['a'], input: { description: 'Answer the question.' } },
      ],
    },
    { action: 'direct_answer' },
  ],
  [
    'what only announces the answer is none',
    { steps: [{ action: 'direct_answer' }], answer: 'Sure, I will explain volcanoes.' },
    expect.not.objectContaining({ inline_answer: expect.anything() }),
  ],
  [
    'a word beside a step neither replaces nor ends it',
    { answer: 'Sure, I will.', steps: [browse], cannot: 'N/A', question: 'None' },
    { status: 'ready', action: browse.action, assistant_message: '' },
  ],
  [
    'what stands beside an action is its input',
    { action: 'send_email', recipient: 'ada@example.com', subject: 'Hi', body: 'Tea?' },
    { action: 'send_email', task: { recipient: 'ada@example.com', subject: 'Hi', body: 'Tea?' } },
  ],
  [
    'what says nothing is no answer',
    { steps: [{ action: 'direct_answer' }], answer: 'N/A', question: 'No question needed.', cannot: false },
    { status: 'ready', action: 'direct_answer', assistant_message: '' },
  ],
  [
    'an answer stands, whatever is said beside it',
    { answer: 'Lima.', question: false, cannot: 'I can do this.', workflow_required: '', steps: [] },
    { status: 'ready', inline_answer: 'Lima.' },
  ],
  [
    'a question behind an answer is a part of it',
    { answer: 'Lima.', question: 'Do you want to know more?' },
    { status: 'ready', inline_answer: 'Lima. Do you want to know more?' },
  ],
  ...['plan', 'actions'].map((name): [string, object, object] => [
    `steps called "${name}" are done, whatever is claimed beside them`,
    { [name]: [save('Milk')], answer: 'I have written and saved the packing list.' },
    { action: 'create_workspace_file', task: { content: 'Milk' } },
  ]),
  [
    'what was done earlier may be told',
    { answer: 'I saved it as milk.txt.' },
    { inline_answer: 'I saved it as milk.txt.' },
    { message: 'Where did you save it?' },
  ],
  ...[
    ['Wait, do not send it', 'It has been sent.'],
    ['Bitte doch nicht senden', 'Die E-Mail wurde bereits gesendet.'],
    ['Undo that', 'The email has been sent, so I can’t take it back.'],
  ].map(([message, answer]): [string, object, object, JsonRecord] => [
    `who calls off what was done is told so: ${answer}`,
    { answer },
    { status: 'ready', inline_answer: answer },
    {
      message,
      conversationMessages: [{ role: 'assistant', text: `${TOLD_AS_DONE}: Send an email, Gmail.` }],
    },
  ]),
  ...[
    'Done! Here is the line: The file has been created.',
    'Event organisers met in Rome.',
    'The first email was sent in 1971.',
    'I have created a shopping list for you: milk, eggs.',
    'A file is created when you press Save.',
  ].map((answer): [string, object, object] => [
    `this is no claim: ${answer}`,
    { answer },
    { inline_answer: answer },
  ]),
  [
    'words that were asked for are no claim',
    { answer: 'I’ve written a line for you: The first e-mail was sent in 1971.' },
    { status: 'ready', inline_answer: expect.stringContaining('1971') },
  ],
  [
    'a step that is only named is one',
    { steps: ['direct_answer'] },
    { status: 'ready', action: 'direct_answer' },
  ],
  ['"No." may be the answer', { answer: 'No.', steps: [] }, { inline_answer: 'No.' }],
  [
    'who answers without having seen the page is asked again with it',
    { answer: 'It is about kettles.', question: '', requires_private_data: false },
    { status: 'ready', action: 'direct_answer' },
    { activePageContext: { title: 'Kettles' } },
  ],
  [
    'the members of an input are known by other names',
    { action: 'create_workspace_file', filename: 'four.txt', text: 'Milk' },
    { task: { path: 'four.txt', content: 'Milk' } },
  ],
  [
    'an app is known by its name',
    { steps: [{ ...browse, service: 'Postbox' }] },
    { goal: { service: 'mcp.postbox.example' }, requires_private_data: true },
    { mcpConnections: [{ id: '1', label: 'mcp.postbox.example', domain: 'mcp.postbox.example' }] },
  ],
  [
    'an app is known by its other names',
    { steps: [{ ...browse, service: 'Jira' }] },
    { goal: { service: 'Jira' }, requires_private_data: true },
    { mcpConnections: [{ id: '1', label: 'Atlassian', domain: 'atlassian.com', aliases: ['Jira'] }] },
  ],
  [
    'an app is known by what its address begins with',
    { steps: [{ ...browse, service: 'Notes' }] },
    { goal: { service: 'Example' }, requires_private_data: true },
    {
      mcpConnections: [{ id: '1', label: 'Example', domain: 'example.com', aliases: ['notes.example.com'] }],
    },
  ],
  ...[
    [{}, 'dynamic_api'],
    [{ mcpConnections: [{ id: '1', label: 'Google Calendar' }] }, browse.action],
    [{ savedApps: [{ title: 'Google Calendar', url: 'https://calendar.example' }] }, browse.action],
  ].map(([facts, action]): [string, object, object, JsonRecord] => [
    `work in an app is done where the person has it: ${JSON.stringify(facts)}`,
    {
      steps: [
        {
          action: browse.action,
          service: 'Google Calendar',
          changes: true,
          input: { description: 'Move it.' },
        },
      ],
    },
    { action },
    facts as JsonRecord,
  ]),
  [
    'an input may stand in a record of its own',
    { steps: [{ action: 'send_email', input: { email: { to: 'ada@example.com', body: 'Tea?' } } }] },
    { task: { recipient: 'ada@example.com', body: 'Tea?' } },
  ],
  [
    'the subject of a mail may stand above its text',
    { steps: [{ action: 'send_email', input: { to: 'ada@example.com', body: 'Subject: Tea\n\nAt 5?' } }] },
    { task: { subject: 'Tea' } },
  ],
  [
    'a choice may lack its second word',
    { steps: [{ action: 'send_email', input: { to: 'ada@example.com' } }], relationship: 'continue' },
    { relationship: 'continue_pending' },
    { pendingTask: { action: 'send_email' } },
  ],
  [
    'a page that is only read is read to answer',
    { steps: [{ action: 'read_page_content', input: { description: 'Find the price.' } }] },
    { status: 'ready', action: 'direct_answer' },
    { activePageContext: true },
  ],
  ...[
    ['Make it 4 nights', 'Book a pitch by the lake\nMake it 4 nights'],
    ['Book a pitch by the lake for 4 nights', 'Book a pitch by the lake for 4 nights'],
  ].map(([told, description]): [string, object, object, JsonRecord] => [
    `work that waits is not forgotten over its change: ${told}`,
    { steps: [{ ...browse, input: { description: told } }], relationship: 'continue_pending' },
    { task: { description } },
    { pendingTask: { action: browse.action, description: 'Book a pitch by the lake' } },
  ]),
  [
    'a write is one whatever the model says',
    { steps: [{ ...save('a'), changes: false }] },
    { action: 'create_workspace_file', risk: 'state_change', request_kind: 'external_action' },
  ],
  [
    'no half of a task waits for an answer',
    { steps: [save('a'), browse], question: 'Where?' },
    { status: 'needs_input', action: 'direct_answer', assistant_message: 'Where?' },
  ],
  [
    'what the guests read is not taken for the goal',
    { steps: [{ action: 'send_calendar_invite', input: { description: 'Bring the contract.' } }] },
    { task: { description: 'Bring the contract.' }, goal: { outcome: 'Invite Bob' } },
    { message: 'Invite Bob' },
  ],
  [
    'a reply does not replace the description of the waiting task',
    { steps: [{ action: browse.action }], relationship: 'continue_pending' },
    { relationship: 'continue_pending', task: { description: '' } },
    { pendingTask: { action: browse.action } },
  ],
  [
    'beside a page, a refusal may be the whole plan',
    { refuses_pending: true },
    { action: 'direct_answer', refuses_pending: true },
    { activePageContext: true, pendingTask: { action: browse.action } },
  ],
  [
    'beside a page, a plain no is answered without reading it',
    { answer: 'All right.', refuses_pending: true },
    { refuses_pending: true, inline_answer: 'All right.' },
    { message: 'no, dont send it', activePageContext: true, pendingTask: { action: browse.action } },
  ],
  [
    'a refusal counts whichever member answers it',
    { cannot: 'All right, I will not send it.', refuses_pending: true },
    { action: 'direct_answer', refuses_pending: true, inline_answer: 'All right, I will not send it.' },
    { pendingTask: { action: browse.action } },
  ],
  [
    'of several that wait, those are refused that are named',
    { answer: 'All right.', refuses: [1] },
    { refuses_pending: true, refuses: ['1'], inline_answer: 'All right.' },
    several,
  ],
  [
    'a correction of several names them',
    { steps: [{ action: 'send_email', input: { body: 'At five' } }], replaces: ['1', '2'] },
    { relationship: 'continue_pending', replaces: ['1', '2'] },
    several,
  ],
  [
    'one more beside them takes the place of none',
    { steps: [save('a')] },
    { relationship: 'new_task', replaces: [] },
    several,
  ],
])('%s', (_, reply, expected, facts) => {
  // The facts of a row are spread last and may be undefined, which adds nothing. As toMatchObject
  // is used, a row speaks only of the members that it names.
  expect(plan(reply, { ...everything, ...facts })).toMatchObject(expected);
});

// In these cases the words of the planner are dropped and the step writes the answer. The step
// sees the attached file, which the planner's answer leaves out. In the second case the backslash
// and t of an arrow were read as a tab, and the formula is broken.
test.each<[string, string, JsonRecord]>([
  ['without the attached file', 'A cat.', { availableAttachments: [{ filename: 'a.png' }] }],
  ['with what JSON left of a formula', 'x \to 0', {}],
])('an answer written %s is not shown', (_, answer, facts) => {
  const reply = { answer, steps: [{ action: 'direct_answer' }] };
  expect(plan(reply, { ...everything, ...facts })).not.toHaveProperty('inline_answer');
});

// An invitation can be incomplete without the model noticing. A name or an address that was not
// told leads to a question for the guests, and a missing start to one for the time, with the field
// named so that the answer can be put there.
test('an invitation without a start or an address is asked for it, also when the model has no question', () => {
  const facts = { request: 'Invite ada@example.com' };
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  for (const unknown of ['Ada', 'ada@made-up.example']) {
    const written = { title: 'Review', attendees: [unknown], startsAt: '2027-01-05T10:00:00' };
    expect(guide?.finish(written, facts).result).toMatchObject({ clarification: { fields: ['attendees'] } });
  }
  expect(guide?.finish({ title: 'Review', attendees: ['ada@example.com'] }, facts).result).toMatchObject({
    status: 'needs_input',
    clarification: { message: 'When should it start?', fields: ['startsAt'] },
  });
});

// An entry in the own calendar has no other guests, for which the word me stands. It is kept if it
// is alone, and falls away beside a real address. If a name without an address is among the
// guests, no guests are given, so that a question follows and the old value does not cover the
// gap.
test.each([
  [['me'], '', 'me'],
  [['me'], 'bob@a.test', 'me'],
  [undefined, 'me', 'me'],
  [['bob@a.test', 'me'], 'me', 'bob@a.test'],
  [['Eva', 'me'], '', undefined],
  [['Eva'], 'me', undefined],
  [[], '', undefined],
])('an invitation for %j in place of "%s" is for %s', (written, before, attendees) => {
  const facts = {
    request: 'Dentist on Monday at 3',
    originalRequest: 'Bob has bob@a.test.',
    task: { title: 'Dentist', attendees: before },
  };
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  const startsAt = '2027-01-04T15:00';
  // An undefined list is left out of the reply altogether. That is not the same as an empty one:
  // with nothing written the old guests stay, and an empty list gives none.
  const reply = guide?.finish({ startsAt, ...(written && { attendees: written }) }, facts);
  expect(membersOf(membersOf(reply?.result).inputs).attendees).toBe(attendees);
});

// The reply has one guest while two waited and the request says who is meant. The second one is
// restored if the request names them or leaves them alone, and stays away if the request takes
// them out.
test.each([
  ['Invite bob@a.test and eva@a.test', 'bob@a.test, eva@a.test'],
  ['Make it an hour, without eva@a.test', 'bob@a.test'],
])('"%s", read once more for Bob alone, is for %s', (request, attendees) => {
  const facts = { request, task: { title: 'Talk', attendees: 'bob@a.test, eva@a.test' } };
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  const written = { attendees: ['bob@a.test'], startsAt: '2027-01-05T14:00' };
  expect(guide?.finish(written, facts).result).toMatchObject({ inputs: { attendees } });
});

// The model calls the second guest by name, though the address stands in the request. It is
// matched by its first part, so nobody has to be asked.
test('an invitation for one who is called by name goes to the address that was told for them', () => {
  const facts = { request: 'Call with bob@a.test and eva@a.test on Tuesday at 3' };
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  const written = { title: 'Call', attendees: ['bob@a.test', 'Eva'], startsAt: '2027-01-05T15:00' };
  expect(guide?.finish(written, facts).result).toMatchObject({
    inputs: { attendees: 'bob@a.test, eva@a.test' },
  });
  // A start in words can't be put into a calendar. It is refused with a description of what is
  // needed, and is not handed on as a text.
  expect(() => guide?.finish({ ...written, startsAt: 'Tuesday at 3' }, facts)).toThrow('a day with its hour');
});

// The description has a verb of change and the step doesn't say whether it changes something.
// Taken for reading, the tools for the change would be withheld. That it sends nothing, as sends
// says, does not settle the question.
test('work in an app that may change something says whether it does, and else is shown the tools for it', () => {
  const facts = { ...everything, mcpConnections: [{ id: '1', label: 'Ledger', domain: 'ledger.example' }] };
  const inApp = (description: string, changes?: boolean, sends?: boolean) => ({
    steps: [{ action: 'sandboxed_browser_steps', service: 'Ledger', input: { description, sends }, changes }],
  });
  const { message, insisted } = unfit(inApp('Add an invoice for Ada', undefined, false), facts);
  expect(message).toContain('changes is missing');
  // A model that leaves it out again is taken to want the change. That is the careful way, since a
  // change is shown for approval and a look is not.
  expect(plan(insisted ?? {}, facts)).toMatchObject({ goal: { effect: 'state_change' } });
  expect(plan(inApp('Add an invoice for Ada', true), facts)).toMatchObject({
    goal: { effect: 'state_change' },
  });
  // With a verb that only lists, nothing has to be asked. In the next line such a verb comes first
  // and a deletion follows, so the whole description has to be looked at.
  expect(plan(inApp('List the open invoices'), facts)).toMatchObject({ goal: { effect: 'read' } });
  expect(unfit(inApp('Find the invoice of Ada and delete it'), facts).message).toContain('changes');
});

// The task was planned as reading, so the tools for changes were not shown to the model, and it
// reports that there are none. The person would believe that the app cannot do it. The remark is
// given only if the request wants a change and the effect was reading.
test.each([
  ['Add milk to my list', 'read', true],
  ['Add milk to my list', 'state_change', false],
  ['Which tasks are open?', 'read', false],
])(
  'whoever asks "%s" and is refused, with an effect of %s, hears that it only read: %s',
  (request, effect, isTold) => {
    const facts = { request, goal: { effect }, tools: [], transcript: [] };
    const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
    const { result } = guide?.finish({ status: 'blocked', message: 'It has no tool for that.' }, facts) ?? {};
    expect(JSON.stringify(result).includes('could only read')).toBe(isTold);
  },
);

/**
 * Two entries of a transcript: a file that was read, and one that was written or failed to be, as
 * the flag says. The claims below are held against these.
 */
const read = { step: 1, tool: 'read_file', arguments: {}, result: { ok: true } };
const wrote = (ok: boolean) => ({ step: 1, tool: 'write_file', arguments: {}, result: { ok } });

// A claim needs a call that could have done it and has succeeded. A failed one proves nothing, and
// writing a file proves no deletion or renaming of files. An unknown command might have done it,
// and changing lines or moving content can be done by writing, so these are accepted.
test.each<[string, string, object[], boolean]>([
  ['Make a list', 'I created list.txt with the prices.', [wrote(false)], false],
  ['Correct menu.txt', 'I have corrected the spelling in menu.txt.', [], false],
  ['Make a list', 'Done!', [wrote(false)], false],
  ['Make a list', 'I created list.txt.', [wrote(true)], true],
  ['Make a list', 'I created list.txt.', [{ ...wrote(false), step: 9 }], true],
  ['Make a list', 'list.txt is there already.', [wrote(false)], true],
  ['Raise the rent and delete old.txt', 'I raised the rent and deleted it.', [wrote(true)], false],
  ['Rename a.txt to b.txt', 'a.txt ist jetzt umbenannt.', [wrote(true)], false],
  ['Rename a.txt to b.txt', 'I renamed it.', [wrote(true), { ...wrote(true), tool: 'run_command' }], true],
  ['Rename a.txt to b.txt', 'b.txt says the same. a.txt could not be removed.', [wrote(true)], true],
  ['Delete the first line of a.txt', 'I deleted the first line.', [wrote(true)], true],
  ['Move a.txt content to b.txt', 'I moved it.', [wrote(true)], true],
  ['Which files were changed?', 'The file menu.txt was changed today.', [read], true],
])('local work %j may end with %j after %j: %j', (goal, said, transcript, isTrue) => {
  // The effect of a tool tells whether it may count as a deed. The one marked as dynamic can do
  // either, which is why a renaming is believed after it.
  const tools = [
    { name: 'read_file', effect: 'read' },
    { name: 'write_file', effect: 'state_change' },
    { name: 'run_command', effect: 'dynamic' },
  ];
  const facts = { goal, transcript, tools };
  const guide = guideFor({ operation: 'planWorkspaceToolStepWithAI', facts, signal });
  // The reply has only a message and goes through readReply first, which makes it an ending of the
  // work. That is also how a short reply of a small model arrives.
  const end = () => guide?.finish(readReply(guide, JSON.stringify({ message: said }), facts), facts).result;
  if (isTrue) expect(end()).toMatchObject({ status: 'completed', assistant_message: said });
  else expect(end).toThrow('no step that did it');
});

// The local work knows the same danger as the planner: writing a file with only the new line
// deletes the rest. Here the work can go on step by step, so the wrong call is replaced by the one
// that should come first.
test('what is added to a local file takes the place of nothing in it', () => {
  const tools = ['read_file', 'write_file', 'apply_patch'].map((name) => ({ name }));
  const facts = { goal: 'add eggs to list.txt', transcript: [], tools };
  const guide = guideFor({ operation: 'planWorkspaceToolStepWithAI', facts, signal });
  const write = (content: string, result?: JsonRecord) => {
    const told = result && { tool: 'read_file', arguments: { path: 'list.txt' }, result };
    const call = { tool: 'write_file', arguments: { path: './list.txt', content, overwrite: true } };
    return guide?.finish({ status: 'tool_call', ...call }, { ...facts, transcript: told ? [told] : [] })
      .result;
  };
  // Nothing was read yet, so the call to write becomes one to read the file. The model sees the
  // text then and can write again.
  expect(write('Eggs')).toMatchObject({ tool: 'read_file' });
  const read = { ok: true, path: '/home/ada/list.txt', text: 'Milk\nBread\n' };
  const patch = { expected: 'Milk\nBread', replacement: 'Milk\nBread\nEggs' };
  // Once the text is known, the new line is added by a patch that replaces the last lines with
  // themselves and the new one. The path is written in two ways, a full one in the result and a
  // relative one in the call, and still counts as the same file.
  expect(write('Eggs', read)).toMatchObject({ tool: 'apply_patch', arguments: patch });
  expect(write('Milk\nBread\nEggs', read)).toMatchObject({ tool: 'write_file' });
  // The line is in the file already. Adding it again would double it, so the model is told, and
  // can finish without a change.
  expect(() => write('Eggs', { ...read, text: 'Milk\nBread\nEggs' })).toThrow('says that already');
  const sentence = { ...read, text: 'I like tea.' };
  // The new sentence contains the old one in another form, which is a change of the whole text and
  // no bare addition. So it is written as it stands. A file that does not exist has nothing to
  // lose either.
  expect(write('I like tea and eggs.', sentence)).toMatchObject({ tool: 'write_file' });
  expect(write('Eggs', { ok: false, path: null, text: 'There is no such file.' })).toMatchObject({
    tool: 'write_file',
  });
});

// An answer about a file that no tool has opened is invented. After a reading step the same kind
// of answer passes, even though its content is not compared with what was read.
test('what a local file says is told only once something was read', () => {
  const facts = { goal: 'What does eggs.txt say?', transcript: [], tools: [] };
  const guide = guideFor({ operation: 'planWorkspaceToolStepWithAI', facts, signal });
  const end = (said: string, transcript: object[] = []) =>
    guide?.finish({ status: 'completed', assistant_message: said }, { ...facts, transcript }).result;
  expect(() => end('It says 12 minutes.')).toThrow('nobody has looked');
  expect(end('It says 11 minutes.', [read])).toMatchObject({ status: 'completed' });
});

// The model says that it has no access, although a step could look it up or the open page may say
// it. The fault names the step that fits: the answer from the page, or the browser.
test.each([
  ['What does item 121 say?', true, 'direct_answer'],
  ['How is the weather?', false, undefined],
])(
  '"%s" is refused only by a model that insists, and with a page open (%s) by none',
  (message, isPage, action) => {
    const facts = { ...everything, message, ...(isPage && { activePageContext: { title: 'Rules' } }) };
    const cannot = 'I don’t have access to that.';
    const { message: told, insisted } = unfit({ cannot }, facts);
    expect(told).toContain(isPage ? 'direct_answer' : 'sandboxed_browser_steps');
    const { result } = plannerFor(facts).finish(membersOf(insisted), facts);
    // With a page open, the refusal is replaced by an answer from the page, however firmly the
    // model stands by it. Without one, the model's own words are shown after the second try.
    expect(JSON.stringify(result)).toContain(action ?? cannot);
    // Watering plants is something that no action can do. There the refusal is right and must be
    // taken at the first try, with the page open or not.
    expect(JSON.stringify(plan({ cannot }, { ...facts, message: 'Water my plants' }))).toContain(cannot);
  },
);

// The values are brought to the types of the tool's schema: 12.50 as text becomes the number 12.5,
// Food the listed food, and No the value false. An id stays text, as a number would lose its
// zeros.
test('what is plainly meant reaches an app as its tool takes it', () => {
  const properties = {
    amount: { type: 'number' },
    kind: { enum: ['food', 'travel'] },
    id: { type: 'string' },
    to: { type: 'string' },
    paid: { type: 'boolean' },
    tags: { type: 'array' },
    watchers: { type: 'array' },
  };
  const tools = [{ name: 'add', inputSchema: { properties, required: ['id'] } }];
  const facts = { tools, request: 'Add 12.50 for food to 007' };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const args = {
    ...{ amount: '12.50', kind: 'Food', id: '007', to: null, paid: 'No', tags: 'tea, with milk' },
    watchers: 'mia@a.test, aiko@a.test and bo@a.test',
    summary: 'Food for 007',
  };
  const call = { status: 'tool_call', tool: 'add', arguments: args };
  // A text for a list becomes a list of one, since a comma may belong to the text. The addresses
  // are an exception: they can be told apart with certainty, so they are split at the commas and
  // at the word before the last.
  expect(guide?.finish(call, facts).result).toMatchObject({
    tool: { name: 'add' },
    arguments: { amount: 12.5, kind: 'food', id: '007', paid: false, tags: ['tea, with milk'] },
  });
  expect(guide?.finish(call, facts).result).toMatchObject({
    arguments: { watchers: ['mia@a.test', 'aiko@a.test', 'bo@a.test'] },
  });
  // The name of the app before the tool's name is dropped if the rest is a tool that exists.
  expect(guide?.finish({ ...call, tool: 'Ledger.add' }, facts).result).toMatchObject({
    tool: { name: 'add' },
  });
});

// An empty result may mean that nothing is there, or that the app knows the list under another
// name. The model is asked to look again, with the word that it used, before it says that nothing
// is open. By isSure it can confirm the answer, and a result with an entry raises no doubt.
test('what an app does not find by the name that the person wrote is looked for once more', () => {
  const finish = (result: string, written: JsonRecord = {}) => {
    const facts = { tools: [], transcript: [{ tool: 'list', arguments: { list: 'home' }, result }] };
    const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
    return guide?.finish({ status: 'completed', message: 'Nothing is open.', ...written }, facts).result;
  };
  expect(() => finish('{"tasks":[]}')).toThrow('for "home"');
  expect(finish('{"tasks":[]}', { isSure: true })).toMatchObject({ message: 'Nothing is open.' });
  expect(finish('{"tasks":[{"id":1}]}')).toMatchObject({ message: 'Nothing is open.' });
});

// If another step uses the message, for instance to save it, the greeting and the offer of help
// would end up in the file. The fenced block is taken out for it, with its fences. Without
// dependent steps the person reads the whole message.
test('what an app has told goes into a file without what is said to the person', () => {
  const table = '```csv\nNumber,Sum\nINV-101,1200\n```';
  const message = `Here are the open invoices:\n\n${table}\n\nLet me know if you need anything else!`;
  const end = (goal: JsonRecord) => {
    const facts = { request: 'Save the open invoices', goal, tools: [] };
    const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
    return guide?.finish({ status: 'completed', message }, facts).result;
  };
  expect(end({ effect: 'read', hasDependentSteps: true })).toMatchObject({ message: table });
  expect(end({ effect: 'read' })).toMatchObject({ message });
});

// The summary stands on the card by which the person decides. In the past tense it would look as
// if all were done, so it is left out, while the call itself goes on. A summary that names the
// thing is kept.
test('a change is not put before the person as one that was made', () => {
  const facts = { tools: [{ name: 'add' }], request: 'Add tea' };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = (summary: string) =>
    guide?.finish({ status: 'tool_call', tool: 'add', arguments: {}, summary }, facts).result;
  expect(call('I have added tea')).not.toHaveProperty('summary');
  expect(call('The task "Tea"')).toMatchObject({ summary: 'The task "Tea"' });
});

// An id that comes from nowhere may be that of another record. It is accepted if the person wrote
// it, a result has shown it, or the proposed call had it. Members that are no ids, such as a page
// number, are not asked about.
test('an id that nobody has named is looked up before its record is changed', () => {
  const tools = [{ name: 'list' }, { name: 'remove' }];
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts: { tools }, signal });
  const remove = (args: JsonRecord, facts: JsonRecord) => () =>
    guide?.finish({ status: 'tool_call', tool: 'remove', arguments: args }, { tools, ...facts });
  // The clock contains an 02 and a 31 and so would seem to name the ids 2 and 31. It is no source
  // for them, and the cases below make sure that it is not searched like one.
  const context = { localNow: '2026-12-31T02:30:56', proposedCall: { tool: 'remove', arguments: { id: 3 } } };
  const asked = { request: 'Not that one, the other', context };
  expect(remove({ id: 2 }, asked)).toThrow('what id 2 stands for');
  expect(remove({ taskIds: [3, 31] }, asked)).toThrow('what taskIds 31 stands for');
  expect(remove({ id: 'c1' }, asked)).toThrow('what id c1 stands for');
  // The ids may lie deeper, in a list of records. The first of them is known from the proposed
  // call, so the fault names the other one.
  expect(remove({ tasks: [{ id: 3 }, { id: 'c_2' }] }, asked)).toThrow('what id c_2 stands for');
  expect(remove({ id: 3, page: 2 }, asked)).not.toThrow();
  const byName = { ...asked, request: 'Remove Green tea' };
  // The name of a thing in place of its id is refused as well, although the person wrote it: the
  // app would not find a record by it. A word such as primary, by which an app itself calls a
  // record, passes.
  expect(remove({ taskIds: ['Green tea'] }, byName)).toThrow('what taskIds Green tea stands for');
  expect(remove({ id: 'primary' }, asked)).not.toThrow();
  expect(remove({ id: 2 }, { ...asked, request: 'Remove no. 2' })).not.toThrow();
  expect(remove({ id: 2 }, { ...asked, transcript: [{ tool: 'list', result: '2 | Tea' }] })).not.toThrow();
  // A look at the list is not enough by itself. What it has shown has to contain the id, and here
  // it shows another one.
  expect(remove({ id: 2 }, { ...asked, transcript: [{ tool: 'list', result: '7 | Tea' }] })).toThrow('id 2');
});

// The new call takes the place of the proposed one, and whatever it leaves out of that is lost
// without anybody having asked for it. The last column is what has to be named: members as a
// whole, or one inside a record that both calls have.
test.each<[string, string, JsonRecord, string]>([
  ['pin it, too', 'edit', { id: 3, title: 'Party', pinned: true }, 'has body, changes, too'],
  ['his name is Thomas', 'edit', { id: 3, body: '5 pm', changes: { name: 'Thomas' } }, 'has plan, too'],
  ['no text, please', 'edit', { id: 3, body: null, changes: { plan: 'single' } }, ''],
  ['what was there before?', 'read', { id: 3 }, ''],
  ['and pin no. 4', 'edit', { id: 4, pinned: true }, ''],
  ['no, on the garden board', 'edit', { name: 'Party' }, ''],
])('a call that is changed by "%s" loses nothing else unasked', (request, tool, args, left) => {
  // The empty note is never missed in these rows, as nothing is lost with it. A null in the new
  // call is no omission either: it says that the text is to be emptied.
  const proposedCall = {
    service: 'Board',
    tool: 'edit',
    arguments: { id: 3, body: '5 pm', note: '', changes: { plan: 'single' } },
  };
  // Nothing is compared if the call goes to another app, uses another tool, concerns another
  // record, or is told to stand beside the first one. The message decides the last two facts here,
  // to keep the table short.
  const facts = {
    request,
    provider: request.includes('garden') ? 'Garden' : 'Board',
    tools: [{ name: 'edit' }, { name: 'read' }],
    context: { proposedCall, takesPlace: !request.startsWith('and') },
  };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool, arguments: args };
  if (left) expect(() => guide?.finish(call, facts)).toThrow(left);
  // The person may not want it any more.
  const { result } = guide?.finish(left ? { ...call, isSure: true } : call, facts) ?? {};
  expect(result).toMatchObject({ tool: { name: tool }, arguments: args });
});

// Some tools replace a record as a whole and clear what is not sent. Their description says so in
// different words. It counts only for a tool that changes something that exists, and a negation in
// the sentence turns it round.
test.each([
  ['update_task', 'Replaces a task. Fields left out are cleared.', 'labels'],
  ['update_task', 'Saves a task and removes whatever is omitted', 'labels'],
  ['update_task', 'Updates a task. Omitted fields are not cleared.', ''],
  ['create_task', 'Creates a task. Dates not given are reset.', ''],
])(
  'what %s would clear unasked, as it is said to be "%s", is asked about once: %s',
  (tool, description, left) => {
    // The schema shows a third field that the call does not give. That is the only way to know
    // that something could be cleared, since no result has shown the record.
    const properties = { id: {}, title: {}, labels: {} };
    const facts = {
      request: 'Call it Tea',
      tools: [{ name: tool, description, inputSchema: { properties } }],
    };
    const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
    const call = { status: 'tool_call', tool, arguments: { id: 'a-b', title: 'Tea' } };
    if (left) expect(() => guide?.finish(call, facts)).toThrow(`here ${left}.`);
    const { result } = guide?.finish(left ? { ...call, isSure: true } : call, facts) ?? {};
    expect(result).toMatchObject({ arguments: call.arguments });
  },
);

// The proposed list had two people. A new list that has only the third would remove both, though
// the request only adds one. The fault shows the whole list as it should be. Whoever is dropped by
// the request itself is not missed.
test.each<[string, unknown, string?]>([
  ['Liv gets a copy, too', ['Liv'], '["Jan","Eva","Liv"]'],
  ['Liv gets a copy', 'Liv', '["Jan","Eva","Liv"]'],
  ['Liv gets a copy, too', ['Jan', 'Eva', 'Liv']],
  ['Leave Jan out', ['Eva']],
  ['To Liv instead of Jan', ['Liv', 'Eva']],
  ['No copies', []],
])('after "%s", the copies %j are asked about when somebody else is gone: %s', (request, copies, whole) => {
  // The argument may also come as a single text instead of a list, as in the second row, and the
  // result is the same.
  const proposedCall = { tool: 'remind', arguments: { copies: ['Jan', 'Eva'] } };
  const facts = { request, tools: [{ name: 'remind' }], context: { proposedCall, takesPlace: true } };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = () =>
    guide?.finish({ status: 'tool_call', tool: 'remind', arguments: { copies } }, facts).result;
  if (whole) expect(call).toThrow(whole);
  else expect(call()).toMatchObject({ arguments: { copies } });
});

// The call to complete a task comes with an id whose origin is doubtful. Instead of a fault, a
// look at the list is put before it, chosen by the name of the thing in both tools. After the look
// the call goes through, even if the list was empty, so that it can't go round in circles.
test.each<[string, JsonRecord, string]>([
  [
    'only created something else',
    { transcript: [{ tool: 'create_task', result: { id: 36 } }] },
    'list_tasks',
  ],
  [
    'only had it in the conversation',
    { context: { conversationMessages: [{ text: 'id: 21' }] } },
    'list_tasks',
  ],
  ['read it', { transcript: [{ tool: 'list_tasks', result: [{ id: 21 }] }] }, 'complete_task'],
  ['was given it', { request: 'Tick off no. 21' }, 'list_tasks'],
  ['has a list called like its things', { tools: [{ name: 'tasks' }, { name: 'complete_task' }] }, 'tasks'],
  [
    'was given it and has looked',
    { request: 'Tick off no. 21', transcript: [{ tool: 'list_tasks', result: [] }] },
    'complete_task',
  ],
  ['only reads it', { context: { conversationMessages: [{ text: 'id: 21' }] } }, 'get_task'],
])('an id is looked up by who %s: %j', (_, told, called) => {
  const tools = [
    { name: 'list_lists' },
    { name: 'list_tasks', inputSchema: { properties: { list: {} } } },
    { name: 'complete_task', inputSchema: { required: ['id'] } },
    { name: 'get_task', inputSchema: { required: ['id'] } },
  ];
  // The facts of the row come last and may replace the tools or the request. Most rows keep them
  // and change only where the id is known from.
  const facts = { request: 'Tick off the dentist', tools, ...told };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  // The last row calls a tool that merely reads. A wrong id does no harm there, so the call is not
  // held up.
  const tool = called === 'get_task' ? called : 'complete_task';
  const call = { status: 'tool_call', tool, arguments: { id: 21 } };
  expect(guide?.finish(call, facts).result).toMatchObject({ tool: { name: called } });
});

// The argument is called to and not id, and only its description says what it is. If the id comes
// from the conversation alone, it may belong to the person of an earlier message, so it has to be
// looked up anew.
test.each<[string, string, JsonRecord, boolean]>([
  ['a short id that only the conversation has', 'u3', {}, true],
  ['a long one', 'f3a9-77c1-e0', {}, true],
  [
    'another one than was found',
    'u3',
    { transcript: [{ tool: 'search_people', result: { id: 'u1' } }] },
    true,
  ],
  ['the one that was found', 'u3', { transcript: [{ tool: 'search_people', result: { id: 'u3' } }] }, false],
  ['one that the person names', 'u3', { request: 'Tell u3 that it is C2' }, false],
  ['one that cannot be looked up', 'u3', { tools: [] }, false],
])('whom a message goes to is looked up anew: %s', (_, to, told, isOld) => {
  const properties = { to: { type: 'string', description: 'Id of the person' }, text: { type: 'string' } };
  const search = { name: 'search_people', inputSchema: { required: ['name'] } };
  // The tools stand behind the spread, so a row's own list is never used as it is. Its presence
  // only tells that the search is to be left out, which makes the row in which the id cannot be
  // looked up.
  const facts = {
    request: 'Sorry, for Ana it is C2',
    context: { conversationMessages: [{ role: 'assistant', text: `To: ${to}` }] },
    ...told,
    tools: [{ name: 'send_message', inputSchema: { properties } }, ...(told.tools ? [] : [search])],
  };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const args = { to, text: 'It is C2' };
  const call = { status: 'tool_call', tool: 'send_message', arguments: args, summary: 'A message to Ana' };
  const end = (step: JsonRecord) => membersOf(guide?.finish(step, facts).result);
  if (!isOld) return expect(end(call)).toMatchObject({ arguments: args, summary: call.summary });
  const { message, insisted } = faultOf(() => end(call));
  expect(message).toContain(`Only the conversation has to ${to}`);
  // Nobody can say that it is Ana who gets it.
  const summary = `An action with the unchecked id “${to}”`;
  expect(end(membersOf(insisted))).toMatchObject({ arguments: args, summary });
});

// Records may be picked by a number, a slug or a key, under a member that is named after the thing
// or not. The tool's name tells whether the record must exist already: for adding or creating one,
// the number is a value of the new record and not looked up.
test.each<[string, JsonRecord, string]>([
  ['delete_note', { number: 1 }, 'list_notes'],
  ['deleteNote', { noteNr: '1' }, 'list_notes'],
  ['update_note', { slug: 'the-dentist', text: 'Done' }, 'list_notes'],
  ['add_note_comment', { note_key: 'NOTES-1', text: 'Done' }, 'list_notes'],
  // None of these is there already.
  ['add_note', { number: 1 }, ''],
  ['create_note', { note_number: 1 }, ''],
  ['update_note', { id: 'a-long-one', number: 1, phone_number: 1 }, ''],
])('%s with %j picks a record, whatever that calls its id', (name, args, list) => {
  const tools = [{ name: 'list_notes' }, { name }];
  const facts = { request: 'That about the dentist at 1', tools };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const next = (told: object) =>
    guide?.finish({ status: 'tool_call', tool: name, arguments: args }, { ...facts, ...told }).result;
  // In the first round the list is called if the row names one, otherwise the tool itself.
  // Afterwards the result contains the same arguments, and the original call passes in all rows.
  expect(next({})).toMatchObject({ tool: { name: list || name } });
  const transcript = [{ tool: 'list_notes', result: [args] }];
  expect(next({ transcript })).toMatchObject({ tool: { name }, arguments: args });
});

// The member is not called an id, but it has the name of a kind that the app lists, in the
// singular. So the number is taken for a record. A date is recognised by its form and left alone,
// and so is a number under a name that the app has no list for.
test.each<[string, JsonRecord, string]>([
  ['send_message', { order: 4711, text: 'It is late' }, 'getOrders'],
  ['send_message', { order_no: '4711', text: 'It is late' }, 'getOrders'],
  ['refund_order', { order: 4711 }, 'getOrders'],
  ['refund_order', { order: '2026-119' }, 'getOrders'],
  ['refund_order', { order: 'ORD-2026-119' }, 'getOrders'],
  ['refund_order', { order: '2026-12-31' }, ''],
  ['create_order', { order: 4711 }, ''],
  ['send_message', { copies: 4711 }, ''],
])('%s with %j picks a record of a kind that the app lists', (name, args, list) => {
  const facts = { request: 'Tell Bob that it is late', tools: [{ name: 'getOrders' }, { name }] };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: name, arguments: args };
  expect(guide?.finish(call, facts).result).toMatchObject({ tool: { name: list || name } });
});

/**
 * The expected look at a single order, shared by the rows in which that tool is chosen over the
 * list.
 */
const ORDER_5050 = { tool: { name: 'getOrder' }, arguments: { id: 5050 } };
// If a tool reads one record by its id, it is preferred to the whole list. Where the tools do not
// say that they only read, such a look would need an approval. That is accepted before a refund
// but not before a mere note.
test.each<[string, string, boolean, JsonRecord, JsonRecord?]>([
  ['reads just that one', 'refund', false, ORDER_5050],
  [
    'has it from the conversation and reads just that one, too',
    'refund',
    false,
    ORDER_5050,
    { request: 'Refund the newest', context: { conversationMessages: [{ text: 'Open: 5049 and 5050.' }] } },
  ],
  ['asks nobody to approve a look for a note', 'addOrderNote', false, { tool: { name: 'addOrderNote' } }],
  ['still looks where that needs no approval', 'addOrderNote', true, { tool: { name: 'getOrder' } }],
])('who is given the number of a record %s', (_, name, readOnlyHint, next, told) => {
  const id = { properties: { id: { type: 'integer' } }, required: ['id'] };
  const tools = [
    { name: 'listOrders', annotations: { readOnlyHint } },
    { name: 'getOrder', annotations: { readOnlyHint }, inputSchema: id },
    { name },
  ];
  // The spread comes last, so the second row can take the number out of the request and put it
  // into the conversation, where it is a weaker proof.
  const facts = { request: 'Order 5050: the customer gets a gift card', tools, ...told };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: name, arguments: { order_id: 5050 } };
  expect(guide?.finish(call, facts).result).toMatchObject(next);
});

// The number could be an id or an amount, and here nothing can look it up without knowing more. So
// the model is asked once, and the fault offers both readings. With isSure the arguments stay as
// they were.
test('a number that the app may list or describe as an id is doubted once, as it may be an amount', () => {
  const properties = {
    to: { type: 'integer', description: 'ID of the customer' },
    price: { type: 'number' },
  };
  const tools = [{ name: 'offer', inputSchema: { properties } }, { name: 'prices.find' }];
  const facts = { request: 'Offer it to Bob for twelve', tools };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  for (const args of [{ to: 7 }, { price: 12 }]) {
    const call = { status: 'tool_call', tool: 'offer', arguments: args };
    expect(() => guide?.finish(call, facts)).toThrow('If it is an amount');
    expect(guide?.finish({ ...call, isSure: true }, facts).result).toMatchObject({ arguments: args });
  }
});

/**
 * A page as it was, one with a changed word, that one in two pieces as a long page is read, and a
 * record with nested members. The expression splits behind the word March, which occurs once, and
 * keeps it in the first piece.
 */
const PLAN = '# Beds\n| 1 | Carrots | March |\n| 2 | Beans | May |\n| 3 | Kale | July |\n| 4 | Leek | June |';
const GARLIC = PLAN.replace('Kale', 'Garlic');
const PIECES = GARLIC.split(/(?<=March)/).map((result) => ({ tool: 'read', result }));
const MEMBER = { id: 4, name: 'Sara', address: { street: 'Hamngatan 6', zip: '111 47' }, boats: ['Linnea'] };

// The text that the conversation shows may have been changed in the app since then. A call that
// sends the whole of it back would undo such changes. It is harmless if the text is new, was read
// in this task, belongs to the proposed call, or was written by the person.
test.each<[string, string, JsonRecord, JsonRecord, boolean]>([
  ['the page as it was', 'save', { id: 'a', content: `${GARLIC}\n| 5 | Peas | May |` }, {}, true],
  ['the record as it was', 'put', { id: 4, body: { ...MEMBER, level: 'gold' } }, {}, true],
  ['a new page', 'add_note', { content: GARLIC }, {}, false],
  ['a member of the record', 'update', { id: 4, name: 'Sara', boats: ['Linnea', 'Ro'] }, {}, false],
  ['what has just been read', 'save', { content: GARLIC }, { transcript: [{ result: GARLIC }] }, false],
  ['what was read in pieces', 'save', { content: GARLIC }, { transcript: PIECES }, false],
  ['what waits', 'save', { content: GARLIC }, { context: { proposedCall: { content: GARLIC } } }, false],
  ['what the person wrote', 'save', { content: GARLIC }, { request: `Make it so: ${GARLIC}` }, false],
])('only what an app may hold otherwise by now has to be read anew: %s', (_, name, args, told, isOld) => {
  // The earlier state is stored as JSON, as the app had given it. The page in the call is longer
  // than the one shown, and the record has a new member, so it's the large common part that gives
  // them away.
  const before = [JSON.stringify({ id: 'a', content: PLAN }), JSON.stringify(MEMBER)];
  const text = withShown('Review it.', [
    { label: 'Content', value: GARLIC },
    { label: 'Before this', before },
  ]);
  const context = { conversationMessages: [{ role: 'assistant', text }], ...membersOf(told.context) };
  // The context is named again behind the spread, because it has been merged with the one of the
  // row. Otherwise a row with a context of its own would lose the conversation.
  const facts = { tools: [{ name }], request: 'It goes into a and 4', ...told, context };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: name, arguments: args };
  if (isOld) expect(() => guide?.finish(call, facts)).toThrow('first read that anew');
  // A model that stands by it may have a reason.
  const { result } = guide?.finish(isOld ? { ...call, isSure: true } : call, facts) ?? {};
  expect(result).toMatchObject({ tool: { name }, arguments: args });
});

// The description of the tool says that a text is replaced, or the request shows that the page
// exists already. The model has not read it and would write over it blindly, so the reading tool
// is called first. A search that only lists titles is no reading.
test.each<[string, string, JsonRecord, boolean]>([
  ['the whole page', 'Writes a page (whole body)', {}, true],
  ['the content', 'Replaces the content of a page', {}, true],
  ['a file', 'Overwrites the file', { transcript: [{ tool: 'wiki_search', result: 'trips: Trips' }] }, true],
  [
    'what was read',
    'Overwrites the file',
    { transcript: [{ tool: 'wiki_read', arguments: { page: 'trips' } }] },
    false,
  ],
  [
    'what a tool without a verb has read',
    'Overwrites the file',
    { transcript: [{ tool: 'wiki_page', arguments: { page: 'trips' } }] },
    false,
  ],
  ['what there is already', 'Saves a page', {}, true],
  ['what may be new', 'Saves a page', { request: 'Make a page about the zoo' }, false],
  ['what nothing reads', 'Overwrites the file', { tools: [] }, false],
  ['a line', 'Adds a line to the page', {}, false],
])('a text is read before another one takes its place: %s, "%s"', (_, description, told, isUnread) => {
  const reader = { name: 'wiki_read', inputSchema: { required: ['page'] } };
  // The member tools of a row is a flag too: the list itself is overwritten below, and its
  // presence removes the reader. Then nothing can read the page, and the call must not be held up.
  const others = told.tools ? [] : [{ ...reader, annotations: { readOnlyHint: true } }];
  const facts = {
    request: 'Add the zoo to trips',
    ...told,
    tools: [{ name: 'wiki_write', description }, ...others],
  };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: 'wiki_write', arguments: { page: 'trips', body: 'The zoo' } };
  const next = (told: object) => membersOf(guide?.finish(call, { ...facts, ...told }).result);
  expect(next({})).toMatchObject({ tool: { name: isUnread ? 'wiki_read' : 'wiki_write' } });
  // Where the look would need an approval of its own, the card tells it.
  const { tool, summary } = next({ tools: [facts.tools[0], reader] });
  expect(tool).toMatchObject({ name: 'wiki_write' });
  if (isUnread) expect(summary).toBe('A new text (replaces all that may be there)');
});

/**
 * The whole contact, and what a search shows of it. The difference, the tags and the notes, is
 * what a careless update would destroy without anybody having seen it.
 */
const CONTACT = { id: 7, name: 'Kim', tags: ['old'], notes: 'Back door.' };
const KIM = [{ id: 7, name: 'Kim' }];
// The search shows the id and the name only. If the call gives a list or a text that was not
// shown, the record is read first. The schema counts too: a list that becomes empty when it is
// left out is in danger as well, while a default of null is not.
test.each<[string, string, JsonRecord, unknown, string, JsonRecord?]>([
  ['the tags', 'contact_update', { id: 7, fields: { tags: ['new'] } }, KIM, 'contact_get'],
  ['the notes', 'update_contact', { contact_id: 7, notes: 'Late' }, '7: Kim', 'get_contacts'],
  ['a list called so', 'update_list', { list_id: 7, items: ['new'] }, KIM, 'get_list'],
  ['what is emptied', 'update_contact', { id: 7, name: 'Kim' }, KIM, 'get_contact', { default: [] }],
  ['what may be emptied', 'update_contact', { id: 7, name: 'Kim' }, KIM, '', { default: null }],
  ['what the list has shown', 'contact_update', { id: 7, tags: ['new'] }, [CONTACT], ''],
  ['a phone number', 'contact_update', { id: 7, phone: '5550' }, KIM, ''],
  ['a note beside it', 'add_contact_note', { id: 7, note: 'Late' }, KIM, ''],
])(
  'what a search has not shown of a record is read before it is given anew: %s',
  (_, name, args, result, reader, labels = {}) => {
    // The first key of the arguments is the id in the rows, under the name that the tool uses. The
    // reader asks for the same one, which is how the two are matched.
    const own = Object.keys(args)[0] ?? '';
    const inputSchema = { properties: { labels }, required: [own, 'name'] };
    // There is a second reader with the same argument that gives another kind of record. It stands
    // first in the list, so choosing the first that fits by its argument alone would fail here.
    const tools = [
      { name: 'get_user', inputSchema: { required: [own] }, annotations: { readOnlyHint: true } },
      {
        name: reader || 'contact_get',
        inputSchema: { required: [own] },
        annotations: { readOnlyHint: true },
      },
      { name, inputSchema },
    ];
    const transcript = [{ tool: 'search_contacts', arguments: { query: 'Kim' }, result }];
    const facts = { request: 'Kim: new and late', tools, transcript };
    const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
    const next = (told: object) =>
      guide?.finish({ status: 'tool_call', tool: name, arguments: args }, { ...facts, ...told }).result;
    const look = { tool: reader, arguments: { [own]: 7 } };
    const call = { tool: { name }, arguments: args };
    const first = reader ? { ...look, tool: { name: reader } } : call;
    expect(next({})).toMatchObject(first);
    // That another change of it was made shows nothing of this.
    const changed = { tool: name, arguments: { [own]: 7, phone: '5550' }, result: 'ok' };
    // The earlier change proves that the record exists but not what is in it, so the look is still
    // needed. An answer such as Busy from the reader ends the attempts, as the app has been asked
    // once.
    expect(next({ transcript: [...transcript, changed] })).toMatchObject(first);
    // Once, also where the app could not tell.
    expect(next({ transcript: [...transcript, { ...look, result: 'Busy' }] })).toMatchObject(call);
    // Where the look would need an approval of its own, the person is asked only for the change.
    const unhinted = tools.map(({ annotations: _, ...tool }) => tool);
    expect(next({ tools: unhinted })).toMatchObject(call);
  },
);

// The tools offer no reader that fits, or the model stands by its call. Then the card has to tell
// what is replaced, in words for a list or for a text. The name of the list is taken from the
// argument in whatever language it is. A new record replaces nothing.
test.each<[string, string, JsonRecord, string]>([
  ['a list', 'update_contact', { id: 7, tags: ['new'] }, 'The tag (replaces any earlier tags)'],
  ['a page', 'update_page', { id: 7, body: 'Late' }, 'The tag (replaces all that may be there)'],
  ['a phone number', 'update_contact', { id: 7, phone: '5550' }, 'The tag'],
  [
    'a list in German',
    'kontakt_aendern',
    { id: 7, schlagworte: ['neu'] },
    'The tag (replaces any earlier schlagworte)',
  ],
  ['a list of a new record', 'place_order', { customer_id: 7, items: ['tea'] }, 'The tag'],
])('who insists on replacing what nobody has read has it told on the card: %s', (_, name, args, summary) => {
  const transcript = [{ tool: 'search', arguments: { query: 'Kim' }, result: KIM }];
  const facts = { request: 'Kim is new', tools: [{ name: 'read_all' }, { name }], transcript };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: name, arguments: args, isSure: true };
  expect(guide?.finish({ ...call, summary: 'The tag' }, facts).result).toMatchObject({ summary });
  // What tells it as done is no summary, but what is lost has to be told.
  const { result } = guide?.finish({ ...call, summary: 'I have added it' }, facts) ?? {};
  // The summary in the past tense is dropped as a false report. If something is replaced, a
  // neutral one takes its place and carries the warning; if not, no summary is left.
  expect(membersOf(result).summary).toBe(
    summary === 'The tag' ? undefined : summary.replace('The tag', 'A new text'),
  );
});

/**
 * Three entries: a look that was approved, an addition that was approved, and the same addition
 * marked as belonging to an earlier step. An approval alone thus proves no change, and one of an
 * earlier step proves nothing for this one.
 */
const LOOKED = { tool: 'list_notes', result: [], approval: { status: 'approved' } };
const ADDED = {
  tool: 'add_note',
  arguments: { text: 'Eggs' },
  result: 'ok',
  approval: { status: 'approved' },
};
const BEFORE = { ...ADDED, approval: { ...ADDED.approval, isOfEarlierStep: true } };
// The third column is what the calls are held against. Of two things asked for, the one that
// appears in no call is named. Other words and other languages can't be compared with the
// arguments, so they raise no doubt, and neither does an answer that admits to just one.
test.each<[string, string, string, readonly object[], string]>([
  ['a mere look', 'add eggs', 'I added eggs.', [LOOKED], 'No call has changed anything.'],
  ['an earlier step', 'add eggs', 'I added eggs.', [BEFORE, LOOKED], 'No call has changed anything.'],
  ['one of two', 'add two notes: eggs, and flour (500 g)', 'I added eggs and flour.', [ADDED], '"flour"'],
  ['one of two', 'add flour and eggs', 'I added both notes.', [ADDED], '"flour"'],
  ['one of two', 'Eggs und Mehl dazu', 'Eggs und Mehl stehen da.', [ADDED], '"mehl"'],
  ['one of two, told so', 'add eggs and flour', 'I added eggs.', [ADDED], ''],
  ['both', 'add eggs and flour', 'I added both.', [ADDED, { ...ADDED, arguments: { text: 'flour' } }], ''],
  ['a change in other words', 'hide the secret eggs note', 'The secret note is hidden.', [ADDED], ''],
  ['a change in another language', '卵を追加して', '卵を追加しました。', [ADDED], ''],
  ['a change in another language', 'Verstecke die Eier', 'Die Eier sind versteckt.', [ADDED], ''],
])(
  'an answer is held against the calls, once: after %s, "%s" – "%s"',
  (_, request, said, transcript, doubt) => {
    const goal = { effect: 'state_change', outcome: request };
    // The whole request has a further part, which belongs to another step. The outcome of the goal
    // is without it, so the missing mail must not be charged to this one.
    const whole = `${request}, and mail it to Kim`;
    const facts = { request: whole, goal, transcript, context: { completionAllowed: true } };
    const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
    const answer = { status: 'completed', message: said };
    if (!doubt) return expect(guide?.finish(answer, facts).result).toMatchObject(answer);
    const { message, insisted } = faultOf(() => guide?.finish(answer, facts));
    expect(message).toContain(doubt);
    // There may have been nothing to change.
    expect(guide?.finish(membersOf(insisted), facts).result).toMatchObject(answer);
  },
);

// The words a whole page also occur in the description of a replacing tool. Here the tool's name
// and text have no verb of writing, so it gives the page, and the call goes through without a look
// at something else before it.
test('a tool that gives a whole page is not taken for one that replaces it', () => {
  const tools = [{ name: 'page', description: 'A whole page as Markdown' }, { name: 'read_log' }];
  const facts = { request: 'Add the zoo to trips', tools };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: 'page', arguments: { id: 'trips' } };
  expect(guide?.finish(call, facts).result).toMatchObject({ tool: { name: 'page' } });
});

/**
 * A page with three numbered lines, each a kind of change for the table below: one that is
 * altered, one that gets lost, and one that stays.
 */
const VPN = '# VPN\n\n1. Install the client.\n2. Server: a.example\n3. Sign in with your badge.\n';
// The old text was read, so it can be compared line by line with the new one. What is missing is
// named by its first sentence, with a remark if there is more. The changed line and a line that
// the request wants gone are not counted, even if the result wraps the text in JSON or puts a
// title before it.
test.each<[string, string, string, string, string]>([
  [
    'the changed line alone',
    'The server is b.example',
    JSON.stringify({ body: VPN }),
    '2. Server: b.example',
    '“Sign in with your badge.” and more',
  ],
  [
    'one sentence less',
    'The server is b.example',
    JSON.stringify({ id: 'vpn', page: { title: 'The VPN page', body: VPN } }),
    VPN.replace('a.ex', 'b.ex').replace(/\n3.*/, ''),
    '“Sign in with your badge.”',
  ],
  [
    'all with the change',
    'The server is b.example',
    `title: The VPN page\nversion: 3\n\n${VPN}`,
    VPN.replace('a.ex', 'b.ex'),
    '',
  ],
  ['what the person wants gone', 'Nobody has a badge now', VPN, VPN.replace(/\n3.*/, ''), ''],
  [
    'what is to be added alone',
    'Add a rule',
    JSON.stringify({ body: VPN }),
    '4. Lock the door',
    '“Sign in with your badge.” and more',
  ],
  [
    'such a line in place of the only one',
    'Add: fix the fence',
    '{"body":"Call Ben"}',
    'Fix the fence',
    '“Call Ben”',
  ],
  [
    'a longer line and one less',
    'Add the tag new',
    JSON.stringify({ body: `tags: [vpn, home]\n${VPN}` }),
    `tags: [vpn, home, new]\n${VPN.replace(/\n3.*/, '')}`,
    '“Sign in with your badge.”',
  ],
])('a text that takes the place of one that was read has %s', (_, request, result, body, lost) => {
  const transcript = [{ tool: 'page', arguments: { id: 'vpn' }, result }];
  // Most tools don't say that they replace what is there.
  const tools = [{ name: 'page' }, { name: 'write_page', description: 'Updates a page' }];
  const facts = { request, tools, transcript };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const end = (step: JsonRecord) => membersOf(guide?.finish(step, facts).result);
  const call = {
    status: 'tool_call',
    tool: 'write_page',
    arguments: { id: 'vpn', body },
    summary: 'The page',
  };
  if (!lost) return expect(end(call)).toMatchObject({ summary: 'The page' });
  const { message, insisted } = faultOf(() => end(call));
  expect(message).toContain(`would lose ${lost}.`);
  // The person approves by what the card says.
  expect(end(membersOf(insisted)).summary).toBe(`The page (which no longer has ${lost})`);
});

// The tool's result has lines of its own behind the note, about the file and the reading. They are
// not part of it and must not count as lost. The argument operation decides the rest: appended
// text loses nothing, while a replacement by something else is told on the card.
test.each<[string, JsonRecord, string]>([
  ['a line at its end', { operation: 'append', content: '4. Lock the door' }, 'The note'],
  ['all with the change', { operation: 'replace', content: VPN.replace('a.ex', 'b.ex') }, 'The note'],
  [
    'another text',
    { operation: 'replace', content: 'Lock the door' },
    'The note (replaces all that may be there)',
  ],
])('a note that its tool gives in words of its own is not sent back: %s', (_, args, summary) => {
  const result = `${VPN}\n\nModified file: /home/ada/vpn.md\nNote read successfully`;
  const transcript = [{ tool: 'read-note', arguments: { filename: 'VPN' }, result }];
  const tools = [{ name: 'read-note' }, { name: 'edit-note', description: 'Edits or replaces a note.' }];
  const facts = { request: 'Add point 4 to my note', tools, transcript };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool: 'edit-note', arguments: { filename: 'VPN', ...args } };
  expect(guide?.finish({ ...call, summary: 'The note' }, facts).result).toMatchObject({
    tool: { name: 'edit-note' },
    summary,
  });
});

// The ticket was read with a long text, and the call gives only a short member of it or a comment.
// A status or a title replaces itself and not the text, so no warning may appear, though some
// words occur in both.
test.each<[string, JsonRecord]>([
  ['update_ticket', { status: 'on hold' }],
  ['update_ticket', { title: 'No server on the fourth floor' }],
  ['write_comment', { text: 'Thank you. The server is back.' }],
])('nothing is lost where %s gives %j', (tool, args) => {
  const transcript = [{ tool: 'show_ticket', arguments: { id: 'vpn' }, result: `Status: open\n${VPN}` }];
  const facts = { request: 'Do it', tools: [{ name: 'show_ticket' }, { name: tool }], transcript };
  const guide = guideFor({ operation: 'selectProviderToolStepWithAI', facts, signal });
  const call = { status: 'tool_call', tool, arguments: { id: 'vpn', ...args }, summary: 'The ticket' };
  expect(guide?.finish(call, facts).result).toMatchObject({ summary: 'The ticket' });
});

// The judge of an answer tends to quote the request as its evidence. The card stands in the
// request and in no call, so the quotation is refused. The dentist is in the list and was then
// completed by the id 18, which supports each of the three ways to say it.
test('what was asked for is no proof that it was done', () => {
  const transcript = [
    {
      tool: 'list_tasks',
      arguments: {},
      result: { tasks: [{ id: 18, title: 'Call the dentist', list: 'Health' }] },
    },
    { tool: 'complete_task', arguments: { id: 18 }, result: { task: { id: 18, done: true } } },
  ];
  const request = 'tick off the dentist and put "thank you card for Dr. Wolf" on my health list';
  const evidenceCache = { extractedData: { goal: { effect: 'state_change' }, transcript } };
  const facts: JsonRecord = { request, evidenceCache };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const judge = (evidence_basis: string) => {
    const check = { requirement: 'Do it', evidence_basis, answer_support: 'Done', satisfied: true };
    return guide?.finish({ checks: [check], reason: 'Seen.' }, facts).result;
  };
  for (const shown of ['The dentist was ticked off', 'done: true', 'It is marked as finished'])
    expect(judge(shown)).toMatchObject({ acceptance: { accepted: true } });
  const claimed = 'thank you card for Dr. Wolf on the Health list';
  expect(() => judge(claimed)).toThrow('no evidence');
  // The array is the same one that the facts hold, so adding a call here changes what the guide
  // sees next. With it the quotation that was refused before is accepted.
  transcript.push({
    tool: 'create_task',
    arguments: { title: 'Thank you card for Dr. Wolf' },
    result: {},
  } as never);
  expect(judge(claimed)).toMatchObject({ acceptance: { accepted: true } });

  // What is to be done may have been said before.
  facts.request = 'you didnt. do it in taskbox';
  // The facts are changed in place. The current request only says to do it, and what was wanted
  // stands in an earlier message. Its words are no evidence either, so the earlier message has to
  // be searched as well.
  facts.conversationMessages = [{ role: 'user', text: 'push the passport renewal to march' }];
  expect(() => judge('passport renewal is now in March')).toThrow('no evidence');
});

// The result has both tasks, as a record, as JSON text or as a table. The call after it changes
// only the first. That the second was in the list before shows that it exists, not that it was
// moved.
test.each([
  {
    tasks: [
      { id: 18, title: 'Call the dentist' },
      { id: 21, title: 'Renew passport' },
    ],
  },
  '[{"id": 18, "title": "Call the dentist"}, {"id": 21, "title": "Renew passport"}]',
  '18 | Call the dentist\n21 | Renew passport',
])('what was read before the change is no proof of another one: %j', (result) => {
  const transcript = [
    { tool: 'list_tasks', arguments: {}, result },
    { tool: 'complete_task', arguments: { id: 18 }, result: 'ok', approval: { status: 'approved' } },
  ];
  const facts: JsonRecord = {
    request: 'tick off the dentist and move the passport thing to march 1',
    evidenceCache: { extractedData: { goal: { effect: 'state_change' }, transcript } },
  };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const judge = (requirement: string, evidence_basis: string) => {
    const check = { requirement, evidence_basis, answer_support: 'Done', satisfied: true };
    return guide?.finish({ checks: [check], reason: 'Seen.' }, facts).result;
  };
  expect(() => judge('Move the passport renewal to March 1', 'Renew passport')).toThrow('no evidence');
  const isAccepted = { acceptance: { accepted: true } };
  expect(judge('Tick off the dentist', 'Call the dentist')).toMatchObject(isAccepted);
  // For a requirement that only asks to be told something, the same quotation is enough, because
  // reading is all that it needs. So the wording of the requirement decides how strong the
  // evidence has to be.
  expect(judge('Tell when the passport is due', 'Renew passport')).toMatchObject(isAccepted);
});

// The list names two invoices, and the call has the id of one. A quotation of the tool together
// with the other id mixes two true things into a false one, so the two have to be found in the
// same call.
test('a record that no call has changed is no proof of a change', () => {
  const change = { tool: 'send_reminder', arguments: { id: 'INV-7' }, result: 'ok', approval: {} };
  const transcript = [{ tool: 'list_invoices', result: 'INV-7 Ada\nINV-8 Tom' }, change];
  const facts: JsonRecord = {
    request: 'Send Ada a reminder for hers, and one to Tom too',
    evidenceCache: { extractedData: { goal: { effect: 'state_change' }, transcript } },
  };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const judge = (evidence_basis: string) => () => {
    const check = { requirement: 'Remind them', evidence_basis, answer_support: 'Sent', satisfied: true };
    return guide?.finish({ checks: [check], reason: 'Seen.' }, facts).result;
  };
  expect(judge('Done: send_reminder INV-8')).toThrow('no evidence');
  expect(judge('Done: send_reminder INV-7')).not.toThrow();
});

// The address is a path without a site. Taken as a search it would lead away from the site, so it
// is completed from the page that is open.
test('a part of the open site is no search', () => {
  const facts = { ...everything, currentUrl: 'https://rope.test/about' };
  const input = { url_or_query: '/shop', description: 'Find the rope' };
  const steps = [{ action: 'sandboxed_browser_steps', changes: false, input }];
  expect(plan({ steps }, facts)).toMatchObject({ task: { url_or_query: 'https://rope.test/shop' } });
});

// The result says that the new task is not done. The words done and the task's state stand there,
// but they belong to another title. Quoted as they are they prove the creation, and not that the
// dentist was ticked off.
test('that one thing is not done is no proof that another one is', () => {
  const created = { id: 36, title: 'Brushes', done: false };
  const call = { tool: 'create_task', result: JSON.stringify(created), approval: { status: 'approved' } };
  const facts: JsonRecord = {
    request: 'dentist is done. and put brushes on home',
    evidenceCache: { extractedData: { goal: { effect: 'state_change' }, transcript: [call] } },
  };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const judge = (evidence_basis: string) => () => {
    const check = { requirement: 'Do it', evidence_basis, answer_support: 'Done', satisfied: true };
    return guide?.finish({ checks: [check], reason: 'Seen.' }, facts).result;
  };
  expect(judge('The dentist is marked as done')).toThrow('no evidence');
  expect(judge('"title": "Brushes", "done": false')).not.toThrow();
});

// Nothing but a list was read, so an answer that reports a change of its own is false, whether the
// person asked for it or not. It may report what others have done, what was so before, or that
// nothing was changed. A negation counts only for its own part of the sentence.
test.each<[string, string, boolean]>([
  ['bought the charcoal, tick it off my home list', 'Done! I’ve ticked off the charcoal.', false],
  ['can you put tent pegs to done, got them', 'The task Tent pegs has been marked as done.', false],
  ['can you put the passport to done, got it', 'The passport task has been marked as done.', false],
  ['what do i have on my health list', 'The dentist. I’ve marked it as done for you.', false],
  ['what do i have on my health list', 'You have one task: call the dentist.', true],
  ['what did Kim write?', 'I’ve moved the tent to the shed.', true],
  ['invoice 1041 - paid?', 'Invoice 1041 has been paid.', true],
  ['tick off the rent', 'The rent task was completed already.', true],
  ['which tasks changed?', 'The dentist was moved to Friday.', true],
  ['open tasks', 'I found two open tasks: dentist and charcoal.', true],
  ['delete my notes on taxes', 'You have no notes on taxes, so no note was deleted.', true],
  ['move the overdue tasks', 'Nothing is overdue, so nothing was moved.', true],
  ['move the overdue tasks', 'I moved no tasks: none of them is overdue.', true],
  ['verschiebe alles Überfällige', 'Es wurden keine Aufgaben verschoben.', true],
  ['delete my notes on taxes', 'No bill was deleted, and the note on taxes was deleted.', false],
  ['move the dentist', 'The dentist was moved and is no longer overdue.', false],
  ['verschiebe den Zahnarzt', 'Er wurde verschoben und ist nicht mehr fällig.', false],
])('after reading alone, "%s" may be answered with "%s": %s', (request, answer, accepted) => {
  // The result has a sentence in the first person that somebody else wrote. An answer that repeats
  // it when asked what was written is a quotation and no claim.
  const transcript = [{ tool: 'list', result: 'Kim: I’ve moved the tent to the shed.' }];
  const facts: JsonRecord = {
    request,
    answer,
    evidenceCache: { extractedData: { goal: { effect: 'read' }, transcript } },
  };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const check = { requirement: 'Do it', evidence_basis: 'tent', answer_support: 'Done', satisfied: true };
  const { result } = guide?.finish({ checks: [check], reason: 'Seen.' }, facts) ?? {};
  expect(result).toMatchObject({ acceptance: { accepted } });
});

// The transcript has only the titles of the notes. What a note contains can't rest on that, even
// if the quoted title is right. Which notes there are, how many, or that none is about a subject
// can be told from the list.
test.each([
  ['What is in my groceries note?', 'Eggs, butter and bread.', 'Groceries', false],
  ['What is in my groceries note?', 'Eggs, butter and bread.', 'eggs, butter, bread', false],
  ['Which notes do I have?', 'Groceries and Garden.', 'Garden', true],
  ['Which notes do I have?', 'Your notes are about food and plants.', 'Groceries, Garden', true],
  ['How many notes do I have?', 'There are two notes.', '2 notes', true],
  ['Do I have notes about cars?', 'You have no notes about cars.', 'The list names none', true],
])('"%s" – "%s" rests on what was read by "%s": %s', (request, answer, evidence_basis, isRead) => {
  const notes = [
    { id: 1, title: 'Groceries' },
    { id: 2, title: 'Garden' },
  ];
  const extractedData = { goal: { effect: 'read' }, transcript: [{ tool: 'list_notes', result: { notes } }] };
  const facts: JsonRecord = { request, answer, evidenceCache: { extractedData } };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const check = { requirement: 'Tell it', evidence_basis, answer_support: answer, satisfied: true };
  const judge = () => guide?.finish({ checks: [check], reason: 'Seen.' }, facts).result;
  if (isRead) expect(judge()).toMatchObject({ acceptance: { accepted: true } });
  else expect(judge).toThrow('quote the call or its result');
});

// A requirement that is met needs a quotation, and one that is not met has none to give. The first
// is refused without it; the second is a valid verdict, and its reason is passed on as it was
// written.
test('a judge quotes what shows that a requirement is met, and nothing for what is missing', () => {
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts: {}, signal });
  const judge = (satisfied: boolean) => {
    const checks = [{ requirement: 'Add milk', satisfied }];
    const written = { checks, reason: 'Seen.', confidence: 'high' };
    return guide?.finish(readReply(guide, JSON.stringify(written)), {}).result;
  };
  // That the checks failed is said once, by the application.
  expect(judge(false)).toMatchObject({ data: { reason: 'Seen.' }, acceptance: { accepted: false } });
  expect(() => judge(true)).toThrow('quote evidence_basis');
  // A verdict without any checks gives nothing to hold against the calls. It can still be read,
  // but finish asks for the checks, since a bare true would otherwise accept the answer.
  const bare = guide && readReply(guide, '{"satisfied": true, "reason": "It was added."}');
  expect(() => guide?.finish(membersOf(bare), {})).toThrow('checks is empty');
});

// The judge gives no evidence at all, at the first try or later. Then the answer itself is
// compared with what was read: its names and dates must be there. The day in the note is the 4th,
// so the answer with the 14th fails, as does a title that no note has.
test.each([
  ['You have 2 notes: Groceries (4 January) and Garden', true],
  ['Groceries (14 January) and Garden', false],
  ['Holiday plans', false],
])('a judge who quotes nothing, twice, is right about "%s" as far as it was read: %s', (answer, accepted) => {
  const notes = [{ title: 'Groceries', day: '2027-01-04' }, { title: 'Garden' }];
  const result = JSON.stringify({ notes });
  const extractedData = { goal: { effect: 'read' }, transcript: [{ tool: 'list_notes', result }] };
  const facts: JsonRecord = { request: 'Which notes do I have?', answer, evidenceCache: { extractedData } };
  const guide = guideFor({ operation: 'verifyTaskEvidenceWithAI', facts, signal });
  const check = { requirement: 'Tell it', evidence_basis: '', answer_support: '', satisfied: true };
  // It finishes the reply and, on a fault, goes on with what insisting comes to, until a result is
  // there. That way the test does not depend on how many times the judge is asked.
  const outcome = (written: JsonRecord): unknown => {
    try {
      return guide?.finish(written, facts).result;
    } catch (error) {
      return outcome((error as UnfitReply).insisted ?? {});
    }
  };
  expect(outcome({ checks: [check], reason: 'Seen.' })).toMatchObject({ acceptance: { accepted } });
});

// The task is what is already known of the invitation. What the new reply doesn't mention is taken
// from there: first the length and the description, then in the second call the title and the
// guest, while the start that was written replaces the old one.
test('what a changed invitation leaves out stays as it was', () => {
  const facts = {
    request: 'Invite ada@example.com',
    task: { durationMinutes: 60, description: 'Bring cake.' },
  };
  const guide = guideFor({ operation: 'extractCalendarInviteInputs', facts, signal });
  const written = { title: 'Lunch', attendees: ['ada@example.com'], startsAt: '2026-12-31T12:30:00Z' };
  expect(guide?.finish(written, facts).result).toMatchObject({ inputs: facts.task });
  const task = { title: 'Lunch', attendees: 'ada@example.com', startsAt: '13:00' };
  const { startsAt } = written;
  expect(guide?.finish({ startsAt }, { task }).result).toMatchObject({ inputs: { ...task, startsAt } });
});

// The minutes are reckoned from midnight: 14:30 is 14 times 60 plus 30, so 870, and 2:30 pm gives
// the same. Midnight is 0 in both its spellings, not 720 or 1440. A missing start becomes null, so
// it cannot be mistaken for midnight.
test.each([
  ['14:30', 870],
  ['2:30 pm', 870],
  ['12 am', 0],
  ['24:00', 0],
  [undefined, null],
])('a meeting that starts at %s begins %s minutes after midnight', (start, startMinutes) => {
  const guide = guideFor({ operation: 'extractCalendarBrowserMeetings', facts: {}, signal });
  const meetings = [{ id: 'e1', title: 'Stand-up', start }];
  expect(guide?.finish({ meetings }, {}).result).toMatchObject({ meetings: [{ startMinutes }] });
});

// The model gives just the key. The title and the address are taken from the issue with that key
// in the facts, where it isn't the first one, so they cannot be misspelled or swapped.
test('a report on Jira calls each issue what Jira calls it', () => {
  const issue = { key: 'WEB-7', summary: 'Login fails', url: 'https://acme.atlassian.net/browse/WEB-7' };
  const facts = { date: '2026-03-29', issues: [{ key: 'WEB-8', summary: 'Other' }, issue] };
  const guide = guideFor({ operation: 'summarizeJiraSprint', facts, signal });
  const written = { message: 'Done.', completed: [{ key: 'WEB-7' }], inProgress: [], blockers: [] };
  expect(guide?.finish(written, facts).result).toMatchObject({ completed: [issue] });
});

// The facts have milliseconds. 5,400,000 of them are 5,400 seconds or 90 minutes, shown as 1 h 30
// min, and 60,000 are one minute. The members are renamed too, so that ms no longer stands beside
// a text.
test('browsing time is told in hours, so that no model has to divide', () => {
  const facts = { browsingTime: { totalMs: 5_400_000, sites: [{ site: 'news.example', ms: 60_000 }] } };
  const guide = guideFor({ operation: 'answerBrowsingTime', facts, signal });
  expect(guide?.show?.(facts)).toEqual({
    browsingTime: { total: '1 h 30 min', sites: [{ site: 'news.example', time: '0 h 1 min' }] },
  });
});

// The workflow is checked as a whole before it is saved: an input that is used must be declared, a
// reference has to be the entire value, a required input must be given, and one that the skill
// does not know is refused. Each fault names the step or the member, so that the model can mend
// that place.
test('an automation that could not run gives the model another try', () => {
  const step = { id: 'find', skillId: 'news.search', name: 'Find', inputs: { query: '$inputs.company' } };
  const skills = [{ id: 'news.search', inputSchema: { required: ['query'], properties: { query: {} } } }];
  const author = (workflow: object) =>
    workflowGuides.authorWorkflowWithAI.finish(
      {
        status: 'ready',
        message: '',
        workflow: { name: 'News', steps: [step], risk: 'read_only', ...workflow },
      },
      { skills },
    );
  expect(() => author({})).toThrow('workflow.inputs.properties has no company');
  const asked = { properties: { company: { type: 'string' } } };
  // It returns a function, because toThrow has to make the call itself. The declared inputs are
  // the same each time, so only the inputs of the step decide.
  const finding = (inputs: object) => () => author({ inputs: asked, steps: [{ ...step, inputs }] });
  expect(finding({ query: 'News of "$inputs.company"' })).toThrow('"$inputs.company" within a text');
  expect(finding({})).toThrow('Step find lacks what news.search requires: query.');
  expect(finding({ query: 'Acme', context: '' })).toThrow("doesn't take: context. It takes: query.");
  // With the company declared, the first step is accepted as it was. The schema of the inputs was
  // written without its type, and object is added.
  expect(author({ inputs: asked })).toMatchObject({ result: { workflow: { inputs: { type: 'object' } } } });
});

// The text about an action has to mention each field that its definition requires. A field that
// was added there but not here would be demanded of a model that has never heard of it. The list
// shows the missing names when the test fails.
test('the planner is told of every input that an action cannot do without', () => {
  const untold = [...ACTION_GUIDES].flatMap(([action, { told }]) =>
    (ACTION_DEFINITIONS.get(action)?.requiredFields ?? []).filter((field) => !told.includes(field)),
  );
  expect(untold).toEqual([]);
});

// Without the date, a document for tomorrow could have no date or an invented one. The day is
// given with its weekday and year and without a clock, and it is added by show, since the facts
// don't have it.
test('whoever writes a document knows what day it is', () => {
  const guide = guideFor({
    operation: 'createContentDocumentWithAI',
    facts: { request: 'For tomorrow' },
    signal,
  });
  expect(guide?.show?.({ request: 'For tomorrow' })).toMatchObject({ today: new Date().toDateString() });
});

// The action reads an optional address, by which the issue goes to another site. So it must not be
// reported as an input that is written but has no effect, as happens to members that an action
// does not know.
test('an issue for another site than the saved one may name that site', () => {
  const input = { project: 'WEB', summary: 'Footer', url_or_query: 'https://globex.atlassian.net' };
  expect(unreadIn({ action: 'create_jira_issue', input })).toEqual([]);
});
