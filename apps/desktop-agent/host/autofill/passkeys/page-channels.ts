import type { PageScript } from '#shell/types/index.ts';
import type { AuthorizedIpcRegistrar, SenderPolicy } from '../../bridge/authorized-ipc.ts';
import type { PasskeyService } from './passkey-service.ts';
import { adaptPasskeys } from './passkeys.in-page.ts';

const CHANNELS = {
  status: 'orvan-passkeys:status',
  request: 'orvan-passkeys:request',
  cancel: 'orvan-passkeys:cancel',
} as const;

export const passkeyPageScript: PageScript = {
  world: 'page',
  frames: 'main',
  channels: Object.values(CHANNELS),
  source: String(adaptPasskeys),
};

/**
 * Answers websites that ask for passkeys. The service checks every member of a request by itself, and tells the website
 * what is wrong with it.
 */
export function answerPasskeyChannels(
  ipc: AuthorizedIpcRegistrar,
  passkeys: PasskeyService,
  isWebsite: SenderPolicy,
): void {
  ipc.sync(CHANNELS.status, isWebsite, passkeys.status, { deniedValue: { mode: 'unavailable' } });
  ipc.handle(CHANNELS.request, isWebsite, passkeys.request);
  ipc.on(CHANNELS.cancel, isWebsite, passkeys.cancel);
}
