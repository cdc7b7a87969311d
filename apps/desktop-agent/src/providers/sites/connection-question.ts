import { isFilledText, textOf } from '#shared/checks.ts';
import type { FoundMcpServer, ServiceAccessGuide } from '#shared/providers/site-access.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { BodyOf } from '../../runtime/body-readers.ts';

interface Candidates {
  readonly servers: readonly FoundMcpServer[];
  readonly accessGuide?: ServiceAccessGuide;
}

/**
 * Answers a question about the servers that the user is choosing among. Of the page's words about them only their
 * ids count: the rest is found anew. Nothing here can call a tool or change a connection.
 */
export async function answerMcpConnectionQuestion(
  { question, query, origin, serverIds }: BodyOf<'POST /api/mcp/connection-question'>,
  tools: {
    readonly search: (query: string) => Promise<Candidates>;
    readonly discover: (origin: string) => Promise<Candidates>;
    readonly connectedIds: () => Promise<readonly string[]>;
    readonly answer: HostedAI['answerFromEvidenceCache'];
  },
): Promise<{ ok: true; answer: string } | { ok: false; error: string }> {
  const message = textOf(question).trim();
  if (!isFilledText(message, 4000) || !Array.isArray(serverIds) || serverIds.length > 20)
    throw new Error('Invalid connection question.');

  const found = await (origin ? tools.discover(textOf(origin)) : tools.search(textOf(query).slice(0, 80)));
  const connectedIds = await tools.connectedIds();
  // "The first one" is the first on the screen.
  const candidates = serverIds
    .flatMap((id) => found.servers.find(({ serverId }) => serverId === id) ?? [])
    .map((server) => ({ ...evidenceOf(server), connected: connectedIds.includes(server.serverId) }));
  if (candidates.length === 0) {
    return {
      ok: false,
      error: 'The connection list could not be verified. Search again before choosing a server.',
    };
  }

  const reply = await tools.answer({
    message,
    allowDomainKnowledge: true,
    evidenceCache: {
      action: 'mcp_connection_selection',
      title: 'MCP connection candidates',
      extractedData: {
        candidates,
        selectedServer: null,
        serviceAccessGuidance: found.accessGuide ?? null,
      },
    },
  });
  const answer = reply.ok && reply.acceptance.accepted ? reply.data.answer.trim() : '';
  if (answer) return { ok: true, answer };
  return {
    ok: false,
    error: 'I couldn’t verify an answer from these connection details. You can ask again or choose a server.',
  };
}

function evidenceOf({ name, registryName, endpoint, source }: FoundMcpServer) {
  const provenance =
    source === 'first_party'
      ? 'verified official provider server'
      : 'provider ownership not verified; registry membership alone is not provider endorsement';
  return { name, registryName, endpoint, provenance };
}
