import { text } from 'node:stream/consumers';
import PostalMime from 'postal-mime';
import { expect, test } from 'vitest';

import { listOf, membersOf } from '#shared/checks.ts';
import { openTestInternet, sendJsonReply } from '../../providers/testing/test-internet.ts';
import { openTestGoogle } from '../testing/open-test-google.ts';
import signed from '../testing/signed-mail.json' with { type: 'json' };
import { ADA, BOB, failure, loseReply } from '../testing/test-google.ts';
import { inspectGmailOneClick, sendGmailOneClick } from './one-click.ts';
import { createSendEmail, type SendEmailTools } from './send-email.ts';

const MESSAGES = '/gmail/v1/users/me/messages';
const to = (recipient: string) => ({ recipient, subject: 'Hello', body: 'Hi' });

test('a mail is sent once after its approval, and reads back as it was reviewed', async () => {
  const { turn, approve, server, comeBack } = await openTestGoogle();
  const subject = `Grüße 🎉 ${'aus Tromsø '.repeat(9)}=?x?=\r\nBcc: eve@example.com`;
  const plan = {
    action: 'send_email',
    task: { recipient: ' Bob@Example.com', subject, body: 'Första raden\n.\n第二行' },
  } as const;
  const signIn = await turn(plan);
  expect(signIn).toMatchObject({ reason: 'google_workspace_login_required', requiredPermissions: ['gmail'] });
  await comeBack(await server.consent(signIn.url));
  const review = await turn(plan);
  expect([review.approvalPreview?.kind, review.gmailApiPlan, server.posted]).toEqual([
    'email_messages',
    undefined,
    [],
  ]);

  server.expireAccessTokens();
  expect(await approve(review)).toMatchObject({ ok: true, output: { recipient: BOB, status: 'sent' } });
  expect(await approve(review)).toMatchObject({ reason: 'approval_expired' });
  const [stored, ...others] = listOf((await server.ask(MESSAGES)).messages);
  const { raw } = await server.ask(`${MESSAGES}/${membersOf(stored).id}?format=raw`);
  const mail = await PostalMime.parse(Buffer.from(String(raw), 'base64url'));
  expect(mail).toMatchObject({ to: [{ address: BOB }], subject: subject.replace('\r\n', ' ') });
  expect([mail.bcc, mail.text?.replaceAll('\r', '').trim(), others]).toEqual([undefined, plan.task.body, []]);
});

test('a mail that could not be sent waits as it was approved, and says what sending it takes', async () => {
  const { turn, approve, server, signIn } = await openTestGoogle(['gmail']);
  let waiting = await turn({ action: 'send_email', task: to(BOB) });
  server.interfere(`POST ${MESSAGES}`, () => failure(429, 'Slow down'));
  waiting = await approve(waiting);
  server.expireAccessTokens();
  server.interfere('POST /token', () => ({ status: 400, body: { error: 'invalid_grant' } }));
  const lacksAccess = await approve(waiting);
  expect([waiting, lacksAccess]).toMatchObject([
    { reason: 'permission_required', message: expect.stringContaining('Slow down') },
    {
      reason: 'permission_required',
      message: expect.stringMatching(/^Gmail needs to be reconnected/),
      requiredPermissions: ['gmail'],
      approvalPreview: { messages: [to(BOB)] },
    },
  ]);
  expect(server.posted).toEqual([]);
  await signIn(['gmail']);
  expect(await approve(lacksAccess)).toMatchObject({ ok: true });
  expect(server.posted).toHaveLength(1);
});

test.each([
  ['Hi', 'Hi'],
  ['Hi Bob, the shelf is up.', 'Hi, the shelf is up.'],
  ['Dear Bob,\n\nIt is up.', 'Hello,\n\nIt is up.'],
  ['Hi Bob and Zoe, it is up.', 'Hi Bob and Zoe, it is up.'],
  ['Hello team, it is up.', 'Hello team, it is up.'],
])('"%s" to Bob and Zoe is shown and sent as one for each, to her as "%s"', async (body, toZoe) => {
  const { turn } = await openTestGoogle(['gmail']);
  const task = { ...to(`${BOB}, zoe@example.com`), body };
  const messages = [
    { recipient: BOB, body },
    { recipient: 'zoe@example.com', body: toZoe },
  ];
  expect((await turn({ action: 'send_email', task })).approvalPreview).toMatchObject({ messages });
});

test.each([
  ['Please find attached the file.', true],
  ['The shelf is up.', false],
])('the review of "%s" says that no file goes with it: %s', async (body, isSaid) => {
  const plan = { accountEmail: ADA, messages: [{ recipient: BOB, subject: 'Hi', body }] };
  const sendEmail = createSendEmail({
    account: { googleCalendarApiStatus: async () => ({ configured: true }) },
    sending: { prepareGmailSend: async () => ({ plan }) },
  } as unknown as SendEmailTools);
  const { message } = await sendEmail({
    action: 'send_email',
    parameters: {},
    browserRuntime: null,
    turn: {},
  });
  expect(message?.includes('No file is attached')).toBe(isSaid);
});

test('a letter that begins with its subject and ends without a name is sent without these lines', async () => {
  const { turn } = await openTestGoogle(['gmail']);
  const body = '**To:** bob@example.com\n**Subject: Hello**\n\nHi\n[Your Name]\n[Your Position]';
  const review = await turn({ action: 'send_email', task: { ...to(BOB), body } });
  expect(review.approvalPreview).toMatchObject({ messages: [to(BOB)] });
});

test('what is not one plain message to one address, or not what was reviewed, is refused', async () => {
  const { gmail, server } = await openTestGoogle(['gmail']);
  for (const recipient of [
    'a,b@c.org',
    'a@c.org\r\nBcc:e@c.org',
    '<a@c.org>',
    'team:a@c.org;',
    '(a)b@c.org',
  ]) {
    expect(await gmail.prepareGmailSend(to(recipient))).toMatchObject({
      reason: 'gmail_message_details_invalid',
    });
  }
  expect(await gmail.prepareGmailSend({ messages: [to(BOB), to(BOB.toUpperCase())] })).toMatchObject({
    reason: 'gmail_duplicate_recipient',
  });
  const { plan } = await gmail.prepareGmailSend(to(BOB));
  expect(await gmail.runGmailSendPlan({ ...plan, messages: [to('eve@example.com')] })).toMatchObject({
    ok: false,
  });
  expect(server.posted).toEqual([]);
});

test.each([
  {
    trouble: loseReply,
    reached: 2,
    told: { reason: 'gmail_send_uncertain', outcomeUnknown: true },
    who: 'Sent to: a@example.com. Uncertain: b@example.com. Not sent to: c@example.com.',
    rest: undefined,
  },
  {
    trouble: () => failure(429, 'Slow down'),
    reached: 1,
    told: { reason: 'gmail_rate_limited' },
    who: 'Sent to: a@example.com. Not sent to: b@example.com, c@example.com.',
    rest: { action: 'send_email_batch', messages: [to('b@example.com'), to('c@example.com')] },
  },
])('a batch that stops at $told.reason is never offered whole again', async (one) => {
  const { trouble, reached, told, who, rest } = one;
  const { gmail, server } = await openTestGoogle(['gmail']);
  const { plan } = await gmail.prepareGmailSend({
    messages: ['a', 'b', 'c'].map((name) => to(`${name}@example.com`)),
  });
  server.interfere(`POST ${MESSAGES}`, (work) => work());
  server.interfere(`POST ${MESSAGES}`, trouble);
  const stopped = await gmail.runGmailSendPlan(plan!);
  expect(stopped).toMatchObject({ ...told, retryable: false, failed: [{ index: 1 }] });
  expect(stopped.message).toContain('Gmail sent 1 of 3 messages before stopping.');
  expect(stopped.message).toContain(`. ${who}`);
  expect(stopped.pendingTask).toEqual(rest);
  expect(server.posted).toHaveLength(reached);
});

test('who goes on after a batch that stopped halfway is shown only what was not sent', async () => {
  const { turn, approve, server, post, service } = await openTestGoogle(['gmail']);
  const messages = ['a', 'b', 'c'].map((name) => to(`${name}@example.com`));
  const action = 'send_email_batch';
  const review = await turn({ action, task: { messages } });
  server.interfere(`POST ${MESSAGES}`, (work) => work());
  server.interfere(`POST ${MESSAGES}`, () => failure(503, 'Away'));
  const { nextActions } = await approve(review);
  expect(nextActions).toMatchObject([{ label: 'Send the rest' }]);
  // The button asks no planner, who may take the rest for all of them.
  const { command: message, continuation } = membersOf(nextActions?.[0]);
  const before = service.requestsTo('/ai/operations/planConversationTurn').length;
  const { body } = await post('/api/agent-turn', { message, continuation, threadId: 'thread-0001' });
  expect(body.execution).toMatchObject({ approvalPreview: { messages: messages.slice(1) } });
  expect(service.requestsTo('/ai/operations/planConversationTurn')).toHaveLength(before);
  const again = await turn({ action, task: {}, details: { relationship: 'continue_pending' } });
  expect(again.approvalPreview?.messages).toMatchObject(messages.slice(1));
  expect(await approve(again)).toMatchObject({ ok: true });
  expect(server.posted).toHaveLength(3);
});

test('who stops a batch in the middle is told who got a mail, and the rest get none', async () => {
  const { turn, approve, server, get, post } = await openTestGoogle(['gmail']);
  const messages = ['a', 'b', 'c'].map((name) => to(`${name}@example.com`));
  const review = await turn({ action: 'send_email_batch', task: { messages } });
  const { proposals } = (await get('/api/proposals?threadId=thread-0001')).body;
  server.interfere(`POST ${MESSAGES}`, (work) => work());
  server.interfere(`POST ${MESSAGES}`, async (work) => {
    await post('/api/agent-executions/thread-0001/cancel', {
      turnId: membersOf(listOf(proposals)[0]).turnId,
    });
    return work();
  });
  expect((await approve(review)).message).toContain(
    'Sent to: a@example.com. Uncertain: b@example.com. Not sent to: c@example.com.',
  );
  await expect.poll(() => server.posted.length).toBe(2);
});

test('only of several messages is it said that the later ones were not sent', async () => {
  const { gmail, server } = await openTestGoogle(['gmail']);
  const messageOf = async (...recipients: string[]) => {
    const { plan } = await gmail.prepareGmailSend({ messages: recipients.map(to) });
    server.interfere(`POST ${MESSAGES}`, loseReply);
    return (await gmail.runGmailSendPlan(plan!)).message;
  };
  expect(await messageOf(BOB, 'cy@example.com')).toContain('No later messages were sent.');
  expect(await messageOf(BOB)).toMatch(/to avoid duplicates\.$/);
});

test('a sheet with two columns of addresses is asked about, and each address gets one mail, or is left out', async () => {
  const { turn, server, service } = await openTestGoogle(['gmail', 'sheets']);
  const sheets = [
    { properties: { sheetId: 0, title: 'First' } },
    { properties: { sheetId: 7, title: "Ada’s 'list'", index: 1 } },
  ];
  const values = [
    ['Owner', '', 'Guest'],
    ['o@example.com', '', BOB],
    [],
    ['', '', 'BOB@example.com'],
    ['', '', 'cy@example.com'],
    ['', '', 'dan at example.com'],
  ];
  const laySheet = () => {
    server.interfere('GET /v4/spreadsheets/book?', () => ({ status: 200, body: { sheets } }));
    server.interfere("GET /v4/spreadsheets/book/values/'Ada%E2%80%99s%20''list'''?", () => ({
      status: 200,
      body: { values },
    }));
  };
  const action = 'send_email_batch';
  const url_or_query = 'https://docs.google.com/spreadsheets/u/1/d/book/edit#gid=7';
  laySheet();
  expect((await turn({ action, task: { subject: 'Party', body: 'Come!', url_or_query } })).message).toContain(
    'A (Owner), C (Guest)',
  );
  laySheet();
  const details = { relationship: 'continue_pending' };
  const review = await turn({ action, task: { emailColumn: 'guest' }, details });
  expect(review.message).toContain('Left out, without a valid email address: row 6.');
  expect(review.approvalPreview?.messages).toMatchObject([
    { recipient: BOB, subject: 'Party' },
    { recipient: 'cy@example.com' },
  ]);

  laySheet();
  const renamed = await turn({ action, task: { subject: 'Feast' }, details });
  expect(renamed.approvalPreview?.messages).toMatchObject([{ subject: 'Feast' }, { subject: 'Feast' }]);

  const fewer = await turn({ action, task: { messages: [to(BOB)] }, details });
  expect(fewer.approvalPreview?.messages).toMatchObject([to(BOB)]);
  await turn({ action, task: { messages: [to(BOB)] }, details });
  const asked = service.requestsTo('/ai/operations/planConversationTurn').map((one) => JSON.stringify(one));
  expect(asked[3]).toContain(`"sheetRecipients":["${BOB}","cy@example.com"]`);
  expect(asked[4]).not.toMatch(/"body":"Come!"|book|"sheetRecipients":\[/);

  laySheet();
  const task = { subject: 'Party', body: 'Come!', url_or_query, emailColumn: 'guest' };
  const withMore = await turn({ action, task: { ...task, messages: [to('ken@example.com')] } });
  const all = [BOB, 'cy@example.com', 'ken@example.com'].map((recipient) => ({ recipient }));
  expect(withMore.approvalPreview?.messages).toMatchObject(all);
});

async function openMailbox() {
  const internet = await openTestInternet();
  return {
    internet,
    inspect(mail: string, flags = '') {
      const raw = Buffer.from(mail).toString('base64url');
      internet.serve('gmail.googleapis.com', (_request, response) =>
        sendJsonReply(response, { id: 'm1', raw }),
      );
      const dkimResolver = async (name: string) => [
        [signed.keys[name.startsWith('weak') ? 'weak' : 'strong'] + flags],
      ];
      return inspectGmailOneClick('m1', 'token', { dkimResolver });
    },
  };
}

test('a list is left by the link that its sender signed, and by no other', async () => {
  const { internet, inspect } = await openMailbox();
  const asked: string[] = [];
  internet.serve('news.example.com', async (request, response) => {
    asked.push(`${request.method} ${request.url} ${await text(request)}`);
    response.end();
  });
  const inspection = await inspect(signed.messages.offered);
  expect(inspection).toMatchObject({
    available: true,
    sender: 'News <letter@example.com>',
    destination: 'news.example.com',
  });
  await expect(
    sendGmailOneClick({ ...inspection, targetUrl: 'https://news.example.com/stop?u=8' }),
  ).rejects.toThrow('changed after review');
  expect(await sendGmailOneClick(inspection)).toMatchObject({ ok: true, status: 200 });
  expect(asked).toEqual(['POST /stop?u=7 List-Unsubscribe=One-Click']);
});

test('a message that does not prove the method offers none', async () => {
  const { inspect } = await openMailbox();
  const { offered, ...faulty } = signed.messages;
  const changed = {
    tampered: offered.replace('u=7', 'u=8'),
    secondAuthor: `From: bank@example.com\r\n${offered}`,
    secondLink: `List-Unsubscribe: <https://eve.example.net/>\r\n${offered}`,
  };
  for (const [name, mail] of Object.entries({ ...faulty, ...changed })) {
    expect(await inspect(mail), name).toMatchObject({ available: false, fingerprint: null });
  }
  expect(await inspect(offered, '; t=y')).toMatchObject({ available: false });
  await expect(inspect(`X: ${'x'.repeat(131_072)}\r\n${offered}`)).rejects.toThrow('verification limit');
});
