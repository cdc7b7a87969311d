// Connects Google Cloud Billing, and checks that a project holds a billing export in BigQuery.
import { isRecord } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import {
  type GoogleCloudPreflight,
  type GoogleCloudSignIn,
  isLikelyBillingExportTable,
  normalizeBigQueryDatasetId,
  normalizeGoogleCloudProjectId,
} from '#shared/providers/google-cloud.ts';
import type { McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import type { Credentials } from '../../hosted/credentials/credentials.ts';
import { readJsonRequest } from '../../runtime/body-readers.ts';
import type { RouteHandler } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { sendJson } from '../../runtime/send-json.ts';
import { textsOfResult } from '../client/sanitize.ts';
import type { Providers } from '../types.ts';

const PREFIX = '/api/connections/google-cloud';
const TABLE_ID = /^[A-Za-z_][\w$]{0,1023}$/;

export function createGoogleCloudConnectionRoute({
  env,
  directory,
  client,
  redirectUrl,
  credentials,
}: Pick<Providers, 'directory' | 'client' | 'redirectUrl'> & {
  readonly env: EnvironmentVariables;
  readonly credentials: Pick<Credentials, 'requestSecureStorageAccess'>;
}): RouteHandler {
  const routesOf = (connection: ProviderConnection) =>
    createRouteTable({
      'GET /api/connections/google-cloud': async (_request, reply) =>
        sendJson(reply, 200, await client.getProviderConnectionStatus(connection)),
      'DELETE /api/connections/google-cloud': async (_request, reply) =>
        sendJson(reply, 200, await client.disconnectProviderConnection(connection)),
      async 'POST /api/connections/google-cloud/start'(_request, reply) {
        await credentials.requestSecureStorageAccess();
        const { authorizationUrl } = await client.listProviderTools(connection, { redirectUrl });
        sendJson(
          reply,
          200,
          authorizationUrl
            ? signIn(connection, authorizationUrl)
            : await client.getProviderConnectionStatus(connection),
        );
      },
      async 'POST /api/connections/google-cloud/preflight'(request, reply) {
        const body = readJsonRequest(request);
        const projectId = normalizeGoogleCloudProjectId(body.projectId);
        const datasetId = normalizeBigQueryDatasetId(body.datasetId);
        if (!projectId) throw new Error('Enter a valid Google Cloud project id.');
        if (!(await client.getProviderConnectionStatus(connection)).connected) {
          return sendJson(reply, 400, {
            ok: false,
            error: 'Connect Google Cloud Billing before checking BigQuery access.',
            connected: false,
          });
        }
        const read: ReadTool = (tool, args) =>
          client.callProviderTool(connection, tool, args, { redirectUrl, readOnly: true });
        const result = await preflightGoogleCloudBillingAccess(read, projectId, datasetId);
        if ('authorizationUrl' in result)
          return sendJson(reply, 200, signIn(connection, result.authorizationUrl));
        if (result.ok) await client.updateProviderConnectionPreferences(connection, { projectId, datasetId });
        return sendJson(reply, result.ok ? 200 : 400, result);
      },
    });

  return async (request, reply) => {
    if (!request.url.startsWith(PREFIX)) return false;
    const answer = (status: number, body: object) => Boolean(sendJson(reply, status, body));
    // Looking is no failure, even where nothing can be connected.
    const ok = request.method === 'GET';
    const unavailable = (status: number, why: object) =>
      answer(ok ? 200 : status, { ok, configured: false, connected: false, ...why });

    if (env.ORVAN_GOOGLE_OAUTH_MODE?.trim().toLowerCase() === 'browser_fallback') {
      return unavailable(409, {
        mode: 'browser_fallback',
        error: 'Google Cloud uses your signed-in browser while Google verification is pending.',
      });
    }
    const connection = await directory.discoverProviderConnection('Google Cloud Billing');
    if (!connection)
      return answer(404, { ok: false, error: 'Google Cloud Billing is not available in this build.' });
    if (connection.configurationError)
      return unavailable(400, { provider: connection.label, error: connection.configurationError });
    return routesOf(connection)(request, reply).catch((error) =>
      answer(400, { ok: false, error: errorMessage(error) || String(error) }),
    );
  };
}

function signIn({ label: provider, oauth }: ProviderConnection, authorizationUrl: string): GoogleCloudSignIn {
  return {
    ok: true,
    provider,
    needsLogin: true,
    externalLogin: oauth?.externalAuthorization === true,
    authorizationUrl,
  };
}

type ReadTool = (tool: string, args: object) => Promise<ProviderToolResult>;

async function preflightGoogleCloudBillingAccess(
  read: ReadTool,
  projectId: string,
  chosenDataset: string,
): Promise<GoogleCloudPreflight | { authorizationUrl: string }> {
  const { authorizationUrl, result } = await read('list_dataset_ids', { projectId });
  if (authorizationUrl) return { authorizationUrl };
  if (!result || result.isError) {
    const said = result
      ? textsOfResult(result)
          .map((text) => text.trim())
          .filter(Boolean)
          .join('\n\n')
          .slice(0, 1000)
      : '';
    return {
      ok: false,
      connected: true,
      ready: false,
      error: said || 'BigQuery did not allow listing datasets for this project.',
    };
  }

  const datasets = extractProviderStringList(result).filter(normalizeBigQueryDatasetId).slice(0, 100);
  const found: { datasetId: string; tableId: string }[] = [];
  for (const datasetId of chosenDataset ? [chosenDataset] : datasets.slice(0, 20)) {
    const tables = await read('list_table_ids', { projectId, datasetId }).catch(
      (): ProviderToolResult => ({}),
    );
    if (tables.authorizationUrl) return { authorizationUrl: tables.authorizationUrl };
    if (!tables.result || tables.result.isError) continue;
    const exports = extractProviderStringList(tables.result).filter(
      (name) => TABLE_ID.test(name) && isLikelyBillingExportTable(name),
    );
    found.push(...exports.map((tableId) => ({ datasetId, tableId })));
  }
  return {
    ok: true,
    connected: true,
    ready: found.length > 0,
    projectId,
    datasetCount: datasets.length,
    datasets: datasets.slice(0, 30),
    billingTables: found.slice(0, 20),
    message:
      found.length > 0
        ? `Found ${found.length} likely billing export table${found.length === 1 ? '' : 's'}.`
        : 'BigQuery access works, but no billing export tables were found in the checked datasets.',
  };
}

/**
 * The ids in a result. Every text anywhere in it is taken, however the server lays out its lists. The
 * patterns of ids decide what counts.
 */
function extractProviderStringList(result: McpToolResult): string[] {
  return [...new Set(textsIn([result.structuredContent, textsOfResult(result)]))].filter(Boolean);
}

function textsIn(value: unknown): string[] {
  if (Array.isArray(value) || isRecord(value)) return Object.values(value).flatMap(textsIn);
  if (typeof value !== 'string') return [];
  const pieces = value.split(/[\r\n,]/).map((piece) =>
    piece
      .trim()
      .replace(/^["'`]|["'`]$/g, '')
      .trim(),
  );
  return [...pieces, ...textsIn(parseJson(value))];
}
