import type { EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone, shellError } from '../engine/errors.ts';
import type { Internals } from '../internals.ts';
import type { PartitionResponse } from '../types/index.ts';

type Paused = Payload<'Fetch.requestPaused'>;

/** The last answer to a request, which waits until it is known what becomes of it. */
export interface HeldAnswer {
  readonly session: EngineSession;
  /** The target of the page nobody sees. */
  readonly targetId: string;
  readonly paused: Paused;
  readonly status: number;
}

export interface HiddenRequest {
  readonly partition: string;
  readonly url: string;
  readonly referrer?: string;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Sends a request as a page that is being opened does, which alone sends all the cookies that belong to its address. So
 * a page nobody sees is sent there, and `take` gets its answer before that becomes a document.
 */
export async function requestAsPage<Result>(
  { engine, sessions }: Pick<Internals, 'engine' | 'sessions'>,
  { partition, url, referrer, signal }: HiddenRequest,
  take: (answer: HeldAnswer) => Promise<Result>,
): Promise<Result> {
  signal?.throwIfAborted();
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? ''))
    throw shellError('failed', 'Only web addresses can be fetched.');
  const view = await sessions.openHelper(partition);
  const abort = () => void view.close();
  signal?.addEventListener('abort', abort);
  try {
    signal?.throwIfAborted();
    const { targetId } = view;
    const { root } = engine.connection;
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const session = engine.connection.session(sessionId);
    const taken = new Promise<Result>((resolve, reject) => {
      session.on('Fetch.requestPaused', (paused) => {
        hold(session, paused, (status) => take({ session, targetId, paused, status }))?.then(resolve, reject);
      });
    });
    taken.catch(() => {});
    const patterns = [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }] as const;
    await session.send('Fetch.enable', { patterns: [...patterns] });
    await session.send('Network.enable');
    await session.send('Network.setCacheDisabled', { cacheDisabled: true });
    const navigation = { url, ...(referrer !== undefined && { referrer }) };
    const opened = session.send('Page.navigate', navigation).then(({ errorText }) => {
      // Taking the answer away ends the page's load with this.
      if (errorText === 'net::ERR_ABORTED') return taken;
      throw unreachable(errorText ?? 'no answer');
    });
    return await Promise.race([taken, opened]);
  } catch (error) {
    throw signal?.aborted ? signal.reason : error;
  } finally {
    signal?.removeEventListener('abort', abort);
    await view.close();
  }
}

/**
 * Holds an answer back until `take` has decided what becomes of it. Undefined for an answer that only leads
 * on to another address.
 */
function hold<Result>(
  session: EngineSession,
  { requestId, responseStatusCode: status = 0, responseHeaders = [], responseErrorReason }: Paused,
  take: (status: number) => Promise<Result>,
): Promise<Result> | undefined {
  const leadsOn = responseHeaders.some(({ name }) => name.toLowerCase() === 'location');
  if (status >= 300 && status < 400 && leadsOn) {
    session.send('Fetch.continueResponse', { requestId }).catch(ignoreGone);
    return undefined;
  }
  if (!responseErrorReason) return take(status);
  return session.send('Fetch.continueRequest', { requestId }).then(() => {
    throw unreachable(responseErrorReason);
  });
}

function unreachable(reason: string): Error {
  return Object.assign(shellError('failed', 'The site could not be reached.'), { cause: reason });
}

/** What the partition's own page would get from an address. */
export function fetchAsPage(internals: Internals, request: HiddenRequest): Promise<PartitionResponse> {
  return requestAsPage(internals, request, async ({ session, paused, status }) => {
    const { requestId, request, responseHeaders = [] } = paused;
    const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    return Object.freeze({
      status,
      url: request.url,
      headers: new Headers(responseHeaders.map(({ name, value }): [string, string] => [name, value])),
      body: Uint8Array.from(Buffer.from(body, base64Encoded ? 'base64' : 'utf8')),
    });
  });
}
