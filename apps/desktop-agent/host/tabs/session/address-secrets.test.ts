import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { createFakeSecrets } from '../../profile/credentials/fake-secrets.ts';
import { createSecureStorage } from '../../profile/credentials/secure-storage.ts';
import { createAddressSecrets } from './address-secrets.ts';
import { sanitizeState } from './saved-session.ts';
import { createBrowserSessionStateStore } from './session-file.ts';

const SIGNED = 'https://files.example/plan.pdf?X-Amz-Date=20260102&X-Amz-Signature=ab%2Fc9+f1&lang=de';
const SHARED = 'https://docs.example/?access_token=Lime4712#/plan?code=Kiwi4711&page=2';
const STATE = '{"as":"/plan?code=Kiwi4711"}';

/** One run of the application. */
async function start(data: string, isEnabled: boolean) {
  const storage = createSecureStorage({
    secrets: createFakeSecrets(),
    readEnabled: () => isEnabled,
    writeEnabled: () => {},
  });
  storage.setup.initialize({ hasCredentials: false });
  const secrets = createAddressSecrets({ storage: () => storage });
  secrets.profileMember.enter?.({ id: 'user', root: data, data });
  await secrets.read();
  return { secrets, file: createBrowserSessionStateStore(join(data, 'browser-session.json'), secrets) };
}

const ALL = { shared: SHARED, signed: SIGNED, state: STATE };
test.each<[string, [boolean, boolean], Partial<typeof ALL>]>([
  ['sealed, and back after a restart', [true, true], ALL],
  ['so, too, before protected storage has been set up', [false, false], ALL],
  [
    'left out when it can be used no more',
    [true, false],
    {
      shared: 'https://docs.example/#/plan?page=2',
      signed: 'https://files.example/plan.pdf?X-Amz-Date=20260102&lang=de',
      state: undefined,
    },
  ],
])(
  'the secrets in the addresses of open tabs are %s',
  async (_what, [isEnabled, isEnabledLater], expected) => {
    const data = mkdtempSync(join(tmpdir(), 'orvan-session-'));
    onTestFinished(() => rmSync(data, { recursive: true }));
    const earlier = await start(data, isEnabled);
    const history = { entries: [{ url: SHARED, state: STATE }, { url: SIGNED }], current: 1 };
    const open = sanitizeState({ tabs: [{ url: SIGNED, history }, { url: SHARED }] });
    earlier.file.write(open);
    await earlier.secrets.saved();
    const onDisk = readdirSync(data).map((name) => readFileSync(join(data, name), 'utf8'));
    expect(onDisk.join()).toContain('X-Amz-Date=20260102');
    expect(onDisk.join()).not.toMatch(/Kiwi4711|Lime4712|c9\+f1/);

    const later = await start(data, isEnabledLater);
    const { tabs } = later.file.read();
    expect(tabs.map(({ url }) => url)).toEqual([expected.signed, expected.shared]);
    const { shared, signed, state } = expected;
    expect(tabs[0]?.history?.entries.map((entry) => [entry.url, entry.state])).toEqual([
      [shared, state],
      [signed, undefined],
    ]);
    // Nothing is kept longer than its tab.
    later.file.write(sanitizeState({ tabs: [] }));
    await later.secrets.saved();
    expect(JSON.parse(readFileSync(join(data, 'address-secrets.json'), 'utf8'))).toEqual({ version: 1 });
  },
);
