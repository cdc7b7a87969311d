// Many sites keep a sign-in only for as long as the browser runs. To the person that is as long as they have their tabs,
// and these outlive the application and the engine. A sign-in that is a few seconds old is no less theirs.
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { createSequence } from '#shared/sequence.ts';
import type { Partitions, UnwrittenCookie } from '#shell/types/index.ts';
import type { SecureStorage } from '../../profile/credentials/secure-storage.ts';
import type { ProfileMember } from '../../profile/local-profile.ts';
import { createTypedTextSaves } from '../../profile/typed-text-saves.ts';
import type { TabListener } from '../tab-listeners.ts';

export interface KeptCookies {
  readonly listener: TabListener;
  /** Before a website loads, in a view that is there already. Never fails. */
  areBack(): Promise<void>;
  /** The engine has forgotten them. */
  engineLost(): void;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

const LOOK_AGAIN_MS = 45_000;
const STORE: VersionedStoreOptions<{ sealed?: unknown }> = {
  version: 1,
  holds: null,
  createDefault: () => ({}),
};

export function createKeptCookies(parts: {
  readonly partitions: Partitions;
  readonly storage: () => Pick<SecureStorage, 'unasked'>;
  readonly activeBrowserPartition: () => string;
}): KeptCookies {
  let file = '';
  /** What the file holds. */
  let kept: readonly UnwrittenCookie[] = [];
  /** Settles when the cookies are back. Until then there is nothing to save. */
  let returning: Promise<void> | undefined;
  const inOrder = createSequence();
  // The person hears from the tabs' own file what stands in the way.
  const saves = createTypedTextSaves({ write: save, tellPerson: () => {} });
  const active = () => parts.partitions.get(parts.activeBrowserPartition());

  async function save(): Promise<void> {
    const [target, since] = [file, returning];
    if (!since) return;
    await since;
    // Not without a window.
    const cookies = await active()
      .cookies.unwritten()
      .catch(() => kept);
    if (since !== returning || isDeepStrictEqual(cookies, kept)) return;
    kept = cookies;
    await inOrder(() => write(target, cookies));
    // The engine has some of them on the disk by then, and what it has there is newer from now on.
    scheduleQuietly(saves.soon, LOOK_AGAIN_MS);
  }

  async function write(target: string, cookies: readonly UnwrittenCookie[]): Promise<void> {
    const sealed = await parts.storage().unasked.seal(JSON.stringify(cookies));
    await writeVersionedStore(target, { sealed: Buffer.from(sealed).toString('base64') }, STORE);
  }

  async function putBack(): Promise<void> {
    try {
      const { sealed } = await readVersionedStore(file, STORE);
      if (sealed) kept = await open(textOf(sealed));
    } catch (error) {
      logFailure(error);
    }
    await active().cookies.putBack(kept).catch(logFailure);
  }

  async function open(sealed: string): Promise<readonly UnwrittenCookie[]> {
    const { text } = await parts.storage().unasked.open(Buffer.from(sealed, 'base64'));
    return listOf(parseJson(text)).map(membersOf);
  }

  return Object.freeze({
    listener: {
      created({ view, incognito, internalDocument }) {
        if (incognito || internalDocument) return;
        view.on('loaded', saves.soon);
        view.on('navigated-in-page', saves.soon);
      },
    },
    areBack() {
      returning ??= putBack();
      return returning;
    },
    engineLost() {
      returning = undefined;
    },
    saved() {
      saves.soon();
      return saves.finish();
    },
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'kept-cookies.json');
        kept = [];
        returning = undefined;
      },
    },
  } satisfies KeptCookies);
}
