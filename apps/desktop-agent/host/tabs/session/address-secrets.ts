// Some pages can't be opened again without the code or the key in their address. The file of the open tabs has marks in
// the place of these, and this one has them sealed.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { logFailure } from '#common/storage/storage-trouble.ts';
import {
  markSecrets,
  showSecrets,
  type ToldSecrets,
  withoutLostSecrets,
} from '#common/storage/told-secrets.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { mapMembers } from '#shared/secrets/secret-parameters.ts';
import { createSequence } from '#shared/sequence.ts';
import type { SecureStorage } from '../../profile/credentials/secure-storage.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';
import { createTypedTextSaves } from '../../profile/typed-text-saves.ts';

export interface AddressSecrets {
  /** For the text of the file: from now on only the secrets in it are kept. */
  hide(text: string): string;
  /** As it was. What is kept no more is left out of its address. */
  show<State>(state: State): State;
  /** Before the saved tabs are listed. Later calls for the same profile do nothing. */
  read(): Promise<void>;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

const STORE: VersionedStoreOptions<{ sealed?: unknown }> = {
  version: 1,
  holds: null,
  createDefault: () => ({}),
};

export function createAddressSecrets(parts: {
  readonly storage: () => Pick<SecureStorage, 'unasked'>;
}): AddressSecrets {
  let file = '';
  let isRead = false;
  let secrets: ToldSecrets = {};
  const inOrder = createSequence();
  // Whatever stands in the way of this file does so for the tabs, too, and the person hears of it there.
  const saves = createTypedTextSaves({ write: save, tellPerson: () => {} });

  async function save(): Promise<void> {
    const [target, kept] = [file, secrets];
    await inOrder(async () => {
      const seal = async () =>
        Buffer.from(await parts.storage().unasked.seal(JSON.stringify(kept))).toString('base64');
      await writeVersionedStore(target, Object.keys(kept).length > 0 ? { sealed: await seal() } : {}, STORE);
    });
  }

  async function read(): Promise<void> {
    const { sealed } = await readVersionedStore(file, STORE);
    if (!sealed) return;
    const { text } = await parts.storage().unasked.open(Buffer.from(textOf(sealed), 'base64'));
    secrets = membersOf(parseJson(text)) as ToldSecrets;
  }

  const showAll = (value: unknown): unknown =>
    typeof value === 'string' ? showSecrets(value, secrets) : mapMembers(value, showAll);

  return Object.freeze({
    hide(text) {
      const hidden = markSecrets(text, 'addresses', secrets);
      if (!isDeepStrictEqual(hidden.secrets, secrets)) saves.soon();
      secrets = hidden.secrets;
      return hidden.marked;
    },
    show: <State>(state: State) => withoutLostSecrets(showAll(state)) as State,
    async read() {
      if (isRead) return;
      isRead = true;
      // Pages that can't have their secrets back open without, and nobody needs these any more.
      await read().catch((error) => {
        logFailure(error);
        saves.soon();
      });
    },
    saved: saves.finish,
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'address-secrets.json');
        isRead = false;
        secrets = {};
      },
    },
  } satisfies AddressSecrets);
}
