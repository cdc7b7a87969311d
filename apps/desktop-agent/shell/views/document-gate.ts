import type { EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import { names } from '../pages/page-program.ts';
import type { NavigationRequest, Off } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import type { Leaving } from './questions.ts';

type Guard = (request: NavigationRequest) => 'allow' | 'block';
type Paused = Payload<'Fetch.requestPaused'>;

/** Every document passes here before it is asked for: the one moment at which a navigation can still be held. */
export interface DocumentGate {
  /** What the host loads itself is not asked about, its redirects are. */
  expect(url: string): void;
  guard(guard: Guard): Off;
  /** Makes a download of an address that the page would otherwise show. The page stays and hears nothing of it. */
  download(url: string): Promise<void>;
  /** A download is being asked for, which the engine tells like the beginning of a navigation. */
  readonly downloading: boolean;
  watch(session: EngineSession, isMainSession: boolean): Promise<unknown>;
}

const DOWNLOAD_ECHO_MS = 300;
const WEB = /^https?:/;

const ASK_PATTERN = { urlPattern: `*${names.askPath}` };
const DOCUMENT_PATTERN = { urlPattern: '*', resourceType: 'Document' as const };

export function createDocumentGate(
  live: LiveView,
  leaving: Leaving,
  takeQuestion: (text: string) => Promise<string> | undefined,
): DocumentGate {
  let expected: string | undefined;
  let current: Guard | undefined;
  let downloading = false;

  async function pass(session: EngineSession, paused: Paused): Promise<void> {
    const { requestId, request } = paused;
    if (downloading && paused.frameId === live.targetId) {
      await turnIntoDownload(session, paused);
      return;
    }
    if (paused.responseStatusCode !== undefined || paused.responseErrorReason) {
      await passResponse(session, paused);
      return;
    }
    const question = takeQuestion(request.postData ?? '');
    if (question) {
      const body = Buffer.from(await question).toString('base64');
      await session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body });
    } else if (await mayGoOn(paused)) {
      const replacesPage = paused.frameId === live.targetId && WEB.test(live.state.current.url);
      const interceptResponse = replacesPage && WEB.test(request.url);
      await session.send('Fetch.continueRequest', { requestId, interceptResponse });
    } else await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  }

  /** For a redirect to another program's address the engine would put its error page in the place of the document. */
  async function passResponse(session: EngineSession, paused: Paused): Promise<void> {
    const { requestId } = paused;
    const url = redirectOf(paused);
    if (!url || WEB.test(url)) return void (await session.send('Fetch.continueRequest', { requestId }));
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    live.events.emit('outside-link', { url, frame: live.frames.main });
  }

  async function download(url: string): Promise<void> {
    downloading = true;
    try {
      await live.session.send('Page.navigate', { url, referrer: live.state.current.url });
    } finally {
      // The window tells of the navigation that was none a moment later.
      setTimeout(() => (downloading = false), DOWNLOAD_ECHO_MS);
    }
  }

  async function mayGoOn({ frameId, request, redirectedRequestId }: Paused): Promise<boolean> {
    if (frameId !== live.targetId) return true;
    const url = `${request.url}${request.urlFragment ?? ''}`;
    const redirected = redirectedRequestId !== undefined;
    const isOurs = !redirected && request.url === expected;
    expected = undefined;
    if (!isOurs && current?.({ url, frame: live.frames.main, redirected }) === 'block') return false;
    return redirected || leaving.mayLeave();
  }

  return Object.freeze({
    expect(url: string) {
      expected = withoutFragment(url);
    },
    download,
    get downloading() {
      return downloading;
    },
    guard(guard: Guard): Off {
      current = guard;
      return () => {
        if (current === guard) current = undefined;
      };
    },
    watch(session: EngineSession, isMainSession: boolean) {
      session.on('Fetch.requestPaused', (paused) => void pass(session, paused).catch(ignoreGone));
      const patterns = isMainSession ? [ASK_PATTERN, DOCUMENT_PATTERN] : [ASK_PATTERN];
      return session.send('Fetch.enable', { patterns });
    },
  });
}

/** Whatever the server sends, the engine is told to keep it as a file. */
async function turnIntoDownload(session: EngineSession, paused: Paused): Promise<void> {
  const { requestId, responseStatusCode, responseHeaders = [] } = paused;
  if (responseStatusCode === undefined) {
    await session.send('Fetch.continueRequest', { requestId, interceptResponse: true });
    return;
  }
  const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
  const isAttachment = responseHeaders.some(
    ({ name, value }) => /^content-disposition$/i.test(name) && /^\s*attachment/i.test(value),
  );
  const headers = responseHeaders.filter(({ name }) => !/^content-disposition$/i.test(name));
  await session.send('Fetch.continueResponse', {
    requestId,
    ...(!isRedirect &&
      !isAttachment && {
        responseCode: responseStatusCode,
        responseHeaders: [...headers, { name: 'Content-Disposition', value: 'attachment' }],
      }),
  });
}

function redirectOf({ request, responseStatusCode = 0, responseHeaders = [] }: Paused): string | undefined {
  const location = responseHeaders.find(({ name }) => /^location$/i.test(name))?.value;
  const isRedirect = responseStatusCode >= 300 && responseStatusCode < 400;
  return isRedirect && location ? URL.parse(location, request.url)?.href : undefined;
}

function withoutFragment(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).href.replace(/#.*$/, '') : undefined;
}
