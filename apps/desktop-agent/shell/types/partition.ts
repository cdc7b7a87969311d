import type { Cookies } from './cookies.ts';
import type { Downloads } from './downloads.ts';
import type { Permissions } from './permissions.ts';
import type { Requests } from './requests.ts';

export interface Partitions {
  /**
   * Names beginning with `persist:` are kept on disk, all others live in memory. The same name always gives the
   * same object; nothing is created before the first use.
   */
  get(name: string): Partition;
  /** Before the last window closes the engine itself will ask, or has asked, whether to give up what is downloaded. */
  readonly engineAsksToClose: boolean;
  /**
   * Keeps the pages of all other partitions from opening the application's own servers, as a page, in a frame or with
   * a form. The shell's own server is always kept from them.
   */
  reserveServers(reservation: ServerReservation): void;
}

export interface ServerReservation {
  /** Those of the application's own pages. */
  readonly partitions: readonly string[];
  /** An address of each server, asked for every document because servers move. Empty for one that does not run. */
  readonly addresses: () => readonly string[];
  /** Whether every page may open this document of theirs, such as one that a link in a mail leads to. */
  readonly isPublic?: (url: URL) => boolean;
}

/** A place where pages keep their cookies, files and caches, apart from those of every other partition. */
export interface Partition {
  readonly name: string;
  readonly persistent: boolean;
  readonly cookies: Cookies;
  readonly requests: Requests;
  readonly permissions: Permissions;
  readonly downloads: Downloads;
  /** Cookies, storage, caches and workers of everyone, or of one origin. */
  clearData(options?: { readonly origin?: string }): Promise<void>;
  clearCache(): Promise<void>;
  closeConnections(): Promise<void>;
  /** A plain GET with this partition's cookies, as a page of that address would send it. */
  fetch(url: string, options?: { readonly signal?: AbortSignal }): Promise<PartitionResponse>;
  addToDictionary(word: string): Promise<void>;
}

export interface PartitionResponse {
  readonly status: number;
  readonly url: string;
  readonly headers: Headers;
  readonly body: Uint8Array;
}
