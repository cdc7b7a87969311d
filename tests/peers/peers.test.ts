/*
 * Tests the peer cache with a made-up peer in a temporary folder, then loads two real to-do lists
 * in the application's page view. The calls of the first test share one cache, so each builds on
 * what the one before left there.
 */
import { mkdtempDisposable, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { startTestShell } from '#shell/testing/test-shell.ts';
import { findPeer } from './peer.ts';
import { serveTodomvc, todomvc } from './todomvc.ts';

test('a peer that is half installed is passed over, fails in CI, and is installed once when it can be', async () => {
  await using cache = await mkdtempDisposable(join(tmpdir(), 'peers-'));
  const env = { XDG_CACHE_HOME: cache.path };
  const said = vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  onTestFinished(() => said.mockRestore());
  const install = (folder: string) => writeFile(join(folder, 'part'), '');
  const broken = {
    name: 'peer@1',
    // Writes a file before it fails, so there is something half done to clear away. The message
    // has two lines to show that only the first is reported.
    install: (folder: string) => install(folder).then(() => Promise.reject(new Error('No network\nat all'))),
  };

  expect(await findPeer(broken, env)).toBeUndefined();
  // Others may have something to say meanwhile.
  const ofPeer = said.mock.calls.map(([text]) => text).filter((text) => String(text).includes('peer@1'));
  expect(ofPeer).toEqual(['Passed over: what needs peer@1 (No network)\n']);
  // Rejects only if the failure before left no folder under the final name, which would count as
  // installed.
  await expect(findPeer(broken, { ...env, CI: '1' })).rejects.toThrow('peer@1 could not be installed.');
  const folder = await findPeer({ name: 'peer@1', install }, env);
  expect(folder).toContain(cache.path);
  // This installer would fail if it ran, so getting the folder proves that the cache answered.
  expect(await findPeer(broken, env)).toBe(folder);
});

test.skipIf(!todomvc)('the to-do lists draw themselves in a page view', async () => {
  await using site = await serveTodomvc();
  await using started = await startTestShell();
  const { page } = await started.openWindow({ page: { partition: 'web' } });
  for (const framework of ['react', 'emberjs'] as const) {
    await page.load(site.url(framework));
    await expect.poll(() => page.evaluate("document.querySelector('#new-todo') !== null")).toBe(true);
  }
});
