import { randomBytes } from 'node:crypto';

/** The storage of private tabs: in memory, shared by all of them. */
export interface IncognitoSessions {
  ensurePartition(): string;
}

export function createIncognitoSessionController(): IncognitoSessions {
  let current: string | undefined;
  return Object.freeze({
    ensurePartition() {
      current ??= `orvan-incognito-${randomBytes(12).toString('hex')}`;
      return current;
    },
  });
}
