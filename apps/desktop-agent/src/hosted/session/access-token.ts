import type { EnvironmentVariables } from '#shared/processes/environment.ts';

interface PublishedToken {
  readonly token: string;
  readonly refreshAt: number;
  readonly expiresAt: number;
}

const NONE: PublishedToken = Object.freeze({ token: '', refreshAt: 0, expiresAt: 0 });

export interface AccessToken {
  /** Empty without access. */
  current(): string;
  publish(next: PublishedToken): void;
  withdraw(): void;
  /** Takes a token back that the service refused, unless a newer one stands in its place. */
  refuse(token: string): void;
  /** Whether it is time for a new one. Never for a token that somebody else put there. */
  isDue(): boolean;
  /** Whether this one, published here, is still the current one and has not run out. */
  isValid(token: string): boolean;
  postponeRefresh(ms: number): void;
}

/** The access token of this installation. It lives in the environment, where every client reads it afresh. */
export function createAccessToken(env: EnvironmentVariables, now: () => number): AccessToken {
  let published: PublishedToken = NONE;
  const current = () => env.ORVAN_AI_BROKER_TOKEN?.trim() ?? '';

  return Object.freeze({
    current,
    publish(next) {
      env.ORVAN_AI_BROKER_TOKEN = next.token;
      published = next;
    },
    withdraw() {
      delete env.ORVAN_AI_BROKER_TOKEN;
      published = NONE;
    },
    refuse(token) {
      if (current() === token) delete env.ORVAN_AI_BROKER_TOKEN;
    },
    isDue: () => current() === published.token && now() >= published.refreshAt,
    isValid: (token) =>
      token !== '' && token === published.token && token === current() && now() < published.expiresAt,
    postponeRefresh(ms) {
      published = { ...published, refreshAt: Math.min(published.expiresAt, now() + ms) };
    },
  } satisfies AccessToken);
}
