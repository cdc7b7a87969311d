import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { sharedBrowser } from '../../shell/testing/shared-browser.ts';
import { createPageServer } from '../scripts/page-server.ts';

const RENDERER = fileURLToPath(new URL('..', import.meta.url));

export interface OpenOptions extends BrowserContextOptions {
  /** Path and query of the page. */
  readonly path?: string;
  /** Runs in the page before any of its scripts: the place for a host of the test's own. */
  readonly before?: string | (() => void);
}

export interface PagesInBrowser {
  readonly origin: string;
  /** A page in a context of its own, so that tests share no storage. One that a test opens is closed after it. */
  open(options?: OpenOptions): Promise<Page>;
  /** Runs the source of a module, with what it imports from the renderer's folder, in the page. */
  run(page: Page, source: string): Promise<void>;
  close(): Promise<void>;
}

/** The built pages, served as the application serves them, in a browser without a window. */
export async function startPagesInBrowser(): Promise<PagesInBrowser> {
  const server = createPageServer(`${RENDERER}/dist`, console.error);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const browser = await sharedBrowser();
  const contexts: BrowserContext[] = [];

  return Object.freeze({
    origin,
    async open({ path = '/', before, ...options }: OpenOptions = {}) {
      const context = await browser.newContext(options);
      // Dozens of them that go on drawing would slow down whatever runs beside them.
      if (!closeAfterTest(context)) contexts.push(context);
      const page = await context.newPage();
      await page.addInitScript(greetedBefore);
      if (before) await page.addInitScript(before);
      await page.goto(origin + path);
      return page;
    },
    async run(page: Page, source: string) {
      const { outputFiles } = await build({
        stdin: { contents: source, resolveDir: RENDERER, loader: 'tsx' },
        bundle: true,
        write: false,
        format: 'iife',
        jsx: 'automatic',
        jsxImportSource: 'preact',
        loader: { '.css': 'empty' },
        logLevel: 'warning',
      });
      await page.evaluate(outputFiles[0]?.text ?? '');
    },
    async close() {
      await Promise.all(contexts.map((context) => context.close()));
      server.close();
    },
  });
}

/** False outside a test. */
function closeAfterTest(context: BrowserContext): boolean {
  try {
    onTestFinished(() => context.close());
    return true;
  } catch {
    return false;
  }
}

/** The person has been welcomed, and knows every tip. */
function greetedBefore(): void {
  const tips = ['spaces', 'ask', 'voice', 'cookies', 'writing', 'writing-tip'];
  const known = JSON.stringify(Object.fromEntries(tips.map((tip) => [tip, { used: true }])));
  try {
    localStorage.setItem('orvan.onboardingState', 'completed');
    localStorage.setItem('orvan.contextualGuidanceState', known);
  } catch {
    // A frame without an origin of its own keeps nothing.
  }
}
