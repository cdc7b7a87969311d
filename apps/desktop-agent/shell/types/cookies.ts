import type { Emitter } from './events.ts';

export interface Cookies extends Emitter<{ changed: CookieChange }> {
  /** Everything that matches; without a filter all of them. */
  get(filter?: CookieFilter): Promise<readonly Cookie[]>;
  set(cookie: NewCookie): Promise<void>;
  /** Removes the cookies of that name which a request to the address would carry. */
  remove(url: string, name: string): Promise<void>;
  /** Those that would be gone if the engine ended now: of the session, or so new that they are not on the disk yet. */
  unwritten(): Promise<readonly UnwrittenCookie[]>;
  /** After each start of the engine, and before pages load, also when there are none. */
  putBack(cookies: readonly UnwrittenCookie[]): Promise<void>;
}

/** A cookie that is not on the disk yet, in the engine's words, which tell more than `Cookie`. */
export type UnwrittenCookie = Readonly<Record<string, unknown>>;

export interface Cookie {
  readonly name: string;
  readonly value: string;
  /** With a leading dot when it also counts for subdomains. */
  readonly domain: string;
  readonly path: string;
  readonly secure: boolean;
  readonly httpOnly: boolean;
  readonly sameSite: 'unspecified' | 'none' | 'lax' | 'strict';
  /** Seconds since the epoch; absent for a cookie of the session. */
  readonly expires?: number;
  /** Site of the page for which a partitioned cookie is kept. */
  readonly partitionKey?: string;
}

export type NewCookie = Partial<Cookie> & Pick<Cookie, 'name' | 'value'> & { readonly url: string };

export interface CookieFilter {
  readonly url?: string;
  readonly name?: string;
  /** Also matches its subdomains. */
  readonly domain?: string;
}

export interface CookieChange {
  readonly cookie: Cookie;
  readonly removed: boolean;
  /** `overwrite` announces the old value; the new one follows as `explicit`. */
  readonly cause: 'explicit' | 'overwrite' | 'expired';
}
