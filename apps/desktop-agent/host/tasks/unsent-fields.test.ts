import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createFakeSecrets } from '../profile/credentials/fake-secrets.ts';
import { createSecureStorage } from '../profile/credentials/secure-storage.ts';
import { createUnsentFields } from './unsent-fields.ts';

async function openProfile() {
  const data = await mkdtemp(join(tmpdir(), 'orvan-unsent-fields-'));
  onTestFinished(() => rm(data, { recursive: true }));
  const storage = createSecureStorage({
    secrets: createFakeSecrets(),
    readEnabled: () => undefined,
    writeEnabled: () => {},
  });
  function start() {
    const fields = createUnsentFields<Page>({
      keyOf: ({ window }) => window,
      taskOf: ({ window }) => tasks.get(window) ?? '',
      isOfAnother: ({ window }, { windowKey, taskId }) =>
        window !== windowKey && openWindows.has(windowKey) && !(taskId && tasks.get(window) === taskId),
      tellPerson: () => {},
      storage: () => storage,
    });
    fields.profileMember.enter?.({ id: 'person', root: data, data });
    return fields;
  }
  return { start, file: join(data, 'unsent-fields.json') };
}

interface Page {
  window: string;
}
const page: Page = { window: 'first' };
const other: Page = { window: 'second' };
const openWindows = new Set([page.window, other.window]);
/** On screen, by window. */
const tasks = new Map<string, string>();

test('what was typed into a form is there after a restart until it is sent, and no secret of it on the disk', async () => {
  const { start, file } = await openProfile();
  const first = start();
  await first.keep(page, 'jira', { siteUrl: 'https://acme.example', email: '' });
  await first.keep(page, 'builder', { message: 'Sign in, my password is hunter2' });
  expect(await first.read(page, 'builder')).toEqual({ message: 'Sign in, my password is hunter2' });
  await first.keep(page, 'blog', { siteUrl: 'blog.example' }, { password: 'abcd efgh' });
  await first.keep(page, 'api https://shop.example', {}, { label: 'Shop' });
  expect(await first.read(page, 'blog')).toEqual({ siteUrl: 'blog.example', password: 'abcd efgh' });
  await first.saved();
  expect(await readFile(file, 'utf8')).not.toMatch(/hunter2|abcd|shop/i);

  const next = start();
  expect(await next.read(page, 'jira')).toEqual({ siteUrl: 'https://acme.example', email: '' });
  await next.keep(page, 'jira', {});
  await next.saved();
  const last = start();
  expect([await last.read(page, 'jira'), await last.read(page, 'builder')]).toEqual([
    {},
    { message: 'Sign in, my password is hunter2' },
  ]);
});

test('what is sent or cancelled in one window leaves the draft of another as it is, also over a restart', async () => {
  const { start } = await openProfile();
  const first = start();
  const typed = { name: 'Digest', steps: '1, 2' };
  await first.keep(page, 'builder', typed);
  expect(await first.read(other, 'builder')).toEqual({});
  await first.keep(other, 'builder', {});
  await first.keep(other, 'builder', { name: 'Weekly', steps: '1, 2' });
  await first.saved();

  const next = start();
  const [pageAgain, otherAgain] = [{ ...page }, { ...other }];
  expect(await next.read(pageAgain, 'builder')).toEqual(typed);
  await next.read(otherAgain, 'builder');
  await next.keep(otherAgain, 'builder', {});
  expect(await next.read(otherAgain, 'builder')).toEqual({});
  expect(await next.read(pageAgain, 'builder')).toEqual(typed);
});

test('what was typed in a window that is gone comes back in the next one, after its own', async () => {
  const fields = (await openProfile()).start();
  const gone = { window: 'gone' };
  await fields.keep(gone, 'jira', { email: 'ada@acme.example' });
  await fields.keep(page, 'jira', { email: 'bob@acme.example' });
  expect(await fields.read(page, 'jira')).toEqual({ email: 'bob@acme.example' });
  await fields.keep(page, 'jira', {});
  // Nothing has shown it yet, so nobody means it.
  await fields.keep(page, 'jira', {});
  expect(await fields.read(page, 'jira')).toEqual({ email: 'ada@acme.example' });
});

test('what was typed into a tab goes with it to another window, and is no longer in its old one', async () => {
  onTestFinished(() => tasks.clear());
  const { start } = await openProfile();
  const first = start();
  tasks.set(page.window, 'settings');
  const typed = { policy: 'Accept on banking sites' };
  await first.keep(page, 'cookies', typed);
  expect(await first.read({ ...other }, 'cookies')).toEqual({});
  tasks.delete(page.window);
  tasks.set(other.window, 'settings');
  expect(await first.read(other, 'cookies')).toEqual(typed);
  expect(await first.read(page, 'cookies')).toEqual({});
  await first.saved();
  expect(await start().read(other, 'cookies')).toEqual(typed);
});

test('a page that has gone to another window takes along what was typed in it', async () => {
  const fields = (await openProfile()).start();
  const moving = { ...page };
  await fields.keep(moving, 'builder', { name: 'Digest' });
  moving.window = other.window;
  expect(await fields.read(moving, 'builder')).toEqual({ name: 'Digest' });
  expect(await fields.read(page, 'builder')).toEqual({});
});

test('two pages of a window share a draft until one of them has sent it', async () => {
  const fields = (await openProfile()).start();
  const task = { ...page };
  await fields.keep(task, 'jira', { siteUrl: 'acme.example' });
  expect(await fields.read(page, 'jira')).toEqual({ siteUrl: 'acme.example' });
  await fields.keep(page, 'jira', { siteUrl: 'acme.example', email: 'ada@acme.example' });
  await fields.keep(page, 'jira', {});
  expect(await fields.read(task, 'jira')).toEqual({});
});

test('drafts of earlier versions, which no window owned, are still there', async () => {
  const { start, file } = await openProfile();
  await writeFile(file, JSON.stringify({ version: 1, forms: { todo: { dueDate: '2027-01-31' } } }));
  expect(await start().read(page, 'todo')).toEqual({ dueDate: '2027-01-31' });
});
