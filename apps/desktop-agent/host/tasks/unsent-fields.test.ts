import { mkdtemp, readFile, rm } from 'node:fs/promises';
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
    const fields = createUnsentFields({ tellPerson: () => {}, storage: () => storage });
    fields.profileMember.enter?.({ id: 'person', root: data, data });
    return fields;
  }
  return { start, onDisk: () => readFile(join(data, 'unsent-fields.json'), 'utf8') };
}
const page = {};

test('what was typed into a form is there after a restart until it is sent, and no secret of it on the disk', async () => {
  const { start, onDisk } = await openProfile();
  const first = start();
  await first.keep(page, 'jira', { siteUrl: 'https://acme.example', email: '' });
  await first.keep(page, 'builder', { message: 'Sign in, my password is hunter2' });
  expect(await first.read(page, 'builder')).toEqual({ message: 'Sign in, my password is hunter2' });
  await first.saved();
  expect(await onDisk()).not.toContain('hunter2');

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

test('what two windows have typed into one form stays until each has sent its own', async () => {
  const fields = (await openProfile()).start();
  const other = {};
  await fields.keep(page, 'details', { company: 'Acme', phone: '1' });
  expect(await fields.read(other, 'details')).toEqual({ company: 'Acme', phone: '1' });
  await fields.keep(page, 'details', { company: 'Acme', phone: '12' });
  await fields.keep(other, 'details', { company: '', phone: '1', title: 'Dr.' });
  expect(await fields.read({}, 'details')).toEqual({ company: '', phone: '12', title: 'Dr.' });
  await fields.keep(other, 'details', {});
  expect(await fields.read({}, 'details')).toEqual({ phone: '12' });
  await fields.keep(page, 'details', {});
  expect(await fields.read({}, 'details')).toEqual({});
});

test('a form that one window has sent as a whole stays whole in the window that has changed it', async () => {
  const fields = (await openProfile()).start();
  const other = {};
  await fields.keep(page, 'builder', { name: 'Digest', steps: '1, 2' });
  await fields.read(other, 'builder');
  await fields.keep(other, 'builder', { name: 'Digest B', steps: '1, 2' });
  await fields.keep(page, 'builder', null);
  expect(await fields.read({}, 'builder')).toEqual({ name: 'Digest B', steps: '1, 2' });
  await fields.keep(other, 'builder', null);
  expect(await fields.read({}, 'builder')).toEqual({});
});
