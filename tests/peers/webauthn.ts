import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { findPeer, npmPeer } from './peer.ts';

/** What websites verify passkeys with, as far as the tests use it. */
export interface WebauthnServer {
  generateRegistrationOptions(options: object): Promise<{ readonly challenge: string }>;
  generateAuthenticationOptions(options: object): Promise<{ readonly challenge: string }>;
  verifyRegistrationResponse(options: object): Promise<{
    readonly verified: boolean;
    readonly registrationInfo?: { readonly credential: { readonly id: string }; readonly aaguid: string };
  }>;
  verifyAuthenticationResponse(options: object): Promise<{ readonly verified: boolean }>;
}

const NAME = '@simplewebauthn/server';

// Our own packages need another version of one that it needs, too.
const folder = await findPeer(npmPeer(NAME, '14.1.0'));

/** Undefined where it cannot be had. */
export const webauthn: WebauthnServer | undefined =
  folder && (await import(pathToFileURL(join(folder, 'node_modules', NAME, 'esm/index.js')).href));
