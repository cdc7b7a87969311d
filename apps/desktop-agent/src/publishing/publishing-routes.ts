import { matches } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { Ok } from '#shared/contracts/area-contract.ts';
import type { ApiFailure } from '#shared/contracts/routes.ts';
import type { Credentials } from '../hosted/credentials/credentials.ts';
import { readJsonRequest } from '../runtime/body-readers.ts';
import type { RouteHandler, RouteReply } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { WordpressConnections } from './wordpress-connections.ts';

export function createContentPublishingRouteHandler(
  blogs: WordpressConnections,
  credentials: Pick<Credentials, 'requestSecureStorageAccess'>,
): RouteHandler {
  return createRouteTable({
    async 'GET /api/publishing/connections'(_request, reply) {
      const connections = (await blogs.listWordpressConnections()).map(({ id, label, siteUrl, siteId }) => ({
        id,
        provider: 'wordpress' as const,
        label,
        destination: siteUrl ?? siteId ?? '',
      }));
      sendJson(reply, 200, { ok: true, connections });
    },
    'GET /api/publishing/wordpress/connections': (_request, reply) =>
      answer(reply, 200, async () => ({ connections: await blogs.listWordpressConnections() })),
    'POST /api/publishing/wordpress/connections': (request, reply) =>
      answer(reply, 201, async () => {
        const input = readJsonRequest(request, 32 * 1024);
        await credentials.requestSecureStorageAccess();
        return { connection: await blogs.saveWordpressConnection(input) };
      }),
    'DELETE /api/publishing/wordpress/connections': (request, reply) =>
      answer(reply, 200, async () => {
        const { id } = readJsonRequest(request, 1024);
        if (!matches(id, /^[\da-f-]{36}$/)) throw new Error('Choose a blog connection.');
        await blogs.deleteWordpressConnection(id);
        return {};
      }),
  });
}

async function answer<Result extends object>(
  reply: RouteReply<Ok<Result> | ApiFailure>,
  status: number,
  operation: () => Promise<Result>,
): Promise<void> {
  try {
    sendJson(reply, status, { ok: true, ...(await operation()) });
  } catch (error) {
    sendJson<ApiFailure>(reply, 400, {
      ok: false,
      error: errorMessage(error) || 'Could not connect this blog.',
    });
  }
}
