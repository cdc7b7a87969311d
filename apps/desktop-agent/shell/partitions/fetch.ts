import type { EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone, shellError } from '../engine/errors.ts';
import type { Internals } from '../internals.ts';
import type { PartitionResponse } from '../types/index.ts';

type Paused = Payload<'Fetch.requestPaused'>;

/**
 * Only a page that is being opened sends all the cookies that belong to its address. So a page nobody sees is sent
 * there, and its answer is taken away before it becomes a document.
 */
export async function fetchAsPage(
  { engine, sessions }: Internals,
  partition: string,
  url: string,
  signal?: AbortSignal,
): Promise<PartitionResponse> {
  signal?.throwIfAborted();
  if (!/^https?:$/.test(URL.parse(url)?.protocol ?? ''))
    throw shellError('failed', 'Only web addresses can be fetched.');
  const view = await sessions.openHelper(partition);
  const abort = () => void view.close();
  signal?.addEventListener('abort', abort);
  try {
    signal?.throwIfAborted();
    const { targetId } = view;
    const { sessionId } = await engine.connection.root.send('Target.attachToTarget', {
      targetId,
      flatten: true,
    });
    return await takeAnswer(engine.connection.session(sessionId), url);
  } catch (error) {
    throw signal?.aborted ? signal.reason : error;
  } finally {
    signal?.removeEventListener('abort', abort);
    await view.close();
  }
}

async function takeAnswer(session: EngineSession, url: string): Promise<PartitionResponse> {
  const answered = new Promise<PartitionResponse>((resolve, reject) => {
    session.on('Fetch.requestPaused', (paused) => {
      if (isRedirect(paused))
        session.send('Fetch.continueResponse', { requestId: paused.requestId }).catch(ignoreGone);
      else readAnswer(session, paused).then(resolve, reject);
    });
  });
  answered.catch(() => {});
  const patterns = [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }] as const;
  await session.send('Fetch.enable', { patterns: [...patterns] });
  await session.send('Network.enable');
  await session.send('Network.setCacheDisabled', { cacheDisabled: true });
  const opened = session.send('Page.navigate', { url }).then(({ errorText }) => {
    // Taking the answer away ends the page's load with this.
    if (errorText === 'net::ERR_ABORTED') return answered;
    throw shellError('failed', errorText ?? 'There was no answer.');
  });
  return Promise.race([answered, opened]);
}

function isRedirect({ responseStatusCode: status = 0, responseHeaders = [] }: Paused): boolean {
  return (
    status >= 300 && status < 400 && responseHeaders.some(({ name }) => name.toLowerCase() === 'location')
  );
}

async function readAnswer(session: EngineSession, paused: Paused): Promise<PartitionResponse> {
  const { requestId, request, responseStatusCode = 0, responseHeaders = [], responseErrorReason } = paused;
  if (responseErrorReason) {
    await session.send('Fetch.continueRequest', { requestId });
    throw shellError('failed', `The address could not be reached: ${responseErrorReason}.`);
  }
  const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
  await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  return Object.freeze({
    status: responseStatusCode,
    url: request.url,
    headers: new Headers(responseHeaders.map(({ name, value }): [string, string] => [name, value])),
    body: Uint8Array.from(Buffer.from(body, base64Encoded ? 'base64' : 'utf8')),
  });
}
