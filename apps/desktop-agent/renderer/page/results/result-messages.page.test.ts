/*
 * Pins down what a user reads or hears from a task result. The table feeds an execution and the
 * assistant's message to the final text; later tests cover raw account data, sign-in pages
 * mistaken for answers, and speech. The cases are mostly about precedence: which of several
 * competing texts wins, and when a result that calls itself finished must be overruled. Inputs are
 * bare literals, so each case shows the fewest fields that the code must cope with.
 */
import { expect, it } from 'vitest';
import type { CalendarMeeting } from '#shared/integrations/calendar.ts';
import { createStoppedTaskResult } from '#shared/tasks/stopped-result.ts';
import type { TaskPlan } from '#shared/tasks/task-plan.ts';
import { finalMessage } from './final-message.ts';
import { normalizeUserFacingResult } from './normalize-result.ts';
import { authenticationDiagnosticService } from './sign-in-diagnostic.ts';
import { voiceModeSpokenResult } from './voice-result.ts';

// Each row holds a name, the execution, the assistant's message and the expected text. Several
// rows set two sources against each other: "No page." from a failed execution must beat the
// assistant's "Done anyway", and a plan whose last output has an empty answer falls back to the
// step before it, trimmed to "First".
it.each([
  ['a failure', { ok: false, message: 'No page.' }, 'Done anyway', 'No page.'],
  ['a failure without words', { ok: false }, '', 'The requested action could not be completed.'],
  ['the answer of a connected tool', { outputText: 'Raw' }, 'Using the connected X MCP agent.', 'Raw'],
  [
    'an answer rather than the account that it is about',
    { message: 'You are on Pro.', outputText: '{"account_id":"1","email":"kim@x.example","plan":"Pro"}' },
    'You are on Pro.',
    'You are on Pro.',
  ],
  [
    'the last output of a plan that says something',
    {
      action: 'task_plan' as const,
      taskPlan: { steps: [{ id: 'a' }, { id: 'b' }] } as TaskPlan,
      outputs: { a: ' First ', b: { answer: '' } },
    },
    '',
    'First',
  ],
  [
    'every part of a plan that did two things',
    {
      action: 'task_plan' as const,
      outputs: { a: 'Saved.', b: 'It is noon.' },
      message: 'Saved.\n\nIt is noon.',
    },
    '',
    'Saved.\n\nIt is noon.',
  ],
  [
    'a stop, not what the turn before had done',
    createStoppedTaskResult({
      execution: { action: 'task_plan', outputs: { a: 'Invitation sent.' } },
      message: 'Stopped.',
    }).execution,
    'Stopped.',
    'Stopped.',
  ],
  [
    'a balance',
    {
      action: 'extract_stripe_balance' as const,
      extraction: { data: { found: true, balance: '12', currency: 'EUR' } },
    },
    '',
    '12 EUR — Stripe balance',
  ],
  [
    'projects',
    { action: 'list_jira_projects' as const, projects: [{ name: 'Site', key: 'ST' }, 'Plain', { id: 7 }] },
    '',
    '- Site (ST)\n- Plain\n- 7',
  ],
  [
    'every meeting of a day',
    {
      action: 'get_calendar_meetings' as const,
      meetings: [
        { time: '9:00', title: 'Stand-up' },
        ...['Lunch', 'Review', 'Party'].map((title) => ({ title })),
      ] as CalendarMeeting[],
    },
    '',
    '- 9:00 — Stand-up\n- Lunch\n- Review\n- Party',
  ],
])('tells %s', (_name, execution, assistantMessage, text) => {
  expect(finalMessage(execution, assistantMessage)).toBe(text);
});

// The leading "- " makes the text invalid as plain JSON, so the reader has to find the object
// behind it. Only two fields are given, yet seven lines come out.
it('reads the account out of raw data', () => {
  const text = finalMessage({ outputText: '- {"account_id":"1","email_verified":true}' });
  expect(text.split('\n')).toHaveLength(7);
  // Absent fields are spelled out as unknown rather than dropped, which keeps the number of lines
  // fixed.
  expect(text).toContain('Name: Unknown\nEmail: Unknown\nStatus: unknown');
  expect(text).toContain('Email verified: yes');
});

it('asks for the sign-in that a page wanted, whatever the result says of itself', () => {
  // The result claims success twice, with its flag and its status. The key that contains "gmail"
  // is enough to overrule both, although the address names no known host.
  const finished = {
    ok: true,
    status: 'completed',
    assistantMessage: 'gmail_sign_in_url: https://x.example',
  };
  expect(normalizeUserFacingResult(finished)).toMatchObject({
    ok: false,
    status: 'needs_input',
    execution: { needsLogin: true, reason: 'browser_login_required', loginService: 'Google' },
  });
  // A page title beside the personal Microsoft host does not count as a sign-in page. Once the
  // work host is there too, the text qualifies and the service is Microsoft.
  const personal = 'page_title: Sign in https://login.live.com';
  expect(authenticationDiagnosticService(personal)).toBe('');
  expect(authenticationDiagnosticService(`${personal} login.microsoftonline.com`)).toBe('Microsoft');

  // No text is needed here: the type of the pending step alone names the service.
  const calendar = { execution: { run: { pending: { type: 'google_calendar_login_required' } } } };
  expect(normalizeUserFacingResult(calendar).execution?.loginService).toBe('Google Calendar');
  // A pending sign-in must not rewrite a task that is still working or was interrupted. toBe
  // checks identity, so the very same object has to come back, not an equal copy.
  for (const atWork of [
    { ...calendar, status: 'working' },
    { execution: { ...calendar.execution, state: 'interrupted' } },
  ] as const) {
    expect(normalizeUserFacingResult(atWork)).toBe(atWork);
  }
  // A title key without a sign-in host is ordinary text, so this result also passes through
  // untouched.
  const plain = { status: 'completed', assistantMessage: 'A page_title: is a key.' };
  expect(normalizeUserFacingResult(plain)).toBe(plain);
});

it('speaks a result in a breath, and never says that a failure went well', () => {
  // The repeated word alone makes 1000 characters, far over the limit of 420, so the speech must
  // be cut and end in an ellipsis. Bold marks and the link address have to go, since they would be
  // read aloud.
  const long = `**See** [the page](https://a.example) ${'word '.repeat(200)}`;
  const { speech } = voiceModeSpokenResult({ ok: true, assistantMessage: long });
  expect(speech).toMatch(/^See the page word .*…$/);
  expect(speech.length).toBeLessThanOrEqual(420);
  expect(voiceModeSpokenResult({ ok: false, error: 'Offline' })).toEqual({
    display: 'Offline',
    speech: 'I couldn’t complete that task. Open it to review what happened.',
  });
  // A failure with an unknown outcome speaks its own message. The general failure sentence would
  // hide the warning against ordering twice.
  const message = 'The order may have arrived. Check before you order again.';
  const unknown = { ok: false, reason: 'execution_outcome_unknown' as const, message };
  expect(voiceModeSpokenResult({ ok: false, execution: unknown }).speech).toBe(message);
  // Both calls carry the same token and differ only in the preview. A spoken yes is offered only
  // while the preview is available; otherwise the user is sent to the task.
  const proposal = { reason: 'permission_required', permission: { approvalToken: 't' } };
  const asked = (approvalPreview: object) =>
    voiceModeSpokenResult({ execution: { ...proposal, approvalPreview } } as never).speech;
  expect(asked({})).toContain('Say yes');
  expect(asked({ unavailable: true })).toContain('Open the task');
});

it('says what a spoken "yes" would do, and not only what the AI calls it', () => {
  // With a named domain, action, place and both recipients are spoken before the assistant's own
  // words. With "local" the anchored pattern proves that nothing stands between the request and
  // those words.
  const subject = { what: 'Delete note', where: 'Example', toWhom: ['kim@x.example', 'lee@x.example'] };
  const asked = (domain: string) =>
    voiceModeSpokenResult({
      assistantMessage: 'A greeting is ready.',
      execution: { reason: 'permission_required', permission: { approvalToken: 't', domain, subject } },
    } as never).speech;
  const step = 'Delete note, Example, to kim@x.example, lee@x.example. A greeting is ready.';
  expect(asked('Example')).toContain(step);
  expect(asked('local')).toMatch(/^I need your approval. A greeting/);
});
