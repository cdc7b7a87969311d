import type { ShellPresentation } from '../../contracts/globals/host.ts';

/** A window that is wholly covered by others paints nothing until somebody sees it, and is ready all the same. */
const PAINTED_WITHIN_MS = 1_000;
const INTERNAL_DOCUMENTS = new Set(['preferences', 'agent-builder']);

/** Marks what kind of document the page is, before anything of it is painted. */
export function markDocument(root: HTMLElement, search: string): void {
  const parameters = new URLSearchParams(search);
  if (INTERNAL_DOCUMENTS.has(parameters.get('orvanta-document') ?? '')) {
    root.dataset.orvantaDocument = 'preferences';
  }
  if (parameters.get('window') === 'tab-only') root.dataset.orvantaTabWindow = 'loading';
}

export function createShellPresentation(page: Window): ShellPresentation {
  const { promise: ready, resolve } = Promise.withResolvers<true>();

  async function finish(): Promise<void> {
    const { document } = page;
    if (document.readyState !== 'complete') await once(page, 'load');
    await document.fonts.ready;
    await new Promise((painted) => {
      page.requestAnimationFrame(painted);
      setTimeout(painted, PAINTED_WITHIN_MS);
    });
    const root = document.documentElement;
    if (root.dataset.orvantaTabWindow) root.dataset.orvantaTabWindow = 'ready';
    resolve(true);
  }

  return Object.freeze({ ready, finish });
}

function once(target: EventTarget, type: string): Promise<Event> {
  return new Promise((resolve) => target.addEventListener(type, resolve, { once: true }));
}
