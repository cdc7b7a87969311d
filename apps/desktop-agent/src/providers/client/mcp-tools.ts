import * as v from 'valibot';

import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { McpToolResult, ProviderToolResult } from '#shared/providers/tools.ts';
import type { Documents } from '../../documents/contract.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import { getRequestCancellationSignal } from '../../execution/request-cancellation.ts';
import { providerDisplayLabel } from '../display-label.ts';
import type { OAuthRecords } from '../oauth/oauth-records.ts';
import type { ProviderCallOptions, SiteMcpStore } from '../types.ts';
import {
  httpStatusOf,
  isExpiredMcpSessionError,
  isProtocolError,
  isRefusal,
  mcpFailure,
  providerAuthenticationError,
  tookTooLong,
} from './failures.ts';
import { ANSWER_TIMEOUT_MS, CALL_TIMEOUT_MS } from './fetch-layers.ts';
import { LONGEST_TOOL_NAME, MOST_TOOLS, sanitizeToolResult, sanitizeTools } from './sanitize.ts';
import type { ProviderSession, Sessions } from './sessions.ts';

const FURTHER_PAGES_MS = 20_000;
const SHOWN_PICTURE = '[A picture. The person is shown the latest one together with your answer.]';

/** Lists and calls the tools of an MCP server, and turns a grant that is gone into an outcome. */
/** They stand beside the tools in every request for a step. */
const LONGEST_INSTRUCTIONS = 4000;

export function createMcpTools({
  sessions,
  records,
  siteStore,
  keepPicture,
  onGrantRefused,
}: {
  readonly sessions: Sessions;
  readonly records: OAuthRecords;
  readonly siteStore: Pick<SiteMcpStore, 'updateExistingSiteMcpConnection'>;
  readonly keepPicture: Documents['keepPicture'];
  readonly onGrantRefused: () => void;
}) {
  /**
   * Lists a server's tools. That a session has ended many say in words of their own, or with any status. A
   * listing changes nothing, so it may always be tried in a new session.
   */
  function list(connection: ProviderConnection, options: ProviderCallOptions): Promise<ProviderToolResult> {
    return listOnce(connection, options).catch(async (error) => {
      if (getRequestCancellationSignal()?.aborted || tookTooLong(error)) throw error;
      // Some keep the sign-in in the session.
      const isKept = connection.persistSession === true && connection.authMode !== 'tool_login';
      if (!isKept || !(await records.read(connection)).mcpSession) throw error;
      await records.update(connection, { mcpSession: null });
      return listOnce(connection, options);
    });
  }

  function listOnce(
    connection: ProviderConnection,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    const { timeoutMs: timeout = ANSWER_TIMEOUT_MS } = options;
    return withSession(connection, options, async (session) => {
      // Held to no schema, or one malformed tool would hide all the others.
      const readPage = (params: JsonRecord) =>
        runExternalOperation({ timeoutMs: timeout }, (signal) =>
          session.client.request({ method: 'tools/list', params }, v.unknown(), { signal, timeout }),
        );
      session.tools = sanitizeTools(await readToolPages(readPage));
      const { tools, server, instructions } = session;
      return {
        tools,
        server,
        ...(instructions && { aboutApp: instructions.slice(0, LONGEST_INSTRUCTIONS) }),
      };
    });
  }

  /**
   * Calls a tool. Servers end idle sessions, and turn away what comes to one. That is sent once more, in a
   * new session.
   */
  function call(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    return callOnce(connection, tool, args, options).catch((error) => {
      if (getRequestCancellationSignal()?.aborted || !isExpiredMcpSessionError(error)) throw error;
      return callOnce(connection, tool, args, options);
    });
  }

  function callOnce(
    connection: ProviderConnection,
    tool: string,
    args: unknown,
    options: ProviderCallOptions,
  ): Promise<ProviderToolResult> {
    const { timeoutMs: timeout = CALL_TIMEOUT_MS, readOnly, isQuestion } = options;
    const name = textOf(tool).slice(0, LONGEST_TOOL_NAME);
    return withSession(connection, options, async ({ client, tools }) => {
      // Without its output schema, by which the client would make an error of a write that has happened.
      const inputSchema = {
        ...tools.find((listed) => listed.name === name)?.inputSchema,
        type: 'object',
      } as const;
      const toolDefinition = { name, inputSchema };
      const result = await runExternalOperation(
        {
          effect: readOnly === true ? 'read' : 'write',
          key: externalOperationKey([connection.connectionId, tool, args]),
          timeoutMs: timeout,
          confirmedRejection: (error) =>
            isRefusal(error) ||
            (isQuestion === true && (isProtocolError(error) || httpStatusOf(error) >= 400)),
        },
        (signal, onprogress) =>
          client.callTool(
            { name, arguments: isRecord(args) ? args : {} },
            {
              signal,
              timeout,
              toolDefinition,
              onprogress,
              resetTimeoutOnProgress: true,
              allowInputRequired: true,
            },
          ),
      ).catch((error) => errorAsResult(connection, error));
      return { result: await withPicture(questionAsError(result)) };
    });
  }

  /** The result with its picture. One with several shows the last. */
  async function withPicture(result: unknown): Promise<McpToolResult> {
    const content = listOf(membersOf(result).content).map(membersOf);
    const at = content.findLastIndex(({ type }) => type === 'image');
    const { data, mimeType } = content[at] ?? {};
    // The tool has run: a full disk must not make a failure of it.
    const picture = at < 0 ? null : await keepPicture(textOf(data), textOf(mimeType)).catch(() => null);
    if (!picture) return sanitizeToolResult(result);
    const told = { type: 'text', text: SHOWN_PICTURE };
    return { ...sanitizeToolResult({ ...membersOf(result), content: content.with(at, told) }), picture };
  }

  async function withSession(
    connection: ProviderConnection,
    options: ProviderCallOptions,
    use: (session: ProviderSession) => Promise<ProviderToolResult>,
  ): Promise<ProviderToolResult> {
    let session: ProviderSession | undefined;
    try {
      session = await runExternalOperation(
        { timeoutMs: options.timeoutMs ?? ANSWER_TIMEOUT_MS, stage: 'provider_connect' },
        () => sessions.providerSession(connection, options),
      );
      return await (session.connected ? use(session) : providerAuthorizationResult(connection, session));
    } catch (error) {
      if (getRequestCancellationSignal()?.aborted) throw error;
      if (session) return providerClientError(connection, session, error);
      if (providerAuthenticationError(error)) return providerReconnectRequired(connection);
      throw error;
    }
  }

  async function providerAuthorizationResult(
    connection: ProviderConnection,
    { oauth, hadSavedAuthorization }: ProviderSession,
  ): Promise<ProviderToolResult> {
    const { authorizationUrl } = oauth;
    if (!hadSavedAuthorization) return { authorizationUrl };
    await records.clearExpiredAccess(connection).catch(() => {});
    await markProviderReconnectRequired(connection);
    return { authorizationUrl, unauthorized: true, reconnectRequired: true };
  }

  async function providerClientError(
    connection: ProviderConnection,
    session: ProviderSession,
    error: unknown,
  ): Promise<ProviderToolResult> {
    const { outcomeUnknown, cause } = mcpFailure(error);
    const {
      hadSavedAuthorization,
      oauth: { authorizationUrl },
    } = session;
    sessions.close(connection, session);
    if (connection.persistSession && isExpiredMcpSessionError(outcomeUnknown ? cause : error)) {
      await records.update(connection, { mcpSession: null }).catch(() => {});
    }
    if (outcomeUnknown || !(authorizationUrl || providerAuthenticationError(error))) throw error;

    // A sign-in that has begun keeps its state and its verifier.
    await records[authorizationUrl ? 'clearExpiredAccess' : 'clearAuthorization'](connection).catch(() => {});
    if (hadSavedAuthorization) await markProviderReconnectRequired(connection);
    return { authorizationUrl, unauthorized: true, reconnectRequired: hadSavedAuthorization };
  }

  async function providerReconnectRequired(connection: ProviderConnection): Promise<ProviderToolResult> {
    sessions.close(connection);
    await records.clearAuthorization(connection).catch(() => {});
    await markProviderReconnectRequired(connection);
    return { authorizationUrl: null, unauthorized: true, reconnectRequired: true };
  }

  async function markProviderReconnectRequired(connection: ProviderConnection): Promise<void> {
    if (connection.source !== 'user_connected_site') return;
    await siteStore.updateExistingSiteMcpConnection(connection, { state: 'needs_login' }).catch(() => {});
    onGrantRefused();
  }

  return Object.freeze({ list, call, providerReconnectRequired });
}

/** Reads all the tools, unless the server takes too long over them or leads in a circle. */
async function readToolPages(readPage: (params: JsonRecord) => Promise<unknown>): Promise<unknown[]> {
  const until = Date.now() + FURTHER_PAGES_MS;
  const tools = new Map<unknown, unknown>();
  const cursors = new Set<string>();
  let cursor = '';
  do {
    cursors.add(cursor);
    const page = membersOf(await readPage(cursor ? { cursor } : {}));
    for (const tool of listOf(page.tools)) tools.set(membersOf(tool).name, tool);
    cursor = textOf(page.nextCursor);
  } while (cursor && !cursors.has(cursor) && tools.size < MOST_TOOLS && Date.now() < until);
  return [...tools.values()];
}

/**
 * The result, or an error for a question. Some tools ask the person in place of answering, though we have
 * told that we cannot pass that on.
 */
function questionAsError(result: unknown): unknown {
  const { resultType, inputRequests } = membersOf(result);
  if (resultType !== 'input_required') return result;
  const questions = Object.values(membersOf(inputRequests)).map((request) =>
    textOf(membersOf(membersOf(request).params).message),
  );
  const text = questions.filter(Boolean).join('\n') || 'The tool needs an answer before it can go on.';
  return { isError: true, content: [{ type: 'text', text }] };
}

/**
 * A server's error as a result. Whether it tells of a refusal in the one or the other, whoever called hears its
 * words.
 */
function errorAsResult(connection: ProviderConnection, error: unknown): JsonRecord {
  const { outcomeUnknown, cause } = mcpFailure(error);
  if (outcomeUnknown && isProtocolError(cause)) {
    const words = errorMessage(cause).replace(/\s+/g, ' ').slice(0, 500);
    throw Object.assign(error as Error, { said: `${providerDisplayLabel(connection)} said: “${words}”` });
  }
  if (!isProtocolError(error) || providerAuthenticationError(error)) throw error;
  return { isError: true, content: [{ type: 'text', text: errorMessage(error) }] };
}
