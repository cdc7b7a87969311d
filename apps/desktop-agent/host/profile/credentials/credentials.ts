/*
 * Wires up the host's sealed storage for one runtime folder. A single credential file and a single
 * secure storage are created here and shared by the sealed texts, the request broker and the
 * follow-up to a profile's activation, so all of them see the same items and the same set-up
 * state.
 */
import { join } from 'node:path';

import type { Secrets } from '#shell/types/index.ts';
import type { UiPreferences } from '../../app/preferences/ui-preferences.ts';
import type { LocalProfile } from '../local-profile.ts';
import { createCredentialBroker } from './credential-broker.ts';
import { createCredentialFile } from './credential-file.ts';
import { createSealedTexts } from './sealed-texts.ts';
import { createCredentialFollowUp, createSecureStorage } from './secure-storage.ts';

export type Credentials = ReturnType<typeof createCredentials>;

/** Everything the host keeps sealed, for itself and for the runtime. */
export function createCredentials(options: {
  readonly runtimeFolder: string;
  readonly secrets: Secrets;
  readonly preferences: Pick<UiPreferences, 'readUiPreferences' | 'writeSwitch'>;
  readonly profile: Pick<LocalProfile, 'activeLocalProfileId'>;
  readonly serving: () => boolean;
  readonly appVersion: string;
  readonly enrollmentDebug: boolean;
}) {
  const { preferences, profile, secrets } = options;
  const file = createCredentialFile(join(options.runtimeFolder, 'data', 'credentials.secure.json'));
  // A function and not a value, so that each use sees the profile active at that moment, even
  // after a switch.
  const activeLocalProfileId = () => profile.activeLocalProfileId;
  const secureStorage = createSecureStorage({
    secrets,
    readEnabled() {
      const { secureStorageEnabled } = preferences.readUiPreferences();
      // Undefined is passed on as undecided. Of the rest only a real true counts as enabled, so a
      // stored text such as "true" reads as false.
      return secureStorageEnabled === undefined ? undefined : secureStorageEnabled === true;
    },
    writeEnabled: (enabled) => preferences.writeSwitch('secureStorageEnabled', enabled),
  });
  return Object.freeze({
    secureStorage,
    sealedTexts: createSealedTexts({ file, storage: secureStorage, activeLocalProfileId }),
    answerCredentialRequest: createCredentialBroker({
      ...options,
      file,
      storage: secureStorage,
      backend: secrets.backend,
      activeLocalProfileId,
    }),
    /** To be run after every activation of a profile. */
    profileActivated: createCredentialFollowUp({ file, setup: secureStorage.setup, activeLocalProfileId }),
  });
}
