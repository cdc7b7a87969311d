/*
 * Drives the Google documents, sheets, calendar and mail code through real browser pages whose web
 * answers are supplied by the tests. A test registers what an address answers, builds the
 * executors with openApps, runs an action, and then checks both the returned execution and what
 * the served page posted back to its save address. Actions that change something stop at a review,
 * whose plan goes through approve before anything may be written. All tests share the one browser
 * in `google`, so answers have to be in place before a page is visited, and open tabs are closed
 * after each test.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';

import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { localDateKey } from '#shared/integrations/calendar.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import { createBrowserAutomation } from '../browser/browser-automation.ts';
import { whileRendering } from '../browser/contract.ts';
import { createBrowserOperationCoordinator } from '../browser/locks/coordinator.ts';
import { createPageReading } from '../browser/reading/page-reading.ts';
import { createBrowserSteps } from '../browser/steps/browser-steps.ts';
import { withAITaskScope } from '../hosted/ai/scope/task-scope.ts';
import { openTestPolicy } from '../hosted/policy/open-test-policy.ts';
import type { BrowserPage } from '../runtime/browser-runtimes.ts';
import { noPageReading } from '../testing/fake-browser.ts';
import { onVoidApproval } from '../turns/approvals/void-approvals.ts';
import type { AgentTurnCore } from '../turns/core/types.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';
import { addCalendarInviteGuests, submitCalendarInvite } from './calendar/invite-form.ts';
import { withAgenda } from './calendar/meetings.ts';
import { createCalendarPage } from './calendar/page-meetings.ts';
import { createSendInvite } from './calendar/send-invite.ts';
import { createStandingForms } from './calendar/standing-forms.ts';
import { createGoogleDocs } from './docs/documents.ts';
import { drawnPageCapture, readGoogleDocText, readGoogleSheetRows } from './docs/page-exports.ts';
import { captureGmailMessagePage } from './gmail/capture.ts';
import { openTestPages } from './testing/open-test-pages.ts';
import { CALENDAR_DAY, CONVERSATION, documentEditor, EVENT_FORM } from './testing/sample-pages.ts';

const DOC = 'https://docs.google.com/document/d/plan/';
const CALENDAR = 'https://calendar.google.com/calendar/';
/**
 * The size of 3 by 2 comes back in the first test, which expects the media entry to carry the
 * picture's measured width and height.
 */
const PNG = createCanvas(3, 2).toBuffer('image/png');

let google: Awaited<ReturnType<typeof openTestPages>>;
beforeAll(async () => {
  google = await openTestPages();
});
// Several tests count the open tabs or take the first one, so a tab left over from an earlier test
// would change their results.
afterEach(() => Promise.all(google.browserRuntime.context.pages().map((page) => page.close())));
afterAll(() => google.close());

/** The real executors and the real runner of plans, with an AI that says what the test gives it. */
async function openApps(answers: JsonRecord = {}) {
  const { browserRuntime } = google;
  // Each call gets a folder of its own. Its removal is registered with onTestFinished, so openApps
  // can only be called while a test is running.
  const rootDir = await mkdtemp(join(tmpdir(), 'google-pages-'));
  onTestFinished(() => rm(rootDir, { recursive: true }));
  // One coordinator is passed to the documents, the standing forms, the automation, the calendar
  // reader and the approval. With separate ones, a page held by one of them would not be known to
  // be held by the others.
  const operations = createBrowserOperationCoordinator();
  const browser = {
    getRuntime: async () => browserRuntime,
    createPage: () => browserRuntime.context.newPage(),
  };
  // The casts to never switch off type checking for these partial dependencies, so a member that
  // the real code newly needs shows up as a failure at run time and not when compiling.
  const tools = { ai: answers, browser, rootDir, productPolicy: openTestPolicy() } as never as JsonRecord;
  const docs = createGoogleDocs({ ...tools, operations: () => operations } as never);
  const calendarChanged = vi.fn();
  const forms = createStandingForms(() => operations, calendarChanged);
  // The steps that only Google's pages need are merged by operation name. Submitting goes through
  // the standing forms, so that they take part when a form they keep is sent.
  const appSteps = () => ({
    ...docs.planSteps,
    calendar_add_guests: addCalendarInviteGuests,
    calendar_submit_invite: forms.submitWith(submitCalendarInvite),
  });
  const automation = createBrowserAutomation(
    createBrowserSteps({ ...tools, operations, appSteps } as never),
    noPageReading,
    operations,
  );
  // Takes the place of the agent that works on a page by itself. Its fixed answer lets a test tell
  // whether an invitation was handed over or filled in directly.
  const workInBrowser = vi.fn<AgentTurnCore['runKnownAction']>(async () => ({ ok: true }));
  const sendInvite = createSendInvite({
    browser,
    automation: () => automation,
    forms,
    account: { googleCalendarApiStatus: async () => ({ configured: false }) },
    inputs: {
      // foundForInvite is laid over the given inputs and wins over them. It is read at each call,
      // so a test can change the object between two invitations and get a different start time
      // without building the apps again.
      prepareCalendarInviteTask: async (inputs: JsonRecord) => ({
        ok: true,
        inputs: { ...inputs, ...membersOf(answers.foundForInvite) },
      }),
    },
    ai: { normalizeCalendarInviteWithBackend: async (task: unknown) => task },
    core: () => ({ runKnownAction: workInBrowser }),
    noteSession: async () => {},
  } as never);
  const executors = { ...docs.executors, send_calendar_invite: sendInvite };
  return {
    workInBrowser,
    forms,
    calendarChanged,
    calendar: createCalendarPage({ ...tools, operations: () => operations } as never),
    // The turn is empty unless a test passes one, which means no thread, no waiting tasks and no
    // continuation.
    run: (action: keyof typeof executors, parameters: JsonRecord = {}, turn: ActionRequest['turn'] = {}) =>
      executors[action]({ action, parameters, browserRuntime, turn }),
    // Takes the execution that run gave back for review and carries out the plan inside it. An
    // execution without a plan makes this throw, so a test that expected a review and got a
    // refusal fails here.
    approve: ({ sandboxPlan }: TaskExecution) =>
      automation.runApprovedSandboxPlan(browserRuntime, '', sandboxPlan!.data!, {
        withBrowserPageLock: operations.run,
      }),
  };
}

const exported = (body: string) => `<html><body class="doc-content">${body}</body></html>`;

/**
 * The editor page, the save address and both exports read or write the same `saved` object. What
 * an approved edit posts is therefore what the next export returns, which lets the code under test
 * check its own writing. The object is given back so that a test can look at the stored text.
 */
function serveDocument(text: string) {
  const saved = { text };
  google.answer(DOC, () => documentEditor(saved.text));
  google.answer(`${DOC}save`, (body) => {
    saved.text = body;
    return 204;
  });
  // The text export starts with a byte order mark and ends lines with CRLF. Tests that expect
  // plain 'Soon' thus also require the reader to remove the mark.
  google.answer(`${DOC}export?format=txt`, () => `\uFEFF${saved.text.replaceAll('\n', '\r\n')}`);
  // The picture has a relative address, which resolves beside the export, at the a.png below the
  // document's own address.
  google.answer(`${DOC}export?format=html`, () =>
    exported(saved.text.replaceAll('[image]', '<img src="a.png">')),
  );
  return saved;
}

// The steps go down the ways of reading one by one: HTML with pictures, HTML with a picture that
// cannot be had, plain text, and finally the editor itself.
test('a document is read with all its pictures or not at all, and as text where only that is given out', async () => {
  const { run } = await openApps();
  const read = () => run('read_google_doc', { url_or_query: `${DOC}edit` });
  serveDocument('<h1>Launch</h1><p>Soon</p>[image][image]');
  google.answer(`${DOC}a.png`, PNG);
  const { title, content, media } = membersOf((await read()).output);
  expect([title, media]).toMatchObject(['Launch', [{ width: 3, height: 2, mimeType: 'image/png' }]]);
  // Both image tags show the same file. The media list holds it once, while the content keeps two
  // references, so places and pictures must not be counted as one.
  expect(String(content).match(/<img src="orvan-media:\w{64}"/g)).toHaveLength(2);

  serveDocument('Soon');
  google.answer('https://example.com/', PNG);
  // The picture lies on another host and would be answered there with a valid PNG. The read is
  // refused all the same, and does not return the text with a picture left out.
  google.answer(`${DOC}export?format=html`, exported('<img src="https://example.com/a.png">'));
  expect(await read()).toMatchObject({ reason: 'document_media_unavailable' });
  google.answer(`${DOC}export?format=html`, 403);
  expect((await read()).output).toMatchObject({ content: 'Soon', format: 'text' });
  // A sign-in page arrives as a normal successful answer, so the reader has to recognise markup
  // where plain text was due.
  google.answer(`${DOC}export?format=txt`, '<!doctype html>Sign in');
  expect(await read()).toMatchObject({ reason: 'document_read_unavailable' });
  const [page] = google.browserRuntime.context.pages();
  // Loading the tab again makes it show the text that is served now. Both exports are unusable at
  // this point, so 'Soon' can only come from the editor page.
  await page!.reload();
  expect(await whileRendering(page!, readGoogleDocText)).toBe('Soon');
});

test('a document that is asked for by name is never another one that happens to be open', async () => {
  const { run } = await openApps();
  const read = (name?: string) => run('read_google_doc', { url_or_query: name });
  // No document is open yet, so the message has to repeat the name that was asked for.
  expect((await read('Quarter plan')).message).toContain('named “Quarter plan”');
  for (const [id, title] of [
    ['holidays', 'Holiday list'],
    ['quarter', 'Quarter plan 2027'],
  ]) {
    const address = `https://docs.google.com/document/d/${id}/`;
    google.answer(address, `<title>${title} - Google Docs</title><p class="kix-appview-editor"></p>`);
    google.answer(`${address}export?format=html`, exported(`<p>${title}</p>`));
    await google.visit(`${address}edit`);
    // The first round runs with only the holiday list open. The loop is left right after the
    // second document is opened, because the checks in its body hold for the first one only; both
    // tabs then stay open for what follows.
    if (id === 'quarter') break;
    expect(await read('Quarter plan')).toMatchObject({
      reason: 'google_doc_required',
      message: expect.stringContaining('Open now: “Holiday list”.'),
    });
    // Without a name, the single open document is taken.
    expect(await read()).toMatchObject({ ok: true });
  }
  // Letter case, the words “Google Doc”, quotation marks and a missing “2027” at the end of the
  // title do not stop the match.
  for (const name of ['quarter plan', 'Google Doc “Quarter plan”', 'Quarter Plan 2027']) {
    expect(membersOf((await read(name)).output).content, name).toContain('Quarter plan');
  }
  expect(await read('the plan')).toMatchObject({ ok: false });
  // This names a kind of document and no title. With two of them open there is nothing to choose
  // by, so the answer is that the source is ambiguous.
  expect(await read('Google Doc')).toMatchObject({ reason: 'source_document_ambiguous' });
});

test('a sheet that refuses its export is copied, and what the user had on the clipboard is never taken for it', async () => {
  const SHEET = 'https://docs.google.com/spreadsheets/d/book/';
  google.answer(SHEET, '<title>Book</title><input value="hunter2">');
  // The comma inside quotes belongs to its cell, so the row has two cells and not three, and the
  // final line break adds no empty row. The 7 is taken from the fragment of the page's address.
  google.answer(`${SHEET}export?format=csv&gid=7`, 'Name,"A, B"\r\n');
  const page = await google.visit(`${SHEET}edit#gid=7`);
  expect(await readGoogleSheetRows(page)).toEqual({ rows: [['Name', 'A, B']], source: 'export' });

  // An answer covers every address that begins with it, and a later one takes precedence. This
  // also replaces the longer CSV address registered above.
  google.answer(`${SHEET}export`, 403);
  // Puts the field's value on the clipboard and then removes the field, so the page has nothing
  // left to copy. A reader that simply looked at the clipboard after its copy command would now
  // return the old value as a row.
  await whileRendering(page, async () => {
    await page.locator('input').selectText();
    await page.keyboard.press('ControlOrMeta+c');
    await page.locator('input').evaluate((input) => input.remove());
  });
  expect(await readGoogleSheetRows(page)).toEqual({ rows: [], source: null });
  // From here on the page answers a copy itself, with two cells parted by a tab. The doubled
  // backslash is needed because the script passes through a template string first.
  await page.evaluate(
    `addEventListener('copy', (event) => event.clipboardData.setData('text/plain', 'a\\tb'))`,
  );
  expect(await readGoogleSheetRows(page)).toEqual({ rows: [['a', 'b']], source: 'clipboard' });
});

test('a question about an open document or sheet is answered from what is drawn there', async () => {
  serveDocument('We launch in April.');
  const sheet = 'https://docs.google.com/spreadsheets/d/guests/';
  // The only text in the page is the menu line. The cells stand on a canvas, so the expected row
  // about Bob has to come from the export.
  google.answer(sheet, '<title>Guests</title><h1>File Edit View</h1><canvas></canvas>');
  google.answer(`${sheet}export`, 'Name,Comes\r\nBob,yes\r\n');
  const { readPageForQuestion } = createPageReading({
    browser: { currentRuntime: async () => null },
    productPolicy: openTestPolicy(),
    drawnCaptureFor: drawnPageCapture,
  } as never).reading;
  for (const [url, text] of [
    [`${DOC}edit`, /^We launch in April\.$/],
    [`${sheet}edit#gid=0`, /Bob.*yes/],
  ] as const) {
    const page = await google.visit(url);
    const asked = await readPageForQuestion(page, url, 'What does it say?');
    expect(asked).toMatchObject({ ok: true, evidence: { visibleText: expect.stringMatching(text) } });
  }

  google.answer(`${sheet}export`, 403);
  const url = `${sheet}edit#gid=0`;
  const page = await google.visit(url);
  // The first key press would rename the page. The title checked below therefore proves that a
  // question about a sheet, unlike readGoogleSheetRows, does not fall back to copying with the
  // keyboard when the export is refused.
  await page.evaluate(`addEventListener('keydown', () => { document.title = 'Moved'; })`);
  expect(await readPageForQuestion(page, url, 'Who comes?')).toMatchObject({ ok: true });
  expect(await page.title()).toBe('Guests');
});

test('a document gets the edits and the picture that were approved, unless it has changed since', async () => {
  const saved = serveDocument('We launch in April. We will.');
  const edits = [
    { edit_type: 'replace_text', find_text: 'We', replacement_text: 'They', replace_all: true },
    { edit_type: 'replace_text', find_text: 'April', replacement_text: 'May' },
    { edit_type: 'append_text', replacement_text: '**Bring** cake.' },
    { edit_type: 'prepend_text', replacement_text: '# Plan' },
  ];
  // One proposal is used up per planning call. The first looks for “March”, which the text lacks,
  // so the first run has to ask again and gets `edits`; the second run is left with the last two.
  const proposals = [[{ edit_type: 'replace_text', find_text: 'March' }], edits, edits.slice(2)];
  const { run, approve } = await openApps({
    planGoogleDocEdits: async () => ({ ok: true, data: { edits: proposals.shift() } }),
    generateImageWithAI: async () => ({ ok: true, imageBase64: PNG.toString('base64') }),
  });
  await google.visit(`${DOC}edit`);
  // Both reviews are made from the same text before either is approved, which is what makes the
  // second one out of date once the first is carried out.
  const [review, stale] = [await run('edit_google_doc'), await run('edit_google_doc')];
  expect([review.reason, saved.text]).toEqual(['permission_required', 'We launch in April. We will.']);
  expect(await approve(review)).toMatchObject({ ok: true, verified: true, message: 'Updated “Plan”.' });
  // The text no longer equals what this review was based on. Nothing has been written by then, so
  // the outcome is known.
  expect(await approve(stale)).toMatchObject({ reason: 'google_doc_changed', outcomeUnknown: false });
  expect(await approve(await run('generate_google_doc_image'))).toMatchObject({ ok: true });
  // Both “We” became “They” through replace_all, “April” became “May”, the appended line stands
  // last and the heading first, with the Markdown signs gone. “Bring cake.” appears once, so the
  // outdated review left nothing behind.
  expect(saved.text).toBe('Plan\nThey launch in May. They will.\nBring cake.[image]');
});

test('who changes a part of what was proposed for a document gets the rest of it as it was', async () => {
  serveDocument('We meet on Friday.');
  const edits = [{ edit_type: 'append_text', replacement_text: 'Bring a salad **for four**. Tell Jürgen.' }];
  const planGoogleDocEdits = vi.fn(async (_facts: JsonRecord) => ({ ok: true, data: { edits } }));
  const { run } = await openApps({ planGoogleDocEdits });
  await google.visit(`${DOC}edit`);
  const { pendingTask } = await run('edit_google_doc', { description: 'Ask everybody to bring a salad' });
  // The waiting task is sent back with a new description over the old one, as when a person
  // answers a review with a change.
  await run('edit_google_doc', { ...pendingTask, description: 'The second sentence friendlier' });
  const { instruction } = planGoogleDocEdits.mock.lastCall?.[0] ?? {};
  // The new wish comes first, followed by the earlier proposal with its Markdown intact. The
  // planner is asked afresh each time, so it could not keep the untouched sentences if they were
  // not in the instruction.
  expect(instruction).toMatch(
    /^The second sentence friendlier\n.*Bring a salad \*\*for four\*\*\. Tell Jürgen\./s,
  );
});

test('what was approved for a document is not written into the one that its tab shows a moment later', async () => {
  const OTHER = 'https://docs.google.com/document/d/other/';
  // Collects whatever is pasted into the other document. It has to stay empty in both rounds.
  const written: string[] = [];
  google.answer(
    `${OTHER}edit`,
    `<div class="kix-appview-editor" style="height: 300px"></div><script>
    addEventListener('paste', ({ clipboardData }) => fetch('save', { method: 'POST', body: clipboardData.getData('text/plain') }));
  </script>`,
  );
  // push returns the new length, which is at least 1, so the answer is 204 and the text is
  // recorded in the same expression.
  google.answer(`${OTHER}save`, (body) => (written.push(body) ? 204 : 500));
  const edits = ['One', 'Two'].map((replacement_text) => ({ edit_type: 'append_text', replacement_text }));
  const { run, approve } = await openApps({
    planGoogleDocEdits: async () => ({ ok: true, data: { edits } }),
  });
  // The number says at which click the tab moves to the other document. At the first click nothing
  // is written yet, so the failure is certain; at the second, “One” is already saved, so the
  // outcome has to be reported as unknown.
  for (const [clicks, text, told] of [
    [1, '', { reason: 'google_doc_required', outcomeUnknown: false, retryable: false }],
    [2, 'One', { outcomeUnknown: true }],
  ] as const) {
    const saved = serveDocument('');
    const page = await google.visit(`${DOC}edit`);
    const review = await run('edit_google_doc', { url_or_query: `${DOC}edit` });
    // The outer braces keep `left` local to the script. The move happens during the approved plan,
    // after the review was made for the right document.
    await page.evaluate(
      `{ let left = ${clicks}; onclick = () => { if (--left === 0) location = '${OTHER}edit'; }; }`,
    );
    const end = await approve(review);
    expect([saved.text, written]).toEqual([text, []]);
    expect(end).toMatchObject({ ok: false, ...told });
    await page.close();
  }
});

test('a day is read from Calendar’s page, is empty only when the page proves it, and needs a sign-in', async () => {
  // This is what the AI reports: 570 minutes is 9:30 AM and 1380 is 11:00 PM. The ends are
  // missing, so any end in the results has to be found in the page.
  const meetings = ['Stand-up', 'Party'].map((title, index) => ({
    id: `event-${index}`,
    title,
    startMinutes: [570, 1380][index],
    endMinutes: null,
  }));
  const requestAIOperation = vi.fn(async () => ({ ok: true, meetings }));
  const { calendar } = await openApps({ requestAIOperation });
  const wish = {
    browserRuntime: null,
    scope: 'day',
    dayOffset: 1,
    accountSlots: ['1'],
    preferConnectedAccount: true,
  } as const;
  // A read in the background may not use the AI, while one in the foreground may.
  const read = (background: boolean) =>
    calendar.readMeetings(google.browserRuntime, {
      ...wish,
      background,
      allowSemanticExtraction: !background,
    });
  // The added time element gives the party a start that can be read without the AI, so this first
  // background read succeeds.
  const timed = CALENDAR_DAY.replace('Party', 'Party <time datetime="2027-04-01T23:00"></time>');
  google.answer(`${CALENDAR}u/1/r/day/`, timed);
  expect((await read(true)).meetings).toMatchObject([
    { time: '9:30 AM', endMinutes: 600, joinUrl: null },
    { time: '11:00 PM' },
  ]);
  google.answer(`${CALENDAR}u/1/r/day/`, CALENDAR_DAY);
  expect(await read(true)).toMatchObject({
    ok: false,
    reason: 'calendar_structured_evidence_unavailable',
  });
  expect(requestAIOperation).not.toHaveBeenCalled();
  // The same page that was refused in the background is read here, because the AI may now help
  // with the entry that lacks a machine-readable time.
  const day = await read(false);
  // The party runs from 11pm to 1am. Its end is counted on past midnight as 24 × 60 + 60 = 1500,
  // which keeps it greater than the start of 1380.
  expect(day.meetings).toMatchObject([
    { title: 'Stand-up', joinUrl: 'https://meet.google.com/abc' },
    { title: 'Party', endMinutes: 1500, joinUrl: null },
  ]);
  // Who comes to the party isn't shown, which is not to say that nobody does.
  expect(withAgenda(day).output).toMatchObject({
    meetings: [
      { title: 'Stand-up', guests: [{ email: 'bob@example.com', name: 'Bob, Attending' }] },
      { title: 'Party', entry: '11pm – 1am, Party', guests: 'not known' },
    ],
  });

  // dayOffset 1 means tomorrow in local time, so the grid has to carry tomorrow's date. That date
  // is what turns “no entries” into proof of a free day.
  const date = localDateKey(Date.now(), 1).replaceAll('-', '');
  google.answer(
    `${CALENDAR}u/1/r/day/`,
    `<main><div role="grid"><p data-date="${date}">Free</p></div></main>`,
  );
  expect(await read(true)).toMatchObject({ ok: true, meetings: [] });
  google.answer('https://accounts.google.com/', '<title>Sign in</title>');
  // A URL as the answer stands for a redirect, here from the calendar to the sign-in page.
  google.answer(CALENDAR, new URL('https://accounts.google.com/signin'));
  expect(await read(true)).toMatchObject({ ok: false, needsLogin: true });
  expect(await calendar.checkGoogleCalendarConnection(google.browserRuntime, true)).toBe(false);
});

test('an invitation is filled into Calendar’s form, and saved only with every guest and after approval', async () => {
  const sent: string[] = [];
  google.answer(`${CALENDAR}r/eventedit`, EVENT_FORM);
  google.answer(`${CALENDAR}r/save`, (body) => (sent.push(body) ? 204 : 500));
  // The parameters below hold no start, so it comes from here. The object is changed further down
  // to move the second invitation.
  const foundForInvite = { startsAt: '2027-04-01 23:30' };
  const { run, approve } = await openApps({ foundForInvite });
  const invite = (attendees: string) =>
    run('send_calendar_invite', { title: 'Party', attendees, durationMinutes: 60, addGoogleMeet: true });
  // A guest that cannot be invited ends the attempt before there is anything to approve, and
  // certainly before anything is sent.
  expect(await invite('eve@example.invalid')).toMatchObject({
    reason: 'calendar_guest_invalid',
    outcomeUnknown: false,
  });
  const review = await invite('Bob@example.com, cy@example.com');
  expect([review.reason, sent]).toEqual(['permission_required', []]);
  expect(review.subject?.toWhom).toEqual(['bob@example.com', 'cy@example.com']);
  expect(review.pendingTask).toMatchObject({ title: 'Party', ...foundForInvite });
  expect(JSON.stringify(review.approvalPreview)).toContain('No link is added here.');
  // This start has an offset of its own, whereas the first was plain local time. Only the second
  // review shows a time zone.
  foundForInvite.startsAt = '2027-04-01T09:00:00+14:00';
  const elsewhere = await invite('bob@example.com');
  const zones = [review, elsewhere].map(({ approvalPreview }) =>
    approvalPreview?.fields?.some(({ label }) => label === 'Time zone'),
  );
  expect(zones).toEqual([false, true]);
  // The second invitation was prepared in between, yet approving the first one must still submit
  // the first one's form.
  expect(await approve(review)).toMatchObject({ ok: true, message: 'Calendar invitation sent for “Party”.' });
  // 11:30pm plus 60 minutes is 12:30am on the next day, so the end date moves to April 2. There is
  // one entry, so the unapproved invitation was not sent.
  expect(sent).toEqual(['Party|Apr 1, 2027|11:30pm|Apr 2, 2027|12:30am|bob@example.com|cy@example.com']);

  // A navigation answered with 204 loads no page. The form cannot be opened, and trying again is
  // offered because nothing was begun.
  google.answer(`${CALENDAR}r/eventedit`, 204);
  const message = expect.stringContaining('I couldn’t open calendar.google.com.');
  expect(await invite('bob@example.com')).toMatchObject({ ok: false, retryable: true, message });
});

test('where Calendar speaks another language its form is opened in English, or left to the agent on the page', async () => {
  // The form is found by its labels, so a single label in another language is enough to make it
  // unusable.
  const german = EVENT_FORM.replace('"Title"', '"Titel"');
  google.answer(`${CALENDAR}r/eventedit`, german);
  google.answer(`${CALENDAR}r/eventedit?hl=en`, EVENT_FORM);
  const { run, workInBrowser } = await openApps();
  const invitation = { startsAt: '2027-04-01 12:00', attendees: 'bob@example.com', durationMinutes: 60 };
  const invite = (title: string) => run('send_calendar_invite', { ...invitation, title });
  expect(await invite('Lunch')).toMatchObject({ reason: 'permission_required' });
  expect(workInBrowser).not.toHaveBeenCalled();

  google.answer(`${CALENDAR}r/eventedit?hl=en`, german);
  // With the English address showing German as well, the result is exactly what the agent gave
  // back.
  expect(await invite('Dinner')).toEqual({ ok: true });
  const [, action, task] = workInBrowser.mock.lastCall ?? [];
  expect([action, task?.sends]).toEqual(['sandboxed_browser_steps', true]);
  // The agent starts without the filled form's data, so title, guest and time all have to stand in
  // its description.
  expect(task?.description).toMatch(/"Dinner".*"bob@example.com".*"2027-04-01 12:00"/);
  // The person may look at its form by now, so the agent is to go on there.
  expect(google.browserRuntime.context.pages()).toHaveLength(2);
});

test('a changed invitation takes the place of the earlier one in its form, and no other', async () => {
  google.answer(`${CALENDAR}r/eventedit`, EVENT_FORM);
  const { run } = await openApps();
  // The task name becomes the id of the AI task, which ties an invitation to the form it was
  // filled into.
  const invite = (title: string, task: string, isContinued = false) => {
    const parameters = {
      title,
      startsAt: '2027-04-01 12:00',
      attendees: 'bob@example.com',
      durationMinutes: 60,
    };
    return withAITaskScope(`${task}-of-the-day`, () =>
      run('send_calendar_invite', parameters, { isContinued }),
    );
  };
  const inForms = () =>
    Promise.all(google.browserRuntime.context.pages().map((page) => page.getByLabel('Title').inputValue()));
  await invite('Lunch', 'lunch');
  await invite('Dinner', 'dinner');
  // It continues the task of the first invitation, so it replaces “Lunch” although “Dinner” was
  // filled in more recently.
  await invite('Team lunch', 'lunch', true);
  expect(await inForms()).toEqual(['Team lunch', 'Dinner']);
});

/** What the person does on the one page that is open. */
const byHand = (work: (page: BrowserPage) => Promise<void>) =>
  whileRendering(google.browserRuntime.context.pages()[0]!, work);

// Each row gives the buttons pressed, the deed reported for them, and what the next attempt
// answers. A deed of null means that the form was dropped without changing the calendar.
test.each([
  ['sent by hand', ['Save', 'Send'], 'pressed', 'already sent this invitation yourself'],
  ['saved without a mail', ['Save', 'Don’t send'], 'saved_unsent', 'without sending invitations'],
  ['left after a second thought', ['Save', 'Back', 'Discard'], null, 'Nothing has been saved or sent'],
])('an invitation whose form was %s no longer waits', async (_, presses, ownDeed, review) => {
  google.answer(`${CALENDAR}r/eventedit`, EVENT_FORM);
  google.answer(`${CALENDAR}r/save`, 204);
  const told = vi.fn();
  // onVoidApproval returns the function that removes the listener, so it is gone before the next
  // row runs.
  onTestFinished(onVoidApproval(told));
  const { run, calendarChanged } = await openApps();
  const invitation = { title: 'Lunch', startsAt: '2027-04-01 12:00', attendees: 'bob@example.com' };
  const invite = () => run('send_calendar_invite', { ...invitation, durationMinutes: 60 });
  const { sandboxPlan } = await invite();
  await byHand(async (page) => {
    // The match is exact because “Send” is also contained in “Don’t send”.
    for (const name of presses) await page.getByRole('button', { name, exact: true }).click();
  });
  // The person's clicks are noticed only some time after they happen, so the report is waited for.
  // It carries the approval of the very plan that was under review, which can then no longer be
  // used.
  await vi.waitFor(() => expect(told).toHaveBeenCalledWith(sandboxPlan?.data?.mcpApproval, ownDeed));
  expect(calendarChanged).toHaveBeenCalledTimes(ownDeed ? 1 : 0);
  expect((await invite()).message).toContain(review);
});

// The number is how many tabs are open at the end. Browser steps that wait may be using the open
// form, so the invitation gets a tab beside it; where only another invitation waits, no second tab
// appears.
test.each([
  ['another invitation', 'send_calendar_invite', 1],
  ['something else, perhaps there', 'sandboxed_browser_steps', 2],
] as const)(
  'where %s waits, an invitation is filled in beside its conversation or not',
  async (_, action, pages) => {
    google.answer(`${CALENDAR}r/eventedit`, EVENT_FORM);
    // As a tab that was closed and opened again: nobody knows its page.
    await google.visit(`${CALENDAR}r/eventedit`);
    const { run } = await openApps();
    const waiting = [{ waitingId: '1', task: { action } }];
    const invitation = { title: 'Lunch', startsAt: '2027-04-01 12:00', attendees: 'bob@example.com' };
    const turn = { threadId: 'thread-1', waiting };
    await run('send_calendar_invite', { ...invitation, durationMinutes: 60 }, turn);
    expect(google.browserRuntime.context.pages()).toHaveLength(pages);
  },
);

test('an invitation is planned anew from what the person has made of it in its form', async () => {
  google.answer(`${CALENDAR}r/eventedit`, EVENT_FORM);
  const { run, forms } = await openApps();
  const aiTaskId = 'lunch-of-the-day';
  // The id equals the scope in which the form is filled below. That is how takeUp finds the form
  // for a task that comes back later.
  const task = {
    action: 'send_calendar_invite',
    aiTaskId,
    title: 'Lunch',
    startsAt: '2027-04-01 12:00',
    attendees: 'bob@example.com',
    durationMinutes: 60,
  } as const;
  await withAITaskScope(aiTaskId, () => run('send_calendar_invite', task));
  // The very same object is returned while the form still says what was filled in.
  expect(await forms.takeUp(task)).toBe(task);
  await byHand(async (page) => {
    await page.getByLabel('Start time').fill('11:00am');
    await page.getByLabel('End time').fill('11:45am');
    await page.getByLabel('Guests').fill('cy@example.com');
    await page.getByLabel('Guests').press('Enter');
  });
  // From 11:00 to 11:45 gives 45 minutes, and the new guest is added behind the one who was there.
  // A later plan thus starts from the form and not from the first request.
  expect(await forms.takeUp(task)).toMatchObject({
    startsAt: '2027-04-01 11:00',
    durationMinutes: 45,
    attendees: 'bob@example.com, cy@example.com',
  });
  expect(await forms.takeUp({ ...task, action: 'send_email' })).not.toHaveProperty('description');
});

test('an open conversation is read with its own headers and frames, and with nothing around it', async () => {
  google.answer('https://mail.google.com/', CONVERSATION);
  const capture = await captureGmailMessagePage(
    await google.visit('https://mail.google.com/mail/u/0/#inbox/t1'),
  );
  const from = { name: 'Ada', address: 'ada@example.com' };
  const recipients = [{ name: 'me', address: 'bob@example.com' }];
  // The comparison is strict, so further messages or fields would fail it. The thread id t1 is the
  // last part of the address that was visited.
  expect(capture?.metadata).toEqual({
    provider: 'gmail',
    threadId: 't1',
    subject: 'Renewal',
    messages: [{ messageId: 'm1', bodyVisible: true, bodyComplete: true, from, recipients }],
  });
  // The end of the pattern is anchored, so nothing may follow the last words of the conversation.
  expect(capture?.content).toMatch(/Shall we meet\?.*On Friday$/s);
  expect(capture?.content).not.toMatch(/Row|Advertisement/);
});
