import { describe, expect, it, vi } from 'vitest';
import type { LoadResult, ShellWindow } from '#shell/types/index.ts';
import {
  frontendSurfaceMatches,
  frontendSurfaceUrl,
  isFrontendAddress,
  isLoopbackFrontendUrl,
  loadPackagedFrontend,
  resolveFrontendSource,
} from './frontend-origin.ts';

const UI = 'http://127.0.0.1:5183/?runtime-passive=1#top';

it.each([
  ['http://127.0.0.1:5183/', true],
  ['https://localhost/x', true],
  ['http://[::1]:5183/', true],
  ['http://127.0.0.2/', false],
  ['http://localhost.example.com/', false],
  ['', false],
])('%s is on this machine: %s', (url, loopback) => {
  expect(isLoopbackFrontendUrl(url)).toBe(loopback);
});

it.each([
  ['http://127.0.0.1:5183/any?x#y', UI, true],
  ['http://127.0.0.1:5184/', UI, false],
  ['about:blank', UI, false],
  ['about:blank', 'file:///ui.html', false],
  ['http://127.0.0.1:5183/', '', false],
  ['', '', false],
])('%s belongs to the UI at %j: %s', (value, frontendUrl, belongs) => {
  expect(isFrontendAddress(value, frontendUrl)).toBe(belongs);
});

it('names the pages of the UI', () => {
  expect(frontendSurfaceUrl(UI, '//voice-overlay.html')).toBe('http://127.0.0.1:5183/voice-overlay.html');
  expect(frontendSurfaceMatches('http://127.0.0.1:5183/a?x=1', UI, 'a')).toBe(true);
  expect(frontendSurfaceMatches('http://127.0.0.1:5183/a/', UI, 'a')).toBe(false);
  expect(frontendSurfaceMatches('http://127.0.0.1:5183/a', '', 'a')).toBe(false);
  expect(() => frontendSurfaceUrl('')).toThrow();
});

describe('loading the UI', () => {
  const windowOf = (load: LoadResult, ready: () => Promise<unknown>) => {
    const page = { load: vi.fn(async () => load), evaluate: vi.fn(ready) };
    return { page, window: { page } as unknown as ShellWindow };
  };
  const loaded = { ok: true, download: false } as const;

  it('refuses every other machine before anything is loaded', async () => {
    const { page, window } = windowOf(loaded, async () => true);
    await expect(loadPackagedFrontend({ window, url: 'https://example.com/' })).rejects.toThrow(
      'Refusing to grant the desktop bridge to a remote frontend origin.',
    );
    expect(page.load).not.toHaveBeenCalled();
    await expect(resolveFrontendSource({ startBundled: async () => 'https://example.com/' })).rejects.toThrow(
      'The privileged desktop frontend must use the packaged loopback server.',
    );
  });

  it('waits for the shell around a torn-off tab', async () => {
    const url = 'http://127.0.0.1:5183/?window=tab-only';
    const load = (ready: () => Promise<unknown>) => loadPackagedFrontend({ ...windowOf(loaded, ready), url });
    expect(await load(async () => true)).toEqual({ url, source: 'packaged' });
    await expect(load(async () => false)).rejects.toThrow('The detached tab shell is unavailable.');
    const timeout = Object.assign(new Error('No answer.'), { code: 'timeout' });
    await expect(load(() => Promise.reject(timeout))).rejects.toThrow(
      'The detached tab shell did not become ready.',
    );
  });

  it('fails when the page does not load', async () => {
    const refused = { ok: false, code: -102, description: 'ERR_CONNECTION_REFUSED', url: UI } as const;
    const { window } = windowOf(refused, async () => true);
    await expect(loadPackagedFrontend({ window, url: UI })).rejects.toThrow('ERR_CONNECTION_REFUSED');
  });
});
