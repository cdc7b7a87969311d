// Has the system's own authenticator create and use passkeys for websites, through a native add-on.
import { randomUUID } from 'node:crypto';

import { isFilledText, membersOf } from '#shared/checks.ts';
import type { Dialogs, Frame, PageView, Sender, ShellWindow } from '#shell/types/index.ts';
import { normalizePasskeyRequest, type PasskeyRequest } from './passkey-request.ts';
import { isFailure, type PasskeyFailure, type PasskeyResult, passkeyResponse } from './passkey-response.ts';

/** Where a website's page stands at this moment. */
export interface PasskeyPageContext {
  readonly owner: ShellWindow;
  readonly profile: string | null;
  /** In front of the person. */
  readonly presented: boolean;
}

/** `orvan-browser-passkeys.node`, which only macOS has. */
export interface PasskeyAddon {
  status(): { readonly available: boolean; readonly reason?: string };
  /**
   * Asks the system for a passkey. `request` is a `PasskeyRequest` as JSON. The handle names the window that
   * the system's sheet belongs to.
   */
  request(nativeId: string, request: string, windowHandle: Uint8Array | undefined): Promise<unknown>;
  cancel(nativeId: string): void;
}

export interface PasskeyStatus {
  /** `chromium`: the engine deals with passkeys itself. */
  readonly mode: 'chromium' | 'native' | 'unavailable';
  readonly reason?: string;
}

export interface PasskeyService {
  status(sender: Sender): PasskeyStatus;
  request(sender: Sender, request: unknown): Promise<PasskeyResult>;
  /** The page itself has given up. */
  cancel(sender: Sender, requestId: unknown): void;
  /** Something else has come in front: ends the request of a page that is no longer there. */
  cancelInactive(): void;
}

interface OpenRequest extends PasskeyPageContext {
  readonly page: PageView;
  readonly frame: Frame;
  readonly requestId: string;
  readonly cancel: () => void;
}

const failure = (name: string, message: string): PasskeyFailure => ({ error: { name, message } });
const DENIED = failure('NotAllowedError', 'The passkey request was cancelled or is unavailable.');
const UNAVAILABLE = failure(
  'NotAllowedError',
  'Passkeys are unavailable in this build. Use another sign-in method.',
);
const BUSY = failure('InvalidStateError', 'Another passkey request is open. Finish or cancel it first.');
const INCOMPLETE = failure('NotAllowedError', 'The passkey request could not be completed.');
/** What a website is told about its own request in so many words. */
const TOLD_ERRORS = ['TypeError', 'SecurityError', 'NotSupportedError'];

const NOTICES = {
  unavailable: {
    message: 'Passkeys are unavailable in this build.',
    detail: 'Use the website’s other sign-in method, or sign in with a passkey in another browser.',
  },
  permissionDenied: {
    message: 'Allow this browser to use passkeys.',
    detail:
      'Passkey access is turned off for this browser in macOS. Allow access in System Settings, then try signing in again. You can also use the website’s other sign-in method.',
  },
};

export function createPasskeyService(parts: {
  /** Undefined for a page that no website's tab shows. */
  readonly getContext: (page: PageView) => PasskeyPageContext | undefined;
  readonly loadAddon: () => PasskeyAddon;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly getWindowHandle?: (window: ShellWindow) => Uint8Array | undefined;
  readonly platform?: NodeJS.Platform;
}): PasskeyService {
  const { platform = process.platform } = parts;
  const noticed = new WeakSet<ShellWindow>();
  let loaded: PasskeyAddon | undefined;
  /** The request that is open: there is one in the whole application. */
  let open: OpenRequest | undefined;

  function addon(): PasskeyAddon {
    loaded ??= parts.loadAddon();
    return loaded;
  }

  function contextOf({ view, frame, origin }: Sender): PasskeyPageContext | undefined {
    const context = frame === view.mainFrame ? parts.getContext(view) : undefined;
    const isSecure = URL.parse(origin)?.protocol === 'https:';
    return isSecure && context && !context.owner.state.closed ? context : undefined;
  }

  function status(sender: Sender): PasskeyStatus {
    if (platform !== 'darwin') return { mode: 'chromium' };
    if (!contextOf(sender)) return { mode: 'unavailable' };
    try {
      const { available, reason } = addon().status();
      return { mode: available ? 'native' : 'unavailable', ...(reason !== undefined && { reason }) };
    } catch {
      return { mode: 'unavailable', reason: 'helper-unavailable' };
    }
  }

  async function request(sender: Sender, given: unknown): Promise<PasskeyResult> {
    const context = contextOf(sender);
    const { requestId } = membersOf(given);
    if (!context?.presented || !isFilledText(requestId, 100)) return DENIED;
    let asked: PasskeyRequest;
    try {
      asked = normalizePasskeyRequest(given, sender.origin);
    } catch (error) {
      const { name, message } = error as Error;
      return TOLD_ERRORS.includes(name) ? failure(name, message) : INCOMPLETE;
    }
    if (open) return BUSY;
    if (status(sender).mode !== 'native') {
      void notify('unavailable', sender.view, context.owner);
      return UNAVAILABLE;
    }
    try {
      const answer = await askSystem(sender, context, requestId, asked);
      const now = contextOf(sender);
      const isSame = now?.presented && now.owner === context.owner && now.profile === context.profile;
      if (!answer || !isSame || sender.frame.origin !== sender.origin) return DENIED;
      if (isFailure(answer.given) && answer.given.error.reason === 'permission-denied')
        void notify('permissionDenied', sender.view, context.owner);
      return await passkeyResponse(answer.given, asked);
    } catch {
      return INCOMPLETE;
    }
  }

  /** Has the system answer a request. Undefined when that was cancelled. */
  async function askSystem(
    { view: page, frame }: Sender,
    context: PasskeyPageContext,
    requestId: string,
    asked: PasskeyRequest,
  ): Promise<{ readonly given: unknown } | undefined> {
    const nativeId = randomUUID();
    const cancelled = Promise.withResolvers<undefined>();
    let isSettled = false;
    function cancel(): void {
      if (isSettled) return;
      isSettled = true;
      try {
        addon().cancel(nativeId);
      } catch {
        // The person sees no more of it than a sheet that stays.
      }
      cancelled.resolve(undefined);
    }

    const entry: OpenRequest = { ...context, page, frame, requestId, cancel };
    open = entry;
    const stopWatching = whenGone(page, context.owner, cancel, ['minimized']);
    const timer = setTimeout(cancel, asked.timeout);
    try {
      const handle = parts.getWindowHandle?.(context.owner);
      const answer = addon().request(nativeId, JSON.stringify(asked), handle);
      return await Promise.race([Promise.resolve(answer).then((given) => ({ given })), cancelled.promise]);
    } finally {
      isSettled = true;
      clearTimeout(timer);
      stopWatching();
      if (open === entry) open = undefined;
    }
  }

  /** Shows the person a notice, one at a time for each window, however often the page tries. */
  async function notify(notice: keyof typeof NOTICES, page: PageView, window: ShellWindow): Promise<void> {
    if (noticed.has(window)) return;
    noticed.add(window);
    const ending = new AbortController();
    const stopWatching = whenGone(page, window, () => ending.abort());
    try {
      const { signal } = ending;
      await parts.dialogs.message({
        kind: 'info',
        title: 'Passkey sign-in',
        ...NOTICES[notice],
        buttons: ['OK'],
        window,
        signal,
      });
    } catch {
      // The website has its answer already, and tells the person in its own way.
    } finally {
      stopWatching();
      noticed.delete(window);
    }
  }

  return Object.freeze({
    status,
    request,
    cancel({ view, frame }, requestId) {
      if (open?.page === view && open.frame === frame && open.requestId === requestId) open.cancel();
    },
    cancelInactive() {
      const now = open && parts.getContext(open.page);
      if (!now?.presented || now.owner !== open?.owner || now.profile !== open.profile) open?.cancel();
    },
  } satisfies PasskeyService);
}

/** Tells when another document is on its way into the page, or nobody can see it any more. */
function whenGone(
  page: PageView,
  window: ShellWindow,
  end: () => void,
  more: readonly 'minimized'[] = [],
): () => void {
  const offs = [
    page.on('navigation-started', ({ mainFrame, inPage }) => {
      if (mainFrame && !inPage) end();
    }),
    page.on('closed', end),
    ...(['closed', 'hidden', ...more] as const).map((event) => window.on(event, end)),
  ];
  return () => {
    for (const off of offs) off();
  };
}
