/** Where, on the hosted service's origin, its OAuth relay is asked, and where browsers come back to it. */
export const RELAY_PATH = '/mcp/v1/oauth';
export const RELAY_CALLBACK_PATH = '/api/mcp/oauth/callback';

/** The form of an attempt's `state` and of its `proof`: 32 bytes in base64url. */
export const RELAY_SECRET = /^[\w-]{43}$/;

/** The digest of an authorisation server's address, which ends its callback. */
export const RELAY_CALLBACK_ID = /^[0-9a-f]{64}$/;

/** An attempt, shown by whoever began it. */
interface RelayProof {
  readonly state: string;
  readonly proof: string;
}

/** What the relay is asked, and what it answers when all went well. */
export interface RelayOperations {
  capabilities: { asks: undefined; gives: { readonly callbackUrl: string } };
  create: {
    asks: { readonly proof: string; readonly callbackId: string };
    gives: { readonly state: string; readonly callbackUrl: string; readonly expiresAt: number };
  };
  poll: {
    asks: RelayProof;
    gives: {
      readonly status: 'ready' | 'waiting';
      readonly code?: string;
      readonly issuer?: string;
      readonly error?: string;
    };
  };
  remove: { asks: RelayProof; gives: object };
}
