// What the AI may learn of a page whose developer tools are open: recent errors and requests, without secrets.
import type { DevToolsContext } from '#shared/processes/messages.ts';
import { maskText } from '#shared/secrets/typed-secrets.ts';
import type { ConsoleLine, Off, PageView, Partitions, RequestInfo } from '#shell/types/index.ts';

const MOST_LINES = 40;
const MOST_REQUESTS = 60;
const LONGEST_TEXT = 800;
const LONGEST_URL = 1_000;
/** The most characters of a line that are kept, before it is cleaned. */
const LONGEST_RAW_TEXT = 8_000;

const SECRET_KEYS = 'authorization|password|passwd|secret|token|api[_-]?key|client[_-]?secret';
const REDACTIONS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:bearer|basic)\s+[\w.~+/=-]+/gi, '[authorization redacted]'],
  [/eyJ[\w-]{8,}\.[\w-]{8,}(?:\.[\w-]{8,})?/gi, '[token redacted]'],
  [/\b((?:set-)?cookie)\\?["']?\s*[:=].*/gi, '$1=[redacted]'],
  [
    new RegExp(
      String.raw`(${SECRET_KEYS})\\?["']?\s*[:=]\s*(?:"(?:\\.|[^"\\])*"|'[^']*'|\[\w+ redacted\]|[^\s,;]+)`,
      'gi',
    ),
    '$1=[redacted]',
  ],
];

type NetworkEntry = {
  -readonly [Key in keyof DevToolsContext['network'][number]]: DevToolsContext['network'][number][Key];
};

interface Log {
  lines: readonly ConsoleLine[];
  /** By the request's id, the oldest first. Filled only while the tools are open. */
  readonly requests: Map<number, { readonly startedAt: number; readonly entry: NetworkEntry }>;
}

export interface DevToolsContexts {
  initializeDevToolsContext(view: PageView): void;
  /** Null while the page's developer tools are closed. */
  collectDevToolsContext(view: PageView): DevToolsContext | null;
}

export function createDevToolsContexts(partitions: Pick<Partitions, 'get'>): DevToolsContexts {
  const logs = new WeakMap<PageView, Log>();

  function initializeDevToolsContext(view: PageView): void {
    const log: Log = { lines: [], requests: new Map() };
    let listening: readonly Off[] = [];
    logs.set(view, log);

    function record(isOpen: boolean): void {
      for (const off of listening) off();
      log.requests.clear();
      listening = isOpen ? recordRequests(view, log) : [];
    }

    view.on('console', (line) => {
      if (line.level !== 'error' && line.level !== 'warning') return;
      log.lines = [...log.lines, { ...line, message: line.message.slice(0, LONGEST_RAW_TEXT) }].slice(
        -MOST_LINES,
      );
    });
    // A snapshot never describes the page that was there before.
    view.on('navigation-started', ({ mainFrame, inPage }) => mainFrame && !inPage && log.requests.clear());
    view.on('committed', ({ mainFrame }) => {
      if (mainFrame) log.lines = [];
    });
    view.on('developer-tools', record);
    view.on('closed', () => record(false));
  }

  function recordRequests(view: PageView, { requests }: Log): Off[] {
    const traffic = partitions.get(view.partition).requests;

    function end({ id }: RequestInfo, outcome: Partial<NetworkEntry>): void {
      const known = requests.get(id);
      if (known)
        Object.assign(known.entry, outcome, { duration: Math.round(performance.now() - known.startedAt) });
    }

    return [
      traffic.beforeSend(({ id, url, method, type, view: sender }) => {
        if (sender !== view) return undefined;
        const entry = { url: cleanUrl(url), method: cleanText(method, 20), type };
        requests.set(id, {
          startedAt: performance.now(),
          entry: { ...entry, status: 0, failed: false, duration: 0, error: '' },
        });
        for (const old of [...requests.keys()].slice(0, -MOST_REQUESTS)) requests.delete(old);
        return undefined;
      }),
      traffic.completed((request) => end(request, { status: request.status })),
      traffic.failed((request) => end(request, { failed: true, error: cleanText(request.error) })),
    ];
  }

  function collectDevToolsContext(view: PageView): DevToolsContext | null {
    const log = logs.get(view);
    if (!log || !view.state.developerTools) return null;
    return {
      console: log.lines.map(({ level, message, url, line }) => ({
        level,
        text: cleanText(message),
        url: cleanUrl(url),
        line,
      })),
      network: [...log.requests.values()].map(({ entry }) => ({ ...entry })),
      unavailable: [],
    };
  }

  return Object.freeze({ initializeDevToolsContext, collectDevToolsContext });
}

export function cleanText(text: string, longest = LONGEST_TEXT): string {
  const withPlainUrls = text.replaceAll(/https?:\/\/[^\s"<>]+/gi, (url) => originAndPath(url) ?? '[URL]');
  const clean = REDACTIONS.reduce((left, [secret, mark]) => left.replaceAll(secret, mark), withPlainUrls);
  return maskText(clean).slice(0, longest);
}

function cleanUrl(url: string): string {
  return originAndPath(url)?.slice(0, LONGEST_URL) ?? cleanText(url, LONGEST_URL);
}

function originAndPath(address: string): string | undefined {
  const url = URL.parse(address);
  return url ? `${url.origin}${url.pathname}` : undefined;
}
