import { randomBytes, randomInt, randomUUID } from 'node:crypto';

import { createTokens } from './tokens.ts';
import type { Account, Device, DeviceSession, SessionReply } from './types.ts';

export interface AccountsState {
  readonly secret: string;
  accounts: Account[];
  devices: Device[];
  challenges: Challenge[];
}

interface Challenge {
  readonly id: string;
  readonly deviceId: string;
  readonly code: string;
  readonly expiresAt: number;
  attemptsLeft: number;
}

export function emptyAccounts(): AccountsState {
  return { secret: randomBytes(32).toString('base64url'), accounts: [], devices: [], challenges: [] };
}

export type Accounts = ReturnType<typeof createAccounts>;

const CHALLENGE_MS = 15 * 60_000;

/** Who uses the service, from which devices, and what lets them in. */
export function createAccounts(state: AccountsState, accessSeconds: number, now: () => number) {
  const tokens = createTokens(state.secret);

  function enroll(): SessionReply {
    const id = randomUUID();
    const account = {
      id,
      organizationId: randomUUID(),
      // Nobody reads mail there. Clients know such an address by its domain and don't show it.
      email: `${id}@install.orvanta.example`,
      verified: false,
    };
    const device = { id: randomUUID(), accountId: account.id, sessions: [], revoked: false };
    state.accounts.push(account);
    state.devices.push(device);
    return startSession(device);
  }

  /**
   * Gives a device new access. Undefined when it has to recover its account. A device that the service has no
   * memory of gets a new one: there is nothing left that it could recover.
   */
  function refresh(
    deviceId: string,
    refreshToken: string,
    refreshRequestId: string,
  ): SessionReply | undefined {
    if (!findDevice(deviceId)) return enroll();
    const content = tokens.open('refresh', refreshToken);
    const device = findDevice(content?.deviceId);
    if (!device || device.revoked) return undefined;
    const latest = device.sessions.at(-1);
    if (latest?.id === content?.sessionId) return startSession(device, refreshRequestId);
    // The reply got lost on its way, so the device asks once more with what it has.
    const isRepeated =
      latest?.refreshRequestId === refreshRequestId && device.sessions.at(-2)?.id === content?.sessionId;
    return isRepeated ? sessionReply(device, latest) : undefined;
  }

  function startSession(device: Device, refreshRequestId?: string): SessionReply {
    const session = { id: randomUUID(), startedAt: now(), refreshRequestId };
    device.sessions = [...device.sessions.slice(-1), session];
    return sessionReply(device, session);
  }

  function sessionReply(device: Device, session: DeviceSession): SessionReply {
    const { id: userId, email, organizationId } = accountOf(device);
    const content = { deviceId: device.id, sessionId: session.id };
    return {
      accessToken: tokens.seal({ kind: 'access', ...content }),
      refreshToken: tokens.seal({ kind: 'refresh', ...content }),
      deviceId: device.id,
      expiresIn: accessSeconds,
      email,
      userId,
      organizationId,
    };
  }

  function deviceWithAccess(accessToken: string): Device | undefined {
    const content = tokens.open('access', accessToken);
    const device = findDevice(content?.deviceId);
    const session = device?.sessions.find(({ id }) => id === content?.sessionId);
    if (!session || device?.revoked || session.accessEnded) return undefined;
    return now() < session.startedAt + accessSeconds * 1000 ? device : undefined;
  }

  function accountOf({ accountId }: Device): Account {
    const account = findAccount(accountId);
    if (!account) throw new Error('A device has no account.');
    return account;
  }

  function findAccount(id: string): Account | undefined {
    return state.accounts.find((account) => account.id === id);
  }

  function findDevice(id: string | undefined): Device | undefined {
    return state.devices.find((device) => device.id === id);
  }

  /**
   * Begins the recovery of an account. Whoever asks gets a challenge; only the account's own verified address
   * gets the code to it.
   */
  function challengeRecovery(deviceId: string, email: string) {
    const device = findDevice(deviceId);
    const account = device && accountOf(device);
    const isOwner = account?.verified === true && account.email === normalizeEmail(email);
    const challenge = {
      id: randomUUID(),
      deviceId,
      code: String(randomInt(1_000_000)).padStart(6, '0'),
      expiresAt: now() + CHALLENGE_MS,
      attemptsLeft: 5,
    };
    state.challenges = state.challenges.filter((other) => other.expiresAt > now());
    if (isOwner) state.challenges.push(challenge);
    return { challenge, mailTo: isOwner ? account.email : undefined };
  }

  function recover(deviceId: string, challengeId: string, code: string): SessionReply | undefined {
    const challenge = state.challenges.find(({ id }) => id === challengeId);
    const device = findDevice(deviceId);
    if (!device || challenge?.deviceId !== deviceId || challenge.expiresAt <= now()) return undefined;
    if (challenge.attemptsLeft-- <= 0 || challenge.code !== code.trim()) return undefined;
    state.challenges = state.challenges.filter((other) => other !== challenge);
    Object.assign(device, { sessions: [], revoked: false });
    return startSession(device);
  }

  /** The key that whoever reads the mail of this address gets to confirm it. */
  function offerEmail(account: Account, email: string): string {
    const key = randomBytes(24).toString('base64url');
    account.offeredEmail = { email, key };
    return key;
  }

  /**
   * Confirms the address that a key was sent to. It goes on counting until another address is offered: its
   * page may be opened again, such as after a restart.
   */
  function confirmEmail(key: string): string | undefined {
    const account = state.accounts.find(({ offeredEmail }) => offeredEmail?.key === key);
    if (!account?.offeredEmail) return undefined;
    const { email } = account.offeredEmail;
    Object.assign(account, { email, verified: true });
    return email;
  }

  function remove(account: Account): void {
    state.accounts = state.accounts.filter((other) => other !== account);
    state.devices = state.devices.filter(({ accountId }) => accountId !== account.id);
  }

  /** Refuses every access token given out so far; refresh tokens go on working. */
  function endAccess(): void {
    for (const session of state.devices.flatMap(({ sessions }) => sessions)) session.accessEnded = true;
  }

  /** Lets no device in any more until it recovers its account. */
  function revokeDevices(): void {
    for (const device of state.devices) device.revoked = true;
  }

  return Object.freeze({
    enroll,
    refresh,
    deviceWithAccess,
    accountOf,
    findAccount,
    challengeRecovery,
    recover,
    offerEmail,
    confirmEmail,
    remove,
    endAccess,
    revokeDevices,
  });
}

export function normalizeEmail(email: string): string {
  return email.normalize('NFKC').trim().toLowerCase();
}
