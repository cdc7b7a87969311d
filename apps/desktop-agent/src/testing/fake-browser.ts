import { codedError } from '#shared/coded-error.ts';
import { type BrowserAutomation, noBrowserAutomation } from '../browser/browser-automation.ts';
import { type BrowserPage, createBrowserRuntimes } from '../runtime/browser-runtimes.ts';

/** A browser whose one tab shows a page, with what happened to its pages in `steps`. */
export function createFakeBrowser(tab: { readonly id: string; readonly url: string }) {
  const steps: string[] = [];
  const page = createPage(tab.url);
  const runtime = {
    context: { pages: () => [page], newPage: async () => createPage('about:blank'), close: async () => {} },
    browser: { close: async () => {} },
    ownsContext: true,
    sessionMode: 'launched',
  };
  const browser = createBrowserRuntimes(
    {
      launch: async () => runtime,
      createPage: async () => createPage('about:blank'),
      createPrivate: async () => runtime,
      closePrivate: async () => void steps.push('private browser closed'),
    },
    '',
  );

  const browserAutomation: BrowserAutomation = {
    ...noBrowserAutomation,
    browserPageOperations: {
      ...noBrowserAutomation.browserPageOperations,
      async run(locked, operation) {
        steps.push(`lock ${locked.url()}`);
        try {
          return await operation();
        } finally {
          steps.push('release');
        }
      },
    },
    resolveNativeBrowserPage: async (_runtime, id) => (id === tab.id ? page : null),
    requireBrowserTarget: (bound) => bound ?? noBrowserAutomation.requireBrowserTarget(bound),
    createBrowserTargetBinding(bound, { expectedUrl }) {
      if (!bound) return noBrowserAutomation.createBrowserTargetBinding(bound, Object.create(null));
      if (expectedUrl && bound.url() !== expectedUrl) throw codedError('BROWSER_TARGET_CHANGED', 'Moved on.');
      return {
        page: bound,
        beginOperation: () => void steps.push('begin'),
        settle: () => void steps.push('settle'),
        validateCapture: () => {},
        acceptCapture: () => {},
      };
    },
    runTargetedBrowserOperation: async ({ page, createPage, withPageLock, operation }) => {
      const target = page ?? (await createPage());
      return withPageLock(target, () => operation(target));
    },
  };
  return { page, steps, areas: { browser, browserAutomation } };
}

function createPage(url: string): BrowserPage {
  return { url: () => url, goto: async () => null };
}
