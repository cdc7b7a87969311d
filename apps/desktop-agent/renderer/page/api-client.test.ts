import { describe, expect, it, vi } from 'vitest';
import type { ApiBridge, ApiRequestOptions, ApiResponse, ApiResult } from '../contracts/globals/api.ts';
import { createApiClient } from './api-client.ts';

/** The client carries whatever it is given, so its tests aren't held to the areas' contracts. */
interface AnyRoute {
  request(path: string, options?: ApiRequestOptions): Promise<ApiResponse>;
  json(path: string, options?: ApiRequestOptions): Promise<unknown>;
}

const ndjson = { headers: { Accept: 'text/html, application/x-ndjson' } };

/** A client whose runtime reports `progress` and then answers with `answer`, or fails with it. */
function clientOf(answer: ApiResult | Error, progress: unknown[] = []) {
  const call = vi.fn<ApiBridge['call']>(async (_resource, _options, onProgress) => {
    for (const value of progress) onProgress?.(value);
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const fetch = vi.fn();
  const api = createApiClient({ bridge: () => ({ call, cancel: async () => {} }), fetch }) as AnyRoute;
  return { api, call, fetch };
}

async function linesOf(stream: ReadableStream<Uint8Array> | null | undefined): Promise<unknown[]> {
  const text = await new Response(stream).text();
  return text
    .split('\n')
    .slice(0, -1)
    .map((line) => JSON.parse(line));
}

describe('a request', () => {
  it.each<[string, ApiResult, ok: boolean, json: unknown, text: string]>([
    ['a record', { status: 201, headers: {}, body: { a: 1 } }, true, { a: 1 }, '{"a":1}'],
    ['a text of JSON', { status: 200, headers: {}, body: '{"a":1}' }, true, { a: 1 }, '{"a":1}'],
    ['any other text', { status: 404, headers: {}, body: 'Not here.' }, false, {}, 'Not here.'],
    ['nothing', { status: 0 }, false, {}, '""'],
  ])('answered with %s reads like a fetched response', async (_name, result, ok, json, text) => {
    const response = await clientOf(result).api.request('/api/x');
    expect(response).toMatchObject({ ok, status: result.status });
    expect(await response.json()).toEqual(json);
    expect(await response.text()).toBe(text);
  });

  it('hands the route’s progress to its caller', async () => {
    const onProgress = vi.fn();
    await clientOf({ status: 200 }, ['half']).api.request('/api/x', { onProgress });
    expect(onProgress.mock.calls).toEqual([['half']]);
  });

  it('goes to the page’s own origin where there is no application around the page', async () => {
    const fetch = vi.fn(async () => new Response('{}'));
    const api = createApiClient({ bridge: () => undefined, fetch }) as AnyRoute;
    await api.request('/api/x', { method: 'POST', body: '{}' });
    await api.request('/api/x', { body: 'a', headers: { 'Content-Type': 'text/plain' } });
    const types = fetch.mock.calls.map(([, init]: unknown[]) => (init as RequestInit).headers as Headers);
    expect(types.map((headers) => headers.get('content-type'))).toEqual(['application/json', 'text/plain']);
    expect(fetch).toHaveBeenCalledWith('/api/x', expect.objectContaining({ credentials: 'same-origin' }));
  });
});

describe('the payload of an answer', () => {
  it('is what a successful route sent', async () => {
    const { api } = clientOf({ status: 200, body: { ok: true, agents: [] } });
    expect(await api.json('/api/agents')).toEqual({ ok: true, agents: [] });
  });

  it.each<[string, ApiResult, error: object]>([
    [
      'a status that says no',
      { status: 409, body: { error: 'Already running.' } },
      { message: 'Already running.', status: 409, payload: { error: 'Already running.' } },
    ],
    [
      'a body that says no',
      { status: 200, body: { ok: false, error: 'Not now.' } },
      { message: 'Not now.', status: 200 },
    ],
    ['no reason', { status: 500 }, { message: 'Request failed with status 500.', status: 500 }],
  ])('fails for %s', async (_name, result, error) => {
    await expect(clientOf(result).api.json('/api/x')).rejects.toMatchObject(error);
  });
});

describe('a stream', () => {
  it('has a line for all progress and one for the answer', async () => {
    const answer = { type: 'result', result: 7 };
    const { api } = clientOf({ status: 200, body: answer }, [{ phase: 1 }, { phase: 2 }]);
    const onProgress = vi.fn();
    const response = await api.request('/api/job-search/chat', { ...ndjson, onProgress });
    expect(response.headers.get('content-type')).toBe('application/x-ndjson');
    expect(await linesOf(response.body)).toEqual([
      { type: 'progress', progress: { phase: 1 } },
      { type: 'progress', progress: { phase: 2 } },
      answer,
    ]);
    expect(await response.json()).toEqual(answer);
    expect(onProgress).not.toHaveBeenCalled();
  });

  it.each<[string, ApiResult | Error]>([
    ['the runtime is gone', { status: 0, body: { ok: false, error: 'Gone.' } }],
    ['the call itself fails', new Error('Gone.')],
  ])('ends with an error when %s, and has no payload', async (_name, answer) => {
    const { api } = clientOf(answer);
    expect(await linesOf((await api.request('/api/x', ndjson)).body)).toEqual([{ type: 'error' }]);
    await expect(api.json('/api/x', ndjson)).rejects.toThrow('Gone.');
  });

  it('whose reader has gone lets the route go on', async () => {
    const route = Promise.withResolvers<ApiResult>();
    let report: ((progress: unknown) => void) | undefined;
    const call: ApiBridge['call'] = (_resource, _options, onProgress) => {
      report = onProgress;
      return route.promise;
    };
    const api = createApiClient({ bridge: () => ({ call, cancel: vi.fn() }), fetch: vi.fn() }) as AnyRoute;
    const response = await api.request('/api/x', ndjson);
    await response.body?.cancel();
    report?.('late');
    route.resolve({ status: 200, body: { type: 'result' } });
    expect(await response.json()).toEqual({ type: 'result' });
  });
});
