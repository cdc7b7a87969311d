/** Where, on the hosted service's origin, its OAuth relay is asked, and where browsers come back to it. */
export const RELAY_PATH = '/mcp/v1/oauth';
export const RELAY_CALLBACK_PATH = '/api/mcp/oauth/callback';

/** The form of an attempt's `state` and of its `proof`: 32 bytes in base64url. */
export const RELAY_SECRET = /^[\w-]{43}$/;

/** The digest of an authorisation server's address, which ends its callback. */
export const RELAY_CALLBACK_ID = /^[0-9a-f]{64}$/;
