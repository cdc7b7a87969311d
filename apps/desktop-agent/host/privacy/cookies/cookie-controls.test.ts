import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { onDamage } from '#common/storage/damage-reports.ts';
import { createProfileFiles } from '../profile-file.ts';
import { createCookieControls, createCookieControlsView } from './cookie-controls.ts';

const hosts = (count: number) => Array.from({ length: count }, (_, index) => `site${index}.example`);

test('turning the agent on is enough to be protected, unless the same change says otherwise', () => {
  const controls = createCookieControls();
  expect(controls.cookieStateFor('https://shop.example')).toBe('off');
  expect(controls.update({ enabled: true })).toMatchObject({
    consent: { answer: 'reject' },
    blockCookies: { enabled: true, keepNecessary: true },
  });
  expect(controls.update({ consent: { answer: 'off' }, enabled: true }).consent.answer).toBe('off');
  expect(controls.cookieStateFor('https://shop.example')).toBe('blocked');
  expect(
    createCookieControls().update({ enabled: true, blockCookies: { enabled: false } }).blockCookies.enabled,
  ).toBe(false);
});

test('settings survive a restart, and a damaged file is set aside for the defaults, and told of', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvan-cookies-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'data', 'cookie-controls.json');
  const files = createProfileFiles();
  const open = () => createCookieControls(files.open(path, 'cookies'));
  const controls = open();
  controls.update({ enabled: true });
  controls.update({ consent: { policy: ` ${'p'.repeat(2500)} ` } });
  await files.written();
  expect(open().getSettings()).toMatchObject({ enabled: true, consent: { policy: 'p'.repeat(2000) } });
  expect(readFileSync(path, 'utf8')).not.toContain('\n');
  if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o600);
  const damaged = vi.fn();
  onDamage(damaged);
  writeFileSync(path, '{"enabled":tr');
  expect(open().getSettings().enabled).toBe(false);
  expect(damaged).toHaveBeenCalledExactlyOnceWith('cookies');
  expect(readdirSync(join(folder, 'data'))).toEqual([expect.stringContaining('.json.corrupt-')]);
});

test('a site keeps its cookies when it, its domain or its banner was allowed', () => {
  const controls = createCookieControls();
  controls.update({
    enabled: true,
    consent: { sites: { 'bank.example': 'approve' } },
    blockCookies: { allowedSites: ['news.example'] },
  });
  const allowed = (site: string) => controls.cookiesAllowedFor(site);
  expect(['https://a.bank.example', 'm.news.example', 'othernews.example'].map(allowed)).toEqual([
    true,
    true,
    false,
  ]);

  // Its parent's allowance and approval must not keep it allowed.
  expect(controls.setCookiesAllowed('https://m.news.example', false)).toMatchObject({ ok: true });
  expect(controls.setCookiesAllowed('https://a.bank.example', false)).toMatchObject({ ok: true });
  expect(['a.bank.example', 'bank.example', 'news.example'].map(allowed)).toEqual([false, true, false]);
  expect(controls.setCookiesAllowed('intranet', true)).toEqual({ ok: false });
});

test('a site that no longer fits is refused, and nothing else is lost', () => {
  const controls = createCookieControls();
  const sites = Object.fromEntries(hosts(500).map((host) => [host, 'reject' as const]));
  controls.update({ enabled: true, consent: { sites }, blockCookies: { allowedSites: hosts(500) } });
  const before = controls.getSettings();
  expect(controls.setCookiesAllowed('new.example', true)).toEqual({ ok: false });
  expect(controls.setSiteAnswer('new.example', 'approve')).toEqual({ ok: false });
  expect(controls.getSettings()).toEqual(before);
  expect(controls.setCookiesAllowed('site7.example', true)).toMatchObject({ ok: true });
});

test('the policy decides where no rule does, and is asked once for each site', async () => {
  let time = 0;
  const classifySites = vi.fn(async ({ sites }: { sites: readonly { id: string; host: string }[] }) =>
    sites[0]?.host === 'down.example' ? null : { sites: [{ id: 'site', decision: 'approve' }] },
  );
  const onVerdict = vi.fn();
  const controls = createCookieControls({ classifySites, onVerdict, now: () => time });
  controls.update({
    enabled: true,
    consent: { policy: 'Accept shops', sites: { 'ruled.example': 'reject' } },
  });
  const decide = (site: string) => controls.decideConsent(`https://${site}`, { title: 'Shop' });

  expect(await Promise.all([decide('shop.example'), decide('shop.example')])).toEqual(['approve', 'approve']);
  expect(await decide('shop.example')).toBe('approve');
  expect(await decide('ruled.example')).toBe('reject');
  expect(classifySites).toHaveBeenCalledTimes(1);
  expect(controls.cookiesAllowedFor('shop.example')).toBe(true);
  expect(onVerdict).toHaveBeenCalledTimes(1);

  // Without an answer the default holds, and the service is left alone for a minute.
  expect([await decide('down.example'), await decide('down.example')]).toEqual(['reject', 'reject']);
  expect(classifySites).toHaveBeenCalledTimes(2);
  time = 60_000;
  await decide('down.example');
  expect(classifySites).toHaveBeenCalledTimes(3);
  controls.update({ consent: { policy: 'Another' } });
  expect(controls.cookiesAllowedFor('shop.example')).toBe(false);
  await decide('down.example');
  expect(classifySites).toHaveBeenCalledTimes(4);
});

test('a banner that the policy leaves open is not answered by the default', async () => {
  const classifySites = async () => ({ sites: [{ id: 'site', decision: 'off' }] });
  const controls = createCookieControls({ classifySites });
  controls.update({ enabled: true, consent: { answer: 'reject', policy: 'Leave banners of shops open' } });
  expect(await controls.decideConsent('https://shop.example')).toBe('none');
  expect(controls.cookieStateFor('https://shop.example')).toBe('blocked');
});

test('only what is enforced is told, and one failing listener stops nothing', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const controls = createCookieControls();
  const { view, adopt } = createCookieControlsView(() => controls);
  adopt(controls);
  const heard = vi.fn();
  view.onChange(() => {
    throw new Error('Mine');
  });
  view.onChange(heard);
  controls.update({ notify: false, insights: false });
  expect(heard).not.toHaveBeenCalled();
  controls.update({ blockCookies: { keepNecessary: false } });
  expect(heard).toHaveBeenCalledTimes(1);
  expect(view.protectionLevel()).toBe('strict');
});
