import { textOf } from '#shared/checks.ts';
import { withRequestCancellation } from '../../execution/request-cancellation.ts';
import { answerWith } from '../../routes/answer-bad-request.ts';
import type { RouteTable } from '../../runtime/route-table.ts';
import type { AutomationClient } from '../hosted/automation-client.ts';
import type { SignedCatalogs } from '../hosted/signed-catalog.ts';
import type { Marketplace } from './marketplace.ts';
import type { PersonalAgents } from './personal-agents.ts';

/** Makes sure of access to the hosted service, when the user has just asked for something of it. */
type EnsureAccess = () => Promise<unknown>;

export function marketplaceRoutes(marketplace: Marketplace, ensureAccess: EnsureAccess): RouteTable {
  const failed = 'Agent marketplace is temporarily unavailable. Try again shortly.';

  async function requestedId(body: { readonly id?: unknown }): Promise<string> {
    await ensureAccess();
    if (typeof body.id === 'string' && Object.keys(body).length === 1) return body.id;
    throw new Error('An agent catalog ID is required; custom packages are not supported.');
  }

  async function list(forceRefresh: boolean) {
    await ensureAccess();
    return marketplace.listAgentCatalog({ staleWhileRevalidate: true, forceRefresh });
  }

  return {
    'GET /api/agents': answerWith(failed, () => list(false)),
    'GET /api/agents?refresh=1': answerWith(failed, () => list(true)),
    'POST /api/agents/install': answerWith(failed, async (body) => ({
      installation: await marketplace.installAgent(await requestedId(body)),
    })),
    'POST /api/agents/resolve': answerWith(failed, async (body) =>
      marketplace.resolveInstalledAgent(await requestedId(body)),
    ),
  };
}

export function personalAgentRoutes(tools: {
  readonly agents: PersonalAgents;
  readonly client: AutomationClient;
  readonly loadCommunity: SignedCatalogs['community'];
  readonly ensureAccess: EnsureAccess;
}): RouteTable {
  const { agents, client, loadCommunity, ensureAccess } = tools;
  const failed = 'Personal agent request failed.';
  const community = () =>
    loadCommunity({ staleWhileRevalidate: true }).then(
      (catalog) => catalog.agents,
      () => [],
    );

  return {
    'GET /api/personal-agents?': answerWith(failed, async () => {
      const synced = client.fetchMyAgentSubmissions().then(agents.syncSubmissions);
      const [published] = await Promise.all([community(), synced.catch(() => {})]);
      return { ...(await agents.list()), community: published };
    }),
    'GET /api/personal-agents/admin-test/:id': answerWith(failed, async (_body, id) => ({
      configuration: await client.fetchAdminAgentConfiguration(id),
    })),
    'POST /api/personal-agents/admin-test?': answerWith(failed, async ({ id, checksum }) => {
      const configuration = await client.fetchAdminAgentConfiguration(textOf(id));
      if (!checksum || checksum !== configuration.checksum) {
        throw new Error('The agent configuration changed. Open the test link again to review it.');
      }
      return { draft: await agents.createDraft(null, configuration.profile) };
    }),
    'POST /api/personal-agents/draft?': answerWith(failed, async ({ agentId }) => ({
      draft: await agents.createDraft(textOf(agentId) || null),
    })),
    'POST /api/personal-agents/draft/update?': answerWith(failed, async ({ draftId, profile, shown }) => ({
      draft: await agents.updateDraft(textOf(draftId), profile, shown),
    })),
    'POST /api/personal-agents/draft/turn?': answerWith(
      failed,
      async ({ draftId, message, mode }, _rest, signal) => {
        await ensureAccess();
        return withRequestCancellation(signal, () => agents.turn(textOf(draftId), message, mode));
      },
    ),
    'POST /api/personal-agents/draft/delete?': answerWith(failed, async ({ draftId }) => ({
      removed: await agents.removeDraft(textOf(draftId)),
      drafts: (await agents.list()).drafts,
    })),
    'POST /api/personal-agents/save?': answerWith(failed, async ({ draftId }) => {
      // An agent that was written by hand may be the first thing that needs the account.
      await ensureAccess().catch(() => {});
      return { agent: await agents.save(textOf(draftId)) };
    }),
    'POST /api/personal-agents/delete?': answerWith(failed, async ({ agentId }) => {
      await agents.removeAgent(textOf(agentId));
      return {};
    }),
    'POST /api/personal-agents/submit?': answerWith(failed, async ({ agentId, revision, publishConsent }) => {
      if (publishConsent !== true) throw new Error('Explicit publishing consent is required.');
      const definition = await agents.resolve(textOf(agentId), revision);
      const submission = await client.submitPersonalAgentForReview(definition);
      return {
        agent: await agents.markSubmitted(definition.id, definition.revision, submission),
        submission,
      };
    }),
    'POST /api/personal-agents/community/install?': answerWith(failed, async ({ id }) => {
      const entry = (await community()).find((agent) => agent.id === id);
      if (!entry) throw new Error('Community agent is unavailable.');
      return { agent: await agents.installCommunity(entry) };
    }),
  };
}
