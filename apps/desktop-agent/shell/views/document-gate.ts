import type { EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone } from '../pages/messages.ts';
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
  watch(session: EngineSession, isMainSession: boolean): Promise<unknown>;
}

const ASK_PATTERN = { urlPattern: `*${names.askPath}` };
const DOCUMENT_PATTERN = { urlPattern: '*', resourceType: 'Document' as const };

export function createDocumentGate(
  live: LiveView,
  leaving: Leaving,
  takeQuestion: (text: string) => Promise<string> | undefined,
): DocumentGate {
  let expected: string | undefined;
  let current: Guard | undefined;

  async function pass(session: EngineSession, paused: Paused): Promise<void> {
    const { requestId, request } = paused;
    const question = takeQuestion(request.postData ?? '');
    if (question) {
      const body = Buffer.from(await question).toString('base64');
      await session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, body });
    } else if (await mayGoOn(paused)) await session.send('Fetch.continueRequest', { requestId });
    else await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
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

function withoutFragment(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).href.replace(/#.*$/, '') : undefined;
}
