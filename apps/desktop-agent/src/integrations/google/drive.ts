// Drive as six tools of our own, for a connection that has no tool server. They only read.
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ProviderToolDescriptor, ProviderToolResult } from '#shared/providers/tools.ts';
import type { ProviderCallOptions } from '../../providers/contract.ts';
import { type GoogleAccount, isAccessFailure } from './account.ts';
import { GOOGLE } from './addresses.ts';
import { GOOGLE_WORKSPACE_DISABLED } from './oauth-config.ts';
import { googleWorkspaceHasPermissions } from './permissions.ts';
import { type GoogleReply, googleFailureText } from './request.ts';

/**
 * The path is appended to GOOGLE.drive. A lost authorization is thrown before it gets to a tool,
 * while a failed HTTP reply is returned, so a tool has to look at `ok`, through dataOf or by
 * itself.
 */
type Get = (path: string, query: Readonly<Record<string, string>>) => Promise<GoogleReply>;

interface DriveTool {
  readonly title: string;
  readonly description: string;
  readonly input: JsonRecord;
  /**
   * `data` goes out as structuredContent, for programs, and `text` as the one content item beside
   * it.
   */
  readonly run: (get: Get, args: JsonRecord) => Promise<{ readonly data: JsonRecord; readonly text: string }>;
}

const LONGEST_CONTENT = 100_000;
const FILE_FIELDS = 'id,name,mimeType,modifiedTime,webViewLink';
const LISTED_FIELDS = `${FILE_FIELDS},size,owners(displayName,emailAddress)`;
const PERMISSION_FIELDS = 'permissions(id,type,role,emailAddress,displayName,domain,allowFileDiscovery)';
/**
 * Google's own formats have no bytes to download and have to be exported. A type that is not
 * listed here is fetched with `alt=media`. A spreadsheet exported as CSV gives its first sheet
 * only.
 */
const EXPORT_TYPES = new Map<unknown, string>([
  ['application/vnd.google-apps.document', 'text/plain'],
  ['application/vnd.google-apps.spreadsheet', 'text/csv'],
  ['application/vnd.google-apps.presentation', 'text/plain'],
]);
const ONE_FILE = {
  properties: { fileId: { type: 'string', description: 'Google Drive file id' } },
  required: ['fileId'],
};

const DRIVE_TOOLS: Readonly<Record<string, DriveTool>> = {
  search_files: {
    title: 'Search files',
    description: 'Find files in Google Drive by name or text.',
    input: { properties: { query: { type: 'string', description: 'Search query' } }, required: ['query'] },
    // A query of nothing but spaces is trimmed away, and listFiles then gives the recent files.
    run: (get, { query }) => listFiles(get, textOf(query).trim()),
  },
  list_recent_files: {
    title: 'List recent files',
    description: 'List recently modified Google Drive files.',
    input: {
      properties: {
        limit: { type: 'number', description: 'Maximum files to return', minimum: 1, maximum: 50 },
      },
      required: [],
    },
    run: (get, { limit }) => listFiles(get, '', limit),
  },
  get_file_metadata: {
    title: 'Get file metadata',
    description: 'Read metadata for one Google Drive file.',
    input: ONE_FILE,
    run: async (get, args) => shown(await get(filePath(args), { fields: `${LISTED_FIELDS},shared,starred` })),
  },
  read_file_content: {
    title: 'Read file content',
    description: 'Read or export textual content from one Google Drive file.',
    input: ONE_FILE,
    run: readContent,
  },
  download_file_content: {
    title: 'Download file content',
    description: 'Read textual content from a downloadable Google Drive file.',
    input: ONE_FILE,
    run: readContent,
  },
  get_file_permissions: {
    title: 'Get file permissions',
    description: 'List sharing permissions for one Google Drive file.',
    input: ONE_FILE,
    run: async (get, args) =>
      shown(await get(`${filePath(args)}/permissions`, { fields: PERMISSION_FIELDS })),
  },
};

export function createGoogleDrive(account: GoogleAccount) {
  // Null means that the call can go on; anything else is the complete result for the caller. Its
  // `authorizationUrl` is null if no sign-in could begin.
  async function missingAuthorization(): Promise<ProviderToolResult | null> {
    if (account.googleWorkspaceApisDisabled()) return { ...GOOGLE_WORKSPACE_DISABLED, unauthorized: true };
    // Looks only at the permissions on record. Whether the token still works shows later, in
    // account.request.
    if (googleWorkspaceHasPermissions(await account.readGrant(), ['drive'])) return null;
    // Continues a waiting sign-in where it can, so repeated calls lead to the same address and do
    // not void the link that the person has open.
    const started = await account.continueGoogleAuthorization(['drive']);
    const authorizationUrl = started.ok ? started.authorizationUrl : null;
    return { authorizationUrl, unauthorized: true, permissions: ['drive'] };
  }

  async function callGoogleDriveTool(
    name: string,
    args: unknown,
    { signal, timeoutMs, expectedAccountEmail }: ProviderCallOptions = {},
  ): Promise<ProviderToolResult> {
    // Comes before the name is looked up, so without a grant even an unknown tool name gets the
    // sign-in result.
    const missing = await missingAuthorization();
    if (missing) return missing;
    // Object.hasOwn keeps inherited names such as 'constructor' from passing for a tool.
    const tool = Object.hasOwn(DRIVE_TOOLS, name) ? DRIVE_TOOLS[name] : undefined;
    if (!tool) throw new Error('Google Drive does not expose the requested reviewed tool.');
    const get: Get = async (path, query) => {
      const need = { permissions: ['drive'], expectedAccountEmail } as const;
      // The expected account is compared for each request, so a switch between the two requests of
      // readContent is noticed too.
      const reply = await account.request(need, GOOGLE.drive + path, { query, signal, timeoutMs });
      if (isAccessFailure(reply)) throw new Error('Google Drive authorization needs to be renewed.');
      return reply;
    };
    const { data, text } = await tool.run(get, membersOf(args));
    return { result: { isError: false, content: [{ type: 'text', text }], structuredContent: data } };
  }

  return Object.freeze({
    listGoogleDriveTools: async (): Promise<ProviderToolResult> =>
      (await missingAuthorization()) ?? { tools: Object.entries(DRIVE_TOOLS).map(describe) },
    callGoogleDriveTool,
  });
}

function describe([name, { title, description, input }]: [string, DriveTool]): ProviderToolDescriptor {
  return {
    name,
    title,
    description,
    inputSchema: { type: 'object', ...input },
    annotations: { readOnlyHint: true },
  };
}

async function listFiles(get: Get, query: string, limit?: unknown) {
  // A bare quote would end the string in Drive's query language, so it's becomes 'it\'s'.
  // Backslashes are doubled for the same reason.
  const quoted = `'${query.replace(/[\\']/g, '\\$&')}'`;
  // A missing limit turns into NaN and so into 20; 0 becomes 1, 7.9 becomes 7 and 200 becomes 50.
  // `fields` asks for no page token, so the list is this one page.
  const data = dataOf(
    await get('/files', {
      pageSize: String(Math.min(50, Math.max(1, Math.trunc(Number(limit)) || 20))),
      // Drive sorts a search of the text by relevance, and refuses any other order.
      orderBy: query ? '' : 'modifiedTime desc',
      fields: `files(${LISTED_FIELDS})`,
      q: `trashed = false${query && ` and (name contains ${quoted} or fullText contains ${quoted})`}`,
    }),
  );
  const lines = listOf(data.files)
    .map(membersOf)
    .map(
      ({ name, mimeType, webViewLink }) => `- ${name} (${mimeType})${webViewLink ? ` — ${webViewLink}` : ''}`,
    );
  return { data, text: lines.join('\n') || 'No matching Google Drive files were found.' };
}

/**
 * Takes two requests: the type from the first decides whether the second exports or downloads.
 */
async function readContent(get: Get, args: JsonRecord) {
  const path = filePath(args);
  const file = dataOf(await get(path, { fields: FILE_FIELDS }));
  const mimeType = EXPORT_TYPES.get(file.mimeType);
  const { ok, status, text } = await (mimeType
    ? get(`${path}/export`, { mimeType })
    : get(path, { alt: 'media' }));
  // Checked here and not by dataOf, because the content is needed as plain text, not as parsed
  // data.
  if (!ok) throw new Error(`Google Drive could not read this file (${status}).`);
  const content = text.slice(0, LONGEST_CONTENT);
  // Measured on the full text: 100,000 characters are not truncated, 100,001 are.
  const data = { ...file, content, truncated: text.length > LONGEST_CONTENT };
  return { data, text: content || 'This file has no readable text.' };
}

function filePath({ fileId, file_id, id }: JsonRecord): string {
  const name = textOf(fileId || file_id || id).trim();
  // Dots alone would be read as a step in the path.
  if (/^\.*$/.test(name)) throw new Error('A Google Drive file id is required.');
  // Escaping keeps the id within one path segment: a/b becomes a%2Fb. encodeURIComponent leaves
  // dots as they are, hence the check above.
  return `/files/${encodeURIComponent(name)}`;
}

function dataOf(reply: GoogleReply): JsonRecord {
  if (reply.ok) return reply.data;
  throw new Error(googleFailureText(reply) || `Google Drive request failed (${reply.status}).`);
}

function shown(reply: GoogleReply) {
  const data = dataOf(reply);
  return { data, text: JSON.stringify(data, null, 2) };
}
