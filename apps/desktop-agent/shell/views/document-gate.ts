import type { DocumentAnswer, PageGate } from '../internals.ts';
import type { HeaderList, NavigationRequest, Off } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import type { Leaving } from './questions.ts';

type Guard = (request: NavigationRequest) => 'allow' | 'block';

/** Every document passes here before it is asked for: the one moment at which a navigation can still be held. */
export interface DocumentGate extends PageGate {
  /** What the host loads itself is not asked about, its redirects are. */
  expect(url: string): void;
  guard(guard: Guard): Off;
  /** Makes a download of an address that the page would otherwise show. The page stays and hears nothing of it. */
  download(url: string): Promise<void>;
  /** A download is being asked for, which the engine tells like the beginning of a navigation. */
  readonly downloading: boolean;
}

const DOWNLOAD_ECHO_MS = 300;
const WEB = /^https?:/;

export function createDocumentGate(live: LiveView, leaving: Leaving): DocumentGate {
  let expected: string | undefined;
  let current: Guard | undefined;
  let downloading = false;

  async function download(url: string): Promise<void> {
    downloading = true;
    try {
      await live.session.send('Page.navigate', { url, referrer: live.state.current.url });
    } finally {
      // The window tells of the navigation that was none a moment later.
      setTimeout(() => (downloading = false), DOWNLOAD_ECHO_MS);
    }
  }

  async function mayAsk({ url, redirected }: { url: string; redirected: boolean }): Promise<boolean> {
    if (downloading) return true;
    const isOurs = !redirected && withoutFragment(url) === expected;
    expected = undefined;
    if (!isOurs && current?.({ url, frame: live.frames.main, redirected }) === 'block') return false;
    return redirected || leaving.mayLeave();
  }

  function judge(answer: DocumentAnswer): 'refused' | HeaderList | undefined {
    if (downloading) return isRedirect(answer) ? undefined : asAttachment(answer.headers);
    const location = answer.headers.find(([name]) => name.toLowerCase() === 'location')?.[1];
    const url = isRedirect(answer) && location ? URL.parse(location, answer.url)?.href : undefined;
    if (!url || WEB.test(url)) return undefined;
    // For another program's address the engine would put its error page in the place of the document.
    live.events.emit('outside-link', { url, frame: live.frames.main });
    return 'refused';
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
    mayAsk,
    judgesAnswer: (url: string) => downloading || (WEB.test(live.state.current.url) && WEB.test(url)),
    judge,
  });
}

/** Whatever the server sends, the engine is told to keep it as a file. */
function asAttachment(headers: HeaderList): HeaderList | undefined {
  const isDisposition = (name: string) => name.toLowerCase() === 'content-disposition';
  if (headers.some(([name, value]) => isDisposition(name) && /^\s*attachment/i.test(value))) return undefined;
  return [...headers.filter(([name]) => !isDisposition(name)), ['Content-Disposition', 'attachment']];
}

function isRedirect({ status }: DocumentAnswer): boolean {
  return status >= 300 && status < 400;
}

function withoutFragment(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).href.replace(/#.*$/, '') : undefined;
}
