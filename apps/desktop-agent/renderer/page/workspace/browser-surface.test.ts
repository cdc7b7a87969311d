/*
 * Drives the surface controller against a fake host and records what it reports. openSurface joins
 * a real BrowserPresentationController to a bridge whose methods a test can replace, and collects
 * every onCommitted call as text such as "a native by page". The tests then let requests, pushed
 * states and failures cross in different orders, and check who is named as the source of a commit
 * and whether the controller still follows the host afterwards.
 */
import { expect, it, vi } from 'vitest';

import type { PresentedSurface, SurfacePresentation } from '#shared/tabs/surface.ts';
import type { HostBridge } from '../../contracts/globals/host.ts';
import { BrowserPresentationController } from './browser-presentation.ts';
import { BrowserSurfaceController } from './browser-surface.ts';

const BOUNDS = { x: 0, y: 0, width: 800, height: 600 };

/**
 * A settled native state in which one id serves as tab, page and token; `more` overrides single
 * fields.
 */
function showing(
  pageId: string,
  revision: number,
  more: Partial<SurfacePresentation> = {},
): SurfacePresentation {
  return {
    revision,
    desiredTabId: pageId,
    committedTabId: pageId,
    nativePageId: pageId,
    documentKind: 'web',
    mode: 'native',
    suspended: false,
    pending: null,
    settledTransition: { token: pageId, status: 'committed' },
    ...more,
  };
}

const taken = (presentation: SurfacePresentation): PresentedSurface => ({
  ok: true,
  page: null,
  presentation,
});

/** A host whose tokens are the ids of the tabs, and that takes every commit. */
function openSurface(host: HostBridge = {}, isOverlayBlocking = () => false) {
  const commits: string[] = [];
  const cancelSurfacePresentation = vi.fn(async () => taken(showing('', 0)));
  const presentation = new BrowserPresentationController();
  const surface = new BrowserSurfaceController({
    bridge: {
      beginSurfacePresentation: async ({ tabId }) => ({ ...taken(showing('', 0)), token: tabId }),
      // Revision 2 leaves room below and above: a push with 1 is older than the commit, one with 3
      // is newer.
      commitSurfacePresentation: async ({ token }) => taken(showing(token, 2)),
      cancelSurfacePresentation,
      ...host,
    },
    presentation,
    bounds: () => BOUNDS,
    isOverlayBlocking,
    onCommitted: ({ committedTabId, mode }, by) => commits.push(`${committedTabId} ${mode} by ${by}`),
  });
  return { surface, presentation, commits, cancelSurfacePresentation };
}

// Both requests begin before either token arrives. When the token of "a" comes, "b" is already the
// current transition, so begin returns null and cancels "a" at the host.
it('shows only the later of two pages, and gives the token of the earlier back', async () => {
  const { surface, commits, cancelSurfacePresentation } = openSurface();
  expect(await Promise.all([surface.presentNative('a'), surface.presentNative('b')])).toEqual([
    null,
    { id: 'b' },
  ]);
  expect(commits).toEqual(['b native by page']);
  expect(cancelSurfacePresentation.mock.calls).toEqual([['a']]);
});

// The push inside the commit is refused because the request is still open; the one afterwards
// because revision 2 is not above the remembered 2.
it('tells of a commit once, whether its push comes before the answer or after it', async () => {
  const { surface, commits } = openSurface({
    async commitSurfacePresentation() {
      surface.acceptNativeCommit(showing('a', 2));
      return taken(showing('a', 2));
    },
  });
  await surface.presentNative('a');
  surface.acceptNativeCommit(showing('a', 2));
  expect(commits).toEqual(['a native by page']);
});

// Each push meets a committed "a" at revision 2. The end of an overlay is accepted as well, but it
// has the same tab, page, kind and token, so nothing is reported and the epoch stays.
it.each<[string, SurfacePresentation, string[]]>([
  ['another page', showing('b', 3), ['b native by host']],
  ['the end of an overlay', showing('a', 3), []],
  ['an older state', showing('b', 1), []],
  ['a hidden page', showing('b', 3, { suspended: true }), []],
  ['an open request', showing('b', 3, { pending: { token: 'c', mode: 'native', documentKind: 'web' } }), []],
  ['a cancelled request', showing('b', 3, { settledTransition: { token: 'c', status: 'cancelled' } }), []],
])('ends the work of its epoch only for a selection of the host: %s', async (_, pushed, followed) => {
  const { surface, presentation, commits } = openSurface();
  await surface.presentNative('a');
  surface.acceptNativeCommit(pushed);
  expect(commits.slice(1)).toEqual(followed);
  expect(presentation.current() === null).toBe(followed.length > 0);
});

// The push of "theirs" is turned away while "mine" is open. The stale answer carries the same
// state, and it is taken from there once the request is settled.
it('follows the page that the host presented while a request was open', async () => {
  const { surface, commits } = openSurface({
    async commitSurfacePresentation() {
      surface.acceptNativeCommit(showing('theirs', 4));
      return { ...taken(showing('theirs', 4)), ok: false, stale: true };
    },
  });
  expect(await surface.presentNative('mine')).toBeNull();
  expect(commits).toEqual(['theirs native by host']);
});

// A request left open after a failure would make isPending true and the push of "b" would be
// refused.
it.each(['beginSurfacePresentation', 'commitSurfacePresentation'])(
  'goes on following the host after %s has failed',
  async (method) => {
    const { surface } = openSurface({ [method]: () => Promise.reject(new Error('No window')) });
    await expect(surface.presentNative('a')).rejects.toThrow('No window');
    expect(surface.acceptNativeCommit(showing('b', 3))).toBe(true);
  },
);

// The commit goes out with resumeOverlay false and comes back suspended. By then nothing covers
// the page, so the controller resumes it before it publishes, and the mode reads native instead of
// suspended.
it('brings a page back that was committed behind an overlay which closed meanwhile', async () => {
  let isCovered = true;
  const host: HostBridge = {
    async commitSurfacePresentation({ resumeOverlay }) {
      isCovered = false;
      return taken(showing('a', 2, { suspended: resumeOverlay === false }));
    },
    resumeSurfacePresentation: vi.fn(async () => taken(showing('a', 3))),
  };
  const { surface, commits } = openSurface(host, () => isCovered);
  await surface.presentNative('a', { focus: false });
  expect(host.resumeSurfacePresentation).toHaveBeenCalledWith({ bounds: BOUNDS, focus: false });
  expect(commits).toEqual(['a native by page']);
});
