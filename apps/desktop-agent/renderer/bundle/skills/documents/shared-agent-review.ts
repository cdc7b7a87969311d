import { isSameAgent } from '#shared/catalog/same-agent.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { publicAgentId } from '#shared/windows/app-links.ts';
import type { DialogOptions } from '../../../contracts/core/orvan-dialog.ts';
import type {
  SharedAgentReviewFeature,
  SharedAgentReviewPage,
} from '../../../contracts/skills/agent-document.ts';

const ADMIN_TEST = /^admin\.([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})$/;
const COMMUNITY = 'community.';
const NOT_HERE = 'This shared agent is not currently available on this device.';
const SAFEGUARDS =
  'This agent will use your own connections. Normal permission, sandbox, and approval safeguards still apply.';
/** Options for reading the agent anew. What is agreed to must be what the service has now. */
const FRESH = { cache: 'no-store' } as const;

/** Opens the agents that people come to by a link, once they have seen what they are. */
export function createSharedAgentReview(): SharedAgentReviewFeature {
  let page: SharedAgentReviewPage | undefined;
  return {
    init(given) {
      page = given;
    },
    async reviewSharedAgent(linkId) {
      if (!page) return;
      const id = linkId.trim().toLowerCase();
      const testId = ADMIN_TEST.exec(id)?.[1];
      if (!testId && !publicAgentId(id)) return;
      try {
        await (testId ? reviewTest(page, testId) : reviewPublicAgent(page, id));
      } catch (failure) {
        await page.openOrvanDialog({
          title: testId ? 'Agent test unavailable' : 'Shared agent unavailable',
          detail: errorMessage(failure) || 'Orvanta could not open this shared agent.',
          confirmLabel: 'Close',
        });
      }
    },
  };
}

async function reviewTest({ api, openOrvanDialog, openTestDraft }: SharedAgentReviewPage, id: string) {
  const { configuration } = await api.json(`/api/personal-agents/admin-test/${id}`, FRESH);
  const profile = membersOf(configuration.profile);
  const sections = ['description', 'instructions', 'boundaries'] as const;
  const { confirmed } = await openOrvanDialog({
    eyebrow: 'Admin test',
    title: `Test ${textOf(profile.name)}?`,
    detail:
      'Open a private test draft on this device. The original agent and its publishing status stay unchanged. Tests use your own connections and credits, with normal permissions and approvals.',
    variant: 'review',
    reviewSections: sections.map((name) => ({
      label: name.charAt(0).toUpperCase() + name.slice(1),
      content: textOf(profile[name]),
    })),
    confirmLabel: 'Open test draft',
    cancelLabel: 'Not now',
    comesUnasked: true,
  });
  if (!confirmed) return;
  const body = { id, checksum: textOf(configuration.checksum) };
  const { draft } = await api.json('/api/personal-agents/admin-test', { ...FRESH, method: 'POST', body });
  await openTestDraft(draft);
}

interface SharedAgent {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly publisher: string;
}

async function reviewPublicAgent(page: SharedAgentReviewPage, id: string): Promise<void> {
  const isCommunity = id.startsWith(COMMUNITY);
  const agent = await (isCommunity ? findCommunityAgent(page, id) : findCatalogAgent(page, id));
  const { name, description, publisher } = agent;
  const wording: DialogOptions = isCommunity
    ? { eyebrow: `Community · By ${publisher}`, title: `Add ${name}?`, confirmLabel: 'Add and open' }
    : { eyebrow: `By ${publisher}`, title: `Open ${name}?`, confirmLabel: 'Open agent' };
  const { confirmed } = await page.openOrvanDialog({
    ...wording,
    detail: `${description}\n\n${SAFEGUARDS}`,
    cancelLabel: 'Not now',
    comesUnasked: true,
  });
  if (confirmed)
    await (isCommunity ? page.installCommunityAgent(agent.id) : page.launchCatalogAgent(agent.id));
}

async function findCommunityAgent({ api }: SharedAgentReviewPage, id: string): Promise<SharedAgent> {
  const { community } = await api.json('/api/personal-agents', FRESH);
  const found = community.find((agent) => isSameAgent(agent.id, id));
  if (!found) throw new Error(NOT_HERE);
  const { name, description } = found.profile;
  return { id: found.id, name, description, publisher: found.publisherName || 'Orvanta' };
}

async function findCatalogAgent({ api }: SharedAgentReviewPage, id: string): Promise<SharedAgent> {
  const { agents } = await api.json('/api/agents?refresh=1', FRESH);
  const found = agents.find((agent) => isSameAgent(agent.id, id));
  if (found?.availability !== 'available' || !found.compatible) throw new Error(NOT_HERE);
  const { name, description, publisher } = found;
  return { id: found.id, name, description, publisher: publisher?.name || 'Orvanta' };
}
