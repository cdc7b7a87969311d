import { expect, test } from 'vitest';
import { createVaultController } from './vault-controller.ts';

test('in place of a chosen profile that is gone no other person’s passwords are offered for import', async () => {
  let names = ['Default', 'Profile 1'];
  const call = async (action: string) =>
    action === 'settings'
      ? { ok: true, directChromeImportAvailable: true, profiles: names.map((id) => ({ id })) }
      : { ok: true, records: [] };
  const vault = createVaultController({ call } as unknown as Parameters<typeof createVaultController>[0]);
  const chosen = () => vault.store.snapshot().importProfile;
  await vault.refresh();
  expect(chosen()).toBe('Default');
  vault.chooseImportProfile('Profile 1');
  names = ['Default'];
  await vault.refresh();
  expect(chosen()).toBe('');
});

test('whoever comes back to the page finds what was saved elsewhere meanwhile', async () => {
  const records: object[] = [];
  const call = async (action: string) =>
    action === 'settings' ? { ok: true, profiles: [] } : { ok: true, records };
  const vault = createVaultController({ call } as unknown as Parameters<typeof createVaultController>[0]);
  vault.follow(window);
  await vault.refresh();
  records.push({ origin: 'https://shop.example', username: 'ada' });
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.poll(() => vault.store.snapshot().saved).toMatchObject([{ username: 'ada' }]);
});
