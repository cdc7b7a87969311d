// The blogs that the user has connected. Their secrets lie with the other credentials, never in the store's file.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRandomUuid, isRecord, type JsonRecord, matches, textOf } from '#shared/checks.ts';
import type { WordpressConnection } from '#shared/publishing/contract.ts';
import type { ConnectionCredentials } from '../hosted/credentials/connection-credentials.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import { type BlogAccess, WordpressRequestError, wordpressRequest } from './wordpress-request.ts';

type GivenConnection = BodyOf<'POST /api/publishing/wordpress/connections'>;

export type PublishAttempt =
  | {
      readonly state: 'sending';
      readonly startedAt: string;
      readonly postId?: number;
      /** What is sent where. Attempts of earlier versions lack it. */
      readonly apiBase?: string;
      readonly revision?: string;
      readonly status?: string;
      readonly documentId?: string;
      /** By which connection. What one user of a blog has written, another may not see. */
      readonly connectionId?: string;
    }
  | {
      readonly state: 'verified';
      readonly postId: number;
      readonly output: JsonRecord;
      readonly apiBase?: string;
    };

export interface PublishingStore {
  readonly connections: Readonly<Record<string, WordpressConnection>>;
  readonly attempts: Readonly<Record<string, PublishAttempt>>;
  /** By the id of a connection that is gone, the blog that it was for. Stores of earlier versions lack it. */
  readonly formerBlogs?: Readonly<Record<string, WordpressConnection['apiBase']>>;
}

export interface OpenedBlog extends BlogAccess {
  readonly descriptor: WordpressConnection;
}

export interface WordpressOptions {
  readonly fetch?: typeof fetch;
}

/** The request that tells whether a sign-in is good. Any user who may edit posts gets an answer. */
const ACCESS_CHECK = 'posts?context=edit&per_page=1&_fields=id';
const HOSTED_API = 'https://public-api.wordpress.com/wp/v2/sites/';
const STORE: VersionedStoreOptions<PublishingStore> = {
  version: 1,
  holds: 'connections',
  keepsCopy: true,
  createDefault: () => ({ connections: {}, attempts: {} }),
  validate({ connections, attempts }) {
    if (!isRecord(connections) || !isRecord(attempts))
      throw new Error('Invalid publishing connection store.');
  },
};

export type WordpressConnections = ReturnType<typeof createWordpressConnections>;

export function createWordpressConnections(
  rootDir: string,
  credentials: Pick<
    ConnectionCredentials,
    | 'getExternalIntegrationCredential'
    | 'saveExternalIntegrationCredential'
    | 'deleteExternalIntegrationCredential'
  >,
  options: WordpressOptions = {},
) {
  const file = join(rootDir, 'data', 'wordpress.local.json');
  const update = (change: (store: PublishingStore) => PublishingStore) =>
    updateVersionedStore(file, STORE, change);
  const read = () => readVersionedStore(file, STORE);
  /**
   * Finds a blog by its id. People, and automations that they describe, call one by its name or its address.
   */
  const find = async (named: string): Promise<WordpressConnection | undefined> => {
    const { connections } = await read();
    if (Object.hasOwn(connections, named)) return connections[named];
    const wanted = plainName(named);
    const [blog, another] = Object.values(connections).filter(({ label, siteUrl, siteId }) =>
      [label, siteUrl, siteId].some((name) => name && plainName(name) === wanted),
    );
    return another ? undefined : blog;
  };

  /** A blog with the secret for it. Null when either is gone. */
  async function open(named: string): Promise<OpenedBlog | null> {
    const descriptor = await find(named);
    const credential =
      descriptor && (await credentials.getExternalIntegrationCredential(secretOf(descriptor.id)));
    return credential ? { descriptor, credential, ...options } : null;
  }

  /** Removes a blog. What was published there stays on record, so that the same post is not made again. */
  async function remove(id: string): Promise<void> {
    await credentials.deleteExternalIntegrationCredential(secretOf(id));
    await update((store) => {
      const { [id]: gone, ...connections } = store.connections;
      const formerBlogs = { ...store.formerBlogs, ...(gone && { [id]: gone.apiBase }) };
      return { ...store, connections, formerBlogs };
    });
  }

  /**
   * Removes the connections of a blog that no longer work. Who connects it anew, since it no longer takes the
   * old password, would otherwise have it twice from then on: nobody could tell the two apart, and one of
   * them never works again.
   */
  async function removeRefused({ id, apiBase }: WordpressConnection): Promise<void> {
    const others = Object.values((await read()).connections).filter(
      (one) => one.id !== id && one.apiBase === apiBase,
    );
    for (const other of others) {
      const blog = await open(other.id);
      const isRefused = (error: unknown) => error instanceof WordpressRequestError && error.status === 401;
      const refused = blog && (await wordpressRequest(blog, ACCESS_CHECK).then(() => false, isRefused));
      if (refused) await remove(other.id);
    }
  }

  return {
    /**
     * Changes the file. That also holds the attempts to publish, whose owner is `publishWordpressDocument`.
     */
    update,

    async listAttempts(): Promise<PublishingStore['attempts']> {
      return (await read()).attempts;
    },

    async listWordpressConnections(): Promise<WordpressConnection[]> {
      return Object.values((await read()).connections);
    },

    getWordpressConnection: open,

    /**
     * The blog that somebody means. What they call it need not be its name: the only one can be meant by any. One that
     * was chosen, or given by its address, has to be there.
     */
    async getMeantConnection(
      named: string,
      candidates?: readonly WordpressConnection[],
    ): Promise<OpenedBlog | null> {
      const [only, another] = candidates ?? Object.values((await read()).connections);
      const isExact = isRandomUuid(named) || /^https?:/i.test(named);
      return (named && (await open(named))) || (only && !another && !isExact ? open(only.id) : null);
    },

    /** The blog of a connection that is gone, as it is connected now. Another user may be its writer. */
    async getConnectedAnew(id: string): Promise<OpenedBlog | null> {
      const { connections, formerBlogs = {} } = await read();
      const former = Object.hasOwn(formerBlogs, id) && formerBlogs[id];
      const [blog, another] = Object.values(connections).filter(({ apiBase }) => apiBase === former);
      return blog && !another ? open(blog.id) : null;
    },

    /** Connects a blog. Keeps nothing unless the blog lets its user edit posts. */
    async saveWordpressConnection(input: GivenConnection): Promise<WordpressConnection> {
      const descriptor: WordpressConnection = { ...wordpressConnection(input), id: randomUUID() };
      const credential = credentialFrom(input, descriptor);
      const access = { descriptor, credential, ...options };
      const posts = await wordpressRequest(access, ACCESS_CHECK);
      if (!Array.isArray(posts)) {
        throw new Error(
          'The blog did not return a WordPress posts response. Check the blog URL, including its installation subdirectory.',
        );
      }
      await credentials.saveExternalIntegrationCredential(secretOf(descriptor.id), credential);
      await update((store) => ({
        ...store,
        connections: { ...store.connections, [descriptor.id]: descriptor },
      }));
      await removeRefused(descriptor).catch(() => {});
      return descriptor;
    },

    deleteWordpressConnection: remove,
  };
}

const plainName = (name: string) =>
  name
    .trim()
    .toLowerCase()
    .replace(/^https?:\/\/|\/+$/g, '');
const secretOf = (id: string) => `wordpress:${id}`;

/** A digest of where a connection leads. It changes with the destination, never with its name or its password. */
export function wordpressConnectionRevision({ id, apiBase, hosting }: WordpressConnection): string {
  return sha256(JSON.stringify({ id, apiBase, hosting }));
}

export function wordpressConnection(input: GivenConnection): Omit<WordpressConnection, 'id'> {
  const label = textOf(input.label).trim().slice(0, 100);
  if (!label) throw new Error('Name this blog connection.');
  const { hosting } = input;
  if (hosting === 'wordpress_com') {
    const siteId = String(input.siteId ?? '').trim();
    if (!matches(siteId, /^(?:[1-9]\d*|[a-z\d](?:[a-z\d.-]*[a-z\d])?)$/) || siteId.length > 253) {
      throw new Error('Provide the WordPress.com site ID or host name.');
    }
    return { label, hosting, siteId, apiBase: `${HOSTED_API}${siteId}/` };
  }
  if (hosting !== 'self_hosted') throw new Error('Choose WordPress.com or self-hosted WordPress.');
  const siteUrl = installationUrl(textOf(input.siteUrl).trim());
  return { label, hosting, siteUrl, apiBase: `${siteUrl}/wp-json/wp/v2/` };
}

function installationUrl(address: string): string {
  // The address at hand is often the one where the user signs in, or where the application password was made.
  const given = address.replace(/\/wp-(?:admin|login\.php)(?:[/?#].*)?$/, '');
  const { protocol, username, password, search, hash, origin, pathname } = new URL(given);
  // A parsed address has already followed its "..", so the given text is looked at too.
  const climbs = /(?:^|[/\\])\.{1,2}(?:[/\\?#]|$)/.test(given);
  if (
    protocol !== 'https:' ||
    username + password + search + hash !== '' ||
    climbs ||
    /[%\\]/.test(given.replace(/^[^/]*\/\/[^/]*/, ''))
  ) {
    throw new Error('Provide the HTTPS site URL, including its installation subdirectory when needed.');
  }
  return origin + pathname.replace(/\/+$/, '');
}

function credentialFrom(input: GivenConnection, { hosting }: WordpressConnection): JsonRecord {
  const [accessToken, username, applicationPassword] = [
    textOf(input.accessToken).trim(),
    textOf(input.username).trim(),
    textOf(input.applicationPassword).trim(),
  ];
  if (hosting === 'wordpress_com' && accessToken) return { accessToken };
  if (hosting === 'self_hosted' && username && applicationPassword && !username.includes(':')) {
    return { username, applicationPassword };
  }
  throw new Error('Provide the connection credentials.');
}
