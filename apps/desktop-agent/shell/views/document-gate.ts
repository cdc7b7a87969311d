import type { DocumentAnswer, PageGate } from '../internals.ts';
import type { NavigationRequest, Off } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { untilKeyboardIsBack } from './loans.ts';
import type { Leaving } from './questions.ts';
import { untilShortcutIsHeard } from './typing-ahead.ts';

type Guard = (request: NavigationRequest) => 'allow' | 'block';

/** Every document passes here before it is asked for: the one moment at which a navigation can still be held. */
export interface DocumentGate extends PageGate {
  /** What the host loads itself is not asked about, its redirects are. */
  expect(url: string): void;
  guard(guard: Guard): Off;
}

const WEB = /^https?:/;

export function createDocumentGate(live: LiveView, leaving: Leaving): DocumentGate {
  let expected: string | undefined;
  let current: Guard | undefined;

  async function mayAsk({ url, redirected }: { url: string; redirected: boolean }): Promise<boolean> {
    const isOurs = !redirected && withoutFragment(url) === expected;
    expected = undefined;
    if (!isOurs && current?.({ url, frame: live.frames.main, redirected }) === 'block') return false;
    return redirected || leaving.mayLeave(url);
  }

  async function judge(answer: DocumentAnswer): Promise<'refused' | undefined> {
    const location = answer.headers.find(([name]) => name.toLowerCase() === 'location')?.[1];
    const url = isRedirect(answer) && location ? URL.parse(location, answer.url)?.href : undefined;
    if (!url) await Promise.all([untilShortcutIsHeard(live), untilKeyboardIsBack(live)]);
    if (!url || WEB.test(url)) return undefined;
    // For another program's address the engine would put its error page in the place of the document.
    live.events.emit('outside-link', { url, frame: live.frames.main });
    return 'refused';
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
    mayAsk,
    judgesAnswer: (url: string) => WEB.test(live.state.current.url) && WEB.test(url),
    judge,
  });
}

function isRedirect({ status }: DocumentAnswer): boolean {
  return status >= 300 && status < 400;
}

function withoutFragment(url: string): string | undefined {
  return URL.canParse(url) ? new URL(url).href.replace(/#.*$/, '') : undefined;
}
