import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import { vi } from 'vitest';

import {
  RUNTIME_REQUEST_ANSWERS,
  type RuntimeRequestType,
  type RuntimeToHostMessage,
} from '#shared/processes/messages.ts';
import { startTestShell } from '#shell/testing/test-shell.ts';
import { startTestSite, type TestPage } from '#shell/testing/test-site.ts';
import { createHostLink, type HostChannel } from '../../runtime/host-link.ts';
import { launchBrowser } from '../native/launcher.ts';
import { createPageAutomationSession } from '../session/session.ts';
import { parseSnapshotLine } from '../session/snapshot-text.ts';

export type TestTabs = Awaited<ReturnType<typeof openTestTabs>>;

const BOUNDS = { x: 0, y: 0, width: 800, height: 600 };

/**
 * The runtime attached to real page views, with a small host of the test's own that answers for them. A tab's id is
 * its target id. One of these serves a whole test file.
 */
export async function openTestTabs(engineSwitches?: Readonly<Record<string, string>>) {
  const pages: Record<string, TestPage> = {};
  const [site, started] = await Promise.all([startTestSite(pages), startTestShell({}, engineSwitches)]);
  const { views, automation, partitions } = started.shell;
  const window = await started.openWindow();
  const endpoint = await automation.open({ port: 0, secret: 'test', offers: (view) => view !== window.page });
  // Without an answer the person is asked, and what they have open holds automation up.
  partitions
    .get('persist:web')
    .downloads.answerTarget(({ suggestedFilename }) => ({ path: join(started.folder, suggestedFilename) }));
  const heard: RuntimeToHostMessage[] = [];
  /** The tabs in which the person just chooses from a list. */
  const choosingIn = new Set<string>();
  const leases = new Map<string, () => unknown>();
  let opened = '';

  const createView = ({ visible = true, incognito = false } = {}) =>
    views.create({ window, partition: incognito ? 'private' : 'persist:web', visible, bounds: BOUNDS });

  async function answer(message: RuntimeToHostMessage): Promise<object | undefined> {
    if (message.type === 'orvan-browser:resolve-page-target') {
      const targetId = message.targetIds.find((id) => id === message.pageId) ?? null;
      const view = views.byTargetId(message.pageId);
      return { available: view !== undefined, loading: view?.state.loading === true, targetId };
    }
    if (message.type === 'orvan-browser:create-page') {
      const marker = `about:blank#orvan-runtime-${message.requestId}`;
      const view = await createView({ visible: false, incognito: message.incognito });
      await view.load(marker);
      opened = view.targetId;
      return { marker };
    }
    if (message.type === 'orvan-browser:task-page') return { targetId: opened || null };
    if (message.type === 'orvan-browser:capture-viewport') {
      const { targetId, format } = message;
      return {
        targetId,
        status: 'ready',
        reason: null,
        image: (await views.byTargetId(targetId)!.capture({ format })).bytes,
      };
    }
    if (message.type === 'orvan-browser:is-filled-in') {
      const field = 'document.querySelector("input, textarea")?.value';
      return { isFilledIn: Boolean(await views.byTargetId(message.targetId)?.evaluate(field)) };
    }
    if (message.type === 'orvan-browser:is-choosing') return { isChoosing: choosingIn.has(message.targetId) };
    if (message.type !== 'orvan-browser:render-lease') return undefined;
    if (message.operation === 'release') return void leases.get(message.requestId)?.();
    leases.set(message.requestId, await views.byTargetId(message.targetId)!.keepRendering());
    return { targetId: message.targetId, token: message.requestId };
  }

  const channel = Object.assign(new EventEmitter(), {
    connected: true,
    async send(message: RuntimeToHostMessage & { type: RuntimeRequestType; requestId: string }) {
      heard.push(message);
      const fields = await answer(message);
      const type = RUNTIME_REQUEST_ANSWERS[message.type];
      if (fields) channel.emit('message', { type, requestId: message.requestId, ...fields });
    },
  });
  const host = createHostLink(channel as unknown as HostChannel);
  const launch = () => launchBrowser(endpoint.url, host);
  const browserRuntime = await launch();
  const allPages = () => browserRuntime.browser.contexts().flatMap((context) => context.pages());

  /** Puts a page on the site and gives its address. Under `otherOrigin` it is a page of another site. */
  function serve(content: TestPage, origin = site.origin): string {
    const path = `/page-${Object.keys(pages).length}`;
    pages[path] = typeof content === 'string' ? `<!doctype html>${content}` : content;
    return origin + path;
  }

  /** A tab that shows this markup, with a session on it. Both end with `await using`. */
  async function open(content: TestPage, options: Parameters<typeof createView>[0] = {}) {
    const view = await createView(options);
    // As with a user who does not answer.
    view.answerDialog(() => new Promise(() => {}));
    const url = serve(content);
    await view.load(url);
    const page = await vi.waitUntil(() => allPages().find((one) => one.url() === url));
    await page.waitForLoadState();
    const session = await createPageAutomationSession(page);
    return {
      view,
      page,
      session,
      /** Whoever uses the tab beside automation. The page's own keyboard and mouse are automation's. */
      person: {
        async click(field: Locator) {
          const { x, y, width, height } = (await field.boundingBox())!;
          await view.pointer({ type: 'click', x: x + width / 2, y: y + height / 2 });
        },
        async type(text: string) {
          for (const key of text) {
            await view.press({ key });
            await sleep(30);
          }
        },
      },
      /** Takes a snapshot. `ref` gives the reference of the first node of that name or text. */
      async look() {
        const snapshot = await session.call('browser_snapshot');
        return { snapshot, ref: (text: string) => referenceOf(snapshot, text) };
      },
      async [Symbol.asyncDispose]() {
        await session.close();
        await view.close();
      },
    };
  }

  async function close(): Promise<void> {
    await browserRuntime.browser.close();
    await endpoint.close();
    await Promise.all([started[Symbol.asyncDispose](), site[Symbol.asyncDispose]()]);
  }

  return {
    browserRuntime,
    host,
    heard,
    choosingIn,
    site,
    shell: started.shell,
    window,
    launch,
    serve,
    createView,
    open,
    close,
  };
}

export function referenceOf(snapshot: string, text: string): string {
  const nodes = snapshot.split('\n').map(parseSnapshotLine);
  const reference = nodes.find((node) => node?.text === text && node.reference)?.reference;
  if (!reference) throw new Error(`Nothing is called "${text}" in:\n${snapshot}`);
  return reference;
}
