import { join } from 'node:path';

import { BRAND_NAME } from '#shared/brand-config.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { askForSecret } from '../page-tools/contract.ts';
import { createStorageTest, passwordManagerRelease } from './availability.ts';
import type { Passwords } from './contract.ts';
import { type AuthorizeOwner, createPasswordAuthorization } from './owner-check/authorization.ts';
import { createLinuxOwnerCheck } from './owner-check/linux-login.ts';
import { createPasswordRecords } from './records.ts';

export const preferences = {
  switches: {
    automaticSignInEnabled: false,
    passwordAutofillEnabled: true,
    passwordManagerIntroductionSeen: false,
  },
} satisfies AreaPreferences;

export function create(host: Host): HostArea<Passwords> {
  const { areas, settings, credentials } = host;
  const { platform, env } = process;
  const release = passwordManagerRelease({ platform, env, isMacAppStore: settings.isMacAppStore });
  const passwordStorageAvailable = createStorageTest(release, credentials.secureStorage);

  return {
    service: Object.freeze({
      release,
      records: createPasswordRecords(credentials.sealedTexts, passwordStorageAvailable),
      passwordStorageAvailable,
      settingsChanged() {
        for (const { view } of areas.tabs.all()) view.send('orvan-browser-page:passwords-settings-changed');
      },
      authorizeWebsitePassword: release.enabled ? createOwnerCheck(host) : async () => false,
    }),
  };
}

function createOwnerCheck({ shell, areas, installation }: Host): AuthorizeOwner {
  const { platform } = process;
  const helpers = join(installation.resourcesFolder, installation.packaged ? '' : '.orvan-data', 'native');
  const askLogin = createLinuxOwnerCheck(({ reason, isRetry, signal }) => {
    const window = shell.windows.focused ?? areas.windows.workspace.current;
    if (!window) return Promise.resolve(undefined);
    const question = {
      title: `${BRAND_NAME} Passwords`,
      heading: 'Confirm that it is you',
      text: `${BRAND_NAME} wants to ${reason}. Enter the password with which you log in to this computer.`,
      label: 'Login password',
      action: 'Confirm',
      maxLength: 1_024,
      ...(isRetry && { complaint: 'That is not your login password. Try again.' }),
    };
    return askForSecret(shell.windows, question, window, signal);
  });

  return createPasswordAuthorization({
    helperPath:
      platform === 'win32'
        ? join(helpers, 'orvan-password-auth.exe')
        : join(helpers, `${BRAND_NAME} Passwords.app`, 'Contents', 'MacOS', BRAND_NAME),
    ...(platform === 'linux' && { run: askLogin }),
    onDiagnostic: (diagnostic) =>
      console.warn(JSON.stringify({ event: 'password_authorization', platform, ...diagnostic })),
  });
}
