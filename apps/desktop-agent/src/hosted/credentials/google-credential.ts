import type { CredentialAccess, SaveCredential } from './credential-access.ts';
import { emailOrNull, textOrNull } from './text-fields.ts';

/** One sign-in for all of Google's apps. */
export interface GoogleWorkspaceCredential {
  readonly accessToken: string | null;
  readonly refreshToken: string | null;
  readonly tokenType: string;
  readonly scope: string | null;
  /** In milliseconds since the epoch, 0 when unknown. */
  readonly expiresAt: number;
  readonly email: string | null;
  readonly clientId: string | null;
  readonly idToken: string | null;
  readonly savedAt: string;
}

export type GoogleWorkspaceCredentialInput = {
  readonly [Field in keyof GoogleWorkspaceCredential]?: unknown;
};

export function createGoogleCredential(
  { getCredential, deleteCredential }: CredentialAccess,
  saveCredential: SaveCredential,
) {
  /** The credential for Google's apps. Calendar once had a sign-in of its own. */
  async function getGoogleWorkspaceOAuthCredential(): Promise<GoogleWorkspaceCredentialInput | null> {
    return (await getCredential('google_workspace')) ?? getCredential('google_calendar');
  }

  async function saveGoogleWorkspaceOAuthCredential(input: GoogleWorkspaceCredentialInput): Promise<void> {
    const accessToken = textOrNull(input.accessToken);
    const refreshToken = textOrNull(input.refreshToken);
    if (!accessToken && !refreshToken) throw new Error('Google Workspace OAuth tokens are incomplete.');
    await saveCredential('google_workspace', {
      accessToken,
      refreshToken,
      tokenType: textOrNull(input.tokenType) ?? 'Bearer',
      scope: textOrNull(input.scope),
      expiresAt: Number.isFinite(input.expiresAt) ? Number(input.expiresAt) : 0,
      email: emailOrNull(input.email),
      clientId: textOrNull(input.clientId),
      idToken: textOrNull(input.idToken),
      savedAt: new Date().toISOString(),
    });
  }

  async function deleteGoogleWorkspaceOAuthCredential(): Promise<void> {
    await deleteCredential('google_workspace');
    await deleteCredential('google_calendar');
  }

  return {
    getGoogleWorkspaceOAuthCredential,
    saveGoogleWorkspaceOAuthCredential,
    deleteGoogleWorkspaceOAuthCredential,
  };
}
