import { afterAll, beforeAll, expect, test } from 'vitest';

import { act, click, complete, type Move, scriptAgent } from '../../../../../tests/browser/scripted-agent.ts';
import { withBrowserExecutionOwner } from '../../browser/execution-owner.ts';
import { createBrowserOperationCoordinator } from '../../browser/locks/coordinator.ts';
import { createRuntimePage } from '../../browser/native/launcher.ts';
import { createBrowserSteps } from '../../browser/steps/browser-steps.ts';
import { openTestAI } from '../../hosted/ai/open-test-ai.ts';
import { createSiteAddresses } from '../../hosted/policy/site-urls.ts';
import type { AgentTurnCore } from '../../turns/core/types.ts';
import { openTestPages } from '../testing/open-test-pages.ts';
import { createSendEmail, type SendEmailTools } from './send-email.ts';

const MAILBOX = 'https://mail.google.com/mail/u/1/';
const MAIL = { recipient: 'bob@example.com', subject: 'Grüße', body: 'See you on Friday.' };

let google: Awaited<ReturnType<typeof openTestPages>>;
beforeAll(async () => {
  google = await openTestPages();
});
afterAll(() => google.close());

test('without an OAuth client a mail is written in the open account’s mailbox, and sent after approval', async () => {
  const { ai, productPolicy, root: rootDir, service } = await openTestAI();
  const { browserRuntime } = google;
  const steps = createBrowserSteps({
    ai,
    productPolicy,
    rootDir,
    browser: {
      getRuntime: () => Promise.reject(new Error('Not this task’s browser.')),
      createPage: createRuntimePage,
    },
    operations: createBrowserOperationCoordinator(),
    siteAddresses: createSiteAddresses(productPolicy),
  });
  const runKnownAction: AgentTurnCore['runKnownAction'] = (given, action, parameters, turn = {}) =>
    steps.execute({ action, parameters, browserRuntime: given, turn });
  const sendEmail = createSendEmail({
    account: { googleCalendarApiStatus: async () => ({ configured: false }) },
    productPolicy,
    core: () => ({ runKnownAction }),
  } as unknown as SendEmailTools);
  const asTask = <Result>(work: () => Promise<Result>) => withBrowserExecutionOwner('task-1', work);
  const turn = { activeBrowserUrl: `${MAILBOX}#sent`, resolveRuntime: async () => browserRuntime };
  const send = (parameters: typeof MAIL) =>
    asTask(() => sendEmail({ action: 'send_email', parameters, browserRuntime: null, turn }));

  const sent: object[] = [];
  const fields = Object.keys(MAIL).map((name) => `<input name="${name}" aria-label="${name}">`);
  google.answer(MAILBOX, `<form method="post" action="send">${fields.join('')}<button>Send</button></form>`);
  google.answer(`${MAILBOX}send`, (form) => {
    sent.push(Object.fromEntries(new URLSearchParams(form)));
    return '<p>Message sent</p>';
  });
  const typing = Object.entries(MAIL).map(
    ([name, text]): Move =>
      ({ ref }) =>
        act('prepare', 'browser_type', { target: ref(name), text }),
  );
  const moves = [...typing, click('commit', 'Send'), complete('It was sent.', 'Message sent')];
  scriptAgent(service, { url: MAILBOX, effect: 'state_change', moves });

  expect(await send({ ...MAIL, recipient: 'eve,bob@example.com' })).toMatchObject({
    reason: 'gmail_message_details_invalid',
  });
  const review = await send(MAIL);
  expect([review.reason, sent]).toEqual(['permission_required', []]);
  const told = JSON.stringify(service.requestsTo('/ai/operations/browserMCPDecision')[0]?.body);
  for (const text of Object.values(MAIL)) expect(told).toContain(text);

  const done = await asTask(() =>
    steps.runApprovedSandboxPlan(browserRuntime, 'Mail Bob', review.sandboxPlan!.data!, {
      withBrowserPageLock: (_page, work) => work(),
    }),
  );
  expect([done.ok, sent]).toEqual([true, [MAIL]]);
});
