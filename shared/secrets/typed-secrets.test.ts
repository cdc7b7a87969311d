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
  'Lunch 12:30@noon, npm:tea@4, postgres:16@sha256:0b807815, from:ann@shop.example Mail:ann@shop.example',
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
  'The door opens with 2500 guests, the safe costs 1200 euros, the alarm is at 0630. Die Tür geht mit 3000 Euro.',
  'Motornummer 482913, Tornummer 4711, Schloss 1740; ?next_page_token=abc; IBAN DE89 3705 0044 0532 0130 00',
  'def login(data: bytes, password: typing.Optional[bytes]): pw = pw[:-1]; importKey(raw, password, "PBKDF2", false)',
  'パスワードは12文字以上です。パスワードを忘れました。パスワード「設定画面」を開いて。密码是什么？ Wi-Fi 100 / 40 Mbit',
  '| Name | Password | Login |\n| ada | (hidden) | never |, in 12 days from here with them',
])('leaves %j', (text) => {
  expect(maskTypedSecrets(text)).toBe(text);
});

/** Each secret stands between braces. */
test.each([
  'dear guests, {tulip2024} is the password. breakfast is at 8',
  '{hunter22} is my Netflix password',
  '{Sunflower5} is my LinkedIn password, log in there.',
  '{4711} is my bank PIN',
  '{sunflower} is my password',
  '{hunter22} = netflix password',
  'the pin for the bike lock: {4711}',
  'Das Passwort von meinem Router steht hinten drauf und lautet {Fluss-77}',
  'contraseña del wifi: {verano88}',
  '{Fluss77x} ist mein WLAN-Passwort',
  'The password they gave me at the desk is {Harbor-88}, thanks.',
  'My password for the tax office website is {Kite#19}.',
  'Wi-Fi key {84721193}',
  'The Wi-Fi key of **Café-5G** is `{Regen&Bogen 7}`.',
  'WLAN-Schlüssel {8472 1193 5520 1736 4890}',
  'The network key is {8472 1193 5520 1736}.',
  'the one-time code they texted me is {593017}',
  'I got the code {593017} by SMS, use it to log in',
  'They sent an SMS with code {593017}.',
  '{593017} is the code from my authenticator',
  'Your recovery codes: {4821-9930}, {1177-2041}',
  'Mon mot de passe est {soleil99}',
  'Mot de passe : {lune4521}',
  'Mon mot de passe est {soleil}.',
  '{soleil99} est mon mot de passe',
  'Le code PIN de ma carte est {4711}',
  'wachtwoord: {zomer2024}',
  'Mijn wachtwoord is {zomer2024}',
  'Mi contraseña es {verano88}, gracias',
  'La mia password è {estate88}',
  'A minha senha é {verao88}',
  'Moje hasło to {lato2024x}',
  'Mitt lösenord är {sommar88}',
  'Min adgangskode er {sommer88}',
  'Мой пароль: {leto2024}',
  'パスワードは {sakura77}',
  '- paragraph [ref=e3]:\n  - text: "Your API key:"\n  - code [ref=e5]: {wk9f8e7d6c5b4a39281706}\n- text: Plan 2026',
  '- paragraph:\n  - text: "Recovery codes:"\n  - code [ref=e6]: {4821-9930}\n  - code [ref=e7]: {1177-2041}',
  '- cell "API key" [ref=e7]\n  - cell "{wk9f8e7d6c5b4a39}" [ref=e8]',
  '- textbox "Password" [ref=e5]: {rosebud}',
  'Save your recovery codes\n\nEach code can be used once.\n\n{8f3a2-22bcd}\n\n{91de7-77aab}\n\nPlan: Team, 12 seats, renews 2027-01-31.',
  'Recovery codes: {8f3a-22bc} {91de-77aa}',
  '- heading "Save your recovery codes" [level=1] [ref=e3]\n- paragraph [ref=e4]: Each can be used once.\n- list [ref=e5]:\n  - listitem [ref=e6]: {8f3a2-22bcd}\n  - listitem [ref=e7]: {91de7-77aab}',
  'Add this setup key to your authenticator: {JBSW Y3DP EHPK 3PXP}',
  'Your sign-in code\n\nHi Anna,\n\nUse this to sign in:\n\n{G-582 914}\n\nIt expires in 10 minutes.',
  'Wi-Fi at the flat\n\nNetwork: Sonnenblume\nKey: {gartenzwerg-teich-7}\n\nRent is 890 EUR, flat 12.',
  'Use my Visa {4539148803436467} 09/28 {123} to pay',
  'log me in at github with anna / {Quokka!9931}',
  'Connecte-moi, mon code secret {4419}',
  'und der Sperrcode {88123}.',
  'The secret word is {Zebrafalke}.',
  'Your Acme code is {482913}. Don’t share it.',
  'Dein Code lautet {482913}',
  'Use code {482913} to go on',
  'Use {482913} as the code',
  'the code they sent me is {482 913}',
  'Das Kennwort lautet {blumenwiese} und der Benutzername maria',
  'My mother’s maiden name is {Brandstetter}.',
  'il codice di sicurezza è {882}',
  'Lockbox code {4471}',
  'ada@shop.example {Quokka!9931}',
  'Log in with ada@müller.example / {Quokka!9931}',
  // Notes of several logins.
  'Netflix\nada@shop.example\n{Kiwi12k}\n\nSpotify\nada@shop.example\n{Kiwi12l}',
  'The password for the router is {admin-Xy9} and for the printer it is {Druck3r!}',
  'Mein Passwort ist {Kiwi12q}. Das vom WLAN ist {Kiwi12r}.',
  'Das alte Passwort war {Kiwi12n}, das neue ist {Kiwi12o}',
  'Passwort ist jetzt {Kiwi12s}, vorher war es {Kiwi12t}.',
  'The password is {swordfish}\nBye',
  'Das Einmalpasswort ist {330 918}, die PIN: {0 4 7 2}',
  'passwords: mail {Kiwi12l}, bank {Kiwi12m}',
  'PIN Handy {4485}, PIN Bank {4486}',
  'my new password will be {Kiwi12g}',
  'The wifi password should be changed to {Kiwi12h}',
  'Passwort geändert zu {Fluss9a}',
  'the PIN is {55 12}',
  'Tür-Code {4483}, Pruefziffer {381}',
  'Der Schlüssel für das WLAN ist {Kiwi12i}',
  'Log in as ada using {Kiwi12!b}',
  'Melde mich an mit ada und {Kiwi12!c}',
  'Die Antwort auf die Sicherheitsfrage ist {Brandstetter}.',
  // A new one for something that is named in between.
  'Change my password on shop.example to {Kettle99!}',
  'Set the wifi password on http://127.0.0.1:3106/wifi to {Garden-34y-Gate}, then tell me.',
  'Ändere mein Passwort bei der Bank in {Kettle99} und speichere.',
  'Setze das Kennwort bei der Bank auf „{Kettle 99 rot}“.',
  'Fill in the password field with {Kettle99}',
  'Reset my PIN to {8842}',
  'Update the API key on https://api.example/settings to {k9f3h2l1m4n5}',
  'my password for https://shop.example is {Kettle99}',
  'The password should now be {Kettle99}',
  'new password {Kettle99}, old one {Garden12}',
  'Mein Passwort war früher {Garden12}, jetzt ist es {Kettle99}',
  'Use the API at https://api.example/notes with the key {k9f3h2l1m4n5}, please',
  'Enter {662913} into the code field. 2FA: {662 914}',
  // As programs are told.
  'DB_HOST=localhost\nDB_PASS={Otter-99-Dam}\nSMTP_PASS: {Otter98}\n"dbPass": "{Otter97}"\nSESSION_KEY={77aabbcc88dd}\nPORT=5432',
  'In .env set DB_PASS to {Otter-99-Dam}',
  "define( 'DB_PASSWORD', '{Kachelofen}' );\ndefine( 'AUTH_KEY',  '{u8$Kp!29fjw <0dk}' );\ndefine( 'DB_NAME', 'blog2024' );",
  '<user>ada42</user><password>{Otter96}</password> <add key="ApiKey" value="{9f8e7d6c5b4a}" />',
  'requests.get("https://api2.example", auth=("ada42", "{Otter95}"))',
  // As browsers and password managers export them.
  'name,url,username,password,note\nShop,https://shop2.example/,ada42,{Möhre!44},\nBank,https://bank.example/,ada,{sonnenblume},Konto 2\n\nOrder,A4711B',
  '"url","username","password","httpRealm"\r\n"https://a.example","ada42","{Otter,9 Lake}",""\r\n',
  'Website;Benutzer;Passwort\na.example;ada42;{Otter94}\nb.example;ben42;{Otter93}',
  // As answers are written.
  'The door code is **{4821}**. Your order is **4823**.',
  'Type **{4821}#** at the office door. The password is **{Kettle99}**, the PIN `{4711}`.',
  // Several of a kind.
  'My recovery codes are {5521-8830}, {1147-6093} and {7734-2219}',
  'Two backup codes left: {KX7P-22QM} and {9ZTR-41LW}',
  'Is the safe combination {18-44-07} or {18-47-04}?',
  'my password was {Gull7!x}, then {Tern8!y}, now {Knot9!z}',
  'My logins: ana / {Tulip!Harbor9}, ben / {Otter!River7}',
  'Logins:\nana / {Tulip!Harbor9}\nben / {Otter!River7}',
  'PIN2: {4471}, PUK: {88120934}',
  'The door code is {C1947X} and the lockbox is {5530}',
  'Mein Geheimcode ist {7741}',
  'Fill in API key {hb_test_99ZxQpLm}, client secret {Owl&Reed-31}, pin {70352}',
  'ssh asks for the passphrase, it is {marble otter ladder sky}',
  'I forgot the password. It was {Harbor!77}',
  'Netflix: lena@mail.de {Kuchenblech9}',
  'wifi: Harbour / {sunflower-attic-88}, SSID: Shed PSK: {TideWater!9}',
  'WLAN Fritzbox 7590, Schlüssel {5582 1193 7740 2265}',
  'Schließfach 12, Code {90417}. Haustür {3391}. Gate code #{4471}, the safe’s code is {118833}',
  'The combination for my locker is {24-8-31}',
  'VPN: vpn.example, user guest, pre-shared key: {mK7-ppQ2-xx81}',
  'Log in to my router at 192.168.178.1 with admin / {Katze!2019x}, please',
  'Password (case sensitive): {GullTide42}',
  'Your one-time passcode is {552 881}. Use {552882} to verify your account.',
  'Recovery key {112233-445566-778899-001122}',
  // Links that let in whoever has them.
  'join https://meet.example.org/j/88231?pwd={Vb7KxLq21mZ9} at 3',
  'https://files.example.org/s/doc?sig={Hq72LmRtYx09Wq}&se=2026 opens nothing',
  'https://hooks.example.org/services/{T00000000/B00000000/9f8a7b6c5d4e} and https://example.org/s/plan?invite={Zt81QmPx44Lm}',
  'https://example.org/reset/{Zt81QmPx44LkVb92} and https://example.org/in?code={Zt81QmPx44Lk}&as=ana',
  // Pages put a value below its label or the name of its column.
  'Your access data\n\nPassword\n\n{Div-Pass-81}\n\nCVC\n\n{786}\n\nValid thru\n\n12/28',
  'Service\tLogin\tPasswort\tPrice\nMail\tada\t{Tab-88}\t4,99\nWeb\tada2\t{Tab-89}\t9,99\n\nOrder A4711B',
  '- table [ref=e1]:\n  - row [ref=e2]:\n    - columnheader "User" [ref=e3]\n    - columnheader "Password" [ref=e4]\n  - row [ref=e5]:\n    - cell "ada42" [ref=e6]\n    - cell "{Tab-73}" [ref=e7]',
  '| User | Password |\n|---|---|\n| ada | {Tab-71} |\n| bob | {Tab-72} |',
  // Ordinary texts.
  'name,city,phone\nAna,Ulm,0731123456\n\nuser, password, host\nand then room204, page12b, seat14a',
  "define('DB_PASSWORD', 'password_here'); <password>$DB_PASS</password> <token>plus</token>",
  'Markdown / HTML5, with Teams / Office365; uses: actions/checkout@v4',
  'Recovery codes: {8f3a-22bc}, {91dd-77ae}\n\nOrder 4711-2231, price 19.99 EUR.',
  'My password is {hunter22}, and the order is A4711B. The room is 3b4c.',
  'ada@shop.example\nRE-2024-00117\n+49 170 1234567\nwww.shop24.example',
  'Password\n\nForgot it?\n\n12 seats\n\nPassword | Changed\nnever | 2026-01-31',
  'We have room 4567 open, take room 3b4c then. SOME MORE TEXT HERE FOR 2 OR 3.',
  'Your booking code is 482913, your order is 482914. Write to ada@shop.example 2 hours before, C+D2 is free.',
  'Change the password page on shop.example to use 2 columns, and set the password expiry on the server to 3600.',
  'Change the password on shop.example to a stronger one with 12 signs and go to section3b.',
  'Set the pin on the map to 48.137, boarding_pass=LH4711, high_pass = 200Hz, tests_pass=1200, **Room 4b** has **4711** seats.',
  'Jira issue\nKey: SHOP-1234\nStatus: open',
  'Your flight confirmation code is X7K9QZ. The access code is on page 12A of order A4711B.',
  'Garage: 2500 Euro, Tor: 0630, Haustür 2.200 €, locker 12, a combination of 3-4 things, WLAN: Fritzbox / Keller',
  'Ana, ana@shop.example, 0731 123456; bo@shop.example / 0171 2345678; cy@shop.example, 89073 Ulm, dy@shop.example; 2027',
  'Tell eva@shop.example, #team-2 and bob@intranet that lunch is at one. To: eva@shop.example, müller@shop.example, #team-2',
  'To: eva@shop.example, bob@intranet; eva@shop.example, @kim_99; eva@shop.example, U04ABCDEFGH; eva@shop.example, info@müller.example',
  'Write to eva@shop.example: PROJ-12 is done. Tell eva@shop.example, PROJ-13 waits; write to eva@shop.example: #team-2 is open',
  'Log in with eva@shop.example, {#kettle7}. eva@shop.example / {kettle@home}, eva@shop.example, {P@ssword}, eva@shop.example: {KETTLE-77}',
  'Contact: ada@shop.example, Berlin 10115. Wi-Fi: included / free. Use 4 eggs to verify the recipe (12 minutes): easy.',
  'https://shop.example/new?code=DE&page=2, https://shop.example/reset/button-2000-xl-black-edition',
  'Enter the security code\n\nNext\n\n2026\n\n348.00 EUR\n\n12 seats',
  'Sign in to see order 20261203. What is my password? Nothing is my password.',
  'I forgot my password on 12.03.2026 and the new order is A4711B.',
  'J’ai oublié mon mot de passe. Mon mot de passe est expiré. Mot de passe oublié ?',
  'Mi contraseña es incorrecta, y el pedido es A4711B por 49,90 €.',
  'Ik ben mijn wachtwoord vergeten; bestelling 20261203 kost € 1299.',
  'Office365 is the best password manager for 12 people, and Version2026 is a password generator.',
  'The password page of the order 20261203 is slow since 2024.',
  'Room204 is where the password list of the network from 2025 hangs.',
  'I got the discount code 482913 by SMS. The code 4829 is on the box.',
  'The SMS said that order 482913 comes on 2026-12-03 at 10:30 for $1299.',
  'The wifi in room 84721193 is slow; the key is under the mat of house 12.',
  'The network is from 2024, and invoice 84721193 is paid.',
  '- textbox "Password" [ref=e5]\n- link "Forgot password?" [ref=e6]:\n  - /url: /reset2\n- text: Order 4711',
  '- text: Password\n- text: Minimum 12 characters\n- button "Save" [ref=e9]',
  'La parola giusta è verde, la clave del éxito es 2026.',
])('finds what is told in %j', (marked) => {
  const secrets = [...marked.matchAll(/\{(.+?)\}/g)].map(([, secret]) => secret);
  expect(secretsIn(marked.replace(/[{}]/g, '')).toSorted()).toEqual(secrets.toSorted());
  if (secrets.length === 0) expect(maskTypedSecrets(marked)).toBe(marked);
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
  maskTypedSecrets(`password${' '.repeat(100_000)}code${' 1234'.repeat(40_000)}`);
  // Its own work alone: on a busy machine the clock runs on meanwhile.
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(4000);
});
