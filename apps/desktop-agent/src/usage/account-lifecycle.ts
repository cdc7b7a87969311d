// Tells the account service once for each verified account that the application was installed and first opened.
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { isOneOf, membersOf, textOf } from '#shared/checks.ts';
import type { AccountStatus } from '#shared/settings/account.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import type { HostedAccount } from '../hosted/account/hosted-account.ts';

interface AccountLifecycleState {
  readonly account: string | null;
  readonly consent: 'granted' | 'denied' | null;
  readonly profile: string | null;
  readonly opened: boolean;
  readonly installed: boolean;
}

export interface AccountLifecycleOptions {
  readonly rootDir: string;
  readonly account: Pick<
    HostedAccount,
    'brokerAccountStatus' | 'recordBrokerLifecycleEvent' | 'updateBrokerAnalyticsProfile'
  >;
  /** The profile of the browser that was imported last. */
  readonly readProfile?: () => Promise<unknown>;
  readonly platform?: string;
  readonly version: string;
  readonly installed: boolean;
}

export type VerifiedAccount = Pick<AccountStatus, 'verified' | 'primaryEmail'>;

const empty = { account: null, consent: null, profile: null, opened: false, installed: false } as const;
const PLATFORMS: Readonly<Record<string, string>> = { darwin: 'mac', win32: 'windows' };
const STORE: VersionedStoreOptions<AccountLifecycleState> = {
  version: 1,
  holds: null,
  createDefault: () => empty,
  migrate: ({ account, consent, profile, opened, installed }) => ({
    account: textOf(account) || null,
    consent: isOneOf(consent, ['granted', 'denied'] as const) ? consent : null,
    profile: textOf(profile) || null,
    opened: opened === true,
    installed: installed === true,
  }),
};

const comparable = (email: unknown) => textOf(email).normalize('NFKC').trim().toLowerCase();

export function createAccountLifecycleSync(options: AccountLifecycleOptions) {
  const { rootDir, account, readProfile, platform = process.platform, version, installed } = options;
  const file = join(rootDir, 'data', 'account-lifecycle.json');
  const occurredAt = new Date().toISOString();

  async function run(
    known?: VerifiedAccount,
  ): Promise<{ readonly synced: boolean; readonly reason?: string }> {
    const { verified, primaryEmail } = known ?? (await account.brokerAccountStatus());
    if (!verified || !primaryEmail) return { synced: false, reason: 'account_unverified' };
    const key = sha256(primaryEmail.toLowerCase());
    const stored: AccountLifecycleState = await readVersionedStore(file, STORE);
    let state = stored.account === key ? stored : { ...empty, account: key };
    const save = async (change: Partial<AccountLifecycleState>) => {
      state = { ...state, ...change };
      await writeVersionedStore(file, state, STORE);
    };

    await tellFirstName(primaryEmail, state.profile, save).catch(() => undefined);
    const system = PLATFORMS[platform];
    if (!system || !/^\d+\.\d+\.\d+(?:[-+][\w.-]+)?$/.test(version)) {
      return { synced: false, reason: 'unsupported_platform_or_version' };
    }
    const events = [
      ...(installed ? [['app_installed', 'installed'] as const] : []),
      ['app_first_opened', 'opened'] as const,
    ];
    for (const [event, marker] of events) {
      if (state[marker]) continue;
      const answer = membersOf(
        await account.recordBrokerLifecycleEvent({ event, data: { platform: system, version }, occurredAt }),
      );
      if (answer.scheduled !== true) return { synced: false, reason: textOf(answer.reason) || 'unavailable' };
      await save({ [marker]: true });
    }
    return { synced: true };
  }

  /** Tells the service the person's first name: only the one that belongs to the account's own address. */
  async function tellFirstName(
    primaryEmail: string,
    told: string | null,
    save: (change: Partial<AccountLifecycleState>) => Promise<void>,
  ): Promise<void> {
    const { email, displayName, nameEmailMatched } = membersOf(await readProfile?.());
    const profileEmail = comparable(email);
    const firstName = textOf(displayName).trim();
    const isFit = firstName !== '' && firstName.length <= 80 && !/[\p{Cc}\p{Cf}]/u.test(firstName);
    if (nameEmailMatched !== true || !profileEmail || profileEmail !== comparable(primaryEmail) || !isFit)
      return;
    const profile = sha256(JSON.stringify([profileEmail, firstName]));
    if (profile === told) return;
    const answer = await account.updateBrokerAnalyticsProfile({ firstName, profileEmail });
    if (membersOf(answer).scheduled === true) await save({ profile });
  }

  return {
    /** Asks for the account, unless the caller has just done so. */
    sync: createSingleFlight((known?: VerifiedAccount) =>
      run(known).catch(() => ({ synced: false, reason: 'backend_unavailable' })),
    ),
  };
}
