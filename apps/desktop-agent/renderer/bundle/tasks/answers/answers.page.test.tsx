import { type ComponentChildren, render } from 'preact';
import { act } from 'preact/test-utils';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { approvalDrafts } from '../turns/approval/approval-drafts.ts';
import { actionsForFile } from './actions/written-file-actions.ts';
import { proposals } from './approvals/proposals.ts';
import { ConnectedActionReview } from './connected-action-review.tsx';
import { GeneratedImage } from './generated-image.tsx';
import { CalendarInvitationCard } from './invitations/calendar-invitation-card.tsx';
import { TaskProgressCard } from './progress/task-progress-card.tsx';
import { ResultActionButton } from './result-action-button.tsx';
import type { ActionControl } from './use-action-control.ts';

const root = document.body.appendChild(document.createElement('div'));
afterEach(() => act(() => render(null, root)));

const draw = (view: ComponentChildren) => act(() => render(view, root));
const buttons = () => [...root.querySelectorAll('button')].map(({ textContent }) => textContent);
const mail = { recipient: 'mia@team.test', subject: 'Friday', body: 'At ten' };
const approval = (approvalToken: string, approvalPreview: Record<string, unknown>) => ({
  ...({ action: 'grant_permission', label: 'Approve' } as const),
  permission: { approvalToken },
  approvalPreview,
});
const edit = (length: number) => ({ edit_type: 'replace_document', replacement_text: 'a'.repeat(length) });

test.each([
  [{ kind: 'email_messages', messages: [mail] }, 'Review email', ['Discard', 'Approve and send']],
  [
    { kind: 'email_messages', messages: [mail, mail, mail] },
    'Review 3 emails',
    ['Discard', 'Approve and send 3 emails'],
  ],
  [{ kind: 'wordpress_post', status: 'publish', title: 'News' }, 'Public post', ['Discard', 'Publish post']],
  [{ kind: 'wordpress_post', title: 'News' }, 'WordPress draft', ['Discard', 'Save draft']],
  [{ kind: 'calendar_invitation', event: { title: 'Lunch' } }, 'Lunch', ['Discard', 'Send']],
  [{ kind: 'text_file', name: 'a.txt', text: 'Milk' }, 'Milk', ['Discard', 'Approve']],
  [{ kind: 'text_file', changes: '@@ 12 @@\n-Milk\n+Tea' }, 'Line 12-Milk+Tea', ['Discard', 'Approve']],
  [{ kind: 'page_action', fields: [{ label: 'Amount', value: '950' }] }, 'Amount950', ['Discard', 'Approve']],
  [
    { fields: [{ label: 'Text', value: '__a__\n[1]: b "c"' }] },
    'Text__a__\n[1]: b "c"',
    ['Discard', 'Approve'],
  ],
  [{ kind: 'generated_image', dataUrl: 'data:,' }, 'Google Doc', ['Discard', 'Approve']],
  [{ kind: 'generated_image' }, 'not available in saved history', []],
  [{ requests: [{ body: { a: 1 } }] }, 'ACTION Provider action{\n  "a": 1\n}', ['Discard', 'Approve']],
  [{ edits: [edit(2400)] }, 'Review proposed edit', ['Discard', 'Approve']],
  [{ edits: [edit(2400)] }, 'formatting, pictures and comments are lost', ['Discard', 'Approve']],
  [{ edits: [{ find_text: 'Old', replacement_text: '' }] }, 'This text is deleted', ['Discard', 'Approve']],
  [
    { edits: [edit(2400), edit(1)] },
    '2,401 characters proposed',
    ['Open full review', '×', 'Close review', 'Discard', 'Approve'],
  ],
])('the proposal %j shows "%s" and can be answered', (preview, text, answers) => {
  draw(<ConnectedActionReview approvalAction={approval('t', preview)} />);
  expect(root.textContent).toContain(text);
  expect(buttons()).toEqual(answers);
});

test('in a long line of a file the words that change are marked, and what stays far from them is left out', () => {
  const [before, after] = ['The club met on time. ', ' The boat was cleaned.'].map((text) => text.repeat(30));
  const changes = `@@ 1 @@\n-${before}It costs 40 euros.${after}\n+${before}It costs 90 euros.${after}`;
  draw(<ConnectedActionReview approvalAction={approval('t', { kind: 'text_file', changes })} />);
  const lines = [...root.querySelectorAll('.file-changes > :is(del, ins)')];
  expect(lines.map((line) => line.querySelector('mark')?.textContent)).toEqual(['40', '90']);
  for (const line of lines) expect(line.textContent?.length).toBeLessThan(300);
});

test('above the words of a model stands what is done, where and to whom', () => {
  const toWhom = ['kim@example.com', 'everyone@example.com'];
  const subject = { what: 'Send message', where: 'Mail', toWhom };
  const action = approval('t', { requests: [], summary: 'A reply to Kim' });
  draw(<ConnectedActionReview approvalAction={{ ...action, permission: { approvalToken: 't', subject } }} />);
  expect(root.textContent).toMatch(
    /Send message.*Mail.*kim@example.com, everyone@example.com.*A reply to Kim/,
  );
});

test('who is removed or made owner is said, also when they are among those who get it', () => {
  const bob = 'bob@example.com';
  const fields = [
    { label: 'To', value: bob },
    { label: 'Remove members', value: bob },
    { label: 'Owner', value: bob },
  ];
  const action = approval('t', { requests: [], fields });
  const subject = { what: 'Update', where: 'Groups', toWhom: [bob] };
  draw(<ConnectedActionReview approvalAction={{ ...action, permission: { approvalToken: 't', subject } }} />);
  const labels = [...root.querySelectorAll('dt')].map(({ textContent }) => textContent);
  expect(labels).toEqual(['Where', 'To', 'Remove members', 'Owner']);
});

test.each([
  ['refused', 'Discarded'],
  ['done', 'Approved by you'],
] as const)('a card that was %s somewhere can be answered nowhere any more', (state, text) => {
  const token = `elsewhere ${state}`;
  const preview = { kind: 'text_file', name: 'a.txt', text: 'Milk' };
  draw(<ConnectedActionReview approvalAction={approval(token, preview)} />);
  expect(buttons()).toHaveLength(2);
  const change = { approvalToken: token, threadId: 'task', turnId: '', privateSession: false, note: '' };
  act(() => proposals.hear({ ...change, state }));
  expect([buttons(), root.textContent]).toEqual([[], expect.stringContaining(text)]);
  // What it was about can be read again.
  expect(root.querySelector('details')?.textContent).toContain('Milk');
});

test('an approval can be taken back while it waits for a message to be understood, and not once it runs', () => {
  const change = { approvalToken: 'held', threadId: 'task', turnId: '', privateSession: false };
  const action = approval('held', { kind: 'text_file', name: 'a.txt', text: 'Milk' });
  draw(<ConnectedActionReview approvalAction={action} onApprove={() => new Promise(() => {})} />);
  const button = (text: string) =>
    [...root.querySelectorAll('button')].find(({ textContent }) => textContent === text);
  act(() => button('Approve')?.click());
  const seen = (['waits', 'runs'] as const).map((state) => {
    act(() => proposals.hear({ ...change, state, note: 'It waits.' }));
    return [button('Discard')?.disabled, root.textContent?.includes('It waits.')];
  });
  expect(seen).toEqual([
    [false, true],
    [true, false],
  ]);
  // The rest of its task may take long.
  act(() => proposals.hear({ ...change, state: 'runs', note: null, isDone: true }));
  expect([buttons(), root.textContent]).toEqual([[], expect.stringContaining('Approved by you')]);
});

test('an invitation cannot be changed once it is approved', () => {
  const event = { title: 'Lunch', startsAt: '2027-03-06T10:00', timeZone: 'Asia/Tokyo', attendees: [] };
  const action = approval('lunch', { kind: 'calendar_invitation', event });
  draw(<ConnectedActionReview approvalAction={action} onApprove={() => new Promise(() => {})} />);
  expect(buttons()).toContain('Edit details');
  act(() => [...root.querySelectorAll('button')].at(-1)?.click());
  expect(buttons()).toEqual(['Discard', 'Send']);
});

test('what is being changed in an invitation is there again with its card, also in another window, until it is discarded', async () => {
  const kept: unknown[] = [];
  const standing = (draft: object) => ({ approvalToken: 'edited', threadId: 'task', state: 'waits', draft });
  vi.stubGlobal('OrvanApi', {
    request: async (_path: string, { body }: { body: string }) => kept.push(JSON.parse(body).draft),
    json: async () => ({ proposals: [standing(kept.at(-1) as object)] }),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const event = { title: 'Review', startsAt: '2027-03-06T10:00', timeZone: 'Asia/Tokyo', attendees: [] };
  const action = approval('edited', { kind: 'calendar_invitation', event });
  const show = () => {
    draw(null);
    draw(<ConnectedActionReview approvalAction={action} onApprove={() => true} />);
    return root.querySelector('textarea');
  };
  const press = (text: string) =>
    act(() => [...root.querySelectorAll('button')].find(({ textContent }) => textContent === text)?.click());
  show();
  press('Edit details');
  const description = root.querySelector('textarea')!;
  description.value = 'Bring the contract.';
  act(() => void description.dispatchEvent(new Event('input', { bubbles: true })));
  expect(show()?.value).toBe('Bring the contract.');
  approvalDrafts.clear();
  expect(show()).toBeNull();
  await act(() => proposals.load('task'));
  expect(root.querySelector('textarea')?.value).toBe('Bring the contract.');
  press('Discard changes');
  expect(show()).toBeNull();
  await proposals.load('task');
  expect(show()).toBeNull();
});

test('beside the button of a long card stands what is wrong with its text', () => {
  const action = approval('t', { kind: 'text_file', text: 'Milk\n'.repeat(99) });
  const permission = { ...action.permission, textRemark: '*It breaks off.*' };
  draw(<ConnectedActionReview approvalAction={{ ...action, permission }} />);
  expect(root.querySelector('footer')?.textContent).toMatch(/^It breaks off\./);
});

test('a no that did not arrive leaves the question open', async () => {
  vi.stubGlobal('OrvanApi', { request: () => Promise.reject(new Error('offline')) });
  onTestFinished(() => void vi.unstubAllGlobals());
  draw(<ConnectedActionReview approvalAction={approval('t', { kind: 'text_file', text: 'Milk' })} />);
  root.querySelector('button')?.click();
  await vi.waitFor(() =>
    expect(root.querySelector('[role="alert"]')?.textContent).toContain('didn’t arrive'),
  );
  expect(root.querySelector('button')?.disabled).toBe(false);
});

test('what is being done can no longer be discarded', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const preview = { kind: 'text_file', name: 'a.txt', text: 'Milk' };
  draw(<ConnectedActionReview approvalAction={approval('t', preview)} onApprove={() => promise} />);
  const [discard, approve] = root.querySelectorAll('button');
  await act(() => approve?.click());
  expect(discard?.disabled).toBe(true);
  await act(async () => resolve());
  expect(discard?.disabled).toBe(false);
});

test('a proposed post is shown where it can neither run nor send anything', () => {
  const document = { html: '<script>steal()</script>' };
  draw(<ConnectedActionReview approvalAction={approval('t', { kind: 'wordpress_post', document })} />);
  const frame = root.querySelector('iframe');
  expect(frame?.getAttribute('sandbox')).toBe('');
  expect(frame?.getAttribute('srcdoc')).toMatch(/default-src 'none'.*<body><script>steal/);
});

test('an image that is uploaded only after approval is named in the preview', () => {
  const html = '<p>In May</p><img src="orvan-media:1" alt="The hall">';
  draw(<ConnectedActionReview approvalAction={approval('t', { requests: [], document: { html } })} />);
  expect(root.querySelector('iframe')?.getAttribute('srcdoc')).toMatch(/In May.*Image: The hall/);
});

test('an invitation shows its time in its own zone, and only links that lead to the calendar and the meeting', () => {
  const meeting = { meetingUrl: 'https://meet.evil.test/a', conferenceStatus: 'pending' };
  const calendarUrl = 'https://calendar.google.com/event';
  const event = { startsAt: '2026-03-06T10:00', timeZone: 'Asia/Tokyo', calendarUrl, ...meeting };
  draw(<CalendarInvitationCard event={event} sent />);
  expect(root.textContent).toContain('10:00');
  expect(root.textContent).toContain('still preparing the meeting link');
  expect([...root.querySelectorAll('a')].map(({ href }) => href)).toEqual([calendarUrl]);
  draw(<CalendarInvitationCard event={{ ...event, startsAt: '2026-03-06T00:00Z' }} />);
  expect(root.textContent).toContain('9:00');
});

test('a generated image is saved once, then shown where it lies', async () => {
  const handlers = {
    loadGeneratedImage: async () => ({ ok: true, mimeType: 'image/png', imageBase64: btoa('png') }),
    saveGeneratedImage: vi.fn(async () => ({ ok: true, path: '/downloads/image.png' })),
    revealDownload: vi.fn(),
  };
  draw(<GeneratedImage assetId="1" handlers={handlers} />);
  const image = `data:image/png;base64,${btoa('png')}`;
  await vi.waitFor(() => expect(root.querySelector('img')?.src).toBe(image));
  root.querySelector('button')?.click();
  await vi.waitFor(() => expect(buttons()).toEqual(['Show in Finder']));
  root.querySelector('button')?.click();
  expect(handlers.saveGeneratedImage).toHaveBeenCalledExactlyOnceWith(
    Uint8Array.from([112, 110, 103]),
    'generated-image.png',
  );
  expect(handlers.revealDownload).toHaveBeenCalledWith('/downloads/image.png');

  draw(<GeneratedImage assetId="2" handlers={{ loadGeneratedImage: async () => ({ ok: false }) }} />);
  const note = 'This image is no longer available on this device.';
  await vi.waitFor(() => expect(root.textContent).toBe(note));
});

test('the buttons under a written file tell which file they are for', async () => {
  const pressed: unknown[] = [];
  const hear = (_action: unknown, { dataset }: ActionControl) => pressed.push(dataset.filePath);
  const actions = actionsForFile('/notes/plan.txt');
  draw(actions.map((action) => <ResultActionButton key={action.label} action={action} onAction={hear} />));
  await act(async () => root.querySelectorAll('button').forEach((button) => void button.click()));
  expect(pressed).toEqual(['/notes/plan.txt', '/notes/plan.txt']);
});

test.each([
  ['plan', 'Planning'],
  ['approval', 'Preparing'],
])('a task at work begins with the stage “%s” of its page only if that is under way', (stage, text) => {
  const initialProgress = { stage, startedAt: 1, stageStartedAt: 1, updatedAt: 1, step: 1 };
  draw(<TaskProgressCard owner={{ taskId: 'a', turnId: 'b' }} initialProgress={initialProgress} />);
  expect(root.textContent).toContain(text);
});
