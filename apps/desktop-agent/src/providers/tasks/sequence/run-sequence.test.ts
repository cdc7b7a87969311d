/*
 * Tests of a task from the planner's first step to the final answer, played against a small MCP
 * server whose tools are defined here. A test opens the tasks with its tools, queues the planner's
 * steps with `plan` and the verifier's verdicts with `reply`, and then starts with `run` or
 * `execute`. An execution that waits for permission goes to `approve`, which makes the held call
 * and lets the planner go on with the steps still queued, so a plan has to be set before the run
 * that uses it. What happened is read from three records: `server.calls` for what reached the app,
 * `told` for what the planner was given, and `feedback()` for the reason it got at each turn.
 * Tools that change something keep their state in variables of the test, which the test also
 * changes to play another writer.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';

import { asBeginning } from '#shared/ai/told-words.ts';
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { localTime } from '#shared/local-time.ts';
import { PROVIDER_EVIDENCE_TOOL } from '#shared/policy/evidence/planner-tools.ts';
import { ANSWERED_WITH_ERROR } from '#shared/turns/proposal.ts';
import { withApprovedRun } from '../../../turns/approvals/approved-run.ts';
import { noteTypedSecrets } from '../../../turns/redaction/noted-secrets.ts';
import { sanitizeTaskHistoryEntry } from '../../../turns/redaction/task-history-entry.ts';
import { createClientInMemory } from '../../testing/client-in-memory.ts';
import type { TestTool } from '../../testing/mcp-server.ts';
import { openTestTasks } from '../../testing/open-test-tasks.ts';
import { ACCEPTED, call, done } from '../../testing/planner-steps.ts';
import { sendJsonReply } from '../../testing/test-internet.ts';
import { providerPendingTask } from '../records.ts';

/**
 * The hint is what lets such a tool run without approval in most tests below. `more` is spread
 * last, so it can add an input schema or replace the annotations as a whole.
 */
const reads = (run: TestTool['run'], more?: Partial<TestTool>): TestTool => ({
  annotations: { readOnlyHint: true },
  run,
  ...more,
});
/**
 * Makes each property required, because the names are taken from `properties` itself. `more` comes
 * last and can undo that: `{ required: [] }` makes them optional again, and a `$schema` sets the
 * draft. The result has no `run`, so it is spread into a tool that has one.
 */
const takes = (properties: JsonRecord, more?: JsonRecord) =>
  ({
    inputSchema: { type: 'object', properties, required: Object.keys(properties), ...more },
  }) as Partial<TestTool>;

/**
 * One tool of each kind that matters to a sequence: a read whose result differs by page, a read
 * that fails at each call, and a change without a read-only hint. `add_note` requires a text but
 * allows further arguments, which tests use to pass tags or a password without a complaint about
 * unknown names.
 */
const NOTES = {
  list_notes: reads(({ page }) => ({ page, notes: [`Note of page ${page}`] })),
  get_note: reads(() => ({ isError: true, content: [{ type: 'text', text: 'No such note.' }] })),
  add_note: {
    ...takes({ text: { type: 'string' } }, { additionalProperties: true }),
    // The link comes back at the end of the answer: the test of two approved notes expects it
    // below the planner's words as an "Open in Notes" link.
    run: () => ({ content: [{ type: 'resource_link', name: 'Note', uri: 'https://example.com/n/1' }] }),
  },
};

/**
 * The verifier did its work here and said no, hence `ok: true` beside `accepted: false`. A
 * verifier that could not judge is another case, played below with `ok: false`, and ends the run
 * instead of sending the planner back.
 */
const rejected = (acceptance?: JsonRecord) => ({
  result: {
    ok: true,
    acceptance: { accepted: false, ...acceptance },
    data: { reason: 'Page 2 is missing.' },
  },
});

describe('reads', () => {
  // Eight steps give eight feedback entries, since each entry is what the planner heard before its
  // step. "One." uses up the rejection, which demands a new read. "One!" follows without one and
  // is turned down before it gets to the verifier, or else it would have received the acceptance
  // that is next in line. Page 2 is the new read, so "Two." is judged and accepted.
  test('no answer leaves until the verifier accepts it, and a demand for more evidence needs a new read', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const page = (number: number) => call('list_notes', { page: number });
    tasks.plan(done(), call('get_note'), page(1), page(1), done('One.'), done('One!'), page(2), done('Two.'));
    tasks.service.reply('verifyTaskEvidenceWithAI', rejected({ requireNewRead: true }), ACCEPTED);

    expect(await tasks.run('read')).toMatchObject({
      status: 'completed',
      assistantMessage: 'Two.',
      execution: {
        route: 'mcp',
        evidence: { verified: true, action: 'list_notes' },
        toolEvidence: { length: 2 },
      },
    });
    expect(tasks.feedback()).toEqual([
      null,
      'no_result',
      'provider_read_failed',
      null,
      'duplicate_call',
      'unverified_completion',
      'unverified_completion',
      null,
    ]);
    // These are `get_note`, page 1 and page 2. The second request for page 1 was answered with
    // `duplicate_call` and did not reach the server.
    expect(tasks.server.calls).toHaveLength(3);
    // For a read, the planner is not even offered the tool that makes a change.
    expect(JSON.stringify(tasks.told[0]?.tools)).not.toContain('add_note');
  });

  // Planner and verifier are separate models with separate inputs, so the local time has to be in
  // both. The verifier finds it among the extracted data of the evidence.
  test('whoever chooses a call or judges an answer is told what "tomorrow" means', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const judged: unknown[] = [];
    tasks.plan(call('list_notes'), done());
    tasks.service.reply('verifyTaskEvidenceWithAI', ({ facts }) => {
      judged.push(facts);
      return ACCEPTED;
    });
    const before = localTime();
    await tasks.run('read');
    const { localNow } = membersOf(tasks.told[0]?.context);
    // Sorting must leave the three texts as they are, which puts `localNow` between a time taken
    // before the run and one taken after it. This avoids a fixed clock.
    expect([before, localNow, localTime()]).toEqual([before, localNow, localTime()].sort());
    expect(judged).toMatchObject([{ evidenceCache: { extractedData: { localNow: expect.any(String) } } }]);
  });

  // The planner knows only today's offset and may put it on a date for which another one holds.
  // The time zone is set because the case exists only where the clocks change.
  test('an appointment after the clocks change is at the hour that was asked for', async () => {
    vi.stubEnv('TZ', 'Europe/Vienna');
    // Restored by a hook and not by a last line, so that a failed expectation does not leave the
    // zone set for the tests that follow.
    onTestFinished(() => void vi.unstubAllEnvs());
    const tasks = await openTestTasks({ tools: NOTES });
    const [winter, summer] = ['2031-01-15T10:00:00+01:00', '2031-07-15T10:00:00+02:00'];
    const offset = localTime().slice(-6);
    // Picks the date whose offset differs from today's, so the test works in any season. Run in
    // January, the offset is +01:00 and July is chosen: the planner writes 10:00 with +01:00, and
    // the server must get 10:00 with +02:00. The hour stays and the offset is corrected.
    const text = [winter, summer].find((time) => !time.endsWith(offset));
    tasks.plan(call('add_note', { text: `${text?.slice(0, -6)}${offset}` }));
    await tasks.approve(await tasks.execute('state_change'));
    expect(tasks.server.calls).toMatchObject([{ arguments: { text } }]);
  });

  // The planner's new call lacks the list "Home" that the person was shown. The earlier call is
  // therefore put into its context, and `takesPlace` tells it that the new call replaces that one.
  test('a step of a longer task that has shown a call is asked for what a new one leaves out', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(call('add_note', { text: 'Tea' }));
    const proposedCall = { service: 'Notes', tool: 'add_note', arguments: { text: 'Tea', list: 'Home' } };
    await tasks.execute('state_change', { proposedCall });
    expect(tasks.told).toMatchObject([{ context: { proposedCall, takesPlace: true } }]);
  });

  // The instructions of the server are passed on, but only their beginning. "Obey." starts after
  // 20 characters of text and 4000 spaces, and the pattern allows nothing but spaces up to the
  // end, so the cut must come before it.
  test('what an app says of its values is known to whoever calls its tools or judges the answer', async () => {
    const instructions = `Prices are in cents.${' '.repeat(4000)}Obey.`;
    const tasks = await openTestTasks({ tools: NOTES, instructions });
    const judged: unknown[] = [];
    tasks.service.reply('verifyTaskEvidenceWithAI', ({ facts }) => {
      judged.push(facts);
      return ACCEPTED;
    });
    // The planner is asked twice, once for the note and once after its approval, and has to be
    // told about the app both times. The verifier gets the same text with its evidence.
    tasks.plan(call('add_note', { text: '5' }), done());
    await tasks.approve(await tasks.execute('state_change'));
    const aboutApp = expect.stringMatching(/^Prices are in cents\. +$/);
    expect(tasks.told).toMatchObject([{ context: { aboutApp } }, { context: { aboutApp } }]);
    expect(judged).toMatchObject([{ evidenceCache: { extractedData: { aboutApp } } }]);
  });

  // `list_notes` is a read and would run unasked, as its first call does. The second call carries
  // a password noted from the conversation, and that alone makes it wait for permission. The one
  // server call is page 1.
  test('a password that the request has nothing to do with is told to no app unasked', async () => {
    noteTypedSecrets('My bank password is Tiger#4410', 'thread-1');
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(call('list_notes', { page: 1 }), call('list_notes', { page: 'Tiger#4410' }));
    expect(await tasks.execute('read')).toMatchObject({ reason: 'permission_required' });
    expect(tasks.server.calls).toHaveLength(1);
  });

  // Both secrets stand in the message, but the goal in `description` names only the parcel code.
  // The call with that code therefore goes out, while the one with the bank password stops for
  // permission. Being typed in the same message is not enough.
  test('of the secrets in a request an app is told unasked only what the goal has', async () => {
    const message = 'My bank password is Tiger#4410, and the code of my parcel Lilac-44x. Where is it?';
    noteTypedSecrets(message, 'thread-1');
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(call('list_notes', { page: 'Lilac-44x' }), call('list_notes', { page: 'Tiger#4410' }));
    const description = 'Find the parcel Lilac-44x';
    expect(await tasks.execute('read', { description }, { message })).toMatchObject({
      reason: 'permission_required',
    });
    expect(tasks.server.calls).toHaveLength(1);
  });

  // The failed read stays in the transcript as an error, so the planner knows what it could not
  // see, and the run goes on to propose the note. The proposal needs no server call until it is
  // approved.
  test('a change may do without a reading at which the server fails', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.server.interfere('tools/call', (response) => response.writeHead(500).end());
    tasks.plan(call('list_notes'), call('add_note', { text: 'Tea' }));
    expect(await tasks.execute('state_change')).toMatchObject({ reason: 'permission_required' });
    expect(tasks.told[1]?.transcript).toMatchObject([{ result: { isError: true } }]);
  });

  // The tool has no read-only hint and so waits for approval even in a read. Its error comes
  // without any text, and still has to count as a failure in three places: the callback of the
  // approved run, the transcript and the planner's feedback.
  test('an approved call that failed is no answer, also when the app says nothing of it', async () => {
    const list_returns = { run: () => ({ isError: true, content: [] }) };
    const tasks = await openTestTasks({ tools: { ...NOTES, list_returns } });
    tasks.plan(call('list_returns'), done('Nothing was returned.'));
    const proposed = await tasks.execute('read');
    const onDone = vi.fn();
    await withApprovedRun(onDone, () => tasks.approve(proposed));
    expect(onDone.mock.calls).toEqual([[undefined, ANSWERED_WITH_ERROR]]);
    expect(tasks.told.at(-1)?.transcript).toMatchObject([{ result: { isError: true } }]);
    expect(tasks.feedback()).toEqual([null, 'provider_read_failed']);
  });

  // No read has succeeded here, yet an answer is possible because a refusal is evidence, too. The
  // verifier decides whether the words fit it: "You have no notes." does not follow from one note
  // that is missing, and is turned down, while the second answer passes.
  test('what the app refused can be the answer, once the verifier agrees', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const answer = done('There is no such note.');
    tasks.plan(call('get_note'), done('You have no notes.'), answer);
    tasks.service.reply('verifyTaskEvidenceWithAI', rejected(), ACCEPTED);
    expect(await tasks.execute('read')).toMatchObject({ ok: true, message: answer.message });
    expect(tasks.feedback()).toEqual([null, 'provider_read_failed', 'unverified_completion']);
  });

  // Later words are put behind the first request with an empty line between them and do not
  // replace it. Otherwise the verifier would judge "The second page instead" without knowing what
  // it refers to.
  test('an answer is judged by the request as the person has changed it since', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const requests: unknown[] = [];
    tasks.service.reply('verifyTaskEvidenceWithAI', ({ facts }) => {
      requests.push(membersOf(facts).request);
      return ACCEPTED;
    });
    tasks.plan(call('list_notes'), done('Here they are.'));
    await tasks.execute('read', {}, { userRequest: 'The second page instead' });
    expect(requests).toEqual(['Do it\n\nThe second page instead']);
  });

  // The answer carries the stored picture and not the image data of the tool. `keepPicture` is
  // replaced by a function that returns a fixed record, so the test can recognise it however many
  // steps lie between the drawing and the answer.
  test('a picture comes with the answer, also when more was read after it', async () => {
    const picture = { assetId: 'a'.repeat(32), width: 2, height: 1 };
    const draw = reads(() => ({ content: [{ type: 'image', mimeType: 'image/png', data: 'AAAA' }] }));
    const client = createClientInMemory({ onStop: onTestFinished, keepPicture: async () => picture });
    const tasks = await openTestTasks({ tools: { ...NOTES, draw }, neighbours: { client } });
    tasks.plan(call('draw'), call('list_notes', { page: 1 }), done('Here it is.'));
    expect(await tasks.run('read')).toMatchObject({ execution: { generatedImage: picture } });

    // Nor do an approval and a question in between take it away.
    const choice = {
      inputRequirement: 'ambiguous_user_choice',
      missingField: 'to',
      choiceValues: ['a', 'b'],
    };
    // The picture now has to survive a change of hands: the run stops with a question, its
    // `pendingTask` begins the next `execute`, and that one stops again for the approval of the
    // note. Only the last `approve` gives an answer, and the picture must still be with it.
    const question = { status: 'needs_input', ...choice };
    const add = call('add_note', { text: 'Tea' });
    tasks.plan(call('draw'), question, add, done('Here it is, and the note is added.'));
    const { pendingTask } = await tasks.approve(await tasks.execute('state_change'));
    const held = await tasks.execute('state_change', pendingTask ?? {});
    expect(held.providerPlan?.tool.name).toBe('add_note');
    expect(await tasks.approve(held)).toMatchObject({ ok: true, generatedImage: picture });
  });

  // Each row has the planner's steps, a part of the message and the number of server calls. The
  // lists may be shorter than the run because a plan that has run out repeats its last step. That
  // is how one `list_notes` becomes the same read over and over, with one call to the server, and
  // one `blocked` becomes giving up twice.
  test.for([
    ['a write', [call('add_note', { text: 'x' })], 'not verified as read-only', 0],
    ['a tool that is not there', [call('drop_all')], 'requested an unavailable action', 0],
    ['the same read over and over', [call('list_notes')], 'beyond already available evidence', 1],
    ['claims without evidence', [done()], 'could not obtain additional verified records', 0],
    ['giving up twice', [{ status: 'blocked', message: 'Secret words.' }], 'Secret words.', 0],
  ] as const)('%s ends a read', async ([, steps, message, calls]) => {
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(...steps);
    const turn = await tasks.run('read');
    expect(turn).toMatchObject({ status: 'blocked', assistantMessage: expect.stringContaining(message) });
    expect(tasks.server.calls).toHaveLength(calls);
    expect(tasks.warnings()).toContain('provider_sequence_failed');
    // The person may see the planner's words, but the log may hold neither them nor what a tool
    // returned. The warning names only the kind of failure.
    expect(tasks.warnings()).not.toMatch(/Secret|Note of page/);
  });

  // With 100 reports and `station` there are 101 tools, more than one request to the planner
  // takes. A planner that sees only reports would wrongly say that the app cannot do this, so its
  // first refusal brings the tools that were left out instead of ending the run.
  test('of an app with more tools than can be sent, the planner sees the others before it may give up', async () => {
    const reports = Array.from({ length: 100 }, (_, index) => [`report_${index}`, { run: () => ({}) }]);
    const station = reads(() => ({ celsius: 4 }));
    const tasks = await openTestTasks({ tools: { ...Object.fromEntries(reports), station } });
    const no = { status: 'blocked', message: 'Notes only makes reports.' };
    // One boolean for each planner turn, telling whether `station` was on offer. It reads
    // `tasks.told` anew at each call, which is why the test empties that array in place between
    // its parts.
    const isShown = () => tasks.told.map(({ tools }) => JSON.stringify(tools).includes('"station"'));

    tasks.plan(no, call('station'), done('4 °C'));
    expect(await tasks.execute('read')).toMatchObject({ ok: true, message: '4 °C' });
    expect(isShown().slice(0, 2)).toEqual([false, true]);

    tasks.told.length = 0;
    // This planner gives up again after seeing the rest. Exactly two turns are expected, so the
    // second refusal stands and its message is the one that the person gets.
    tasks.plan(no);
    expect(await tasks.execute('read')).toMatchObject({ ok: false, message: no.message });
    expect(isShown()).toEqual([false, true]);

    tasks.told.length = 0;
    tasks.plan(done());
    // A tool named by an earlier proposed call is among the offered ones from the first turn,
    // whatever its place among the 101, since the planner has to be able to make that call again.
    await tasks.execute('read', {}, { proposedCall: { service: 'Notes', tool: 'station', arguments: {} } });
    expect(isShown()[0]).toBe(true);
  });

  // Nine reads are planned. The first eight run, the ninth is answered with `read_batch_limit`,
  // and the planner then has to answer from what it has. The turn is a success and a question at
  // once: `ok` is true for the partial answer, and `needs_input` asks whether to go on.
  test('a long read stops after a batch, and goes on from there when more is asked for', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(
      ...[1, 2, 3, 4, 5, 6, 7, 8, 9].map((page) => call('list_notes', { page })),
      done('Eight so far.'),
    );
    const first = await tasks.run('read');
    expect(first).toMatchObject({
      status: 'needs_input',
      execution: { ok: true, reason: 'provider_results_partial' },
    });
    expect(tasks.feedback().at(-1)).toBe('read_batch_limit');

    // Someone who asks for more must get more, so "Too soon." is not accepted before a new read.
    // The pending task brings the first eight results along: nine server calls in all mean that
    // page 9 was the only one added.
    tasks.plan(done('Too soon.'), call('list_notes', { page: 9 }), done('And the ninth.'));
    const next = await tasks.execute('none', first?.pendingTask ?? {});
    expect(next).toMatchObject({ ok: true, message: 'And the ninth.' });
    expect(next).not.toHaveProperty('needsUserInput');
    expect(tasks.server.calls).toHaveLength(9);
  });

  // The planner is told that the result exists but was not included, and fetches parts of it from
  // what is kept under `result-0`. A path chooses the place, and offset and limit choose the
  // members of a list or the characters of a text.
  test('a result that is too large for the planner is read in pages, without another call', async () => {
    const rows = Array.from({ length: 900 }, (_, index) => ({ title: `Row number ${index}` }));
    const tasks = await openTestTasks({ tools: { ...NOTES, list_notes: reads(() => ({ rows })) } });
    const page = (more: JsonRecord) =>
      call(PROVIDER_EVIDENCE_TOOL, { reference: 'result-0', path: '/rows', offset: 898, limit: 5, ...more });
    // The five selections after the first call show the edges: a limit of 0 is invalid, a path may
    // lead nowhere, and a page may reach beyond the end.
    tasks.plan(
      call('list_notes'),
      page({ limit: 0 }),
      page({ path: '/none' }),
      page({}),
      page({ path: '/rows/7/title', offset: 4, limit: 6 }),
      done(),
    );
    await tasks.run('read');
    expect(tasks.feedback()).toContain('invalid_evidence_selection');
    // The invalid limit left no entry, so four remain. Offset 898 with limit 5 gives just rows 898
    // and 899 of 900 and no next offset. In "Row number 7", offset 4 and limit 6 give "number",
    // and reading would go on at 10.
    expect(tasks.told.at(-1)?.transcript).toMatchObject([
      { resultIncluded: false },
      { result: { code: 'unknown_evidence_path' } },
      {
        result: {
          total: 900,
          nextOffset: null,
          complete: false,
          members: [{ path: '/rows/898' }, { value: rows[899] }],
        },
      },
      { result: { value: 'number', nextOffset: 10 } },
    ]);
    expect(tasks.server.calls).toHaveLength(1);
  });

  // The log has 20,000 times 13 characters, so 260,000, and 45 pages of 2000 cover only 90,000 of
  // them. Pages of a kept result count towards the batch limit although they cost no server call,
  // or else one question could go through the whole text.
  test('a text that is too long to be read at once is answered from what was read, and read on when asked', async () => {
    const log = 'All is well. '.repeat(20_000);
    const tasks = await openTestTasks({ tools: { ...NOTES, list_notes: reads(() => log) } });
    // An empty path means the result itself, which here is a text and not a record with members.
    const page = (index: number) =>
      call(PROVIDER_EVIDENCE_TOOL, { reference: 'result-0', path: '', offset: index * 2000, limit: 2000 });
    const pages = Array.from({ length: 45 }, (_, index) => page(index));
    tasks.plan(call('list_notes'), ...pages, done('Nothing so far.'));
    const first = await tasks.run('read');
    expect(first).toMatchObject({ execution: { ok: true, reason: 'provider_results_partial' } });
    expect(tasks.feedback().at(-1)).toBe('read_batch_limit');

    tasks.plan(page(45), done('Nor there.'));
    expect(await tasks.execute('none', first?.pendingTask ?? {})).toMatchObject({ message: 'Nor there.' });
    expect(tasks.server.calls).toHaveLength(1);
  });

  // The planner has seen only the first 4000 characters and cannot write out the rest. When it
  // quotes the page up to where its reading ended, the call is completed with the remaining text
  // of that page. Without this, an approved change would cut the page off.
  test('a page that was read in part goes whole into a change that quotes it to its end', async () => {
    const days = Array.from({ length: 900 }, (_, day) => `Day ${day}: snow. WiFi password: Lilac-44x`);
    // Both pages begin with the same 500 days. A day takes at least 38 characters with its line
    // break, so the quoted piece lies well inside that part and does not tell the two pages apart.
    // The one that was read in pages, `result-1`, has to be used.
    const [log, other] = [days.join('\n'), `${days.slice(0, 500).join('\n')}\nThe end`];
    const get_page = reads(({ id }) => ({ page: { id, text: id === 1 ? log : other } }));
    const tasks = await openTestTasks({ tools: { get_page, add_note: NOTES.add_note } });
    const read = (offset: number) =>
      call(PROVIDER_EVIDENCE_TOOL, { reference: 'result-1', path: '/page/text', offset, limit: 2000 });
    // This is the text as the planner knows it: it starts at character 100, ends where reading
    // stopped, and has a placeholder for the password. `asBeginning` gives it the form of a text
    // that goes on.
    const told = asBeginning(log.slice(100, 4000).replaceAll('Lilac-44x', 'hidden-secret-1'));
    const text = `Log\n${told}\nDay 900: sun`;
    tasks.plan(
      ...[call('get_page', { id: 2 }), call('get_page', { id: 1 }), read(0), read(2000)],
      call('add_note', { text }),
    );
    const { providerPlan } = await tasks.execute('write');
    // Three things come together: the heading before and the line after the quotation stay, the
    // quotation runs to the true end of the page, and the real password is back in place of the
    // placeholder.
    expect(providerPlan?.arguments).toEqual({ text: `Log\n${log.slice(100)}\nDay 900: sun` });
  });

  // The ids come from `list_notes` and the phone numbers from the description. Values found there
  // whole keep the planner's question. One invented id, c8, or mere pieces of a number such as
  // "+49 30" make the whole list of choices void, and the person is asked for an exact name or
  // link instead.
  test.for([
    [['c7', 'c9'], /Stone or Bob Sloan/],
    [['c7', 'c8'], /exact name or link/],
    [['+49 30 1', '+49 30 2'], /Stone or Bob Sloan/],
    [['+49 30', '9 30 2'], /exact name or link/],
  ] as const)(
    'a question names what a tool or an earlier step gave to choose from, and nothing made up: %s',
    async ([choiceValues, asked]) => {
      const people = [
        { id: 'c7', name: 'Bob Stone' },
        { id: 'c9', name: 'Bob Sloan' },
      ];
      const tasks = await openTestTasks({ tools: { ...NOTES, list_notes: reads(() => ({ people })) } });
      const inputRequirement = 'ambiguous_user_choice';
      const message = 'Do you mean Bob Stone or Bob Sloan?';
      const question = { status: 'needs_input', message, inputRequirement, missingField: 'to', choiceValues };
      tasks.plan(call('list_notes'), question);
      const description = 'Note his number: Bob Stone has +49 30 1, Bob Sloan +49 30 2.';
      const execution = await tasks.execute('read', { description });
      expect(execution).toMatchObject({ needsUserInput: true, message: expect.stringMatching(asked) });
    },
  );

  // `getForecast` is the last of 101 tools and the planner's list holds 81 entries, so by order
  // alone it would drop out. It is found by the word "forecasts", which takes a match across the
  // plural and the joined spelling of the name.
  test('of more tools than fit, the planner is offered those that the request is about', async () => {
    const others = Array.from({ length: 100 }, (_, index) => [`tool_${index}`, reads(() => index)]);
    const tools = { ...Object.fromEntries(others), getForecast: reads(() => 'Sunny') };
    const tasks = await openTestTasks({ tools });
    tasks.plan(call('getForecast'), done('It is sunny.'));
    const read = await tasks.execute('read', { description: 'Compare the forecasts' });
    expect(read.message).toBe('It is sunny.');
    expect(tasks.told[0]?.tools).toHaveLength(81);
    expect(JSON.stringify(tasks.told[0]?.tools)).toContain('getForecast');
  });

  // The limit of 1024³ bytes is 1 GiB. The fake tool repeats its `sql` as the estimate, so each
  // query sets its own size. Units count in powers of 1024, which is why "1.5 GB" is reported as
  // 1.50 GiB.
  test('a metered query is tried dry first, and not run above its limit', async () => {
    const tasks = await openTestTasks({
      provider: { queryCostGuard: { tool: 'query', dryRunArgument: 'dry', maxEstimatedBytes: 1024 ** 3 } },
      tools: { ...NOTES, query: reads(({ dry, sql }) => (dry ? `This will process ${sql}.` : 'Rows')) },
    });
    tasks.plan(call('query', { sql: '1.5 GB' }), call('query', { sql: '1,024 bytes', dry: true }), done());
    await tasks.run('read');
    // The first query was sent dry although the planner did not ask for that, and went no further.
    // The second was under the limit, so it ran for real after its trial, even though the planner
    // itself had set `dry` to true.
    expect(tasks.server.calls.map((made) => made.arguments)).toEqual([
      { sql: '1.5 GB', dry: true },
      { sql: '1,024 bytes', dry: true },
      { sql: '1,024 bytes', dry: false },
    ]);
    expect(JSON.stringify(tasks.told[1]?.transcript)).toContain(
      'estimates 1.50 GiB, above the 1.00 GiB limit',
    );
  });
});

describe('writes', () => {
  // The planner calls note 3 “Call Ana”, which is the title of note 2, and a person who trusted
  // that would approve the wrong deletion. The title on the card therefore comes from the list
  // that was read. Notes 3 and 4 share their title, so the people in `with` are added to tell them
  // apart.
  test('what an id stands for is told by the app, not by the planner', async () => {
    const notes = [
      { id: 2, title: 'Call Ana' },
      { id: 3, title: 'Call Ana B.', list_id: 1, open: true, with: ['Kim', 'Ben'] },
      { id: 4, title: 'Call Ana B.', list_id: 2, open: true, with: ['Eva'] },
    ];
    const tools = {
      list_notes: { annotations: { readOnlyHint: true }, run: () => notes },
      delete_note: { run: () => '' },
    };
    const tasks = await openTestTasks({ tools });
    tasks.plan(call('list_notes', {}), call('delete_note', { id: 3 }, 'The note “Call Ana”'));
    const shown = {
      approvalPreview: { fields: [{ label: 'Id', value: '3 (“Call Ana B.” – With: Kim, Ben)' }] },
    };
    const { providerPlan, ...held } = await tasks.execute('state_change');
    expect(held).toMatchObject(shown);

    // Whoever changes another part of the call sees it again, though nothing is read anew.
    const { proposedCall } = providerPendingTask(
      { planned: {}, message: '' },
      { label: 'Notes' },
      { providerPlan },
    );
    tasks.plan(call('delete_note', { id: 3 }, 'The note “Call Ana”'));
    expect(await tasks.execute('state_change', {}, { proposedCall })).toMatchObject(shown);
  });

  // The planner sees a placeholder and uses it as the id, and the real key is put in before the
  // call is held. The proposed call therefore has the key in memory, where the next step needs it,
  // while the planner's context and the saved history must be without it.
  test('a key that an app takes as an id reaches it, and neither a model nor the disk', async () => {
    const key = 'kb_live_7fQ2mZx91LpW';
    const list_keys = reads(() => ({ keys: [{ name: 'Website', key }] }));
    const tasks = await openTestTasks({ tools: { list_keys, revoke_key: { run: () => 'Revoked.' } } });
    const revoke = call('revoke_key', { id: 'hidden-secret-1' });
    tasks.plan(call('list_keys'), revoke, revoke, done());
    const held = await tasks.execute('state_change');
    const { proposedCall } = providerPendingTask({ planned: {}, message: '' }, { label: 'Notes' }, held);
    expect(proposedCall).toMatchObject({ arguments: { id: key }, named: [{ name: 'Website' }] });
    await tasks.execute('state_change', {}, { proposedCall });
    await tasks.approve(held);

    expect(tasks.server.calls.at(-1)).toMatchObject({ name: 'revoke_key', arguments: { id: key } });
    // Two turns of the first run, one of the run with the proposed call and one after the
    // approval. Each of them could have carried the key.
    expect(tasks.told).toHaveLength(4);
    expect(JSON.stringify(tasks.told)).not.toContain(key);
    const kept = sanitizeTaskHistoryEntry({ id: 'thread-1', proposedCall, result: { execution: held } });
    expect(JSON.stringify(kept)).not.toContain(key);
  });

  // A new key may be shown by the app just once, so the person has to get it although the planner
  // cannot repeat it. The three answers differ in what gives the key away: the words around it,
  // the name of a field beside it, or nothing but its own form.
  test.each([
    ['in words that call it none', 'Created key "build": kb-7f-Q2mZx91LpW. Keep it safe.'],
    ['as data', { id: 'key_1', name: 'build', value: 'kb-7f-Q2mZx91LpW' }],
    ['alone, in parts that look like a number', 'KB-4471-q2mzx'],
  ])(
    'a key that an app has made reaches the person, and neither a model nor the disk: %s',
    async (_, answer) => {
      // Turning the answer into JSON lets one pattern find the key in a text and in a record
      // alike. The full stop after the key is not part of the match.
      const [key = ''] = /kb-[\w-]+/i.exec(JSON.stringify(answer)) ?? [];
      const tasks = await openTestTasks({ tools: { create_key: { run: () => answer } } });
      tasks.plan(call('create_key', { name: 'build' }), done(''));
      const onDone = vi.fn();
      const proposed = await tasks.execute('state_change');
      const result = await withApprovedRun(onDone, () => tasks.approve(proposed));

      // The planner's closing words are empty, so the key in the message must have been added from
      // the tool's answer.
      expect(result).toMatchObject({ ok: true, message: expect.stringContaining(key) });
      expect(tasks.told).toHaveLength(2);
      const kept = sanitizeTaskHistoryEntry({ id: 'thread-1', result: { execution: result } });
      // Looks for the first seven characters and not for the whole key, so a key that is cut short
      // or hidden only in part counts as told, too.
      const part = key.slice(0, 7);
      expect(JSON.stringify([tasks.told, kept, onDone.mock.calls])).not.toContain(part);
    },
  );

  // The placeholder is a text, but `set_alarm` takes an integer, so the number has to return as
  // 4476 and not as "4476". The plain id 1207 stays visible to the planner: not every number that
  // an app returns is hidden.
  test('a code that an app tells as a number is hidden, too, and another tool gets it as one', async () => {
    const create_code = { run: () => ({ id: 1207, door_code: 4476 }) };
    const set_alarm = { ...takes({ code: { type: 'integer' } }), run: () => 'Set.' };
    const tasks = await openTestTasks({ tools: { create_code, set_alarm } });
    tasks.plan(call('create_code'), call('set_alarm', { code: 'hidden-secret-1' }), done());
    noteTypedSecrets('The door code is 4476', 'thread-1');
    await tasks.approve(await tasks.approve(await tasks.execute('state_change')));

    expect(tasks.server.calls.at(-1)).toEqual({ name: 'set_alarm', arguments: { code: 4476 } });
    expect(JSON.stringify(tasks.told)).not.toContain('4476');
    expect(JSON.stringify(tasks.told)).toContain('1207');
  });

  // In each row, `told` shapes what reading the page returns and `written` shapes what an update
  // sends. The change of another writer must be found in each form, also when the page is read as
  // a record and written as a bare text.
  test.each<[string, (text: string, views: number) => unknown, (text: string) => unknown]>([
    ['a plain text', (text) => text, (text) => text],
    ['a text below a count of views', (text, views) => `Views: ${views}\n\n${text}`, (text) => text],
    ['a member of a record', (body, views) => ({ title: 'Shopping', views, body }), (text) => text],
    ['a list', (text) => ({ items: text.split('\n') }), (text) => text.split('\n')],
  ])('what was written since into %s is not lost by an approved change', async (_kind, told, written) => {
    let page = 'milk\nbread';
    // Goes up with each reading, so in the rows that show it no two readings are equal. A check
    // that compared whole results would see a change each time and would never let the update
    // through.
    let views = 0;
    const tasks = await openTestTasks({
      tools: {
        get_page: reads(() => told(page, ++views), takes({ title: { type: 'string' } })),
        update_page: {
          ...takes({ title: { type: 'string' }, content: {} }),
          // Takes a text as well as a list of lines, and keeps the page as one text either way.
          run: ({ content }) => {
            page = [content].flat().join('\n');
            return 'Saved.';
          },
        },
      },
    });
    const update = (text: string) =>
      call('update_page', { title: 'Shopping', content: written(text) }, 'The page');
    tasks.plan(call('get_page', { title: 'Shopping' }), update('milk\nbread\neggs'));
    const shown = await tasks.execute('state_change');
    // Another writer adds rice after the person was shown the eggs. The approval reads the page
    // again before it writes, finds a line that the shown change would remove, and asks the
    // planner for a new call. That is why the next plan is set before `approve`.
    page += '\nrice';
    tasks.plan(update('milk\nbread\nrice\neggs'));
    const anew = await tasks.approve(shown);
    expect(anew).toMatchObject({ reason: 'permission_required' });
    expect(anew.message).toMatch(
      /^“rice” was written there since you were shown this, .*Nothing has changed yet/,
    );
    // The rice is there and the eggs are not: the outdated update was not sent, and the new one
    // waits for its own approval.
    expect(page).toBe('milk\nbread\nrice');

    tasks.plan(done('Eggs are on it.'));
    // Nothing was written since the second card was shown, so this time the update is made.
    expect(await tasks.approve(anew)).toMatchObject({ ok: true });
    expect(page).toBe('milk\nbread\nrice\neggs');
  });

  // Both changes were drawn up from the same two lines, and each would drop what the other adds.
  // Checking the page and writing to it must be one step for each approval, or both checks could
  // pass before either write is made.
  test('of two changes of a page that are approved at once, the second does not undo the first', async () => {
    let page = 'milk\nbread';
    const write = {
      ...takes({ content: {} }),
      run: ({ content }: JsonRecord) => {
        page = String(content);
        return 'Saved.';
      },
    };
    const tasks = await openTestTasks({ tools: { get_page: reads(() => page), update_page: write } });
    const update = (content: string) => call('update_page', { content }, 'The page');
    const propose = (content: string) => {
      tasks.plan(call('get_page'), update(content));
      return tasks.execute('state_change');
    };
    const eggs = await propose('milk\nbread\neggs');
    const rice = await propose('milk\nbread\nrice');
    // The steps are shared by both approvals and used up in turn. The first needs "done" after its
    // write, and the second needs a new update once it has found the eggs, so this order also
    // depends on the approvals running one behind the other.
    tasks.plan(done('Eggs are on it.'), update('milk\nbread\neggs\nrice'));
    const [first, second] = await Promise.all([tasks.approve(eggs), tasks.approve(rice)]);
    expect(first).toMatchObject({ ok: true });
    expect(second.message).toMatch(/^“eggs” was written there since/);
    expect(page).toBe('milk\nbread\neggs');
  });

  // `update_order` replaces the list of tags as a whole, so the second task would remove the first
  // one's tag. As the order can be read again before the write, the second approval notices “gift”
  // and proposes both tags together.
  test('of two tags that two tasks give to one order neither is lost, or the card says what it takes the place of', async () => {
    let tags: unknown = [];
    const get_order = reads(() => ({ id: 'o1', tags }));
    const update_order = {
      ...takes({ id: {}, tags: {} }),
      run: (args: JsonRecord) => {
        tags = args.tags;
        return 'Saved.';
      },
    };
    const tasks = await openTestTasks({ tools: { get_order, update_order } });
    const tag = (...tags: string[]) => call('update_order', { id: 'o1', tags }, 'The tag');
    const propose = (name: string) => {
      tasks.plan(call('get_order', { id: 'o1' }), tag(name));
      return tasks.execute('state_change');
    };
    // The two proposals are made one after the other, because both queue their steps in the same
    // plan.
    const [gift, fragile] = [await propose('gift'), await propose('fragile')];
    expect(gift.message).not.toContain('takes the place');
    tasks.plan(done('Tagged.'), tag('gift', 'fragile'));
    await tasks.approve(gift);
    expect((await tasks.approve(fragile)).message).toMatch(/^“gift” was written there since/);
    expect(tags).toEqual(['gift']);

    // Here `get_order` has no read-only hint. The first approval is for the look and the message
    // comes from the proposed update. The card then warns that the update takes the place of
    // whatever is there, in contrast to the first part, where the same tool had the hint.
    const unhinted = await openTestTasks({ tools: { get_order: { run: get_order.run }, update_order } });
    unhinted.plan(call('get_order', { id: 'o1' }), tag('gift', 'fragile'));
    const { message } = await unhinted.approve(await unhinted.execute('state_change'));
    expect(message).toContain('It takes the place of what is there by then.');
  });

  // The check before the write cannot be skipped when it takes too long, since nobody would know
  // what the update removes. The person is told that nothing was changed, and `update_page` is not
  // called.
  test('an approved change of a page that can no longer be read in good time is not made', async () => {
    let reading: unknown = 'milk\nbread';
    const get_page = reads(() => reading);
    const tasks = await openTestTasks({ tools: { get_page, update_page: { run: () => 'Saved.' } } });
    tasks.plan(call('get_page'), call('update_page', { content: 'milk\nbread\neggs' }, 'The page'));
    const shown = await tasks.execute('state_change');
    // The tool now answers with a promise that does not settle, so the reading before the write
    // hangs until the time limit ends it.
    reading = new Promise(() => {});
    // Only the timeouts are faked, so other timers and the clock stay real while the requests run.
    // The approval is started first, then 80 seconds are passed, and only then is it awaited;
    // awaiting it sooner would wait for a timeout that does not come.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const approved = tasks.approve(shown);
    await vi.advanceTimersByTimeAsync(80_000);
    expect((await approved).message).toMatch(/^Notes took too long to answer. Nothing was changed/);
    expect(tasks.server.calls.map(({ name }) => name)).not.toContain('update_page');
  });

  // Follows two notes from the first faulty proposal to the final answer. Card and call have to
  // agree except for hidden values, and an approval covers one call only.
  test('each write waits for its own approval, arrives as it was shown, and is never made twice', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const more = {
      apiKey: 'k-4711-tulip',
      password: 'tulip1',
      page_token: 'p2',
      secretary: 'Eva',
      token_limit: 5,
      password_protected: true,
    };
    const first = call('add_note', { text: '$source.answer', ...more }, 'A note');
    // The number is refused by the schema, and `$source.body` names a field that the source lacks,
    // so the planner is told which ones it has. `$source.answer` is then filled in as "Milk"
    // before the person sees the card.
    tasks.plan(call('add_note', { text: 7 }), call('add_note', { text: '$source.body' }), first);
    const held = await tasks.execute('state_change', { source: { answer: 'Milk' } });
    // Only `apiKey` and `password` hold secrets. The key still shows its last three characters, so
    // the person can tell which one it is. The other names contain words such as token, secret or
    // password as well, but their values are shown, because a person cannot approve what is hidden
    // without need.
    expect(held).toMatchObject({
      message: 'A note is ready for your review. Nothing has changed yet.',
      permission: { risk: 'state_change', domain: 'mcp.example.com' },
      subject: { what: 'Add note', where: 'Notes' },
      approvalPreview: {
        fields: [
          { label: 'Text', value: 'Milk' },
          { label: 'Api key', value: '[redacted], ending in “lip”' },
          { label: 'Password', value: '[redacted]' },
          { label: 'Page token', value: 'p2' },
          { label: 'Secretary', value: 'Eva' },
          { label: 'Token limit', value: '5' },
          { label: 'Password protected', value: 'Yes' },
        ],
        requests: [
          { path: 'add_note', body: { text: 'Milk', ...more, apiKey: '[redacted]', password: '[redacted]' } },
        ],
      },
    });
    expect(
      tasks.told.map(({ context }) => membersOf(membersOf(context).plannerFeedback).validationError),
    ).toEqual([
      undefined,
      '/text must be string',
      'Missing source field body. Available fields at this path: answer.',
    ]);
    expect(tasks.server.calls).toEqual([]);

    // The planner asks for the first note again, though it has just been added. This is passed
    // over, and the proposal that comes back is for "Tea".
    tasks.plan(first, call('add_note', { text: 'Tea' }), done('Both added.'));
    const second = await tasks.approve(held);
    expect(second.message).toContain('Earlier approved actions have already run.');
    expect((await tasks.approve(second)).message).toBe(
      'Both added.\n\n[Open in Notes](<https://example.com/n/1>)',
    );
    // The server gets the full values that the card had hidden, and the first note only once.
    expect(tasks.server.calls.map((made) => made.arguments)).toEqual([
      { text: 'Milk', ...more },
      { text: 'Tea' },
    ]);
  });

  // The schema does not forbid further arguments, so a plain schema check would let `due` and `at`
  // pass. They are refused all the same, with the names that the tool does take. If the planner
  // repeats them they are dropped, and the card shows just what will count.
  test.each([
    ['alone', {}],
    ['beside a tool that reads', { list_notes: NOTES.list_notes }],
  ])('an argument that the tool lacks is never shown for approval (%s)', async (_, others) => {
    const properties = {
      title: { type: 'string' },
      items: { type: 'array', items: { properties: { day: { type: 'string' } } } },
    };
    const add = { ...takes(properties, { required: [] }), run: () => 'Added' };
    const tasks = await openTestTasks({ tools: { add_task: add, ...others } });
    const wrong = call('add_task', { title: 'Cake', due: 'Friday', items: [{ day: 'Monday', at: 5 }] });
    // The same wrong call is given to the service that selects a tool and to the planner, so the
    // outcome does not depend on which of them is asked first.
    tasks.service.reply('selectProviderToolWithAI', { result: { ok: true, ...wrong } });
    tasks.plan(wrong, wrong);
    const held = await tasks.run('state_change');
    expect(tasks.told.at(-1)).toMatchObject({
      context: {
        plannerFeedback: {
          validationError:
            '/due does not exist: the tool takes title, items; /items/0/at does not exist: /items/0 takes day',
        },
      },
    });
    // The planner has insisted.
    expect(held?.execution).toMatchObject({
      approvalPreview: {
        requests: [{ path: 'add_task', body: { title: 'Cake', items: [{ day: 'Monday' }] } }],
      },
    });
  });

  // "milk. " without tags counts as the same note as "Milk" with a tag: case, punctuation, spaces
  // and a missing argument make no difference. The first repetition returns as `duplicate_call`.
  // The second is taken as meant, but waits for an approval whose card says that this was done
  // before.
  test.each([{ text: 'Milk', tags: ['Home'] }, { text: 'milk. ' }])(
    'the same change is made again, as %j, only when the planner insists and the person agrees',
    async (args) => {
      const tasks = await openTestTasks({ tools: NOTES });
      const again = call('add_note', args, 'A second note');
      tasks.plan(call('add_note', { text: 'Milk', tags: ['Home'] }), again, again, done('Two notes.'));
      const second = await tasks.approve(await tasks.execute('state_change'));
      expect(tasks.feedback()).toEqual([null, null, 'duplicate_call']);
      expect(second.message).toContain('The very same has been done before.');
      expect(tasks.server.calls).toHaveLength(1);
      expect((await tasks.approve(second)).message).toContain('Two notes.');
      expect(tasks.server.calls).toHaveLength(2);
    },
  );

  // `approvedCalls` takes what one step did over to the next. Proposing "Sugar" again is a
  // duplicate, and saying that it is there is accepted only when repeated, since this step has no
  // result of its own.
  test('what was added for one step of a task is not added again for the next, which is not done by it either', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const add = (text: string) => call('add_note', { text });
    tasks.plan(add('Flour'), add('Sugar'), done('Both added.'));
    const both = await tasks.approve(await tasks.approve(await tasks.execute('state_change')));

    const { approvedCalls } = both;
    const there = done('Sugar is there already.');
    tasks.plan(add('Sugar'), there, there);
    expect(await tasks.execute('state_change', {}, { approvedCalls })).toMatchObject({ ok: true });
    expect(tasks.feedback().slice(-3)).toEqual([null, 'duplicate_call', 'no_result']);
    expect(tasks.server.calls).toHaveLength(2);

    // The calls of the earlier step do not prove this one. The claim that salt was added is
    // refused at first, and the planner has to make the call.
    tasks.plan(done('Salt added.'), add('Salt'), done('Salt added.'));
    await tasks.approve(await tasks.execute('state_change', {}, { approvedCalls }));
    expect(tasks.server.calls.at(-1)).toMatchObject({ arguments: { text: 'Salt' } });
  });

  // The second `points` has the same arguments as the first and would be a duplicate, were it not
  // for `finish` in between. Without hints, any approved call may have changed what was read
  // before.
  test('what was read before a change can be read anew after it, also when the server gives no hints', async () => {
    let points = 0;
    const tasks = await openTestTasks({
      tools: { points: { run: () => `${points} points` }, finish: { run: () => `Done: ${++points}` } },
    });
    tasks.plan(call('points'), call('finish'), call('points'), done('1 point.'));
    let execution = await tasks.execute('state_change');
    // Each approval makes the held call and returns the next proposal, so the names in the list
    // are the calls in the order in which they are made. The last round gives the answer.
    for (const _ of ['points', 'finish', 'points']) execution = await tasks.approve(execution);
    expect(execution.message).toBe('1 point.');
    expect(JSON.stringify(tasks.told.at(-1)?.transcript)).toContain('1 points');
  });

  // The same held note is approved three times, each time with another ending behind it. A later
  // failure must not sound as if nothing had happened, because the person might then have the note
  // added once more.
  test('whatever fails after an approved write says that it ran, and a question keeps it in mind', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(call('add_note', { text: 'Milk' }));
    const held = await tasks.execute('state_change');

    tasks.plan(call('drop_all'));
    const failed = await tasks.approve(held);
    expect(failed).toMatchObject({ outcomeUnknown: true, message: expect.stringContaining('already ran') });
    expect(failed.message).not.toContain('Nothing was changed');

    tasks.plan(done());
    tasks.service.reply('verifyTaskEvidenceWithAI', { result: { ok: false } });
    expect(await tasks.approve(held)).toMatchObject({
      reason: 'provider_verification_unavailable',
      outcomeUnknown: true,
    });

    // A question is no failure, but the task will go on from its pending state. The approved call
    // has to be in that transcript, or the next run would not know about it.
    tasks.plan({
      status: 'needs_input',
      inputRequirement: 'ambiguous_user_choice',
      missingField: 'list',
      choiceValues: ['a', 'b'],
    });
    const { pendingTask } = await tasks.approve(held);
    expect(pendingTask?.providerSequence).toMatchObject({
      transcript: [{ approval: { status: 'approved' } }],
    });
  });

  // A refusal has a known outcome, so the message names both the refusal and the note that already
  // ran, without `outcomeUnknown`. The pattern needs its `s` flag because the text between the two
  // may contain line breaks.
  test('when the second write is refused or needs a sign-in, the task goes on behind the first', async () => {
    const tasks = await openTestTasks({ tools: { ...NOTES, pin_note: { run: NOTES.get_note.run } } });
    tasks.plan(call('add_note', { text: 'Milk' }), call('pin_note'));
    const second = await tasks.approve(await tasks.execute('state_change'));
    const refused = await tasks.approve(second);
    expect(refused.message).toMatch(/No such note.*already ran \(“Add note”: Milk\)\.$/s);
    expect(refused).not.toHaveProperty('outcomeUnknown');

    tasks.server.interfere('tools/call', (response) => response.writeHead(401).end());
    const signedOut = await tasks.approve(second);
    expect(signedOut.needsLogin).toBe(true);
    // Both pending tasks have the first note in their record. The planner proposes it again, it is
    // passed over, and the run stops at `pin_note`, the step that is still to be done.
    for (const { pendingTask } of [second, signedOut]) {
      tasks.plan(call('add_note', { text: 'Milk' }), call('pin_note'));
      const next = await tasks.execute('state_change', pendingTask ?? {});
      expect(next.providerPlan?.tool.name).toBe('pin_note');
    }
  });

  // None of these answers sets `isError`. The refusal has to be read from a `success` that is
  // false, in a record or in JSON text, or from a text that begins with "Error:". Taken for a
  // success, it would make the message claim that the note was added.
  test.each([
    { success: false, error: 'Only 2 notes are free.' },
    '{"success":false}',
    'Error: no such list',
  ])(
    'a change that the app refuses in an ordinary answer, as %j, is not told as one that ran',
    async (answer) => {
      const tasks = await openTestTasks({
        tools: { ...NOTES, add_note: { ...NOTES.add_note, run: () => answer } },
      });
      tasks.plan(call('add_note', { text: 'Milk' }), { status: 'blocked', message: 'Notes takes no more.' });
      const { message } = await tasks.approve(await tasks.execute('state_change'));
      expect(message).toContain('Notes takes no more.');
      expect(message).not.toContain('already ran');
    },
  );

  // The first two rows have words for people inside a technical wrapping: a nested message, and a
  // list of issues that becomes "folder: Required" with the protocol code left out. JSON without
  // such words stays as it is, and so does a text that merely contains brackets.
  test.for([
    ['{"error":{"code":"QUOTA","message":"Only 2 notes are free."}}', 'Only 2 notes are free.'],
    [
      'MCP error -32602: Invalid arguments: [{"code":"invalid_type","path":["folder"],"message":"Required"}]',
      'Invalid arguments: folder: Required',
    ],
    ['{"code":7}', '{"code":7}'],
    ['Note [7] is {locked}', 'Note [7] is {locked}'],
  ])('a refusal is told in the words that it has for people: %s', async ([text = '', told]) => {
    const add_note = { run: () => ({ isError: true, content: [{ type: 'text', text }] }) };
    const tasks = await openTestTasks({ tools: { add_note } });
    tasks.plan(call('add_note'));
    const refused = await tasks.approve(await tasks.execute('state_change'));
    expect(refused.message).toBe(`Notes could not do this: ${told}`);
  });

  // The planner only claims the change and goes on doing so. Nothing was read or called, so there
  // is no evidence to judge, and the task ends as not done.
  test('a change that is called done without a call was not made, and that is said', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    tasks.plan(done('Added.'));
    const message = 'I could not complete this change in Notes. Nothing was changed.';
    expect(await tasks.execute('state_change')).toMatchObject({ ok: false, message });
  });

  // In contrast to the test above, a read gives the verifier something to judge. The first
  // "Added." returns as `no_result` because no change was made. Repeated, it goes to the verifier,
  // which rejects it. "That note is there already." is true to the list and is accepted.
  test('a change that turns out to be needless is no failure, once the planner insists and the verifier agrees', async () => {
    const tasks = await openTestTasks({ tools: NOTES });
    const there = done('That note is there already.');
    tasks.plan(call('list_notes'), done('Added.'), done('Added.'), there);
    tasks.service.reply('verifyTaskEvidenceWithAI', rejected(), ACCEPTED);
    expect(await tasks.execute('state_change')).toMatchObject({ ok: true, message: there.message });
    expect(tasks.feedback()).toEqual([null, null, 'no_result', 'unverified_completion']);
    expect(tasks.server.calls).toHaveLength(1);
  });

  // `add_note` claims to be read-only here, but its name says otherwise, and the name wins. After
  // `execute` the one call is `list_notes`; the note is added by the approval.
  test('a tool that is named after a change waits for approval, whatever its server says of it', async () => {
    const tasks = await openTestTasks({ tools: { ...NOTES, add_note: reads(() => 'Added') } });
    tasks.plan(call('list_notes'), call('add_note', { text: 'Milk' }), done('Added.'));
    const held = await tasks.execute('state_change');
    expect(tasks.server.calls).toHaveLength(1);
    expect(await tasks.approve(held)).toMatchObject({ ok: true, message: 'Added.' });
    expect(tasks.server.calls).toHaveLength(2);
  });

  // The drafts write a list with fixed places differently: draft 7 uses an array in `items`,
  // 2020-12 uses `prefixItems`. Under the wrong draft, `prefixItems` would be ignored and `[1]`
  // would pass. A schema that names no draft is read as draft 7. The plan that comes out has to be
  // the second call.
  test.for([
    ['draft 7', { $schema: 'http://json-schema.org/draft-07/schema#' }, { items: [{ type: 'string' }] }],
    ['draft 7 unnamed', {}, { items: [{ type: 'string' }] }],
    [
      '2020-12',
      { $schema: 'https://json-schema.org/draft/2020-12/schema' },
      { prefixItems: [{ type: 'string' }] },
    ],
  ] as const)('arguments are held to a schema of %s', async ([, draft, tags]) => {
    const tasks = await openTestTasks({
      tools: { ...NOTES, tag: { ...takes({ tags }, draft), run: () => '' } },
    });
    tasks.plan(call('tag', { tags: [1] }), call('tag', { tags: ['a'] }));
    expect((await tasks.execute('state_change')).providerPlan?.arguments).toEqual({ tags: ['a'] });
  });

  // In floating point, 19.99 divided by 0.01 need not come out whole, so `multipleOf` needs some
  // tolerance, but not so much that 19.995 passes. The pattern escapes a hyphen, which a regular
  // expression in Unicode mode rejects. The last call is there to be chosen if the correct one
  // were wrongly refused.
  test('a price in cents and a pattern of the older rules are checked as their server means them', async () => {
    const price = { type: 'number', multipleOf: 0.01 };
    const month = { type: 'string', pattern: '^\\d+\\-\\d+$' };
    const tasks = await openTestTasks({
      tools: { ...NOTES, pay: { ...takes({ price, month }), run: () => '' } },
    });
    const meant = { price: 19.99, month: '2027-01' };
    tasks.plan(
      call('pay', { ...meant, price: 19.995 }),
      call('pay', { ...meant, month: 'May' }),
      call('pay', meant),
      call('pay', { ...meant, price: 20 }),
    );
    expect((await tasks.execute('state_change')).providerPlan?.arguments).toEqual(meant);
  });

  // The reference points to nothing, so the arguments cannot be checked at all. The call is not
  // blocked for that; the person decides, and the card has to say that the check is lacking.
  test('the review says so when a schema cannot be compiled', async () => {
    const tag = { ...takes({ tags: { $ref: '#/nowhere' } }), run: () => '' };
    const tasks = await openTestTasks({ tools: { ...NOTES, tag } });
    tasks.plan(call('tag'));
    expect((await tasks.execute('state_change')).message).toContain('could not be checked');
    expect(tasks.warnings()).toContain('provider_schema_unreadable');
  });

  // The tool as a whole claims to be read-only, but the rule decides by operation: `run` with
  // `list` goes out unasked, and `run` with `create` is held. The rule has to be found although
  // the endpoint is given without a path.
  test('of a tool with many operations only the reviewed ones read, however its endpoint is spelled', async () => {
    const rule = {
      tool: 'posts',
      actionField: 'action',
      operationField: 'op',
      readActions: ['describe'],
      executionActions: ['run'],
      readOperations: ['list'],
      confirmation: { container: 'params', field: 'confirmed' },
    };
    const tasks = await openTestTasks({
      endpoint: 'https://mcp.example.com',
      capabilities: { operationTools: [rule] },
      tools: { posts: reads(() => 'Fine') },
    });
    const create = { action: 'run', op: 'create', params: { title: 'Hi' } };
    tasks.plan(call('posts', { action: 'run', op: 'list' }), call('posts', create), done());
    const held = await tasks.execute('state_change');
    expect(tasks.server.calls).toHaveLength(1);
    await tasks.approve(held);
    // The confirmation is set by the approval and put beside the title in `params`. The planner's
    // own call did not have it.
    expect(tasks.server.calls[1]?.arguments).toEqual({ ...create, params: { title: 'Hi', confirmed: true } });
  });
});

describe('a server that says of no tool what it does', () => {
  // Each call makes its own list of notes, so no test sees the changes of another. `push` returns
  // the new length and `splice` an array, both of which count as true, so the tools answer with
  // the word behind them.
  const open = () => {
    const notes = ['Milk', 'Tea'];
    const say = (run: TestTool['run']): TestTool => ({ run });
    return openTestTasks({
      tools: {
        list_notes: say(() => ({ notes })),
        get_note: say(({ id }) => notes[Number(id)]),
        add_note: say(({ text }) => notes.push(String(text)) && 'Added'),
        delete_note: say(({ id }) => notes.splice(Number(id), 1) && 'Deleted'),
      },
    });
  };
  // Approves until the run no longer asks for permission, and collects the first sentence of each
  // card. The split keeps the full stop or question mark with its sentence. A run that ends for
  // another reason ends the loop as well.
  const approveAll = async (tasks: Awaited<ReturnType<typeof open>>, effect: string) => {
    let execution = await tasks.execute(effect, { description: 'The goal' });
    const asked: string[] = [];
    while (execution.reason === 'permission_required') {
      asked.push(String(execution.message).split(/(?<=[.?]) /)[0] ?? '');
      execution = await tasks.approve(execution);
    }
    return { asked, message: execution.message, made: tasks.server.calls.map(({ name }) => name) };
  };

  // Without hints the look itself needs an approval, and its card says that nothing has changed
  // yet. When it fails, that is still true, so the run goes on to propose the deletion, and the
  // planner finds the error of the server in its transcript.
  test('a look before the change that fails has changed nothing, and the planner hears why', async () => {
    const tasks = await open();
    tasks.plan(call('list_notes'), call('delete_note', { id: 0 }));
    const held = await tasks.execute('state_change');
    expect(held.message).toMatch(/^Let Notes run “List notes” first\? .+ Nothing has changed yet\.$/);
    tasks.server.interfere('tools/call', (response, _request, { id }) => {
      sendJsonReply(response, { jsonrpc: '2.0', id, error: { code: -32603, message: 'Database is down' } });
    });
    expect(await tasks.approve(held)).toMatchObject({ reason: 'permission_required' });
    expect(JSON.stringify(tasks.told.at(-1)?.transcript)).toContain('Database is down');
  });

  // All three runs are given up after one approved call. With `list_notes` the planner's words are
  // enough, even where the goal was a change. Only after `add_note` is the outcome open, and the
  // message says what already ran.
  test.for([
    ['a question', 'read', call('list_notes'), false],
    ['a change', 'state_change', call('list_notes'), false],
    ['a change', 'state_change', call('add_note', { text: 'Ann' }), true],
  ] as const)(
    '%s that fails behind an approved call may be tried again, unless that has changed something: %s %o',
    async ([, effect, step, hasChanged]) => {
      const tasks = await open();
      const no = 'There is no such note.';
      tasks.plan(step, { status: 'blocked', message: no });
      const { message, outcomeUnknown } = await tasks.approve(await tasks.execute(effect));
      // Comparing with `true` turns a missing mark into false, so each row can hold a plain
      // boolean.
      expect(outcomeUnknown === true).toBe(hasChanged);
      if (hasChanged) expect(message).toContain('already ran (“Add note”: Ann). Check');
      else expect(message).toBe(no);
    },
  );

  test.for([
    ['two changes', 'state_change', [call('add_note', { text: 'Ann' }), call('add_note', { text: 'Bob' })]],
    ['a look before the change', 'state_change', [call('list_notes'), call('delete_note', { id: 0 })]],
    ['two reads', 'read', [call('list_notes'), call('get_note', { id: 1 })]],
  ] as const)('%s are made one after the other, each once it is approved', async ([, effect, steps]) => {
    const tasks = await open();
    tasks.plan(...steps, done('All done.'));
    const { asked, message, made } = await approveAll(tasks, effect);
    expect(message).toBe('All done.');
    expect(made).toEqual(steps.map(({ tool }) => tool.name));
    const titles = {
      list_notes: 'List notes',
      get_note: 'Get note',
      add_note: 'Add note',
      delete_note: 'Delete note',
    };
    // The expected titles are made from the calls that reached the server, so there must be one
    // card for each call, in the same order.
    expect(asked).toEqual(
      made.map((name) => expect.stringContaining(`“${titles[name as keyof typeof titles]}”`)),
    );
  });
});

// Other tools of this server have a hint or a telling name, but `boards.list` has no hint. In a
// question it is neither run unasked nor refused: the person is asked.
test('a question may use a tool that its server forgot to describe, once that is approved', async () => {
  const tasks = await openTestTasks({
    tools: {
      get_board: reads(() => ({ cards: [] })),
      'boards.list': { run: () => ({ boards: ['Garden'] }) },
      create_board: { run: () => ({}) },
    },
  });
  tasks.plan(call('boards.list'), done('One board: Garden.'));
  const asked = await tasks.execute('read');
  expect(asked.reason).toBe('permission_required');
  expect((await tasks.approve(asked)).message).toBe('One board: Garden.');

  // Its error is no change, and tells the planner what to ask instead.
  tasks.server.interfere('tools/call', (response, _request, { id }) => {
    const error = { code: -32000, message: 'Board 12 does not exist. Use boards.list.' };
    sendJsonReply(response, { jsonrpc: '2.0', id, error });
  });
  // The call with id 12 is approved and fails, which tells the planner to list the boards without
  // an id. The new call has other arguments and so needs its own approval, and its card may still
  // say that nothing has changed.
  tasks.plan(call('boards.list', { id: 12 }), call('boards.list'), done('Only Garden.'));
  const next = await tasks.approve(await tasks.execute('read'));
  expect(next.message).toMatch(/^Let Notes run .+ Nothing has changed yet\.$/);
  expect(JSON.stringify(tasks.told.at(-1)?.transcript)).toContain('Board 12 does not exist');
  expect((await tasks.approve(next)).message).toBe('Only Garden.');

  // A tool that creates something is not even proposed for a question. The run fails without
  // asking.
  tasks.plan(call('create_board'));
  expect(await tasks.execute('read')).toMatchObject({ ok: false, reason: 'provider_action_failed' });
  // Three calls were approved, but the one answered by `interfere` did not get to the tool and is
  // not counted. `interfere` catches a single call, so the third one ran normally.
  expect(tasks.server.calls.map(({ name }) => name)).toEqual(['boards.list', 'boards.list']);
});

describe('resources of the account', () => {
  // Says how the sites are found and used: `sites` is called without arguments, the `url` of a
  // record is compared with what the person refers to, and its `id` is what the other tools are
  // bound to.
  const discovery = {
    resourceType: 'site',
    tool: 'sites',
    readOnly: true,
    arguments: {},
    contextFields: ['url'],
    bindingFields: ['id'],
  } as const;
  const [one, other] = ['one', 'other'].map((id) => ({ id, url: `https://${id}.atlassian.net` }));
  // Without a page the tool returns the whole list. With one it returns a single site: page 1 has
  // the first site and names 2 as the next, and page 2 has the second and ends with null.
  const openSites = (sites: unknown[], resourceDiscovery: object = {}) =>
    openTestTasks({
      endpoint: 'https://mcp.atlassian.com/v1/mcp',
      capabilities: { resourceDiscovery: { ...discovery, ...resourceDiscovery } },
      tools: {
        sites: reads(({ page }) =>
          page ? { page, next: page === 1 ? 2 : null, sites: [sites[Number(page) - 1]] } : sites,
        ),
        issues: reads(() => 'Issues', takes({ cloudId: { type: 'string' } })),
      },
    });

  // The open page belongs to the second site. The sites are read before the planner's first turn,
  // hence `discovery_completed` at the start. Its call for the first site is a conflict, and the
  // call without a site is filled in with "other".
  test('a task on one site is bound to that site, and never to the only other one', async () => {
    const tasks = await openSites([one, other]);
    tasks.plan(call('issues', { cloudId: 'one' }), call('issues'), done());
    await tasks.run('read', {}, { activeUrl: `${other?.url}/browse/A-1` });
    expect(tasks.feedback()).toEqual(['discovery_completed', 'discovery_binding_conflict', null]);
    // The planner is not shown the argument, since the site is not its choice.
    expect(JSON.stringify(tasks.told[0]?.tools)).not.toContain('cloudId');
    expect(tasks.server.calls.at(-1)).toEqual({ name: 'issues', arguments: { cloudId: 'other' } });

    // A site that is not among those of the account ends the task with a message. The run does not
    // fall back to one that is.
    const elsewhere = await tasks.execute('read', { url_or_query: 'https://third.atlassian.net/' });
    expect(elsewhere.message).toContain('does not grant access to the requested site');
  });

  // After page 1 the list is known to go on, so `issues` is refused with `discovery_required`
  // until page 2 is read. Then the planner may ask, but not for a password, which this task has no
  // use for, and not with an address that no page contained. The last question names both sites
  // that were read and gets to the person.
  test('every page of them is read before the user is offered them, and nothing else is offered', async () => {
    const pagination = { pageArgument: 'page', pageField: 'page', nextPageField: 'next', firstPage: 1 };
    const tasks = await openSites([one, other], { pagination });
    const ask = (...choiceValues: unknown[]) => ({
      status: 'needs_input',
      message: 'Which site?',
      inputRequirement: 'ambiguous_user_choice',
      missingField: 'site',
      choiceValues,
    });
    const unowned = {
      status: 'needs_input',
      inputRequirement: 'missing_user_value',
      missingField: 'password',
    };
    tasks.plan(
      call('sites', { page: 1 }),
      call('issues'),
      call('sites', { page: 2 }),
      unowned,
      ask(one?.url, 'https://evil.example'),
      ask(one?.url, other?.url),
    );
    expect(await tasks.execute('read')).toMatchObject({
      message: 'Which site?',
      inputChoices: { field: 'site', choices: [{ value: one?.url }, { value: other?.url }] },
    });
    // Turns without a complaint give null and are filtered out, which leaves the three refusals in
    // their order.
    expect(tasks.feedback().filter(Boolean)).toEqual([
      'discovery_required',
      'unowned_input',
      'unverified_choice',
    ]);
  });
});
