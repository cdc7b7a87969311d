import { createHmac, timingSafeEqual } from 'node:crypto';

export interface TokenContent {
  readonly kind: 'access' | 'refresh';
  readonly deviceId: string;
  readonly sessionId: string;
}

/**
 * Tokens that carry what they are for under a seal: the service keeps none of them, and making one again gives
 * the same text.
 */
export function createTokens(secret: string) {
  function seal({ kind, deviceId, sessionId }: TokenContent): string {
    const content = `${kind}.${deviceId}.${sessionId}`;
    return `${content}.${createHmac('sha256', secret).update(content).digest('base64url')}`;
  }

  function open(kind: TokenContent['kind'], token: string): TokenContent | undefined {
    const [, deviceId = '', sessionId = ''] = token.split('.');
    const content = { kind, deviceId, sessionId };
    return isSame(token, seal(content)) ? content : undefined;
  }

  return Object.freeze({ seal, open });
}

function isSame(given: string, expected: string): boolean {
  const [first, second] = [Buffer.from(given), Buffer.from(expected)];
  return first.length === second.length && timingSafeEqual(first, second);
}
