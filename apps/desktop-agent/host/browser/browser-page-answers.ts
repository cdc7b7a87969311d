import { errorMessage } from '#shared/coded-error.ts';
import type {
  BrowserExecutionNotice,
  DevToolsContext,
  RuntimeRequest,
  ViewportCapture,
} from '#shared/processes/messages.ts';
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { PageView } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { HostAnswers, HostListeners } from '../processes/requests/handle-runtime-message.ts';
import type { RuntimeLink, RuntimePeer } from '../processes/runtime-link.ts';

/** A tab, or a page without one that an agent works in. */
export interface BrowserPage {
  readonly id: string;
  readonly view: PageView;
  readonly incognito: boolean;
  /** False for a page that an agent has opened for itself. */
  readonly userVisible: boolean;
}

/** The pages of the built-in browser, as far as the runtime may reach them. */
export interface BrowserPages {
  /** By identity, never by address: the same page may be open twice. */
  forTarget(targetId: string): BrowserPage | undefined;
  forId(pageId: string): BrowserPage | undefined;
  readonly ofCurrentWindow: readonly BrowserPage[];
  /** Hidden, blank and laid out like the page in view. */
  create(id: string, options: { readonly incognito: boolean }): Promise<PageView>;
  /** To the window that shows the page. */
  sendToWindowOfPage(pageId: string, channel: string, payload: unknown): void;
  captureViewport(page: BrowserPage, format: 'png' | 'jpeg'): Promise<ViewportCapture>;
  /** Null while the page's developer tools are closed. */
  devToolsContext(page: BrowserPage): Promise<DevToolsContext | null>;
}

/** Keeps pages painting that nobody sees, for as long as a runtime watches them. */
export interface RenderLeases {
  /** Null when the page cannot be kept painting. */
  acquire(view: PageView, owner: RuntimePeer, requestId: string): Promise<string | null>;
  release(token: string, owner: RuntimePeer): void;
  /** Also takes back what the request is still being granted. */
  releaseRequest(requestId: string, owner: RuntimePeer): void;
  releaseOwner(owner: RuntimePeer): void;
}

export function createBrowserPageAnswers(
  pages: BrowserPages,
  leases: RenderLeases,
  link: Pick<RuntimeLink, 'onLost'>,
) {
  link.onLost(leases.releaseOwner);

  async function lease(request: RuntimeRequest<'orvan-browser:render-lease'>, owner: RuntimePeer) {
    if (request.operation === 'acquire') {
      const { targetId, requestId } = request;
      const page = pages.forTarget(targetId);
      return { targetId, token: page ? await leases.acquire(page.view, owner, requestId) : null };
    }
    if (request.operation === 'release') {
      if (request.token) leases.release(request.token, owner);
      leases.releaseRequest(request.requestId, owner);
    }
    return undefined;
  }

  return Object.freeze({
    'orvan-browser:render-lease': lease,

    async 'orvan-browser:capture-viewport'({ targetId, format }) {
      const page = pages.forTarget(targetId);
      if (!page) return { targetId, status: 'unavailable', reason: 'target_unavailable', image: null };
      return { targetId, ...(await pages.captureViewport(page, format === 'jpeg' ? 'jpeg' : 'png')) };
    },

    'orvan-browser:resolve-page-target'({ pageId, targetIds }) {
      const page = pages.forId(String(pageId));
      const candidates = Array.isArray(targetIds) ? targetIds : [];
      const targetId = candidates.find((candidate) => candidate === page?.view.targetId) ?? null;
      return { available: page !== undefined, targetId };
    },

    async 'orvan-browser:devtools-context'({ targetId, url }) {
      const page = pages.forTarget(targetId);
      const there = page && !page.view.state.closed && page.view.state.url === url;
      return { context: there ? await pages.devToolsContext(page) : null };
    },

    async 'orvan-browser:create-page'({ requestId, incognito }) {
      const marker = `about:blank#orvan-runtime-${requestId}`;
      try {
        const view = await pages.create(`runtime-${requestId}`, { incognito: incognito === true });
        const load = await view.load(marker);
        return load.ok ? { marker } : { error: load.description };
      } catch (error) {
        return { error: errorMessage(error) };
      }
    },
  } satisfies Partial<HostAnswers>);
}

export function createBrowserPageListeners(options: {
  readonly pages: BrowserPages;
  readonly showProviderLoginWindow: (login: { readonly url: string }) => Promise<unknown>;
  readonly closeProviderLoginWindow: () => unknown;
}) {
  const { pages, showProviderLoginWindow, closeProviderLoginWindow } = options;
  return Object.freeze({
    'orvan-browser:show-execution'(notice) {
      const page = notice.targetId ? pages.forTarget(notice.targetId) : agentPageAt(pages, notice);
      if (!page || page.view.state.closed) return;
      pages.sendToWindowOfPage(page.id, 'orvan-browser:execution', {
        id: page.id,
        url: page.view.state.url,
        title: notice.title || page.view.state.title || 'Browser execution',
        progress: notice.progress ?? null,
        taskId: String(notice.taskId ?? ''),
        turnId: String(notice.turnId ?? ''),
        surfaceId: String(notice.surfaceId ?? ''),
        incognito: notice.incognito === true,
      });
    },

    async 'orvan-browser:show-provider-login'({ url }) {
      try {
        await showProviderLoginWindow({ url });
      } catch (error) {
        hostLog.warn(`Could not open provider sign-in: ${errorMessage(error)}`);
      }
    },

    'orvan-browser:close-provider-login': () => closeProviderLoginWindow(),
  } satisfies HostListeners);
}

/** The page that an agent has open at the same site. */
function agentPageAt(pages: BrowserPages, notice: BrowserExecutionNotice): BrowserPage | undefined {
  const site = siteOf(notice.url);
  return pages.ofCurrentWindow.find(
    ({ view, userVisible, incognito }) =>
      site !== undefined &&
      !userVisible &&
      incognito === (notice.incognito === true) &&
      siteOf(view.state.url) === site,
  );
}

function siteOf(url: string): string | undefined {
  const address = parseWebUrl(url);
  return address ? plainHostname(address) : undefined;
}
