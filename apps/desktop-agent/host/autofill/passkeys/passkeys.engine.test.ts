import { expect, onTestFinished, test, vi } from 'vitest';

import { startTestShell } from '#shell/testing/test-shell.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { webauthn } from '../../../../../tests/peers/webauthn.ts';
import { createAuthorizedIpcRegistrar } from '../../bridge/authorized-ipc.ts';
import { answerPasskeyChannels, passkeyPageScript } from './page-channels.ts';
import { createPasskeyService } from './passkey-service.ts';
import { createSoftwareAuthenticator } from './testing/software-authenticator.ts';

/** A website's page in a real engine, on a Mac whose authenticator is made of software. */
async function open() {
  const stack = new AsyncDisposableStack();
  onTestFinished(() => stack.disposeAsync());
  const site = stack.use(await startTestSite({}, { secure: true }));
  const { shell, openWindow } = stack.use(await startTestShell({}, { 'ignore-certificate-errors': '' }));
  const window = await openWindow();
  const page = await shell.views.create({
    window,
    partition: 'site',
    bounds: { x: 0, y: 0, width: 800, height: 500 },
    visible: true,
    scripts: [passkeyPageScript],
  });
  const authenticator = createSoftwareAuthenticator();
  const world = { presented: true };
  const passkeys = createPasskeyService({
    platform: 'darwin',
    loadAddon: () => authenticator,
    dialogs: { message: async () => ({ button: 0, checked: false }) },
    getContext: (view) =>
      view === page ? { owner: window, profile: 'ada', presented: world.presented } : undefined,
  });
  answerPasskeyChannels(createAuthorizedIpcRegistrar(shell.messages), passkeys, ({ view }) => view === page);
  // The engine takes every name below `localhost` for this machine.
  const origin = `https://login.shop.localhost:${new URL(site.origin).port}`;
  await page.load(`${origin}/`);

  /** Calls the page's own interface as a website does, and returns the credential as JSON or the error's name. */
  const ask = <Answer>(operation: 'get' | 'create', options: object, abortAfter?: number) =>
    page.call(
      async (operation, options, abortAfter) => {
        const kind = PublicKeyCredential as unknown as Record<string, (json: object) => object>;
        const parse = operation === 'get' ? 'parseRequestOptionsFromJSON' : 'parseCreationOptionsFromJSON';
        const signal = abortAfter === undefined ? undefined : AbortSignal.timeout(abortAfter);
        try {
          const credential = (await navigator.credentials[operation as 'get']({
            publicKey: kind[parse]?.(options) as PublicKeyCredentialRequestOptions,
            ...(signal && { signal }),
          })) as PublicKeyCredential;
          return credential instanceof PublicKeyCredential ? credential.toJSON() : 'no credential';
        } catch (error) {
          return (error as Error).name;
        }
      },
      [operation, options, abortAfter] as [string, object, number | undefined],
      { world: 'page' },
    ) as Promise<Answer>;

  return { page, window, authenticator, world, passkeys, origin, ask };
}

const rpID = 'shop.localhost';

test.skipIf(!webauthn)('a website verifies the passkeys that are made and used', async () => {
  if (!webauthn) return;
  const { authenticator, origin, ask } = await open();
  const expected = { expectedOrigin: origin, expectedRPID: rpID, requireUserVerification: true };
  const creation = await webauthn.generateRegistrationOptions({ rpName: 'Shop', rpID, userName: 'ada' });
  const made = await webauthn.verifyRegistrationResponse({
    ...expected,
    response: await ask('create', creation),
    expectedChallenge: creation.challenge,
  });
  if (!made.registrationInfo) throw new Error('The new passkey was refused.');
  const { credential, aaguid } = made.registrationInfo;
  // The site has not asked which authenticator the person has.
  expect(aaguid).toBe('00000000-0000-0000-0000-000000000000');

  const request = await webauthn.generateAuthenticationOptions({ rpID, allowCredentials: [credential] });
  const used = await webauthn.verifyAuthenticationResponse({
    ...expected,
    response: await ask('get', request),
    expectedChallenge: request.challenge,
    credential,
  });
  expect(used.verified).toBe(true);

  // Neither another site's, nor one for a whole top-level domain.
  for (const foreign of ['bank.localhost', 'localhost', 'shop.example'])
    expect(await ask('get', { ...request, rpId: foreign })).toBe('SecurityError');
  expect(authenticator.requests).toHaveLength(2);
});

test('a request ends with the page that made it', async () => {
  const { page, authenticator, world, passkeys, ask, origin } = await open();
  const request = { rpId: rpID, challenge: 'AAAA' };
  authenticator.hold = new Promise(() => {});
  const begun = (count: number) =>
    vi.waitUntil(
      () => authenticator.requests.length === count && authenticator.cancelled.length === count - 1,
    );

  const first = ask('get', request);
  await begun(1);
  expect(await ask('get', request)).toBe('InvalidStateError');
  world.presented = false;
  passkeys.cancelInactive();
  expect(await first).toBe('NotAllowedError');
  expect(await ask('get', request)).toBe('NotAllowedError');

  world.presented = true;
  expect(await ask('get', request, 1)).toBe('TimeoutError');
  await vi.waitUntil(() => authenticator.cancelled.length === 2);

  const last = ask('get', request).catch(() => 'gone');
  await begun(3);
  await page.load(`${origin}/elsewhere`);
  await vi.waitUntil(() => authenticator.cancelled.length === 3);
  await last;
});
