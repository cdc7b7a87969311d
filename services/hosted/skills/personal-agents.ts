/*
 * Keeps the agents that accounts save or submit, and offers the approved ones to the community
 * catalogue. Saving and submitting both pass through `readConfiguration`, then part: a saved agent
 * replaces its earlier revision, while a submission joins a queue and waits for `reviewAgent`.
 * That method sets or clears `publishedAt`, and `published` shows only what has it. All of this
 * shares one section of the state, and the routes see only what belongs to the calling account.
 */
import { createHash, randomUUID } from 'node:crypto';

import type { CommunityAgentCatalogEntry } from '#shared/catalog/community-agent-catalog.ts';
import { isFilledText, isIntegerWithin, membersOf, type Unread } from '#shared/checks.ts';
import type { AgentProfile, AgentSubmission } from '#shared/skills/contract.ts';
import type { SentAgent } from '#shared/skills/hosted-bodies.ts';
import type { Hosted } from '../area.ts';
import { accept, refuse } from '../http/replies.ts';
import type { Routes, ServiceRequest } from '../http/route.ts';

/** One revision of an agent, as an account keeps it. */
interface Configuration {
  readonly id: string;
  readonly accountId: string;
  readonly localAgentId: string;
  readonly revision: number;
  readonly checksum: string;
  readonly profile: AgentProfile;
}

/**
 * The configuration stays as it was sent; a review replaces the submission beside it. Both carry
 * the same id.
 */
interface Submitted {
  readonly configuration: Configuration;
  submission: AgentSubmission & { readonly localAgentId: string };
}

const INVALID = { status: 400, code: 'AGENT_INVALID', message: 'This is not a complete agent.' };
const NO_CONSENT = {
  status: 400,
  code: 'AGENT_CONSENT_REQUIRED',
  message: 'Explicit publishing consent is required.',
};
const NOT_FOUND = {
  status: 404,
  code: 'AGENT_NOT_FOUND',
  message: 'The requested agent configuration is unavailable.',
};

const lastSegment = ({ path }: ServiceRequest) => path.slice(path.lastIndexOf('/') + 1);

/** The agents that accounts have saved, their review queue, and those that have passed it. */
export function createPersonalAgents({ state, requireAccess, now }: Hosted) {
  // Saving and deleting put a new list on this object, so always go through `stored`; a list kept
  // in a variable would go stale.
  const stored = state.section('personalAgents', () => ({
    configurations: [] as Configuration[],
    submitted: [] as Submitted[],
  }));
  const time = () => new Date(now()).toISOString();
  // The account is part of the match because two accounts may use the same `localAgentId`.
  const isAgent = (accountId: string, localAgentId: string) => (other: Configuration) =>
    other.accountId === accountId && other.localAgentId === localAgentId;

  const routes: Routes = {
    'POST /agents/v1/configurations': requireAccess(({ body }, { accountId }) => {
      const configuration = readConfiguration(body, accountId);
      if (!configuration) return refuse(INVALID);
      const isEarlier = isAgent(accountId, configuration.localAgentId);
      stored.configurations = [...stored.configurations.filter((other) => !isEarlier(other)), configuration];
      return accept({ configuration });
    }),
    'DELETE /agents/v1/configurations/*': requireAccess((request, { accountId }) => {
      const isMeant = isAgent(accountId, lastSegment(request));
      // Deleting an agent that is not there succeeds as well. Submissions of the same agent stay
      // in the queue.
      stored.configurations = stored.configurations.filter((other) => !isMeant(other));
      return accept();
    }),
    // This service has no administrators but each account, of what it submitted itself.
    'GET /agents/v1/configurations/admin/*': requireAccess((request, { accountId }) => {
      // Searches the submissions, not the saved agents. An id that belongs to another account gets
      // the same 404 as one that does not exist.
      const configuration = stored.submitted
        .map((entry) => entry.configuration)
        .find((one) => one.id === lastSegment(request) && one.accountId === accountId);
      return configuration ? accept({ configuration }) : refuse(NOT_FOUND);
    }),
    'POST /agents/v1/submissions': requireAccess(({ body }, { accountId }) => {
      const configuration = readConfiguration(body, accountId);
      if (!configuration) return refuse(INVALID);
      // Only the value true counts as consent; 1 or the text 'true' is refused.
      if (membersOf(body as Unread<SentAgent>).publishConsent !== true) return refuse(NO_CONSENT);
      const { id, localAgentId, revision } = configuration;
      const submission = {
        id,
        localAgentId,
        revision,
        status: 'submitted',
        reviewNote: '',
        submittedAt: time(),
        updatedAt: time(),
        publishedAt: null,
      };
      stored.submitted.push({ configuration, submission });
      return accept({ submission });
    }),
    'GET /agents/v1/submissions/mine': requireAccess((_request, { accountId }) => {
      const own = stored.submitted.filter(({ configuration }) => configuration.accountId === accountId);
      return accept({ submissions: own.map(({ submission }) => submission) });
    }),
  };

  return {
    routes,
    /** What a reviewer decides. This service has no page for them. */
    reviewAgent(id: string, status: 'approved' | 'rejected' | 'revoked', reviewNote = ''): void {
      const entry = stored.submitted.find(({ submission }) => submission.id === id);
      if (!entry) throw new Error(`There is no submission ${id}.`);
      // Anything but approval clears the date, so revoking a published agent takes it out of the
      // catalogue from the next request on.
      const publishedAt = status === 'approved' ? time() : null;
      entry.submission = { ...entry.submission, status, reviewNote, updatedAt: time(), publishedAt };
    },
    published: (): CommunityAgentCatalogEntry[] =>
      stored.submitted.flatMap(
        ({ configuration: { id, revision, checksum, profile }, submission: { publishedAt } }) => {
          // Lifts `capabilityPolicy` out of the profile to stand beside it. The account and its
          // `localAgentId` are not passed on.
          const { capabilityPolicy, ...shown } = profile;
          const entry = { id: `community.${id}`, revision, publisherName: 'Community member', checksum };
          return publishedAt ? { ...entry, profile: shown, capabilityPolicy, publishedAt } : [];
        },
      ),
  };
}

function readConfiguration(body: unknown, accountId: string): Configuration | null {
  const { localAgentId, revision, checksum, profile } = membersOf(body as Unread<SentAgent>);
  const isComplete =
    isFilledText(localAgentId) && isIntegerWithin(revision, 1, 1e6) && isFilledText(membersOf(profile).name);
  // Completeness is tested first, since a missing profile has no JSON text to hash. The checksum
  // depends on the order of names: {"a":1,"b":2} and {"b":2,"a":1} give different ones, so a
  // sender must hash the text as it sends it, without extra spaces.
  if (!isComplete || checksum !== createHash('sha256').update(JSON.stringify(profile)).digest('hex'))
    return null;
  // The id is new on every call, so saving an agent and then submitting it gives two different
  // ids.
  return {
    id: randomUUID(),
    accountId,
    localAgentId,
    revision,
    checksum,
    profile: profile as object as AgentProfile,
  };
}
