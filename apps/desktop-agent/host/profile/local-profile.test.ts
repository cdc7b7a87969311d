import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { localProfileId } from '#common/local-profile.ts';
import { createLocalProfile } from './local-profile.ts';
import { createProfileActivation } from './profile-requests.ts';

const first = localProfileId('first');
const second = localProfileId('second');

function activeProfile() {
  const member = { enter: vi.fn(), leave: vi.fn() };
  const profile = createLocalProfile('/data/runtime', () => [{}, member]);
  return { profile, member };
}

test('opens every store for the profile, once', () => {
  const { profile, member } = activeProfile();
  expect(() => profile.activeProfileRoot()).toThrow('The local account profile is not active.');
  profile.activateLocalProfile(first);
  profile.activateLocalProfile(first);
  const root = join('/data/runtime/profiles', first);
  expect(member.enter.mock.calls).toEqual([[{ id: first, root, data: join(root, 'data') }]]);
  expect(member.leave).not.toHaveBeenCalled();
  expect(profile.activeProfileRoot()).toBe(root);
  expect(profile.activeBrowserPartition()).toBe(`persist:orvan-${first}`);
});

test('keeps the present profile when something of it must be closed first', () => {
  const { profile, member } = activeProfile();
  profile.activateLocalProfile(first);
  member.leave.mockImplementationOnce(() => {
    throw new Error('Close the active browser profile before switching accounts.');
  });
  expect(() => profile.activateLocalProfile(second)).toThrow('Close the active browser profile');
  expect(profile.activeLocalProfileId).toBe(first);
  profile.activateLocalProfile(second);
  expect(profile.activeLocalProfileId).toBe(second);
});

test('a profile that could not be opened whole is opened again', () => {
  const { profile, member } = activeProfile();
  member.enter.mockImplementationOnce(() => {
    throw new Error('disk full');
  });
  expect(() => profile.activateLocalProfile(first)).toThrow('disk full');
  profile.activateLocalProfile(first);
  expect(member.enter).toHaveBeenCalledTimes(2);
});

test('answers the runtime when everything has followed, or says why not', async () => {
  const { profile } = activeProfile();
  const followUp = vi.fn();
  const activate = createProfileActivation(profile, [followUp]);

  expect(await activate({ profileId: first })).toEqual({ ok: true, profileId: first });
  await activate({ profileId: first });
  expect(followUp.mock.calls).toEqual([[{ changed: true }], [{ changed: false }]]);
  expect(await activate({ profileId: '../other' })).toEqual({
    ok: false,
    error: 'The local account profile is invalid.',
  });
});
