import { randomUUID } from 'node:crypto';

import type {
  CrashEvent,
  CrashReportClient,
  CrashReportSettings,
  ReportScope,
} from './optional-diagnostics.ts';

const REQUEST_LIMIT_MS = 10_000;
/**
 * How many reports may be on their way at once. An error that comes again and again must not flood the
 * service.
 */
const MOST_UNDER_WAY = 20;
const MOST_PLACES = 20;

/** Sends each report at once, and once. A report that doesn't arrive is lost: the log has it. */
export function createCrashReportClient(send: typeof fetch = fetch): CrashReportClient {
  let settings: CrashReportSettings | undefined;
  let service: ReportService | undefined;
  let isEnabled = false;
  let scope: Readonly<Record<string, unknown>> = {};
  const underWay = new Set<Promise<unknown>>();

  function captureException(error: unknown): void {
    if (!isEnabled || !service || underWay.size >= MOST_UNDER_WAY) return;
    const event = settings?.beforeSend({ ...scope, ...describe(error) });
    if (!event) return;
    const sending = post(service, event).catch(() => {});
    underWay.add(sending);
    void sending.finally(() => underWay.delete(sending));
  }

  async function post({ url, publicKey }: ReportService, event: CrashEvent): Promise<void> {
    const response = await send(url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${publicKey}` },
      body: JSON.stringify(event),
      signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
    });
    await response.body?.cancel();
  }

  return Object.freeze({
    initialize(given) {
      service = reportService(given.address);
      settings = given;
    },
    setEnabled(enabled) {
      isEnabled = enabled;
    },
    withScope(callback) {
      const tags: Record<string, string> = {};
      const extra: Record<string, unknown> = {};
      const mine: Record<string, unknown> = { tags, extra };
      const outer = scope;
      scope = mine;
      try {
        callback({
          setLevel: (level) => void Object.assign(mine, { level }),
          setTag: (name, value) => void Object.assign(tags, { [name]: value }),
          setExtra: (name, value) => void Object.assign(extra, { [name]: value }),
        } satisfies ReportScope);
      } finally {
        scope = outer;
      }
    },
    captureException,
    async flush(timeoutMs) {
      const { promise: timeIsUp, resolve } = Promise.withResolvers<boolean>();
      const timer = setTimeout(resolve, timeoutMs, false);
      const all = Promise.all(underWay).then(() => true);
      return Promise.race([all, timeIsUp]).finally(() => clearTimeout(timer));
    },
  } satisfies CrashReportClient);
}

interface ReportService {
  readonly url: string;
  readonly publicKey: string;
}

/** Reads `https://<public key>@<host>/<project>`, as a release has it. */
function reportService(address: string): ReportService {
  const url = URL.parse(address);
  const isAddress =
    url?.protocol === 'https:' && /^[0-9a-f]{32}$/.test(url.username) && /^\/\d+$/.test(url.pathname);
  if (!isAddress) throw new Error('The address of the crash-report service is not usable.');
  return { url: `${url.origin}${url.pathname}`, publicKey: url.username };
}

/** An error as it is reported. Of the stack only places in our own code are told: other paths may name the person. */
function describe(error: unknown): CrashEvent {
  const { name = 'Error', message = String(error), stack = '' } = error instanceof Error ? error : {};
  const places = stack.match(/\b(?:apps\/desktop-agent|shared)\/[\w./-]+\.(?:ts|js):\d+:\d+/g) ?? [];
  return {
    id: randomUUID(),
    time: new Date().toISOString(),
    exception: { values: [{ type: name, value: message, places: places.slice(0, MOST_PLACES) }] },
  };
}
