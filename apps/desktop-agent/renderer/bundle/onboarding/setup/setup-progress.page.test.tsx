import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';
import { emailVerificationJob, type SetupJob } from './setup-jobs.ts';
import { BrowserSetupProgress } from './setup-progress.tsx';
import { createBrowserSetupJobs } from './setup-runner.ts';

const bookmarks = (id: string): SetupJob => ({
  id,
  kind: 'bookmarks',
  groupId: id,
  groupLabel: id,
  label: `${id} bookmarks`,

  pending: 'Importing',
  complete: '500 bookmarks (the most from one browser) imported.',
  failure: 'Failed',
  run: async () => ({}),
});

test('left alone, the card goes from one imported browser to the next, and then away', async () => {
  vi.useFakeTimers();
  const jobs = createBrowserSetupJobs();
  render(<BrowserSetupProgress jobs={jobs} />, document.body);
  await act(() => jobs.start(['Chrome', 'Edge', 'Brave'].map(bookmarks)));
  for (const browser of ['Chrome', 'Edge', 'Brave']) {
    expect(document.body.textContent).toContain(
      `Bookmarks imported from ${browser}500 bookmarks (the most from one browser) imported.`,
    );
    await act(async () => void (await vi.advanceTimersByTimeAsync(3500)));
  }
  expect(document.body.textContent).toBe('');
  vi.useRealTimers();
});

test('what is done while a task hides the card is still told afterwards', async () => {
  vi.useFakeTimers();
  const jobs = createBrowserSetupJobs();
  render(<BrowserSetupProgress jobs={jobs} />, document.body);
  await act(() => jobs.start([bookmarks('Chrome')]));
  const card = document.querySelector<HTMLElement>('.onboarding-setup-progress');
  card?.style.setProperty('display', 'none');
  await act(async () => void (await vi.advanceTimersByTimeAsync(10_000)));
  expect(document.body.textContent).toContain('Bookmarks imported from Chrome');
  card?.style.removeProperty('display');
  await act(async () => void (await vi.advanceTimersByTimeAsync(3500)));
  expect(document.body.textContent).toBe('');
  vi.useRealTimers();
});

test('the card tells where the verification link lies until it was opened', async () => {
  vi.useFakeTimers();
  const jobs = createBrowserSetupJobs();
  render(<BrowserSetupProgress jobs={jobs} />, document.body);
  const sent = { savedIn: '/mail/link.txt' } as never;
  await act(() => jobs.start([emailVerificationJob('ada@example.com', async () => sent)]));
  await act(async () => void (await vi.advanceTimersByTimeAsync(10_000)));
  expect(document.body.textContent).toContain('Open the verification link in /mail/link.txt.');

  const account = { verified: true, primaryEmail: 'ada@example.com' };
  vi.stubGlobal('OrvanApi', { json: async () => ({ account }) });
  await act(async () => {
    window.dispatchEvent(new Event('focus'));
    await vi.advanceTimersByTimeAsync(100);
  });
  expect(document.body.textContent).toContain('Your email is verified.');
  await act(async () => void (await vi.advanceTimersByTimeAsync(3500)));
  expect(document.body.textContent).toBe('');
  vi.useRealTimers();
});

test('the card says whole why a password file was refused', async () => {
  const jobs = createBrowserSetupJobs();
  render(<BrowserSetupProgress jobs={jobs} />, document.body);
  const message = 'Couldn’t import this file. Choose a password CSV.';
  const passwords = (id: string): SetupJob => ({
    ...bookmarks(id),
    kind: 'passwords',
    run: async () => ({ needsAttention: true, message }),
  });
  await act(() => jobs.start(['Chrome', 'Edge'].map(passwords)));
  expect(document.querySelector('[role=alert]')?.textContent).toBe('Needs attention');
  expect([...document.querySelectorAll('p')].map((line) => line.textContent)).toContain(`Chrome ${message}`);
});
