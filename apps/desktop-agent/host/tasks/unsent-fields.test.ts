import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createFakeSecrets } from '../profile/credentials/fake-secrets.ts';
import { createSecureStorage } from '../profile/credentials/secure-storage.ts';
import { createUnsentFields } from './unsent-fields.ts';

test('what was typed into a form is there after a restart until it is sent, and no secret of it on the disk', async () => {
  const data = await mkdtemp(join(tmpdir(), 'orvan-unsent-fields-'));
  onTestFinished(() => rm(data, { recursive: true }));
  const storage = createSecureStorage({
    secrets: createFakeSecrets(),
    readEnabled: () => undefined,
    writeEnabled: () => {},
  });
  const open = () => {
    const fields = createUnsentFields({ tellPerson: () => {}, storage: () => storage });
    fields.profileMember.enter?.({ id: 'person', root: data, data });
    return fields;
  };
  const first = open();
  await first.keep('jira', { siteUrl: 'https://acme.example', email: '' });
  await first.keep('builder', { message: 'Sign in, my password is hunter2' });
  expect(await first.read('builder')).toEqual({ message: 'Sign in, my password is hunter2' });
  await first.saved();
  expect(await readFile(join(data, 'unsent-fields.json'), 'utf8')).not.toContain('hunter2');

  const next = open();
  expect(await next.read('jira')).toEqual({ siteUrl: 'https://acme.example' });
  await next.keep('jira', {});
  await next.saved();
  expect([await open().read('jira'), await open().read('builder')]).toEqual([
    {},
    { message: 'Sign in, my password is hunter2' },
  ]);
});
