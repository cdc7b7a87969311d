import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { replaceInWords } from '#common/storage/told-secrets.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import type { CommunityAgentCatalogEntry } from '#shared/catalog/community-agent-catalog.ts';
import {
  type JsonRecord,
  listOf,
  membersOf,
  pick,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type {
  AgentSubmission,
  BuilderMessage,
  PersonalAgentDraft,
  SavedAgent,
} from '#shared/skills/contract.ts';
import { stoppedAnswer } from '#shared/tasks/stopped-result.ts';
import { withBrowserExecutionOwner } from '../../browser/contract.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import { digest } from '../../hosted/digest.ts';
import { notedSecrets, noteTypedSecrets } from '../../turns/redaction/noted-secrets.ts';
import { PERSONAL_AGENT_GONE } from '../agents-and-skills.ts';
import type { AgentConfiguration } from '../hosted/automation-client.ts';
import { appearanceOf, cleanText, completeProfile, mergeProfiles, partialProfile } from './agent-profile.ts';

export interface PersonalAgentTools {
  readonly rootDir: string;
  /** The Agent Builder. */
  readonly author: HostedAI['authorPersonalAgentWithAI'];
  /** Each fails when the account could not be changed, and then nothing changes here either. */
  readonly saveConfiguration: (agent: AgentConfiguration) => Promise<void>;
  readonly removeConfiguration: (agentId: string) => Promise<void>;
}

/** The longest message to the Agent Builder. It has room for all fields of a profile at once. */
const LONGEST_MESSAGE = 24_000;
const KEPT_MESSAGES = 50;
const MESSAGES_FOR_AUTHOR = 20;

const now = () => new Date().toISOString();

type Profile = PersonalAgentDraft['profile'];
const unchanged = (profile: Profile) => profile;

export type PersonalAgents = ReturnType<typeof createPersonalAgentService>;

/** The profile's own agents and their drafts. */
export function createPersonalAgentService(tools: PersonalAgentTools) {
  const folder = join(tools.rootDir, 'data');
  const agents = openList<SavedAgent>(join(folder, 'personal-agents.json'), 'agents', 'Personal agent');
  const drafts = openList<PersonalAgentDraft>(
    join(folder, 'personal-agent-drafts.json'),
    'drafts',
    'Personal agent draft',
  );

  async function resolve(agentId: string, revision?: unknown) {
    const { id, source, currentRevision, revisions } = await agents.get(agentId);
    const found = revisions.find((one) => one.revision === (revision ? Number(revision) : currentRevision));
    if (!found) throw new Error('This personal agent revision is unavailable.');
    return { id, source, ...found };
  }

  function changeDraft(
    draftId: string,
    change: (profile: Profile) => Profile,
    said: readonly BuilderMessage[] = [],
  ) {
    return drafts.change(draftId, (draft) => ({
      ...draft,
      profile: change(draft.profile),
      messages: [...draft.messages, ...said].slice(-KEPT_MESSAGES),
      updatedAt: now(),
    }));
  }

  async function saveRevision(draft: PersonalAgentDraft): Promise<SavedAgent> {
    const profile = completeProfile(draft.profile);
    const newId = draft.id.replace(/^draft-/, 'user-agent-');
    return agents.put(async (all) => {
      // A draft may outlive the save that made an agent of it.
      const existing = all.find(({ id }) => id === draft.agentId) ?? all.find(({ id }) => id === newId);
      const isOwnSave = existing?.revisions.at(-1)?.sourceDraftId === draft.id;
      if (existing && existing.currentRevision !== draft.baseRevision && !isOwnSave) {
        throw new Error('This agent changed while you were editing. Reopen it and apply your changes again.');
      }
      const agent = existing ?? newAgent(newId, 'user');
      const revision = {
        revision: agent.currentRevision + 1,
        sourceDraftId: draft.id,
        profile,
        icon: draft.icon || 'spark',
        color: draft.color || appearanceOf(agent.id).color,
        createdAt: now(),
        checksum: digest(profile),
      };
      await tools.saveConfiguration({ id: agent.id, ...revision });
      const revisions = [...agent.revisions, revision];
      return { ...agent, revisions, currentRevision: revision.revision, updatedAt: now() };
    });
  }

  return Object.freeze({
    list: async () => ({ agents: await agents.all(), drafts: await drafts.all() }),
    resolve,

    async createDraft(agentId: string | null = null, initialProfile: unknown = null) {
      const id = `draft-${randomUUID()}`;
      const base = agentId ? await resolve(agentId) : null;
      const { icon, color } = base ?? appearanceOf(id);
      const profile =
        base?.profile ?? (initialProfile ? completeProfile(initialProfile) : partialProfile({}));
      const baseRevision = base?.revision ?? null;
      // Whoever edits an agent again goes on with what they had begun.
      const isBegun = (draft: PersonalAgentDraft) =>
        agentId !== null && draft.agentId === agentId && draft.baseRevision === baseRevision;
      return drafts.put(
        (all) =>
          all.findLast(isBegun) ?? {
            id,
            agentId,
            baseRevision,
            profile,
            icon,
            color,
            messages: [],
            mode: 'build',
            createdAt: now(),
            updatedAt: now(),
          },
      );
    },

    /**
     * Changes a draft by what the person has typed. `shown` is what they have typed over: the Agent Builder
     * or another window may have changed it since.
     */
    updateDraft: (draftId: string, fields: unknown, shown?: unknown) =>
      changeDraft(draftId, (profile) => {
        const typed = partialProfile(fields);
        const before = shown === undefined ? profile : partialProfile(shown);
        const merged = mergeProfiles(before, { ...profile, ...typed }, profile);
        return { ...profile, ...pick(merged, Object.keys(typed) as (keyof Profile)[]) };
      }),

    /**
     * Takes a message about a draft. One of a preview is only kept: the page then runs it as a turn of the
     * draft.
     */
    async turn(draftId: string, message: unknown, mode: unknown = 'build') {
      const { profile, messages } = await drafts.get(draftId);
      const text = cleanText(message, Number.POSITIVE_INFINITY);
      if (!text) throw new Error('Enter a message for the Agent Builder.');
      if (text.length > LONGEST_MESSAGE)
        throw new Error('This message is too long for the Agent Builder. Tell it in several messages.');
      if (mode === 'preview') {
        return {
          draft: await changeDraft(draftId, unchanged, [{ role: 'user', text, mode }]),
          preview: true as const,
        };
      }
      const said = (answer: string): BuilderMessage[] => [
        { role: 'user', text, mode: 'build' },
        { role: 'assistant', text: answer, mode: 'build' },
      ];
      // Also those of earlier messages: after a restart nobody else knows them.
      const told = [...messages, { role: 'user', text }];
      told.forEach((one, at) => {
        const before = told.slice(Math.max(0, at - 2), at).map((other) => other.text);
        if (one.role === 'user') noteTypedSecrets(one.text, draftId, before);
      });
      const facts = { message: text, profile, messages: messages.slice(-MESSAGES_FOR_AUTHOR) };
      // As the draft's own work: a plain word that was told there as a password is hidden there alone.
      const reply = await withBrowserExecutionOwner(draftId, () => tools.author(facts)).catch(
        (failure: unknown) => ({ failure }),
      );
      // What was asked stays in the conversation. What it would have changed does not come.
      if (getRequestCancellationSignal()?.aborted)
        await changeDraft(draftId, unchanged, said(stoppedAnswer()));
      throwIfRequestCancelled();
      if ('failure' in reply) throw reply.failure;
      if (reply.ok === false) throw new Error(textOf(reply.error) || 'Agent Builder is unavailable.');
      const draft = await changeDraft(
        draftId,
        // What was typed while the Agent Builder wrote stays.
        (typed) => mergeProfiles(profile, typed, { ...profile, ...partialProfile(reply.profile) }),
        said(cleanText(reply.message, LONGEST_MESSAGE)),
      );
      return { status: textOf(reply.status), draft };
    },

    async save(draftId: string): Promise<SavedAgent> {
      const saved = await drafts.get(draftId);
      const agent = await saveRevision(saved);
      // What was typed while the account was written to stays, as a draft of the next revision.
      await drafts.update((all) =>
        all.flatMap((draft) => {
          if (draft.id !== draftId) return draft;
          const isSaved = isDeepStrictEqual(draft.profile, saved.profile);
          return isSaved ? [] : { ...draft, agentId: agent.id, baseRevision: agent.currentRevision };
        }),
      );
      return agent;
    },

    /** The draft, or the agent that was made of it: who tries it out goes on with that. */
    async resolveDraft(draftId: string) {
      const isDrafted = (await drafts.all()).some(({ id }) => id === draftId);
      const made = (await agents.all()).find(({ revisions }) =>
        revisions.some(({ sourceDraftId }) => sourceDraftId === draftId),
      );
      if (made && !isDrafted) return resolve(made.id);
      const profile = completeProfile((await drafts.get(draftId)).profile);
      return { id: draftId, source: 'draft', revision: 0, profile, ...appearanceOf(draftId) };
    },

    async removeDraft(draftId: string): Promise<boolean> {
      let wasThere = false;
      await drafts.update((all) => {
        wasThere = all.some(({ id }) => id === draftId);
        return all.filter(({ id }) => id !== draftId);
      });
      return wasThere;
    },

    removeAgent: (agentId: string) =>
      agents.update(async (all) => {
        const agent = agents.find(all, agentId);
        // The account only has what was saved here, and so nothing of a community agent that was never edited.
        const isInAccount = agent.source === 'user' || agent.revisions.length > 1;
        if (isInAccount) await tools.removeConfiguration(agentId);
        return all.filter((other) => other !== agent);
      }),

    markSubmitted: (agentId: string, revision: number, submission: JsonRecord) =>
      agents.change(agentId, (agent) => ({
        ...agent,
        submission: { ...submission, ...submissionOf(submission), revision },
        updatedAt: now(),
      })),

    async syncSubmissions(submissions: unknown): Promise<void> {
      const newest = new Map<unknown, UnreadMembers<ToldSubmission>>();
      const timeOf = ({ updatedAt, submittedAt }: UnreadMembers<ToldSubmission>) =>
        textOf(updatedAt || submittedAt);
      for (const submission of listOf(submissions as Unread<readonly ToldSubmission[]>).map(membersOf)) {
        const known = newest.get(submission.localAgentId);
        if (!known || timeOf(submission) > timeOf(known)) newest.set(submission.localAgentId, submission);
      }
      if (newest.size === 0) return;
      await agents.update((all) =>
        all.map((agent) => {
          const submission = newest.get(agent.id);
          return submission ? { ...agent, submission: submissionOf(submission) } : agent;
        }),
      );
    },

    async installCommunity(entry: CommunityAgentCatalogEntry): Promise<SavedAgent> {
      const { id: communityId, checksum, publisherName } = entry;
      const profile = completeProfile(entry.profile);
      const id = `user-agent-${randomUUID()}`;
      return agents.put(
        (all) =>
          all.find((agent) => agent.communityId === communityId && agent.communityChecksum === checksum) ?? {
            ...newAgent(id, 'community'),
            communityId,
            communityChecksum: checksum,
            publisherName,
            currentRevision: 1,
            revisions: [{ revision: 1, profile, ...appearanceOf(id), createdAt: now(), checksum }],
          },
      );
    },
  });
}

function newAgent(id: string, source: SavedAgent['source']): SavedAgent {
  return {
    id,
    source,
    currentRevision: 0,
    revisions: [],
    submission: null,
    createdAt: now(),
    updatedAt: now(),
  };
}

/** A submission with the id of its agent: the service tells of all at once. */
type ToldSubmission = AgentSubmission & { readonly localAgentId: string };

function submissionOf(told: UnreadMembers<AgentSubmission>): AgentSubmission {
  return {
    id: textOf(told.id),
    revision: Number(told.revision),
    status: textOf(told.status),
    reviewNote: cleanText(told.reviewNote, 1000),
    submittedAt: textOf(told.submittedAt) || null,
    updatedAt: textOf(told.updatedAt) || null,
    publishedAt: textOf(told.publishedAt) || null,
  };
}

/** A file with one list of records. Each change is one update of it, and one that fails writes nothing. */
function openList<Item extends { readonly id: string }>(file: string, name: string, noun: string) {
  type Items = readonly Item[];
  const store: VersionedStoreOptions<Record<string, unknown>> = {
    version: 1,
    holds: 'agents',
    keepsCopy: true,
    // The Agent Builder may write a code into the instructions in words that don't call it one.
    secretsIn: (stored, standIn, kept) => replaceInWords(stored, standIn, [...kept, ...notedSecrets()]),
    createDefault: () => ({ [name]: [] }),
    migrate: (stored, version) => (version === 0 ? { [name]: listOf(stored[name]) } : stored),
    validate(stored) {
      if (!Array.isArray(stored[name])) throw new Error(`Personal agent ${name} must be an array.`);
    },
  };
  const all = async () => (await readVersionedStore(file, store))[name] as Items;

  function find(items: Items, id: string): Item {
    const item = items.find((one) => one.id === id);
    if (!item) throw codedError(PERSONAL_AGENT_GONE, `${noun} was not found.`);
    return item;
  }

  async function update(next: (items: Items) => Items | Promise<Items>): Promise<void> {
    await updateVersionedStore(file, store, async (stored) => ({
      [name]: await next(stored[name] as Items),
    }));
  }

  /** Stores the item in the place of the one with its id, else last. */
  async function put(make: (items: Items) => Item | Promise<Item>): Promise<Item> {
    let made!: Item;
    await update(async (items) => {
      made = await make(items);
      const place = items.findIndex(({ id }) => id === made.id);
      return place < 0 ? [...items, made] : items.with(place, made);
    });
    return made;
  }

  return {
    all,
    find,
    update,
    put,
    get: async (id: string) => find(await all(), id),
    change: (id: string, change: (item: Item) => Item) => put((items) => change(find(items, id))),
  };
}
