import { EventEmitter } from 'node:events';
import { type BrowserAutomation, createBrowserAutomation } from '../browser/browser-automation.ts';
import { refusal } from '../browser/reading/page-source.ts';
import type { BrowserPlans } from '../browser/steps/browser-steps.ts';
import type { PageReading } from '../browser/types.ts';
import { type BrowserPage, type BrowserRuntime, createBrowserRuntimes } from '../runtime/browser-runtimes.ts';

const refusePlan = () => Promise.reject(new Error('This browser runs no plans.'));

export const noBrowserPlans: BrowserPlans = {
  runApprovedSandboxPlan: refusePlan,
  runProvidedSandboxPlan: refusePlan,
};

/** A browser whose one tab shows a page, with what happened to its pages in `steps`. */
export function createFakeBrowser(tab: { readonly id: string; readonly url: string }) {
  const steps: string[] = [];
  const page = createFakePage(tab.url);
  const runtime = createFakeRuntime([page]);
  const browser = createBrowserRuntimes(
    {
      launch: async () => runtime,
      createPage: async () => createFakePage(),
      createPrivate: async () => runtime,
      closePrivate: async () => void steps.push('private browser closed'),
    },
    '',
  );

  const real = createBrowserAutomation(noBrowserPlans, noPageReading);
  const browserAutomation: BrowserAutomation = {
    ...real,
    browserPageOperations: {
      ...real.browserPageOperations,
      run(locked, operation, waiting) {
        steps.push(`lock ${locked.url()}`);
        return real.browserPageOperations
          .run(locked, operation, waiting)
          .finally(() => steps.push('release'));
      },
    },
    resolveNativeBrowserPage: async (_runtime, id) => (id === tab.id ? page : null),
    createBrowserTargetBinding(bound, options) {
      const binding = real.createBrowserTargetBinding(bound, options);
      const noting = (step: string, work: () => void) => () => {
        work();
        steps.push(step);
      };
      return {
        ...binding,
        beginOperation: noting('begin', binding.beginOperation),
        settle: noting('settle', binding.settle),
      };
    },
  };
  return { page, steps, areas: { browser, browserAutomation } };
}

export function createFakeRuntime(pages: readonly BrowserPage[] = []): BrowserRuntime {
  const context = { pages: () => pages, newPage: async () => createFakePage(), close: async () => {} };
  const browser = { contexts: () => [context], isConnected: () => true, close: async () => {} };
  return { context, browser, ownsContext: true, sessionMode: 'launched' };
}

/** A page without content: it has an address, navigates and closes. */
export function createFakePage(firstUrl = 'about:blank', context: object = {}): BrowserPage {
  const events = new EventEmitter();
  const mainFrame = {};
  let url = firstUrl;
  let closed = false;
  return Object.assign(events, {
    url: () => url,
    context: () => context,
    mainFrame: () => mainFrame,
    isClosed: () => closed,
    async goto(next: string) {
      url = next;
      events.emit('framenavigated', mainFrame);
    },
    async close() {
      closed = true;
      events.emit('close');
    },
  }) as unknown as BrowserPage;
}

export const noPageReading: PageReading = {
  readBrowserPageSource: async () => refusal('source_page_unavailable'),
  readPageForQuestion: async () => refusal('source_page_unavailable'),
  readPageText: async () => refusal('source_page_unavailable'),
  watchOpenDocuments: async () => {},
};
