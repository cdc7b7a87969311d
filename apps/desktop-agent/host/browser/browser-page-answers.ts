import type { BrowserExecutionMessage } from '#shared/browser/contract.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type {
  BrowserExecutionNotice,
  DevToolsContext,
  OpenTabFact,
  RuntimeRequest,
  ViewportCapture,
} from '#shared/processes/messages.ts';
import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import { webHost } from '#shared/web/web-url.ts';
import type { PageView } from '#shell/types/index.ts';
import type { HostAnswers } from '../processes/requests/handle-runtime-message.ts';
import type { RuntimeLink, RuntimePeer } from '../processes/runtime-link.ts';
import type { RenderLeases } from './render-leases.ts';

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
  /** The page that was opened for the task, and not a tab of the person's in which it works. */
  forTask(taskId: string): BrowserPage | undefined;
  readonly ofCurrentWindow: readonly BrowserPage[];
  /** As the current window lists them. */
  readonly listed: readonly PageListEntry[];
  /** The Space that the person is in, null outside all. Undefined until their window tells. */
  readonly activeSpaceId: string | null | undefined;
  /** Hidden, blank and laid out like the page in view. */
  create(id: string, options: { readonly incognito: boolean }): Promise<PageView>;
  tellWindowOfPage(execution: BrowserExecutionMessage): void;
  captureViewport(page: BrowserPage, format: 'png' | 'jpeg'): Promise<ViewportCapture>;
  /** Null while the page's developer tools are closed. */
  devToolsContext(page: BrowserPage): Promise<DevToolsContext | null>;
  /** With what has not been sent yet. */
  isFilledIn(page: BrowserPage): Promise<boolean>;
  /** From what is saved for a field of the page. */
  isChoosing(page: BrowserPage): boolean;
}

export function createBrowserPageAnswers(
  pages: BrowserPages,
  leases: Omit<RenderLeases, 'isLeased'>,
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
      const { crashed = false, loading = false } = page?.view.state ?? {};
      return { available: page !== undefined, crashed, loading, targetId };
    },

    'orvan-browser:open-tabs': () => ({ tabs: tabsInView(pages) }),

    async 'orvan-browser:devtools-context'({ targetId, url }) {
      const page = pages.forTarget(targetId);
      const there = page && !page.view.state.closed && page.view.state.url === url;
      return { context: there ? await pages.devToolsContext(page) : null };
    },

    async 'orvan-browser:is-filled-in'({ targetId }) {
      const page = pages.forTarget(targetId);
      return { isFilledIn: page !== undefined && (await pages.isFilledIn(page)) };
    },

    'orvan-browser:is-choosing'({ targetId }) {
      const page = pages.forTarget(targetId);
      return { isChoosing: page !== undefined && pages.isChoosing(page) };
    },

    'orvan-browser:task-page': ({ taskId }) => ({ targetId: pages.forTask(taskId)?.view.targetId ?? null }),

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

/** The tabs of the Space in view. Private ones are nobody's to tell. */
function tabsInView({ listed, activeSpaceId }: BrowserPages): OpenTabFact[] {
  const open = listed.filter(({ incognito, internal, minimized }) => !incognito && !internal && !minimized);
  const [latest] = open.toSorted((one, other) => other.lastActivatedAt - one.lastActivatedAt);
  const shown = open.find(({ active }) => active) ?? latest;
  const spaceId = activeSpaceId === undefined && shown ? spaceOfPage(shown) : activeSpaceId;
  return open
    .filter((tab) => spaceOfPage(tab) === spaceId)
    .map(({ title, url, active }) => ({ title: title.slice(0, LONGEST_TITLE), url, active }));
}

const LONGEST_TITLE = 200;

/** Tells the window of the page that an agent works on how far it has got. */
export function showExecution(pages: BrowserPages, notice: BrowserExecutionNotice): void {
  const page = notice.targetId ? pages.forTarget(notice.targetId) : agentPageAt(pages, notice);
  if (!page || page.view.state.closed) return;
  pages.tellWindowOfPage({
    id: page.id,
    url: page.view.state.url,
    title: notice.title || page.view.state.title || 'Browser execution',
    progress: notice.progress ?? null,
    taskId: String(notice.taskId ?? ''),
    turnId: String(notice.turnId ?? ''),
    surfaceId: String(notice.surfaceId ?? ''),
    incognito: notice.incognito === true,
  });
}

/** The page that an agent has open at the same site. */
function agentPageAt(pages: BrowserPages, notice: BrowserExecutionNotice): BrowserPage | undefined {
  const site = webHost(notice.url);
  return pages.ofCurrentWindow.find(
    ({ view, userVisible, incognito }) =>
      site !== '' &&
      !userVisible &&
      incognito === (notice.incognito === true) &&
      webHost(view.state.url) === site,
  );
}
