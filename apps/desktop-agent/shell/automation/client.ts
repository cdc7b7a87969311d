import type { Forward, Reply } from '../engine/connection.ts';
import { ignoreGone, shellError } from '../engine/errors.ts';
import type { Internals } from '../internals.ts';
import { names } from '../pages/page-program.ts';
import type { AutomationOptions, PageView, Views } from '../types/index.ts';
import { type BrowserHost, browserCalls } from './browser-calls.ts';
import { createContextNames } from './context-names.ts';
import { createKeyboard } from './keyboard.ts';
import { isForPages, pageCalls } from './page-calls.ts';

/** One program that drives pages. To it we look like a browser whose tabs are the views it is offered. */
export interface Client {
  /** Settles when the engine knows the client. */
  readonly ready: Promise<void>;
  receive(message: string): void;
  /**
   * Offers the view to the client, or takes it back. A view is new, has crashed or shows another page: it may
   * be offered now, or no longer.
   */
  look(view: PageView): void;
  close(): void;
}

export interface ClientParts extends Pick<Internals, 'engine' | 'sessions'> {
  readonly views: Views;
  readonly options: AutomationOptions;
  readonly send: (message: string) => void;
}

export interface Params {
  readonly [name: string]: unknown;
}

interface PageLink {
  readonly view: PageView;
  /** The view again for a session of the page itself, with which those of its frames and workers end. */
  readonly own: PageView | undefined;
  /** The browser session that asked for it and hears of its end. Empty for the client's first one. */
  readonly asker: string;
  readonly forward: Forward;
  readonly contexts: ReturnType<typeof createContextNames>;
}

const NO_SESSION = -32001;
const FAILED = -32000;
/** The calls by which a client presses keys and buttons, scripts included. */
const PRESSES = /^(Input\.|Runtime\.(evaluate|callFunctionOn)$)/;
const WRITES = /^Input\.(dispatchKeyEvent|insertText|imeSetComposition)$/;

export function createClient(parts: ClientParts): Client {
  const { engine, options, sessions, views } = parts;
  const keyboard = createKeyboard(views, sessions);
  /** Sessions of pages and of their frames and workers. */
  const links = new Map<string, PageLink>();
  /** Sessions through which the client speaks to the browser as a whole; the empty one is always there. */
  const browserSessions = new Set(['']);
  /** The session that announced a view's page to the client, by target. */
  const announced = new Map<string, Promise<string>>();
  /** The address at which the client last wrote in a page. */
  const writtenIn = new WeakMap<PageView, string>();
  let follows = false;
  let closed = false;
  let root = '';
  let toRoot: Forward = () => {};

  const ready = enter();

  /** Fails while the engine does not run. */
  async function enter(): Promise<void> {
    const { connection } = engine;
    const { sessionId } = await connection.root.send('Target.attachToBrowserTarget');
    root = sessionId;
    toRoot = connection.relay(sessionId, hearBrowser);
    if (closed) await leave();
  }

  function tell(message: object): void {
    if (!closed) parts.send(JSON.stringify(message));
  }

  function receive(text: string): void {
    const { id, method, params = {}, sessionId = '' } = JSON.parse(text);
    const answer = (reply: Reply) => tell({ id, ...reply, ...(sessionId && { sessionId }) });
    const linked = links.get(sessionId);
    if (linked) callPage(linked, method, params, answer);
    else if (browserSessions.has(sessionId)) callBrowser(sessionId, method, params, answer);
    else answer({ error: { code: NO_SESSION, message: 'Session with given id not found.' } });
  }

  function callBrowser(asker: string, method: string, params: Params, answer: (reply: Reply) => void): void {
    const call = browserCalls[method];
    if (call) settle(() => call(host, params, asker), answer);
    else answer(refusal(method));
  }

  function callPage(link: PageLink, method: string, params: Params, tellReply: (reply: Reply) => void): void {
    const own = pageCalls[method];
    const { view } = link;
    if (WRITES.test(method)) writtenIn.set(view, view.state.url);
    const mayLeave = async () =>
      writtenIn.get(view) === view.state.url || (await options.mayLeave?.(view)) !== false;
    const pass = (marked = params) => promised((settled) => link.forward(method, marked, settled));
    const finish = PRESSES.test(method) && !view.state.closed ? sessions.drive(view) : undefined;
    const answer = (reply: Reply) => {
      finish?.();
      tellReply(reply);
    };
    if (own) {
      const close = () => host.close(view);
      settle(() => own({ view, params, keyboard, sessions, mayLeave, close, pass }), answer);
    } else if (isForPages(method)) {
      // Not awaited: answers have to keep their place among the events.
      try {
        link.forward(method, link.contexts.translate(method, params), answer);
      } catch (error) {
        answer(failure(error));
      }
    } else answer(refusal(method));
  }

  function settle(work: () => unknown, answer: (reply: Reply) => void): void {
    Promise.resolve()
      .then(work)
      .then((result) => answer({ result: result ?? {} }))
      .catch((error) => answer(failure(error)));
  }

  function hearBrowser(event: string, payload: unknown): void {
    if (event !== 'Target.detachedFromTarget') return;
    const { sessionId, targetId } = payload as { sessionId: string; targetId: string };
    const asker = links.get(sessionId)?.asker;
    links.delete(sessionId);
    // The client keeps what it has for the session until then.
    if (asker) return void tell({ method: event, params: { sessionId, targetId }, sessionId: asker });
    const forget = (own: string) => {
      if (own !== sessionId) return;
      announced.delete(targetId);
      tell({ method: event, params: { sessionId, targetId } });
    };
    // A page that went before it could be announced is nothing to tell of.
    announced.get(targetId)?.then(forget, () => {});
  }

  function link(sessionId: string, view: PageView, own?: PageView, asker = ''): void {
    const contexts = createContextNames();
    const forward = engine.connection.relay(sessionId, (event, payload) => {
      const params = payload as Params;
      if (event === 'Target.attachedToTarget') link(String(params.sessionId), view);
      if (event === 'Target.detachedFromTarget') links.delete(String(params.sessionId));
      contexts.hear(event, params);
      if (!isOwnQuestion(event, params)) tell({ method: event, params, sessionId });
    });
    links.set(sessionId, { view, own, asker, forward, contexts });
  }

  async function attach(view: PageView, asker = ''): Promise<string> {
    const { targetId } = view;
    const attached = await promised((settled) =>
      toRoot('Target.attachToTarget', { targetId, flatten: true }, settled),
    );
    const { sessionId } = attached as { sessionId: string };
    link(sessionId, view, view, asker);
    return sessionId;
  }

  async function announce(view: PageView): Promise<void> {
    const { targetId } = view;
    const known = announced.get(targetId);
    if (known) return void (await known);
    const attached = attach(view);
    announced.set(targetId, attached);
    attached.catch(() => announced.delete(targetId));
    const [sessionId, targetInfo] = await Promise.all([attached, describe(view)]);
    // Its end has been told meanwhile, and would not be told again.
    if (!links.has(sessionId)) return;
    tell({
      method: 'Target.attachedToTarget',
      params: { sessionId, targetInfo, waitingForDebugger: false },
    });
  }

  /**
   * What the client is told of a view. The engine has a kind of its own for views; the client only knows
   * pages.
   */
  async function describe(view: PageView): Promise<object> {
    const { targetInfo } = await engine.connection.root.send('Target.getTargetInfo', {
      targetId: view.targetId,
    });
    const { parentId: _, ...info } = targetInfo as typeof targetInfo & { parentId?: string };
    return { ...info, type: 'page', attached: true };
  }

  /**
   * Whether the client may have the view. To a program a page that has crashed is lost for good, so the one
   * that is loaded in its place counts as new.
   */
  const isOffered = (view: PageView) =>
    !view.state.closed && !view.state.crashed && view.targetId !== '' && options.offers(view);

  function look(view: PageView): void {
    if (!follows || closed) return;
    if (isOffered(view)) announce(view).catch(ignoreGone);
    else for (const [sessionId, { own }] of links) if (own === view) detach(sessionId).catch(ignoreGone);
  }

  async function detach(sessionId: string): Promise<void> {
    await promised((settled) => toRoot('Target.detachFromTarget', { sessionId }, settled));
  }

  async function leave(): Promise<void> {
    // With its place in the engine all of its sessions end.
    await engine.connection.root.send('Target.detachFromTarget', { sessionId: root });
  }

  const host: BrowserHost = Object.freeze({
    get offered() {
      return views.all.filter(isOffered);
    },
    byTarget(targetId: unknown) {
      const view = views.all.find((one) => one.targetId === targetId);
      if (!view || !isOffered(view)) throw new Error('No target with given id found');
      return view;
    },
    async follow() {
      follows = true;
      await Promise.all(host.offered.map(announce));
    },
    async open(url: string) {
      if (!options.newView) throw new Error('New pages cannot be opened here.');
      const view = await views.create(await options.newView());
      await announce(view);
      if (url && url !== 'about:blank') void view.load(url).catch(ignoreGone);
      return view.targetId;
    },
    async close(view: PageView) {
      // A window does not live without its own page.
      if (view.window.page === view) await view.window.close();
      else await (options.close?.(view) ?? view.close());
    },
    addSession() {
      const sessionId = `browser-${browserSessions.size}`;
      browserSessions.add(sessionId);
      return sessionId;
    },
    async endSession(sessionId: string) {
      if (links.has(sessionId)) await detach(sessionId);
    },
    attach,
    describe,
    version: () => engine.connection.root.send('Browser.getVersion'),
  });

  return Object.freeze({
    ready,
    receive,
    look,
    close() {
      closed = true;
      if (root) leave().catch(ignoreGone);
    },
  });
}

/** Whether a dialog of the engine is one by which pages ask us things. Nobody else may answer those. */
function isOwnQuestion(event: string, { message }: Params): boolean {
  return event === 'Page.javascriptDialogOpening' && String(message).startsWith(names.askMark);
}

async function promised(call: (settled: (reply: Reply) => void) => void): Promise<unknown> {
  const reply = await new Promise<Reply>((resolve) => call(resolve));
  if ('error' in reply) throw shellError('failed', reply.error.message);
  return reply.result;
}

function refusal(method: string): Reply {
  return { error: { code: FAILED, message: `${method} is not offered here.` } };
}

function failure(error: unknown): Reply {
  return { error: { code: FAILED, message: error instanceof Error ? error.message : String(error) } };
}
