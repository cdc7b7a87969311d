import { parseJson } from '#shared/parse-json.ts';

/** Speaks to a running service as its tests need it: `POST /path`, a JSON body, an access token. */
export async function call(
  service: { readonly url: string },
  request: string,
  { body, token, headers = {} }: { body?: unknown; token?: string; headers?: Record<string, string> } = {},
) {
  const [method, path] = request.split(' ');
  const response = await fetch(`${service.url}${path}`, {
    method,
    headers: {
      ...(body === undefined ? {} : { 'content-type': 'application/json' }),
      ...(token ? { authorization: `Bearer ${token}` } : {}),
      ...headers,
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  const text = await response.text();
  return { status: response.status, headers: response.headers, text, body: parseJson(text) };
}

/** The events of a reply, read as they were written. */
export function eventsIn(text: string): unknown[] {
  const events = text.split('\n\n').filter(Boolean);
  return events.map((event) => JSON.parse(event.replace(/^data: /, '')));
}
