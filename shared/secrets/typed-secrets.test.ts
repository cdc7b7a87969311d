import { expect, test } from 'vitest';

import { withoutSecrets } from './secret-members.ts';
import { TYPED_SECRETS } from './testing.ts';
import { maskTypedSecrets, secretsIn } from './typed-secrets.ts';

test.each(TYPED_SECRETS)('masks what follows %j, once', (before, secret, after) => {
  const masked = `${before}[redacted]${after}`;
  expect(maskTypedSecrets(`${before}${secret}${after}`)).toBe(masked);
  expect(maskTypedSecrets(masked)).toBe(masked);
  expect(secretsIn(`${before}${secret}${after}`)).toEqual([secret]);
});

test.each([
  'My password is expired. The password is too short, and a password is required. This password isn’t mine.',
  'How do I reset my password? Open the password manager, then click "Forgot password" and "Reset".',
  'Sign in with email and password again, and protect the PDF with password protection.',
  'A password of 12 characters, with 2 digits; the password must have 8-20 characters.',
  'Mein Passwort ist abgelaufen. Das Passwort ist zu kurz. Ich habe mein Passwort vergessen.',
  'Passwort ändern, Kennwort zurücksetzen und mit Passwort anmelden.',
  'Bearer tokens go into the Authorization: Bearer header; set API_KEY=$KEY or MAX_TOKENS=4096.',
  'Order 4242 4242 4242 4243 of 1767000000000 at https://shop.test:8080/a@b/4242424242424242',
  'Bestellung 4711-2026 vom 12.03.2026 für 1.299,00 €, Rechnung RE-2026-0815, Tel. +49 170 1234567.',
  'Order no. 78120455 costs $1,299.00; tracking 1Z999AA10123456784, ISBN 978-3-16-148410-0, ZIP 10115.',
  'Pin 12 tabs, pass 3 arguments and -v to it, and show my boarding pass LH4711 at gate B22.',
  'ada@shop.example / Ada Lovelace; git clone git@github.com:acme/app-2.git; log in to shop2.example.',
  'The security code is on the back. The verification code was sent. Which PIN do I need?',
  'The token count is 4096, the secret garden opens at 10:30, and the API key page has 2 tabs.',
  'function login(user: string, password: string) { return hash(password) === stored.password; }',
  'const password = process.env.SHOP_PASSWORD; const pin = readPin(); const token = await getToken();',
  'password = input("Password: "); password: { type: "string", minLength: 12 }, "password": null',
  '<label for="password">Password</label><input type="password" name="password" placeholder="Password">',
  'ALTER TABLE users ADD password VARCHAR(255) NOT NULL; docker run -u 1000:1000 -e PASSWORD=$PW app',
  'zip code 94110, area code 089, error code 500123, promo code SUMMER24, booking code X7K9QZ, exit code 137',
  'Reset my password at https://shop24.example/reset2, log in as admin and open page2, see invoice 4711-B.',
  'JWT tokens expire after 3600 seconds; rotate the API key every 90 days; token price 0.0042 USD; tan(45)',
  'Das Passwort muss 12 Zeichen haben, läuft am 12.03. ab und wurde geändert. Passwort vergessen?',
  'commit 0b807815e8f3a7c2 in v2.14.0, sha256 9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08',
  'The password is 12 characters long. The password is old, the password is public, and this password is different.',
  'Send it to 12 MG Road, PIN code 560001 is Bangalore; PIN code: 560 001. The discount code: 482913, code is 123456.',
  'Melde mich bei der Konferenz 2026 an. Passwort: Tipps für Eltern. Das Passwort ist alt.',
  'Change the password for user ada42, then login with Office365 and log in with OAuth2.',
  'Order 4539578763621486 was late. Connect pin 100 to pin 200, and book a flight to TAN 2026.',
  '| Name | Password | Login |\n| ada | (hidden) | never |, in 12 days from here with them',
])('leaves %j', (text) => {
  expect(maskTypedSecrets(text)).toBe(text);
});

test('in a record a secret is known by its name, whatever its form', () => {
  const record = {
    otp: 482913,
    password: ['k3ttle'],
    pin: 0,
    label: 'Geheimzahl',
    value: '4711',
    page: { count: 12 },
  };
  const masked = '[redacted]';
  expect(withoutSecrets(record)).toEqual({ ...record, otp: masked, password: masked, value: masked });
});

test('a long page takes no time to speak of', () => {
  const page =
    'The password for the login page is on page 12, as my PIN code and API key: see there. '.repeat(5000);
  const start = process.threadCpuUsage();
  maskTypedSecrets(page);
  maskTypedSecrets('a'.repeat(400_000));
  maskTypedSecrets('password '.repeat(40_000));
  // Its own work alone: on a busy machine the clock runs on meanwhile.
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(4000);
});
