/*
 * Pins down what becomes of an action that still waits when a new message leads the model to plan
 * another step: the new one replaces it, stands beside it, or a question has to settle it. Most
 * tests build a facts record with the message and the pendingTask, pass a ready-made reply to
 * finish and compare the data that comes out. A reply the guide objects to makes finish throw, and
 * stoodBy then hands in error.insisted until a result comes. A few tests run the whole exchange
 * through answerWithModel against a test model with prepared replies. Later tests check what a
 * merged task keeps: people, texts, subjects and the intent to send.
 */
import { isDeepStrictEqual } from 'node:util';
import { expect, test } from 'vitest';
import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { answerWithModel } from '../../model/model-answers.ts';
import { type ModelReply, startTestModel } from '../../model/test-model.ts';
import { ACTION_GUIDES } from '../actions.ts';
import { UnfitReply } from '../guide.ts';
import { meetingGuides } from '../meetings.ts';
import { planningGuide } from './planner.ts';

/**
 * The input is kept apart from action and service because the two sides need different shapes: a
 * reply carries the step nested like this, while a pendingTask has the input fields spread flat
 * beside the action.
 */
interface Step {
  readonly action: string;
  readonly service?: string;
  readonly input: JsonRecord;
}
/**
 * Undefined stands for a reply that says nothing about how the step relates to what waits. It is a
 * case of its own, since the result may then have to carry relationship_unknown.
 */
type Word = 'continue_pending' | 'new_task' | undefined;

/**
 * One comma-separated string, the same form that recipient and attendees take. The tests in which
 * a person is known only by name, or an address has just been given, leave it out of their facts.
 */
const everyone = 'ada@a.test, bob@a.test, eva@a.test, tom@a.test';
/**
 * Built from the keys of ACTION_GUIDES, so the catalog offers each action that has a guide and
 * grows with that map.
 */
const actionCatalog = [...ACTION_GUIDES.keys()].map((action) => ({ action }));
/**
 * Only these three are listed as connections. Rows also use services such as Jira, Sheets or Club
 * that are not among them.
 */
const mcpConnections = ['Surgery', 'Things', 'Vinyl'].map((label) => ({ id: label, label }));

/**
 * The default body serves rows in which only the recipient or the subject matters. Where the
 * wording decides, the row gives its own.
 */
const mail = (recipient: string, subject: string, body = 'Hello'): Step => ({
  action: 'send_email',
  input: { recipient, subject, body },
});
/**
 * The day goes into the timestamp without padding, so it needs two digits: 11 gives
 * 2027-01-11T12:00:00, while 7 would give 2027-01-7T12:00:00.
 */
const meet = (attendees: string, day: number): Step => ({
  action: 'send_calendar_invite',
  input: { attendees, title: 'Lunch', startsAt: `2027-01-${day}T12:00:00` },
});
const save = (path: string, content: string): Step => ({
  action: 'create_workspace_file',
  input: { path, content },
});
/**
 * The service stands beside the input and not in it, so two steps can be compared by app even if
 * their descriptions share no word.
 */
const inApp = (service: string, description: string): Step => ({
  action: 'sandboxed_browser_steps',
  service,
  input: { description },
});
/**
 * The same app reached by another action. The action has to come after the spread, or the one from
 * inApp would win. Pairs of inApp and byProgram show that a change of route alone does not make a
 * different errand.
 */
const byProgram = (service: string, description: string): Step => ({
  ...inApp(service, description),
  action: 'dynamic_api',
});
/**
 * Has the same action as inApp but no service; the place is told by url_or_query inside the input.
 */
const onWeb = (url_or_query: string, description: string): Step => ({
  action: 'sandboxed_browser_steps',
  input: { url_or_query, description },
});

/**
 * These six are shared as the waiting side of many rows. Tests spread them into new objects and
 * must not change them, or the outcome of one test would depend on another.
 */
const rent = mail('bob@a.test', 'Rent', 'Hi Bob, the rent is paid.');
const rehearsal = mail('bob@a.test', 'Rehearsal', 'Hi Bob, the rehearsal is at 6.');
const bloodTest = inApp('Surgery', 'Cancel the blood test on Monday');
const tent = inApp('Things', 'Reserve the small tent');
const dentist = inApp('Google Calendar', 'Move the dentist to 11');
const issue = byProgram('Jira', 'Comment on WEB-7 that it is fixed');

/** What the model says first, and what becomes of the one that waits. */
test.each<[string, Step, Step, Word, 'replaced' | 'stays' | 'asked']>([
  // A plain no.
  ['no thats the rent!', inApp('Things', 'Delete 42'), inApp('Things', 'Delete 46'), 'new_task', 'replaced'],
  ['No, tell tom@a.test his car is ready', rent, mail('tom@a.test', 'Car'), 'continue_pending', 'replaced'],
  ['No, at 7', rehearsal, mail('bob@a.test', 'Rehearsal', 'It is at 7.'), undefined, 'replaced'],
  ['oh no, on the 12th', meet('bob@a.test', 11), meet('bob@a.test', 12), 'new_task', 'replaced'],
  ['eva@a.test', rent, mail('eva@a.test', 'Rent'), undefined, 'replaced'],
  ['No, put it on my list instead', rent, inApp('Things', 'Add: pay the rent'), 'new_task', 'asked'],
  ['no milk left', tent, inApp('Things', 'Add milk'), 'new_task', 'asked'],
  // Words that only sound like one.
  [
    'Actually, could you get me the ladder?',
    bloodTest,
    inApp('Things', 'Reserve a ladder'),
    'new_task',
    'stays',
  ],
  [
    'Sorry, when is the jab?',
    inApp('Vinyl', 'Rate it'),
    inApp('Surgery', 'Find the jab'),
    'new_task',
    'stays',
  ],
  [
    'Was steht eigentlich drin?',
    inApp('Vinyl', 'Add Soundtracks'),
    inApp('Things', 'Read'),
    'new_task',
    'stays',
  ],
  ['Cancel my check-up on Monday', tent, inApp('Surgery', 'Call off the check-up'), 'new_task', 'stays'],
  [
    'cancel my dentist',
    inApp('Things', 'Delete 42'),
    inApp('Things', 'Cancel the dentist'),
    'new_task',
    'stays',
  ],
  ['sorry, can you add milk', inApp('Things', 'Delete 42'), inApp('Things', 'Add milk'), 'new_task', 'stays'],
  [
    'sorry, can you add milk',
    byProgram('Sheets', 'Delete 42'),
    byProgram('Sheets', 'Add milk'),
    'new_task',
    'stays',
  ],
  ['don’t forget the milk', inApp('Things', 'Delete 42'), inApp('Things', 'Add milk'), 'new_task', 'stays'],
  ['No bread is left, put it on my list', tent, inApp('Things', 'Add bread'), 'new_task', 'stays'],
  ['Actually, when do trains go?', tent, onWeb('trains to Kiel', 'Find trains'), 'new_task', 'stays'],
  // Small models say of nearly every message that it goes on with what waits.
  [
    'Actually, get me the ladder',
    bloodTest,
    inApp('Things', 'Reserve a ladder'),
    'continue_pending',
    'asked',
  ],
  ['Actually, when do trains go?', tent, onWeb('trains to Kiel', 'Find trains'), 'continue_pending', 'asked'],
  [
    'put milk on it',
    inApp('Things', 'Add: call Tom'),
    inApp('Things', 'Add: milk'),
    'continue_pending',
    'asked',
  ],
  [
    'Also buy milk',
    byProgram('Things', 'Add: call Tom'),
    inApp('Things', 'Add: milk'),
    'continue_pending',
    'asked',
  ],
  [
    'And WEB-8 is open',
    issue,
    byProgram('Jira', 'Comment on WEB-8 that it is open'),
    'continue_pending',
    'asked',
  ],
  [
    'Also add: feed the cat',
    inApp('Things', 'Add a task: water the plants'),
    inApp('Things', 'Add a task: feed the cat'),
    'continue_pending',
    'asked',
  ],
  ['And WEB-8 is open', issue, byProgram('Jira', 'Comment on WEB-8 that it is open'), 'new_task', 'asked'],
  [
    'and tell tom@a.test his car is ready instead',
    rent,
    mail('tom@a.test', 'Car'),
    'continue_pending',
    'asked',
  ],
  ['oh and tell bob to bring the key', rehearsal, mail('bob@a.test', 'Key'), 'continue_pending', 'asked'],
  ['and save a list', rent, save('a.txt', 'Milk'), 'continue_pending', 'asked'],
  ['save it as a file instead', rent, save('a.txt', 'The rent is paid.'), 'continue_pending', 'asked'],
  ['and one for the cake', save('/b.txt', 'Milk'), save('a.txt', 'Flour'), 'continue_pending', 'asked'],
  ['and tom@a.test on the 12th', meet('bob@a.test', 11), meet('tom@a.test', 12), 'continue_pending', 'asked'],
  ['and invite bob on the 12th', meet('bob@a.test', 11), meet('bob@a.test', 12), 'continue_pending', 'asked'],
  [
    'Make it weekly',
    meet('bob@a.test', 11),
    byProgram('Google Calendar', 'A series'),
    'continue_pending',
    'asked',
  ],
  // What it says so of and is.
  ['send it to tom@a.test', rent, mail('tom@a.test', 'Rent'), 'continue_pending', 'replaced'],
  ['make it nicer', rent, mail('Bob', 'Good news', 'Great!'), 'continue_pending', 'replaced'],
  ['only eggs', save('/x/a.txt', 'Milk'), save('a.txt', 'Eggs'), 'continue_pending', 'replaced'],
  ['tom@a.test as well', meet('bob@a.test', 11), meet('tom@a.test', 11), 'continue_pending', 'replaced'],
  [
    'half an hour later',
    dentist,
    byProgram('Google Calendar', 'Move the dentist to 11:30'),
    'continue_pending',
    'replaced',
  ],
  [
    'And make it 12',
    dentist,
    byProgram('Google Calendar', 'Move the dentist to 12'),
    'continue_pending',
    'replaced',
  ],
  [
    'And on Friday',
    inApp('Things', 'Add: call Tom'),
    inApp('Things', 'Add: call Tom on Friday'),
    'continue_pending',
    'replaced',
  ],
  [
    '2 packets',
    onWeb('https://shop.example/tea', 'Order tea'),
    inApp('shop.example', 'Take two'),
    'continue_pending',
    'replaced',
  ],
  // What it calls new and plainly is the same.
  [
    'and Monster Movie',
    inApp('Vinyl', 'Add Tago Mago'),
    inApp('Vinyl', 'Add Tago Mago and Monster Movie'),
    'new_task',
    'asked',
  ],
  [
    'half an hour later',
    dentist,
    byProgram('Google Calendar', 'Move the dentist to 11:30'),
    'new_task',
    'asked',
  ],
  [
    'actually 7. and ask him for the key',
    rehearsal,
    mail('bob@a.test', 'Rehearsal', 'At 7. Bring the key.'),
    'new_task',
    'asked',
  ],
  [
    'and ask him for the key',
    rehearsal,
    mail('bob@a.test', 'Rehearsal', 'Rehearsal at 6. Bring the key.'),
    'new_task',
    'asked',
  ],
  ['eva gets a copy', rent, mail('bob@a.test, eva@a.test', 'Rent'), 'new_task', 'asked'],
  ['also tom', meet('bob@a.test', 11), meet('tom@a.test', 11), 'new_task', 'asked'],
  ['german please', save('/x/a.txt', 'Open from 8'), save('a.txt', 'Ab 8 Uhr'), 'new_task', 'asked'],
  [
    'Sunday, actually',
    inApp('Things', 'Book it for Saturday'),
    inApp('Things', 'Book it for Sunday'),
    'new_task',
    'asked',
  ],
  // One more.
  [
    'also mail bob to bring the key',
    rehearsal,
    mail('bob@a.test', 'Rehearsal', 'Please bring the key.'),
    'new_task',
    'stays',
  ],
  ['eva gets one about cake', rent, mail('bob@a.test, eva@a.test', 'Cake'), 'new_task', 'stays'],
  // Without a word.
  ['7, not 6', rehearsal, mail('bob@a.test', 'Rehearsal', 'At 7.'), undefined, 'asked'],
  ['german please', save('/x/a.txt', 'Open from 8'), save('a.txt', 'Ab 8 Uhr'), undefined, 'asked'],
  [
    '1, not 12, and without Eva',
    meet('bob@a.test, eva@a.test', 11),
    meet('bob@a.test', 11),
    undefined,
    'asked',
  ],
  [
    'no wait, the contract, not the dentist',
    dentist,
    byProgram('Google Calendar', 'Move the contract'),
    undefined,
    'asked',
  ],
  ['and save a list', rent, save('a.txt', 'Milk'), undefined, 'stays'],
])('"%s", while %j waits, planned as %j (%s): it %s', (message, waiting, step, word, expected) => {
  // For rent this gives action, service, recipient, subject and body side by side, with service
  // undefined because a mail has none.
  const task = { action: waiting.action, service: waiting.service, ...waiting.input };
  const facts: JsonRecord = { message, everyone, actionCatalog, mcpConnections, pendingTask: task };
  // Each planned step is marked as a change, even one that reads like a lookup, such as “Find the
  // jab”. With changes set to false a step can come out as a read, as the test about the waiting
  // form shows.
  const steps = [{ ...step, changes: true }];
  // Some rows leave out a person the waiting action is for, as “without Eva” does. dropsPeople
  // says so up front, so that the objection looked for here is the one about replacing and not the
  // one about people left out.
  const reply = (relationship: Word) => ({ steps, relationship, dropsPeople: true });
  // A replaced action shows as continue_pending and one that stays as new_task, whichever word the
  // model used itself.
  const goes = { data: { relationship: 'continue_pending' } };
  const stays = { data: { relationship: 'new_task' } };
  // These rows must pass at the first try, as finish would throw otherwise. The message can
  // outweigh the model's word: “no thats the rent!” comes with new_task and still has to give
  // continue_pending.
  if (expected !== 'asked') {
    expect(finish(reply(word), facts)).toMatchObject(expected === 'stays' ? stays : goes);
  } else {
    // The call sits in a function because toThrow has to run it itself. The text is the end of the
    // question, which tells this objection from others that finish can raise.
    expect(() => finish(reply(word), facts)).toThrow('or are both wanted?');
    // Its answer holds, and without one nothing goes.
    expect(stoodBy(reply('continue_pending'), facts)).toMatchObject(goes);
    // The same reply with the other word ends the other way, so once the question is put, the
    // answer decides and not the wording of the message.
    expect(stoodBy(reply('new_task'), facts)).toMatchObject(stays);
    // The runtime must know what nobody has ever said.
    const guessed = { data: { ...stays.data, relationship_unknown: true } };
    // A reply without a word falls back to new_task, which leaves the waiting action alone. Only
    // rows whose own word is undefined also demand the flag; toMatchObject ignores extra keys, so
    // the other rows do not rule it out.
    expect(stoodBy(reply(undefined), facts)).toMatchObject(word ? stays : guessed);
  }

  // Of several, just that one.
  const other = { ...mail('ada@a.test', 'Cake').input, action: 'send_email', waitingId: '1' };
  // The action of the row becomes the newest with the id 2, and an unrelated mail about a cake
  // waits beside it with the id 1.
  const both = { ...facts, pendingTask: { ...task, waitingId: '2', alsoWaiting: [other] } };
  // With several waiting, the reply names ids instead of a relationship: new_task becomes an empty
  // list, continue_pending becomes the id 2, and no word stays undefined.
  const replaces = word && (word === 'new_task' ? [] : ['2']);
  const ofSeveral = { steps, replaces, dropsPeople: true };
  // A second waiting action must not make the question go away. Rows without a word that expect no
  // question are not checked in this setting.
  if (expected === 'asked') expect(() => finish(ofSeveral, both)).toThrow('or are both wanted?');
  else if (word) {
    // toMatchObject compares arrays by length as well, so this also proves that the cake mail is
    // not replaced. For “no thats the rent!” the model sends an empty list and the result must
    // still be the id 2.
    expect(finish(ofSeveral, both)).toMatchObject({ data: { replaces: expected === 'stays' ? [] : ['2'] } });
  }
});

/**
 * Two mails that differ in person, subject and text, so a planned correction can be clearly nearer
 * to one of them.
 */
const late = mail('eva@a.test', 'Late', 'I come at 9.');
const keys = mail('bob@a.test', 'Keys', 'They are in the pot.');

// The two ways a short message can belong to the waiting mail: it supplies a field that is listed
// as missing, or it changes the text of a mail that lacks nothing.
test.each<[string, JsonRecord, string[], JsonRecord, string]>([
  ['Lunch on Saturday', { subject: '' }, ['subject'], { subject: 'Lunch on Saturday' }, 'new_task'],
  ['make it 20 minutes', {}, [], { body: 'I am 20 minutes late.' }, 'related_request'],
])(
  '"%s" goes on with the mail that waits, whatever the model calls it',
  (message, lacks, missing, input, relationship) => {
    // The spread of lacks comes last so that it overrides the subject taken from rent; the second
    // row overrides nothing.
    const pendingTask = { action: 'send_email', ...rent.input, ...lacks };
    const facts: JsonRecord = {
      message,
      everyone,
      actionCatalog,
      pendingTask,
      pendingMissingFields: missing,
    };
    // The signal is already aborted, which does no harm here because finish works on a reply that
    // is given and no model is called.
    const guide = planningGuide({ operation: 'planConversationTurn', facts, signal: AbortSignal.abort() });
    // The planned input holds just the one field that the message is about. It names no recipient,
    // so nothing in it points to a different mail.
    const { result } = guide.finish({ steps: [{ action: 'send_email', input }], relationship }, facts);
    expect(result).toMatchObject({ data: { relationship: 'continue_pending' } });
  },
);

// The counterpart to “make it 20 minutes” above: the reply has the same shape, a body alone under
// related_request, but the message asks for one more mail, so the word of the model is kept.
test('"also write one" to nobody yet takes the place of no mail that waits', () => {
  const pendingTask = { action: 'send_email', ...rent.input };
  const facts = { message: 'also write one that the key is in the pot', actionCatalog, pendingTask };
  const guide = planningGuide({ operation: 'planConversationTurn', facts, signal: AbortSignal.abort() });
  const steps = [{ action: 'send_email', input: { body: 'The key is in the pot.' } }];
  const { result } = guide.finish({ steps, relationship: 'related_request' }, facts);
  expect(result).toMatchObject({ data: { relationship: 'related_request' } });
});

// Each row lists what waits from oldest to newest, and the last column holds the ids the question
// has to name. In the first three the older one is nearer, so being the newest is not enough to be
// asked about.
test.each<[string, Step[], Step, string[]]>([
  ['its at 10 not 9', [late, keys], mail('eva@a.test', 'Late', 'I come at 10.'), ['1']],
  ['oh and at 10', [late, keys], mail('eva@a.test', 'New time', 'I come at 10.'), ['1']],
  [
    'court at 7 rather',
    [inApp('Club', 'Book court 2 at 18:00'), inApp('Club', 'Tell all that the sauna is broken')],
    inApp('Club', 'Book court 2 at 19:00'),
    ['1'],
  ],
  ['rather at 10', [late, late], mail('eva@a.test', 'Late', 'I come at 10.'), ['1', '2']],
])('"%s" is asked about what it is most like of all that waits', (message, waiting, step, asked) => {
  // Flattens each step and numbers it from its position, so the first gets the id 1 and the second
  // the id 2. The ids are strings, as the reply gives them.
  const [first, last] = waiting.map(({ input, ...one }, at) => ({
    ...one,
    ...input,
    waitingId: `${at + 1}`,
  }));
  // The newest action is the pendingTask itself and older ones hang below it in alsoWaiting, which
  // is why the last entry goes on top.
  const pendingTask = { ...last, alsoWaiting: [first] };
  const facts: JsonRecord = { message, everyone, actionCatalog, mcpConnections, pendingTask };
  // The reply gives neither a relationship nor replaces, so the choice has to come from comparing
  // the step with what waits. It is a function so that each toThrow below can run it anew.
  const ids = () => finish({ steps: [{ ...step, changes: true }] }, facts);
  expect(ids).toThrow('or are both wanted?');
  // Both ids are checked, the absent one too, so a question that simply listed all that waits
  // would fail. Two identical mails cannot be told apart, and there both must be named.
  for (const id of ['1', '2']) {
    if (asked.includes(id)) expect(ids).toThrow(`with the id ${id}`);
    else expect(ids).not.toThrow(`with the id ${id}`);
  }
});

test('a plain no corrects the mail to the same person, and not the newest', () => {
  // Both have the subject “Late”, so only the recipient can tell them apart.
  const [own, other] = [late, mail('bob@a.test', 'Late')].map(({ action, input }) => ({ action, ...input }));
  const pendingTask = { ...other, waitingId: '2', alsoWaiting: [{ ...own, waitingId: '1' }] };
  const facts: JsonRecord = { message: 'No, at 10', everyone, actionCatalog, pendingTask };
  // The model claims that nothing is replaced. The “No” in the message overrules that, and the id
  // 1 is found because that mail is for Eva as well.
  const reply = { steps: [mail('eva@a.test', 'Late', 'I come at 10.')], replaces: [] };
  expect(finish(reply, facts)).toMatchObject({ data: { replaces: ['1'] } });
});

// The second column is what the model says when it is asked about its first reply. It may be an
// object or loose prose, and what cannot be read as a clear yes to replacing has to end as
// new_task.
test.each<[string, ModelReply, Word]>([
  ['only the word', { relationship: 'continue_pending' }, 'continue_pending'],
  ['no such word', { relationship: 'both' }, 'new_task'],
  ['a sentence', 'Both are wanted.', 'new_task'],
  ['another one', 'The new email takes the place of the old one.', 'continue_pending'],
  ['a denial', 'It does not take the place of the old one.', 'new_task'],
])('the step is kept when the model answers with %s', async (_, answer, relationship) => {
  const step = mail('eva@a.test', 'Party', 'At 7.');
  // The first reply says continue_pending although the step is for Eva and the rehearsal mail that
  // waits is for Bob. That leads to the question, and the second entry answers it.
  const model = await startTestModel({ steps: [step], relationship: 'continue_pending' }, answer);
  const task = { action: rehearsal.action, ...rehearsal.input };
  const facts = { message: 'Tell Eva at 7', everyone, actionCatalog, pendingTask: task };
  // This signal must not be aborted, unlike the one in finish, because requests to the test model
  // are really made.
  const { signal } = new AbortController();
  const reply = await answerWithModel(model.settings)({
    operation: 'planConversationTurn',
    facts,
    signal,
  });
  // The second answers carry no steps, so the action can only come from the first reply. The
  // denial contains “take the place of” as well, so looking for that phrase alone would give the
  // wrong word.
  expect(reply).toMatchObject({ result: { data: { action: step.action, relationship } } });
});

function finish(reply: object, facts: JsonRecord) {
  // Each call gets a fresh guide, so nothing carries over between the replies that one test tries.
  // An unfit reply leaves here as an exception and not as a result.
  return planningGuide({
    operation: 'planConversationTurn',
    facts,
    signal: AbortSignal.abort(),
  }).finish(membersOf(reply), facts).result;
}

/** What it comes to when the model gives the reply again, whatever is objected. */
function stoodBy(reply: object, facts: JsonRecord): ReturnType<typeof finish> {
  try {
    return finish(reply, facts);
  } catch (error) {
    // Only an objection to the reply can be stood by. Other errors are real failures and must
    // reach the test.
    if (!(error instanceof UnfitReply)) throw error;
    // It calls itself because a reply may meet one objection after another. The recursion ends
    // only when finish accepts the reply, so an objection that came back unchanged for its own
    // insisted reply would run without end.
    return stoodBy(membersOf(error.insisted), facts);
  }
}

test.each([
  ['make it 7. and tom@a.test comes too', 'bob@a.test, eva@a.test, tom@a.test'],
  ['tom@a.test too please', 'bob@a.test, eva@a.test, tom@a.test'],
  ['add tom@a.test', 'bob@a.test, eva@a.test, tom@a.test'],
  ['also, tom@a.test instead of them', 'tom@a.test'],
  ['tom@a.test comes too, and leave Eva out', 'bob@a.test, tom@a.test'],
  ['Add tom@a.test, Eva is ill', 'bob@a.test, tom@a.test'],
])('"%s", planned with Tom alone, invites %s', (message, attendees) => {
  const { action, input } = meet('bob@a.test, eva@a.test', 11);
  const facts: JsonRecord = { message, everyone, actionCatalog, pendingTask: { action, ...input } };
  const reply = { steps: [meet('tom@a.test', 11)], relationship: 'continue_pending' };
  // Those who were invited come first and the new guest last; the string is compared exactly, so
  // the order counts.
  expect(stoodBy(reply, facts)).toMatchObject({ data: { task: { attendees } } });
  // The same invitation once more as the first step of a longer task. Steps of a plan name their
  // action capability and keep their input nested, so the guests have to be found in another
  // place.
  const steps = [
    { id: 'step1', capability: action, input },
    { id: 'step2', capability: 'create_workspace_file', input: { path: 'a.txt', content: 'Hi' } },
  ];
  const longer: JsonRecord = { ...facts, pendingTask: { action: 'task_plan', taskPlan: { steps } } };
  expect(stoodBy(reply, longer)).toMatchObject({ data: { task: { attendees } } });
});

test('of a longer task, too, whoever a mail was for is not forgotten for somebody new', () => {
  // Mara is not in everyone, so the waiting mail is the only place in the facts where her address
  // stands.
  const letter = mail('mara@a.test', 'Water', 'Tap water is fine.');
  const note = { action: 'create_workspace_file', input: { path: 'a.txt', content: 'Tap water is fine.' } };
  const steps = [note, letter].map(({ action, input }, at) => ({
    id: `step${at + 1}`,
    capability: action,
    input,
  }));
  const pendingTask = { action: 'task_plan', taskPlan: { steps } };
  const facts: JsonRecord = { message: 'also mail it to ben@a.test', everyone, actionCatalog, pendingTask };
  // The reply repeats the file step and swaps Mara for Ben in the mail. It does not say that she
  // is dropped on purpose, and that is what the objection is about.
  const reply = {
    steps: [note, mail('ben@a.test', 'Water', 'Tap water is fine.')],
    relationship: 'continue_pending',
  };
  expect(() => finish(reply, facts)).toThrow('What waits is for mara@a.test');
  // Searching the serialized result finds the recipient wherever it sits in the plan. Mara stays
  // first and Ben is added after her.
  expect(JSON.stringify(stoodBy(reply, facts))).toContain('mara@a.test, ben@a.test');
});

test('who is added to an invitation by name is asked for, and comes beside the others', () => {
  const { action, input } = meet('bob@a.test, eva@a.test', 11);
  // Plans one guest for an invitation that waits with the given attendees, and returns the merged
  // string. The facts hold no everyone, so a bare name has no listed address to match.
  const planned = (message: string, guest: string, attendees: string) => {
    const facts: JsonRecord = { message, actionCatalog, pendingTask: { action, ...input, attendees } };
    // The guest comes as a list while the waiting attendees are a string, so both forms have to be
    // merged.
    const steps = [{ action, input: { attendees: [guest] } }];
    const { data } = membersOf(finish({ steps, relationship: 'continue_pending' }, facts));
    return textOf(membersOf(membersOf(data).task).attendees);
  };
  const named = planned('Make it 11 and bring Tom in, too', 'Tom', 'bob@a.test, eva@a.test');
  expect(named).toBe('bob@a.test, eva@a.test, Tom');
  // The address takes the place of the bare name “Tom” and is not added as a fourth guest.
  expect(planned('tom@a.test', 'tom@a.test', named)).toBe('bob@a.test, eva@a.test, tom@a.test');

  const task = { ...input, attendees: named };
  // Runs the next stage on the merged task, the guide that reads the inputs of an invitation,
  // which has to cope with the name left among the addresses.
  const read = (said: JsonRecord, originalRequest = '', request = '') =>
    meetingGuides.extractCalendarInviteInputs.finish(said, { task, originalRequest, request }).result;
  const { startsAt } = input;
  // Three replies that bring no usable address: no attendees at all, the name again, and an
  // address that stands in neither request. The third must not be taken over just because the
  // model gave it.
  for (const said of [{ startsAt }, { startsAt, attendees: ['Tom'] }, { attendees: ['tom@made-up.test'] }]) {
    const asked = { message: 'What is the email address of Tom?', fields: ['attendees'] };
    expect(read({ startsAt, ...said })).toMatchObject({ clarification: asked });
    // With Tom unresolved no attendees may be handed on as partial input, or the list would look
    // settled. startsAt is spread in first because the third reply has none of its own.
    expect(read({ startsAt, ...said })).not.toHaveProperty('partialInputs.attendees');
  }
  // When the request itself drops Tom there is nothing left to ask, and the two addresses go
  // through.
  expect(read({ startsAt }, '', 'Without Tom then')).toMatchObject({
    inputs: { attendees: 'bob@a.test, eva@a.test' },
  });
  // This address is accepted because it stands in the original request. It replaces the name,
  // although it begins with “thomas” and not “tom”.
  expect(read({ startsAt, attendees: ['thomas@a.test'] }, 'Tom has thomas@a.test')).toMatchObject({
    inputs: { attendees: 'bob@a.test, eva@a.test, thomas@a.test' },
  });
});

// Two separate mails wait as a batch and one mail for Tom alone is planned. Without a text of its
// own the mail is shared with Bob and Eva; with its own text about the car, or after “instead”, it
// is for Tom only.
test.each([
  ['On Sunday, and also to tom@a.test', '', 'bob@a.test, eva@a.test, tom@a.test'],
  ['Also tell tom@a.test that his car is ready', 'Your car is ready.', 'tom@a.test'],
  ['Also, send it to tom@a.test instead', '', 'tom@a.test'],
])('"%s", planned for Tom alone with the text "%s", is for %s', (message, body, recipient) => {
  const messages = ['bob@a.test', 'eva@a.test'].map((one) => mail(one, 'Ladder').input);
  const pendingTask = { action: 'send_email_batch', messages };
  const steps = [mail('tom@a.test', 'Ladder on Sunday', body)];
  const reply = { steps, relationship: 'continue_pending', isSettled: true };
  const facts = { message, everyone, actionCatalog, pendingTask };
  // In each row the outcome has a single recipient field, so where people are added the batch
  // turns into one mail to all three.
  expect(stoodBy(reply, facts)).toMatchObject({ data: { task: { recipient } } });
});

test.each([
  ['Tom should get it too', 'bob@a.test, tom@a.test'],
  ['Send it to Tom instead', 'tom@a.test'],
])('after "%s", the address that was asked for makes it a mail to %s', (text, recipient) => {
  // The current message is a bare address. Whether it adds to Bob or replaces him can only be
  // learned from the user's words before the assistant asked for it.
  const conversationMessages = [
    { role: 'user', text },
    { role: 'assistant', text: 'What is Tom’s email address?' },
  ];
  const pendingTask = { ...rent.input, action: 'send_email' };
  const facts = { message: 'tom@a.test', conversationMessages, actionCatalog, pendingTask };
  const steps = [{ action: 'send_email', input: { recipient: 'tom@a.test' } }];
  const reply = { steps, relationship: 'continue_pending' };
  expect(stoodBy(reply, facts)).toMatchObject({ data: { task: { recipient } } });
});

test('who is added to a mail, with its new subject, is told in a reply of their own', async () => {
  const relationship = 'continue_pending';
  // No single reply holds both changes: the first has the new subject alone, the later two the new
  // recipient alone.
  const replies = [
    { subject: 'Rent on Sunday' },
    { recipient: 'tom@a.test' },
    { recipient: 'tom@a.test' },
  ].map((input) => ({ steps: [{ action: 'send_email', input }], relationship }));
  const model = await startTestModel(...replies);
  const pendingTask = { ...rent.input, action: 'send_email' };
  const message = 'Subject Rent on Sunday please, and also to tom@a.test';
  const facts = { message, everyone, actionCatalog, pendingTask };
  const { signal } = new AbortController();
  const reply = await answerWithModel(model.settings)({ operation: 'planConversationTurn', facts, signal });
  // The subject from the first reply must survive the later ones that lack it, and Bob must stay
  // beside Tom.
  const task = { subject: 'Rent on Sunday', recipient: 'bob@a.test, tom@a.test' };
  expect(reply).toMatchObject({ result: { data: { task } } });
});

test('a yes to an invitation, with a mail to somebody else beside it, keeps its guests without a question', () => {
  const { action, input } = meet('eva@a.test, tom@a.test', 11);
  const message = 'yes send it, and mail bob@a.test that the rent is paid';
  const facts: JsonRecord = { message, everyone, actionCatalog, pendingTask: { action, ...input } };
  // The empty input means that the invitation is taken as it stands. Bob belongs to the mail
  // beside it and must not be read as a change of guests.
  const reply = { steps: [{ action, input: {} }, rent], relationship: 'continue_pending' };
  const task_plan = { steps: [{ capability: action, input: {} }, { input: rent.input }] };
  // finish is called directly here, so an objection about Eva or Tom would be thrown and fail the
  // test.
  expect(finish(reply, facts)).toMatchObject({ data: { relationship: 'continue_pending', task_plan } });
});

// In each row the model plans something other than what waits: other people, another time, another
// file, or one mail out of a batch. A plain yes agrees to what was shown, so none of it may get
// through.
test.each<[Step, Step]>([
  [meet('ada@a.test, eva@a.test', 12), meet('ada@a.test, bob@a.test', 11)],
  [mail('eva@a.test', 'Late', 'I come at 10.'), mail('bob@a.test', 'Late', 'I come at 9.')],
  [save('/x/b.txt', 'Milk'), save('a.txt', 'Eggs')],
  [{ action: 'send_email_batch', input: { messages: [late.input, keys.input] } }, late],
])('a plain yes to %j, planned as %j, changes nothing of it', ({ action, input }, step) => {
  const task = { action, ...input };
  const facts = { message: 'Yes, send it', everyone, actionCatalog, pendingTask: task };
  // The whole task of a plain yes: the action and no field to change. What waits keeps its own
  // values because nothing here overrides them.
  const agreed = { action, service: null, description: '' };
  // toMatchObject would let extra keys pass, and a changed recipient would be just such a key. The
  // strict comparison makes sure that the task holds these three members and nothing else.
  const isAsShown = (reply: object, told: JsonRecord) =>
    expect(membersOf(finish(reply, told)).data).toMatchObject({
      relationship: 'continue_pending',
      task: expect.toSatisfy((one) => isDeepStrictEqual(one, agreed)),
    });
  for (const relationship of ['continue_pending', 'new_task', undefined])
    isAsShown({ steps: [step], relationship }, facts);
  // Of several, the last one.
  const alsoWaiting = [{ action, ...step.input, waitingId: '1' }];
  // The older entry holds the very fields the model planned, so it is the better match. The yes
  // must still go to the newest, which was given the id 2.
  const both = { ...facts, pendingTask: { ...task, waitingId: '2', alsoWaiting } };
  isAsShown({ steps: [step] }, both);
  // Also as a step of a longer task, whose other steps go on with it.
  const steps = [step, rent].map((one, at) => ({
    id: `step${at}`,
    capability: one.action,
    input: one.input,
  }));
  // pendingStep carries the step as it was shown, while the plan has the model's version of it
  // under the same id. The yes has to hold for the shown one.
  const pendingTask = { action: 'task_plan', taskPlan: { steps }, pendingStep: { id: 'step0', task } };
  // The reply asks to drop the rest and has the rent mail in it, and still the result must be the
  // bare yes.
  isAsShown({ steps: [step, rent], drops_rest: true }, { ...facts, pendingTask });
});

// The planned step speaks only of entering the name. That the form is to be sent has to come from
// the waiting task, unless the message says not yet or the step is only a read.
test.each<[string, JsonRecord, object]>([
  ['My name is missing', {}, { goal: { effect: 'state_change' }, task: { sends: true } }],
  ['My name is missing, don’t send it yet', {}, { goal: { effect: 'state_change' }, task: { sends: false } }],
  ['What did I write there?', { changes: false }, { goal: { effect: 'read' } }],
])('"%s", said to a form that waits to be sent, is planned with %j as %j', (message, told, data) => {
  const { action, input } = onWeb('https://shop.example', 'Fill in the form and send it');
  const pendingTask = { action, ...input, sends: true };
  // told is spread last so that a row can mark the step as changing nothing; the other rows leave
  // changes out altogether.
  const steps = [{ ...onWeb('https://shop.example', 'Enter the name'), ...told }];
  const facts = { message, everyone, actionCatalog, pendingTask };
  expect(finish({ steps, relationship: 'continue_pending' }, facts)).toMatchObject({ data });
});

/**
 * Named so that a row can build its expected text from the very string that waits, which proves
 * that the old part is kept to the letter.
 */
const kettle = 'Put a blue kettle into the basket';
const plants = 'Add a task: water the plants';
const list = '- Milk\n- Bread';
const tips = 'Hi Bob,\n1. Water them.\n2. Cut them.';

// When a reply that holds only the addition is stood by, the old text comes first, then a line
// break, then the new part: “- Milk” and “- Bread” gain a third line “- Eggs”. “Bread, eggs, milk”
// already has all of it, so it is not joined to the old list.
test.each<[string, Step, Step, JsonRecord]>([
  [
    'Also add: feed the cat',
    inApp('Things', plants),
    inApp('Things', 'Add a task: feed the cat'),
    { description: `${plants}\nAdd a task: feed the cat` },
  ],
  [
    'and a red one, too',
    onWeb('https://shop.example', kettle),
    onWeb('https://shop.example', 'Put a red kettle into the basket'),
    { description: `${kettle}\nPut a red kettle into the basket` },
  ],
  ['Add eggs', save('/x/a.txt', list), save('a.txt', '- Eggs'), { content: `${list}\n- Eggs` }],
  [
    'add a third tip',
    mail('bob@a.test', 'Roses', tips),
    mail('bob@a.test', 'Roses', '3. Feed well.'),
    { body: `${tips}\n3. Feed well.` },
  ],
  // What has all of it, is worded anew or is for somebody else stands as it is.
  [
    'No, also tell tom@a.test that his car is ready',
    mail('bob@a.test', 'Roses', tips),
    mail('tom@a.test', 'Car', 'Your car is ready.'),
    { body: 'Your car is ready.' },
  ],
  ['Add eggs', save('/x/a.txt', list), save('a.txt', 'Bread, eggs, milk'), { content: 'Bread, eggs, milk' }],
  [
    'and make it shorter',
    mail('bob@a.test', 'Roses', tips),
    mail('bob@a.test', 'Roses', 'Water them, cut them.'),
    { body: 'Water them, cut them.' },
  ],
])('"%s" to %j, planned twice as %j, keeps what is not to go', (message, waiting, step, task) => {
  const { action, service, input } = waiting;
  const pendingTask = { action, service, ...input };
  const facts = { message, everyone, actionCatalog, mcpConnections, pendingTask };
  const reply = { steps: [{ ...step, changes: true }], relationship: 'continue_pending' };
  expect(stoodBy(reply, facts)).toMatchObject({ data: { task } });
});

// The model names Bob alone and stands by it, yet Eva may go only if the message says so. “Not
// one” and “instead” speak of the time and the day here and must not be taken as leaving her out.
test.each([
  ['No, make it 4 pm', 'bob@a.test, eva@a.test'],
  ['It is at half past one, not one', 'bob@a.test, eva@a.test'],
  ['On Monday instead', 'bob@a.test, eva@a.test'],
  ['Eva is ill', 'bob@a.test'],
  ['At 4 pm, without her', 'bob@a.test'],
])('"%s", planned twice for Bob alone, is for %s', (message, people) => {
  // Invitation and mail follow the same rule under different field names. The const assertion
  // keeps each pair a tuple, so name stays one of the two keys.
  for (const [step, name] of [
    [meet('bob@a.test', 11), 'attendees'],
    [rent, 'recipient'],
  ] as const) {
    // The computed key comes after the spread so that the pair of addresses overrides the single
    // one in the step.
    const pendingTask = { action: step.action, ...step.input, [name]: 'bob@a.test, eva@a.test' };
    const reply = { steps: [step], relationship: 'continue_pending' };
    const facts = { message, everyone, actionCatalog, pendingTask };
    expect(stoodBy(reply, facts)).toMatchObject({ data: { task: { [name]: people } } });
  }
});

// The correction is planned for Bob's mail only. Eva's mail has the same sentence about one
// o'clock in the first row and must follow it to two; in the second row it has no time and stays
// untouched.
test.each([
  ['Hi Eva, lunch is at 1.', 'Hi Eva, lunch is at 2.'],
  ['Bring wine.', 'Bring wine.'],
])('of separate mails, one that says "%s" goes on as "%s" when only the other is planned', (body, now) => {
  const to = (recipient: string, text: string) => ({ recipient, subject: 'Lunch', body: text });
  const messages = [to('bob@a.test', 'Hi Bob, lunch is at 1.'), to('eva@a.test', body)];
  const pendingTask = { action: 'send_email_batch', messages };
  const facts = { message: 'Lunch is at two, not one', everyone, actionCatalog, pendingTask };
  const changed = to('bob@a.test', 'Hi Bob, lunch is at 2.');
  // Both mails remain, in their order, and Eva keeps her own greeting: only the time is carried
  // over and not Bob's text.
  const task = { action: 'send_email_batch', messages: [changed, to('eva@a.test', now)] };
  // The model may plan the change as a single mail or as a batch of one. Either way the other mail
  // of the waiting batch must not be lost.
  for (const step of [
    { action: 'send_email', input: changed },
    { action: 'send_email_batch', input: { messages: [changed] } },
  ]) {
    const reply = { steps: [step], relationship: 'continue_pending' };
    expect(stoodBy(reply, facts)).toMatchObject({ data: { task } });
  }
});

test('who is left out of a correction is asked about, though the reply had another fault first', async () => {
  const steps = [mail('bob@a.test', 'Late', 'I come at 10.')];
  const relationship = 'continue_pending';
  const recipient = 'bob@a.test, eva@a.test';
  // “Ten” is spelled out here and not in the earlier replies, so the last check can tell that the
  // task comes from this one.
  const whole = { steps: [mail(recipient, 'Late', 'I come at ten.')], relationship };
  // The first reply lacks the relationship and the second supplies it but still leaves out Eva.
  // Dealing with the first fault must not use up the chance to ask about the second.
  const model = await startTestModel({ steps }, { steps, relationship }, whole);
  const pendingTask = { ...mail(recipient, 'Late').input, action: 'send_email' };
  const facts = { message: 'Say 10', everyone, actionCatalog, pendingTask };
  const { signal } = new AbortController();
  const operation = 'planConversationTurn';
  const reply = await answerWithModel(model.settings)({ operation, facts, signal });
  // Looks at the last message of the last request, which is what the model was told just before it
  // gave the whole reply.
  expect(model.asked.at(-1)?.messages.at(-1)?.content).toContain('What waits is for eva@a.test, too.');
  expect(reply).toMatchObject({ result: { data: { task: whole.steps[0]?.input } } });
});

test('the question tells two mails with one subject apart', () => {
  const task = { action: rehearsal.action, ...rehearsal.input };
  const facts: JsonRecord = { message: '7, not 6', everyone, actionCatalog, pendingTask: task };
  const steps = [mail('bob@a.test', 'Rehearsal', 'At 7.')];
  // The subject alone would read the same on both sides, so the text is added to it. toThrow looks
  // for a part of the message, which lets the expected string stop at “or”.
  expect(() => finish({ steps }, facts)).toThrow(
    'Does “Rehearsal: At 7.” (bob@a.test) take the place of “Rehearsal: Hi Bob, the rehearsal is at 6.” (bob@a.test), or',
  );
});

test('the question tells two issues with one description apart', () => {
  // Inside this test the name stands for a builder of issue fields and hides the waiting Jira step
  // declared above. The description is the same for both, so only the summary differs.
  const issue = (summary: string) => ({ project: 'WEB', summary, description: 'Steps: …' });
  const action = 'create_jira_issue';
  const pendingTask = { action, ...issue('Login fails') };
  const facts: JsonRecord = { message: 'And that logout fails', everyone, actionCatalog, pendingTask };
  // The summary comes before the description in the label, so the difference is seen first. An
  // issue has no recipient, and so no brackets follow.
  expect(() => finish({ steps: [{ action, input: issue('Logout fails') }] }, facts)).toThrow(
    'Does “Logout fails: Steps: …” take the place of “Login fails: Steps: …”, or',
  );
});
