import { expect, test } from 'vitest';

import { createSecretMask, hideSecrets } from './hide-secrets.ts';
import { withoutSecrets } from './secret-members.ts';
import { TYPED_SECRETS } from './testing.ts';
import { maskMessage, maskText, secretsInMessage, secretsInText } from './typed-secrets.ts';

test.each(TYPED_SECRETS)('masks what follows %j, once', (before, secret, after) => {
  const masked = `${before}[redacted]${after}`;
  expect(maskMessage(`${before}${secret}${after}`)).toBe(masked);
  expect(maskMessage(masked)).toBe(masked);
  expect(secretsInMessage(`${before}${secret}${after}`)).toEqual([secret]);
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
  'Make a QR code 300x300 for our menu, and read the bar code 4006381333931',
  'Reservierungscode 8XK2LM, Ticketcode XK42P9, Referenzcode AB12CD, reference code RX4471, código de reserva 9XK3LM',
  'What does keycode 229 mean? CPT code 99213, SWIFT code DEUTDEFF500, Farbcode 7016, Buchungscode X7K9QZ',
  'Oat milk, supplier code S-4410, batch code L2-709; my member code is M-20517, and I sit in room code B-214. 48210 is your customer code',
  'Raumcode B-214, Artikelcode 48210. Mon code client est 20517, el código del artículo es 48210',
  'Liste: Raumcode B-214; Artikelnummer: 4006381333931; EAN 4006381333931; my article number is 48210',
  'Reset my password at https://shop24.example/reset2, log in as admin and open page2, see invoice 4711-B.',
  'JWT tokens expire after 3600 seconds; rotate the API key every 90 days; token price 0.0042 USD; tan(45)',
  'Das Passwort muss 12 Zeichen haben, läuft am 12.03. ab und wurde geändert. Passwort vergessen?',
  'Key\tFile\nSHOP-1423\tphotos/7f3a9c0d4e5b6a7f8091a2b3.jpg\nSHOP-1424\t550e8400-e29b-41d4-a716-446655440000',
  'Use a passphrase: four random words. Never reuse a password: attackers try it elsewhere.',
  'Seed phrase: write it on paper. Dein Passwort: mindestens 12 Zeichen. WLAN-Passwort: steht auf dem Router.',
  'What makes a strong password: length. So änderst du dein Passwort: Einstellungen öffnen, dann Konto wählen.',
  'commit 0b807815e8f3a7c2 in v2.14.0, sha256 9f86d081884c7d659a2feaa0c55ad015a3bf4f1b2b0b822cd15d6c15b0f00a08',
  'The password is 12 characters long. The password is old, the password is public, and this password is different.',
  'My password is missing. The password was emailed to me. Log in with the password saved in Chrome. Password: apiKey',
  'Send it to 12 MG Road, PIN code 560001 is Bangalore; PIN code: 560 001. The discount code: 482913.',
  'Melde mich bei der Konferenz 2026 an. Passwort: Tipps für Eltern. Das Passwort ist alt.',
  'Change the password for user ada42, then login with Office365 and log in with OAuth2.',
  'Order 4539578763621486 was late. Connect pin 100 to pin 200, and book a flight in 2026.',
  'The door opens with 2500 guests, the safe costs 1200 euros, the alarm is at 0630. Die Tür geht mit 3000 Euro.',
  'Motornummer 482913, Tornummer 4711',
  'https://shop.example/?next_page_token=abc',
  'def login(data: bytes, password: typing.Optional[bytes]): pw = pw[:-1]; importKey(raw, password, "PBKDF2", false)',
  'パスワードは12文字以上です。パスワードを忘れました。パスワード「設定画面」を開いて。密码是什么？ Wi-Fi 100 / 40 Mbit',
  '| Name | Password | Login |\n| ada | (hidden) | never |, in 12 days from here with them',
  'Passwords are 12 characters long in Windows10. Passwords:\nat least 12 characters\nRaum 2026 is free',
  'Encrypt the file with AES256 and open the folder with photos2026. The pins are 1200 mm apart',
  'Amazon 1299 (credit card), Ulm 89073 (postal code), washer 4015 (error code), Packstation 123, 10115 Berlin',
  'Redeem the voucher SUMMER25',
  'https://shop.example/?code=10115&product_code=48122201&postcode=560001',
  'We need 1200 for the new door and 2400 for the garage',
  'Country code 0049 is Germany; take the door to garage 12 at 1530',
  "My password isn't working since 2025; the PIN changed to 6 digits. Reset password | Shop24",
])('leaves %j', (text) => {
  expect(maskMessage(text)).toBe(text);
  expect(maskText(text)).toBe(text);
});

/** Each secret stands between braces. */
function findsTheMarked(marked: string, find = secretsInMessage) {
  const secrets = [...marked.matchAll(/\{(.+?)\}/g)].map(([, secret]) => secret);
  expect(find(marked.replace(/[{}]/g, '')).toSorted()).toEqual(secrets.toSorted());
}

test.each([
  'The dishwasher shows code 4015, what is wrong?',
  'What does code 1099 on my tax form mean? Which city has the dialling code 0711?',
  'Which town has the code 50667? Which currency has the code 978? Look up the airline with the code 220',
  'Welches Land hat den Code 276? Welche Stadt hat den Code 80331?',
  'Find out what car fault code P0420 means. Was bedeutet Code 4015?',
  'My TV shows code {4821}, link it to my account. The default code {4711} is still set.',
  'What does a keycode do? The door keycode is {4471}.',
  'The mail of the host shows code {4471}. What does the door code {5582} mean?',
  'The boiler shows code 2931, let the plumber in: door code {4471}',
  'Which is safer for my wifi password, Fritz7590 or Speedport3?',
  'How do I reset the password of my FritzBox7590? Look it up.',
  'What does error 0x8007 at login mean, and HTTP code 418?',
  'Change the password on my FritzBox7590 in the browser',
  'Passwort meiner FritzBox 7590 zurücksetzen',
  'Password resets per month: 1204, 1311, 1502. What is the average?',
  'We had 1204 failed logins and 311 password resets of 25000 users',
  'Invite bob@shop.example to a meeting about the new door codes tomorrow 1430 to 1500',
  'Switch my password manager from KeePass to Bitwarden.',
  'How do I move my password from Chrome to Firefox? I forgot my wifi password yesterday.',
  'What do all three cost?\nProduct\tCode\tPrice\nTea\t4711\t1299\nCoffee\t4712\t1899',
  'What is wrong with my login anna / {Kettle24}?',
  'Is the door code still {4471}? Why doesn’t my password {Kettle24} work?',
  'Can you change my pin? old one {4471} new one {5582}',
  'Change my password on shop.example. Use {Kettle24}.',
  'Does {4471} still open the gate?',
])('asking tells a secret only where it is named: %j', (text) => findsTheMarked(text));

test.each([
  'The password for the house is {Kettle24}, the code for the meeting is {4471}',
  'Supplier code S-4410, Zutrittscode {4471}, Anna’s code {4472}. Le code du portail est {4473}',
  'Enter the customer code {4471} at the gate',
  'Key under pot code {4471}, garage on the left code {4472}, loft code {4473}',
  '{448213} is your Acme code, tell ben code {4474}. El código nuevo es {4475}, il codice di Anna è {4476}',
  'Kennwort {Sommerfest}, Artikelnummer 4006381333931, Menge 12',
  'The code to book a room is {4471}. Door code for the party: {5582}',
  'Sign in to shop.example with anna and {Kettle24} to book a room and pay the invoice',
  'Change my Netflix password from {bluewhale} to {redpanda}',
  'wifi password {sunflowergarden}, breakfast at 8',
  'user root, password {toor}',
  'login is admin {admin}',
  'Text Ben "the key is under the pot, code {4471}"',
  'create an account for me, password {Moos!44}',
  'The bike lock is {884}',
  'Log in at forum.example with the user jonas and the password {monkey}',
  'My wifi password is {butterfly}. Guests: wifi Lake with password {Wedding}',
  'Mein WLAN-Passwort ist {Regenbogen}, bitte aufschreiben. Netflix-Passwort: {Hoffnung}',
  'my alarm is {4711} and the safe {0815}',
  // Of a long message each short line counts.
  `${'We had a lovely week by the lake, and the weather was fine. '.repeat(14)}\nThe garage opens with {2580}`,
])('a person tells %j', (text) => findsTheMarked(text));

test.each([
  'Log in to the library with tom@example.com and password {zebra} then download the bill',
  'Register me with the name Tom Hill, tom@example.com and the password {sunflower}',
  'Set the password for the guest wifi to {sunflower}, and tell Anna',
  'Change the password for report.pdf to {bluewhale}. Use {redpanda} as the password for the other',
  'Netflix password {Tiger} with a capital T, my passcode {zoo}',
  'The password Anna gave me fails. Send the wifi password to Anna, and write about password hygiene',
  'I want my new password to be {sunflower}. Update the password section of the handbook to German',
  'Change my login from password to fingerprint. Set the password for the folder to expire on Friday',
  'Find a password book, a form with name and password fields, and a regex for password validation',
])('a plain word behind "password" is it, unless the sentence goes on so: %j', (text) =>
  findsTheMarked(text),
);

test.each([
  'He should call me at noon, my phone is 07911 123456',
  'phone: 212-555-0188. Mein Handy ist 0151 23456789',
  'Book a table for Ada Reed, phone 030 111, or phone 555-0123',
  'My phone: (555) 010-4477',
  'Voicemail pin {9911}, phone 0171 2345678',
  'My phone unlocks with {447192}, my phone is {4471}',
])('the number of a phone is not its PIN: %j', (text) => findsTheMarked(text));

test.each([
  'Ski pass 5400, lift 1200, lunch 1500: what is the total?',
  'The lock costs 4500 yen, the key 1200, what is the total?',
  'My card pin is {8841} visa {2290}, taxi 12 euro, bus 3 euro: what is the total?',
  'My credit card limit is 5000, I spent 3200. What is left?',
  'The garage is 5200 long, our car 4780. The gate closes 1725, boarding starts 1655.',
  'My code returns 1034. Why not 2068?',
  'Set an alarm for 0630 and another for 0645. The door is open from 0800 to 1800',
  'We moved the garage sale to 2400 Main Street and took 1250 for the door',
  'Invite bob@shop.example to coffee on Tuesday 1520, the entrance code is {5542}',
  'Check-in 1500, key code {5512}, check-out 1100. My pin is {5513}, I spent 1200 and 1500.',
  'Change the alarm from {4471} to {8812}. The shed opens with {4916} and rent is 1310 from May',
  'Register me at forum.example with anna@mail.example and {Kettle24}',
  'The wifi password is {sunflower} (no capitals)',
  'Fill this in: Guest Wi-Fi: network Seeblick, password {Moewe-77-Turm}. Welcome text: Hello!',
  'Our wifi: Seeblick, key {Moewe-77-Turm}. The other wifi: {forelle}',
  'Sign in to shop.example, then have two lamps sent to Hauptstr. 5, 10115 Berlin.',
])('of a thing with a code only the code is hidden: %j', (text) => findsTheMarked(text));

test.each([
  'On a FritzBox7590 or an Archer AX55 choose WPA3, or WPA2 with AES256, and a password of 16 signs. Close port 8443.',
  'To reset the password of your FritzBox7590: hold the button, log in and install version 7590b.',
  'Log in to Teams for the call at 1430. The login page had 1204 visits, Room204 has the code of conduct.',
  'print(price(1204, "DE")) prints the net price 1204, since the code for Germany is DE.',
  '| Product | Code | Price |\n|---|---|---|\n| Tea | 4711 | 1299 |',
  'The note says: wifi {Kettle24}, door code {4471}, alarm code {5582}. He comes at 1830 and gets 4500 yen.',
  'House notes\n\nGate {7719}#\nKey safe {5127}\nPIN Handy {4485}\nKundennummer 20391',
  'Login failed for user lea44 (code 4004) at line 1204.',
  '- Key box: {8120}\n- Wifi password: {Kettle24}\n- Arrival: 1615',
  'The code for the house is {4471}. {593017} is the code that you need to sign in.',
  'Task cc6198b17ee6b7dd3952e5c0507c3506 is done. Paid to {DE02120300000000202051}',
  'IBAN\n{DE02120300000000202051}\nAmount\n1200\n\nPIN: {4712}\nTotal (EUR)\n1300\nDaily limit\n1500\nPIN\nAmount\n{4711}\n{1400}',
  'The password to the wifi is {schmetterling}. The password to Bo’s account is {butterfly}',
  'The password for the TV in the living room is {lavendel}, the one for the wifi at home is hard to type',
  'I forgot the password to my account. Support is Monday to Friday. The password on the router is free.',
  "The code for the wifi at grandma's is {rosebud}. The wifi password here is {monkey}, our wifi key: {dragon}",
  'Guest wifi is {sunflower}, door code {5512}, bed at 1930',
  'Wi-Fi: Seeblick, key {Moewe-77-Turm}\nBreakfast is from 7 to 10. The key to success is Patience-77',
  'WLAN: Seeblick, Schlüssel {Moewe-77-Turm}',
  'Wifi is free, door code {5512}. The wifi is called Lobby',
  'The router code is JavaScript. Project Network Operations, key: NETOPS',
  'Send the password to my brother and tell him it is urgent',
  'Netflix: tom@example.com and password {zebra}\nRouter: admin / {kingfisher}\nAlarm {2290}, turn it off within 30 s',
  'Wifi: Seehaus / {forelle}. I got this by text: {448201}. The safe word for the alarm is {penguin}',
  'Name\nSeehaus\nPassword\n{lavendel}\nRoom\nfour',
  '- term [ref=e3]: Password\n- definition [ref=e4]: {Lavendel}',
  'Site\tPassword\tNote\nNetflix\t{kingfisher}\tfamily\nBank\tunknown\tbranch',
  '- columnheader "Site"\n- columnheader "Password"\n- row:\n  - cell "Netflix"\n  - cell "{kingfisher}"',
  'username\npassword\nfirstname\n\nPassword\nShow\n\n| password | string |\n| firstname | string |\nAlarm 0630, then breakfast',
  'The wifi is excellent, breakfast is at eight. The door is open from 0800',
  // A name beside its value, whatever stands between them.
  'What,Value\nWifi,Seehaus\nWifi password,{ameise}\nDoor code,{6095}\nRent,1450\nDeposit,2900',
  '"Printer password","{Marder41}"\n"Rent","1450"\n"Router","Fritzbox"',
  'Was;Wert\r\nWLAN-Passwort;{ameise}\r\nTürcode;{6092}\r\nMiete;1450',
  'What\tValue\n\nWifi password\t{penguin}\n\nDoor code\t{4471}\n\nRent\t1450',
  '| Wifi | Seehaus |\n| WPA key | {regenbogen} |\n| Password | {zebra} |\n| Router | Fritzbox |',
  '- row:\n  - cell "Wifi password" [ref=e2]:\n    - strong: Wifi password\n  - cell "{murmeltier}" [ref=e3]\n- row:\n  - cell "Rent"\n  - cell "1450"',
  'Wifi password – {penguin}\nPassword – Wikipedia',
  'Hotel | Wifi password | Room\nSeehof | {kingfisher} | 14',
  'Login | Help\nOrders | 12\nUser | Password\nada | {kingfisher}',
  'Topic,Tickets\nLogin,210\nForgot password,145\nBilling,120\nShipping,1290',
  'Setting | Value\nPassword | Change\nPIN | Update\nPassword | Edit\nRouter | Fritz7590',
  'The key box opens with {4476}. The alarm goes off with {2206}. Enter {4473} at the gate, or get in with 2500 guests',
  'Keys are in the lockbox ({6021}) next to the door. Open the lockbox with {6022}. Front door {6025}, then take the lift.',
  'Key safe {6032} left of the door\nKeys in the lockbox, {6034}.\nAlarm off with {7788}\nSafe in bedroom {1 9 8 4}',
  'Tom: whats the netflix?\nAnna: {Kiwi77zq}\nTom: and the gate\nAnna: {4471}',
  'The door was 1299, the safe is 2490. The app is thread-safe with 3210 jobs. The lock (4711) is held by process 5512',
  'Front door 1299, garage door 2499\nThe gate (1887) of building 4410, flight LH 12 at gate 1204',
  'Mot de passe wifi : {tournesol}. The new wifi password will be {rosengarten} from Monday',
  // A list below what it is called.
  'My passwords\nGoogle: {Distel61}\nNetflix {enzianblau6}\nBank: {88261} for the app\n\nMay: 1450',
  `# Passwörter\n\n${'- Stadtbücherei am Markt: {Distel61}\n'.repeat(6)}\n# Miete\n- Mai: 1450`,
  // As the text of a page has it, with its name.
  'visibleText: Passwords\n\nGoogle: {Distel71}\n\nNetflix: {Enzian72}\n\nRent\n\nMay: 1450',
  'PINs\nVisa {4471}\n\nDoor codes\r\nFront {4472}\r\nGarage: {4473}#',
  '- heading "Wifi passwords" [level=1] [ref=e3]\n- list [ref=e4]:\n  - listitem [ref=e5]: "Home: {Distel71}"\n- heading "Rent"\n- text: May 1450',
  'Passwords\nPayment methods\nOrder 4711\n\nPasswords\n\nThe browser keeps them. Version 1204',
  'site,user,pass\nshop.example,mia,{Distel-99}\n\nresort,pass,price\nZermatt,ski-2026x,5400',
  'site\tuser\tpass\nshop.example\tmia\t{Distel-99}',
  '- columnheader "User"\n- columnheader "Pass"\n- row:\n  - cell "mia"\n  - cell "{Distel-99}"',
])('an answer or a page tells only what it names: %j', (text) => {
  findsTheMarked(text, secretsInText);
});

test.each([
  'Tell Mia to key in {3390} at the side door',
  'The cleaner needs {3391} for the front door',
  'Get my parcel: packstation 123 pickup {4418}',
  'wifi: {sonne12}',
  'Our Netflix is lea@example.com and {Tulpe77}, tell Anna',
  'The Disney account is tom@example.com with {Hase2020}',
  'Put this into a table: Netflix - tom@example.com - {Marder99}, Disney - tom@example.com - {Marder98}',
  'Anna - anna@example.com - Room12b. My email is lea@example.com and IMG2041 is the photo',
  'Flight code LX1952, is it on time? And where is my parcel, tracking code RR123456785DE',
  'Username admin password {admin} doesnt work on my router',
  'Open 127.0.0.1:8766/bad with PIN {4711} and password {Kettle24}',
  'hey can u open the garage for jo, its {2580}# i think the code',
  'pin bank card {8841} visa {2290}',
  "use {mango77} it's the netflix pw",
  'netflix login is tom@mail.example and then {Biscuit4!}',
  'the key for the spotify api, {a8f3k2l9d0}, goes in settings',
  'My laptop password\n{regen-4bogen}',
  'the password you need there: first try {Hase11} otherwise {Hase12}',
  'door code changed btw. now {6620}',
  'if the alarm goes off type {9034}',
  'tell the cleaner {7788} gets her through the front door',
  'safe in the bedroom {10 22 31}',
  'passcode is {four seven one one}',
  'alarm {1987}',
  '{5512} thats my pin',
  'my wifi is called Hyperoptic and the thing on the back says {kT9fQ2wx}',
  'the one they texted me for the login was {733 914}',
  "they want a security code it's {118}",
  'Wifi password - {summerhouse}',
  'ich brauch das wlan passwort für gäste drauf, {gast2025x} heißt es',
  'PIN fürs Handy hab ich geändert, jetzt {6402}',
  'Das WLAN-Passwort heisst {sonnenblume}, mach mir bitte einen Zettel',
  'Mein PIN heisst {4471}',
  'Mot de passe d’application : {mvkd wqrz hbtn xjls}',
  "Le mot de passe d'application est {gtyu bvnm qwsz plok}",
  'Set up the printer with my gmail app password {pzrt wlkd hqvm xbcn}',
  'List my drafts, user miriam, application password {Qvgo wGKM 1Gg8 nwUQ 9rZ5 pQUU} then count them',
  "Mot de passe d'Anna : {soleilvert}",
  'J’ai oublié le mot de passe d’application, que faire ?',
  'curl -H "X-Api-Key: {9f8e7d6c5b4a39281706}" https://api.test/me says 401',
  'mein Passwort: {sommerregen}',
  'la clave de la alarma es {5930}',
  'el pin del móvil {2046}, el de la tarjeta {7731}',
  "le code du portail c'est {4528}",
  'connecte toi avec lea / {citron88}, merci',
  'Can you review the code in main.ts and fix line 1204',
  'why does my code return 404 on line 1200',
  'the key points of the meeting at 1400 please',
  'we have 4 keys and 1200 guests, who gets one',
  'my zip code is 94110, find pizza near me',
  'my post code is 10115, find pizza near me',
  'book room 4711 and pay with the card on file',
  'log in to my bank and tell me if the 1500 euro arrived',
  'sign in to teams and join the 1430 call',
  'meine PLZ ist 10115, und die Vorwahl 030',
  'Write to the shop, without a password: order 4711-2209 came broken, they owe me 129,90 EUR',
  'Leave out the password: order 4711-2209 came broken',
  'The new wifi password is going to be {Marzipan}, from Monday. The one for Netflix was fine.',
  'The password for the router has to be {marzipan}, my old password used to be {Nougat}',
  'Mein neues Passwort soll ab morgen {Marzipan} heißen. Das WLAN-Passwort bitte auf {Krokant} setzen.',
  'The password has to be changed and will be rotated monthly. The code is going to be reviewed.',
  'My password needs to be memorable. The wifi password would be nice to have, and it must be eight characters.',
  'Das Passwort soll geändert werden, das Passwort muss eindeutig sein. Mein Passwort sollte Ihnen bekannt sein.',
  'Mein Passwort auf Netflix ändern. Das Passwort auf dem Router neu setzen. Das Passwort wird gebraucht.',
  'Schreib es ohne das Passwort: Bestellung 4711-2209 kam kaputt an',
  'the door costs 1200 euro, the alarm another 450',
  'codigo postal 28013, quiero una pizza',
  'ma clé de voiture est perdue, appelle le 0612345678',
  'find the keyboard K380 under 50 dollars',
  'open keynotes2026.pdf and list the key dates',
  'log in and download invoice INV-20391',
  'code review for PR 4821 please',
  'change my PIN from {1234} to {1530}',
  'find a garage that can fix my Golf GTI 2019 near 80331 Munich',
  'the new macbook m4pro with 16gb and a lock',
  'my phone number is 01712345678, put it in the login form',
  'the order system login is kim / {Parcel99}, password for the hotel: {Room204}',
  'Write to my family: the wifi password has changed, the new one is {moonflower}',
  'Das WLAN-Passwort hat sich geändert, das neue ist {Mondblume}',
  'Write an email to Tom with the wifi password, {limoncello}',
  'My password for the school portal is my dogs name, {Biscuit}',
  'The laptop password is {tulip} and the tablet’s is {rose}',
  'Create an account at shop.example with {Biscuit} as password',
  'Log in to shop.example with anna.berg and {Biscuit} and download the invoice',
  'Log in with anna.berg and download the invoice. Log in as anna.berg and reply',
  'the alarm panel wants {4419}',
  'Set the new passphrase to {correct horse battery staple}. Set the PDF password to "{red kite}"',
  'Set the wifi password to {blue elephant} and change the mail password to {correct-horse-battery}',
  'Change my password to prevent further attacks. Reset the password to regain access',
  'My logins are google mia@example.com {Distel96} and amazon mia@example.com {Enzian96}',
  'Write code that prints 4471, about the history of token ring 1985',
  'Generate a password, pronounceable. Send me the wifi password, asap',
  'List what guests need: address, wifi password, parking.',
  'I forgot my password, sorry. The old password is weak, the new one is better',
])('in everyday words %j tells no more than its secrets', (text) => findsTheMarked(text));

test.each([
  'dear guests, {tulip2024} is the password. breakfast is at 8',
  'change my PIN {4471} to {5582} on the alarm, at 14:30',
  'Replace the password for shop.example {Kettle24} with {Tulip25} and book 2 nights in Haus2026',
  "I've changed the door code to {5582}. My password was {Kettle24}, but I changed it to {Tulip25}",
  'PIN {4471} should become {5582}; the password was {Kettle24} (or {Kettle25})',
  'The wifi password has changed to {Tulip25}, the door code changed from {4471} to {5582}',
  'The door code is now {5582} instead of {4471}. Send it to 01701234567',
  "My wifi password was {Sommer24}, now it's {Winter25}. He comes at 1530, and it's 1200 euro",
  'My password used to be {Boot-44x} but now it is {Boot-55y}, and 1200 euro are due. my pin was {4471} now its {5582}',
  'Rent: 450 euro\nWifi: {Tulpe-7719} (was {Sommer2024})\nWLAN: {Fritz7590}\nPasswort: {Kettle24}',
  'Door code {4471} until Friday, {5582} from Saturday. PIN {4471} bis 31.12., danach {6693}; call me until 1900, then 1200 euro',
  "The gate code was {2218} last year, this year it is {7745}. My PIN was {4471}, but since Monday it's {5582}, and from Friday it's 1200 euro",
  'I changed my Steam password yesterday from {Lobster!88} to {Walrus!92}. We changed the door code last week from {4471} to {5582}',
  'The safe in the room has the code {7719} and before that it was {1923}. The train leaves at 1805 until Friday, then 1835',
  'He comes around 1615 and leaves 300. Key box is {8120}, it used to be {4471} until last week. They changed the key box this morning to {9917}. Deposit 350',
  'Change the arrival to 1745, the key box code to {9917} and the deposit to 350',
  'Key safe is {5127} from tomorrow, today it is still {8120}. Party starts at 2000, please bring 10 euro',
  'Das WLAN Passwort habe ich gestern von {Sommer2024} auf {Winter2025} umgestellt, die PIN habe ich auf {4471} gesetzt',
  'Der Code an der Haustür war bisher {2580}, seit Montag ist es {7413}. Ich komme um 1630. Der Code an der Haustuer ist {4471}',
  'Gym 0700 Monday, locker 214 with code {3097}, 4 books due on 12 January. The door code is currently {2580}',
  'Wi-Fi BergHuette, pw {Gipfel-88x}, changes on 3 January to {Gipfel-91x}. The PIN is {4471} and it will change to {5582}; the rent changes to 1480',
  'The garage code is {3391} now, not {2280} any more; he comes at 1445, not 1530',
  "The alarm code used to be {4471}, but now it's {5582}, and the rent used to be 1200",
  'The code for the bike shed is {3391}, der Code für den Fahrradkeller ist {4411}',
  "The password isn't {Kettle24}, it's {Tulip25}",
  'The PIN is not {4471} but {5582}',
  'My password was stolen on 12 March. Password {4711 8822}, flight at 1530',
  '| Wifi password | {Kettle24} |\n| PIN | {4471} |\n| Door code | {8842}# |\n| Rooms | 1205 |',
  'Passwords:\n- Netflix: {Kettle24}\n- Amazon {Tulip25}\n\nFriday in Raum2026',
  'Protect the PDF bill.pdf with {Kettle24}, then unlock the zip with {tulip25}',
  'The door code is {4471}, garage {5582}. My mail password: {Kettle24}; my bank one: {Tulip25}',
  'The key is in the box, code {4471}. The PINs are {1234} and {5678}, the two-factor code is {883201}',
  'Passwords: Netflix {Kettle24}, Amazon ({Tulip25}). Ben comes at 1530 and pays 1200 euro',
  'My PIN is {4471}. The invoice is 1200, change it to 1300, and move the call from 1400 to 1530',
  'Der Türcode wurde auf {5582} geändert. Schütze die PDF mit {Kettle24}',
  'Le code de la porte est {4471}, el código de la puerta es {5582}',
  'My passwords are {Kettle24} for Netflix and {Tulip25} for Amazon. Book Haus2026',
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
  'The Wi-Fi key of **{Café-5G}** is `{Regen&Bogen 7}`.',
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
  'Lockbox code {4471}, parking code {4472}',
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
  'PIN Handy {4485}, PIN Bank {4486}, PIN card {4487}',
  'Router: admin / {Kiwi-12m}\nServer root:{kiwi12n}',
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
  'Set the door code to {4832} on my smart lock',
  'Change the alarm code from {1188} to {2299}, please',
  'Change the wifi password at the office from {Kresse2024} to {Tulpe2025}',
  'Change the door code at the cottage from {1188} to {2299}',
  'Ändere meine PIN von {1188} auf {2299}',
  'The new gate code will be {4833}.',
  'Update the API key on https://api.example/settings to {k9f3h2l1m4n5}',
  'my password for https://shop.example is {Kettle99}',
  'The password should now be {Kettle99}',
  'new password {Kettle99}, old one {Garden12}',
  'Mein Passwort war früher {Garden12}, jetzt ist es {Kettle99}',
  'Use the API at https://api.example/notes with the key {k9f3h2l1m4n5}, please',
  'Enter {662913} into the code field. 2FA: {662 914}',
  'Tell Tom that the code is {4471}. The country code is 4455, the item code is 4456.',
  'Router admin/{fritz-4711}, username ada / {Kettle99}, wifi pass {Ahorn-2291}; see admin/page2 and user 12: room204',
  // One that takes the place of another, or may.
  'My PIN is {4471}, change it to {5582}. Order 4711 or 4712.',
  'The password is {Kresse24}. Please change it to {Tulpe2025}, and the street to Elm Road 12a.',
  'My password was {Kresse24} but it doesn’t work, maybe {Kresse25}? I forgot if my password was {Kresse24} or {Kresse26}.',
  'Meine PIN ist {4471}, ändere sie auf {5582}',
  'Wifi password {Kresse24} -> {Tulpe2025}. Use Office365 and text the door code {4471} to 01711234567.',
  'Is {Sommer2026!} a strong password? Is Office365 a password manager?',
  'The wifi password is {5821 0934 7712 6534 0912}. My password is {4711-8822-1234}',
  // As programs are told.
  'DB_HOST=localhost\nDB_PASS={Otter-99-Dam}\nSMTP_PASS: {Otter98}\n"dbPass": "{Otter97}"\nSESSION_KEY={77aabbcc88dd}\nSECRET_KEY_BASE={88aabbcc99dd}\nPORT=5432',
  'In .env set DB_PASS to {Otter-99-Dam}',
  "define( 'DB_PASSWORD', '{Kachelofen}' );\ndefine( 'AUTH_KEY',  '{u8$Kp!29fjw <0dk}' );\ndefine( 'DB_NAME', 'blog2024' );",
  '<user>ada42</user><password>{Otter96}</password> <add key="ApiKey" value="{9f8e7d6c5b4a}" />',
  'requests.get("https://api2.example", auth=("ada42", "{Otter95}"))',
  // As browsers and password managers export them.
  'name,url,username,password,note\nShop,https://shop2.example/,ada42,{Möhre!44},\nBank,https://bank.example/,ada,{sonnenblume},Konto 2\n\nOrder,A4711B',
  '"url","username","password","httpRealm"\r\n"https://a.example","{ada42}","{Otter,9 Lake}",""\r\n',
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
  'Text Tom: you get in the door with code {6677}. The garage opens with the code {6678}.',
  'Use the code {6679} at the gate. Der Code an der Haustür ist {6680}.',
  'Das Passwort fürs WLAN ist {sonnenschein}',
  'Das Passwort fuer das WLAN ist {sonnenschein}',
  'Schluessel: {Efeu-Ranke-8}',
  'Wifi AnnaHome, password {sunshine}',
  'Use {Kiwi12i} for the password field and ada for the user',
  'Turn off the alarm with {6681}. The intercom code is {6682}, der Tor-Code {6683}, der Abholcode {6684}.',
  'Kartenprüfnummer {983}, CVC-Nummer {982}; Zimmernummer 412, order number 984',
  'Zahle mit Karte {5500 0000 0000 0004}, gültig bis 11/28, {985}',
  'Log into the shop with ada {Kiwi12!d}',
  'Logge mich beim Intranet als ada mit {Kiwi12!h} ein',
  'Log in to the portal with Google and find order A4711B. Sign in to the wiki and open page2.',
  'Use ada.m and {Kiwi12!e} to sign in. Bo’s password is {Kiwi12f} and Eva’s is {Kiwi12g}.',
  'VPN: vpn.example, user guest, pre-shared key: {mK7-ppQ2-xx81}',
  'Log in to my router at 192.168.178.1 with admin / {Katze!2019x}, please',
  'Password (case sensitive): {GullTide42}',
  'Your one-time passcode is {552 881}. Use {552882} to verify your account.',
  'Recovery key {112233-445566-778899-001122}',
  // Links that let in whoever has them.
  'join https://meet.example.org/j/88231?pwd={Vb7KxLq21mZ9} at 3',
  'https://files.example.org/s/doc?sig={Hq72LmRtYx09Wq}&se=2026 opens nothing',
  'https://hooks.example.org/services/{T00000000/B00000000/9f8a7b6c5d4e} and https://example.org/s/plan?invite={Zt81QmPx44Lm}',
  'http://127.0.0.1:39865/run-{c1e07cb7a1b2c3d4e5f60718293a4b5c6d7e8f9012345678}/auth/v1/email/confirm',
  'https://example.org/reset/{Zt81QmPx44LkVb92} and https://example.org/in?code={Zt81QmPx44Lk}&as=ana',
  // Pages put a value below its label or the name of its column.
  'Your access data\n\nPassword\n\n{Div-Pass-81}\n\nCVC\n\n{786}\n\nValid thru\n\n12/28',
  'Service\tLogin\tPasswort\tPrice\nMail\tada\t{Tab-88}\t4,99\nWeb\tada2\t{Tab-89}\t9,99\n\nOrder A4711B',
  '- table [ref=e1]:\n  - row [ref=e2]:\n    - columnheader "User" [ref=e3]\n    - columnheader "Password" [ref=e4]\n  - row [ref=e5]:\n    - cell "{ada42}" [ref=e6]\n    - cell "{Tab-73}" [ref=e7]',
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
  'Change the password page on shop.example to use 2 columns, and set the password expiry on the server to 3600 seconds.',
  'Change the password on shop.example to a stronger one with 12 signs and go to section3b.',
  'Change the zip code from 10115 to 10117, the discount code to 4711 and the door code to 6 digits.',
  'Turn off the alarm at 0630. Wifi office: password reset. Passwort fürs WLAN vergessen.',
  'root:x:0:0:root:/root:/bin/bash, chown root:www-data a2; the roles admin / editor, see /admin/users22',
  'We get in with 2500 guests, use Teams and Office365 to plan it.',
  'Set the pin on the map to 48.137, boarding_pass=LH4711, high_pass = 200Hz, tests_pass=1200, **Room 4b** has **4711** seats.',
  'Jira issue\nKey: SHOP-1234\nStatus: open',
  'Your flight confirmation code is X7K9QZ. The access code is on page 12A of order A4711B.',
  'Your table for four is booked for Friday at 7 pm. The code is B-6582.',
  'Der Termin am Montag ist gebucht. Der Code lautet **K7-4411**.',
  'Your flat is booked for Friday, and a table, too. The code for the door is {6582}.',
  'Your order is placed. To log in, the code is {658213}.',
  'Garage: 2500 Euro, Haustür 2.200 €, locker 12, a combination of 3-4 things, WLAN: Fritzbox / Keller',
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
  'The password must be at least 12 characters and should be changed every 90 days.',
  'Room204 is where the password list of the network from 2025 hangs.',
  'I got the discount code 482913 by SMS. The code {4829} is on the box.',
  'The SMS said that order 482913 comes on 2026-12-03 at 10:30 for $1299.',
  'The wifi in room 84721193 is slow; the key is under the mat of house 12.',
  'The network is from 2024, and invoice 84721193 is paid.',
  '- textbox "Password" [ref=e5]\n- link "Forgot password?" [ref=e6]:\n  - /url: /reset2\n- text: Order 4711',
  '- text: Password\n- text: Minimum 12 characters\n- button "Save" [ref=e9]',
  'La parola giusta è verde, la clave del éxito es 2026.',
  'Change DB_PASSWORD to {Fruehling-2027!} and MAX_USERS to 2500',
  'Change MAX_USERS to 2500, DB_PASSWORD to {Fruehling-2027!} and DOOR_PIN to {4471}',
  'Set the port in .env to 9090 and DB_PASSWORD to {Fruehling-2027!}',
  'Add Cem, phone 0160 4711, password {wolke} to the table',
  'Mot de passe : {Soleil2026!} et mon numéro de dossier est 2026-1187',
  'My password is {Kettle24} and my case number is 2026-1187',
  'Mein Passwort ist {Kettle24} und mein Aktenzeichen ist 2026-1187',
  'The Wi-Fi is called FRITZ!Box 7590 and the key is {39482716253948271625}',
  'The Wi-Fi is FRITZ!Box 7590 XY and the password is {Kettle24}',
])('finds what is told in %j', (text) => findsTheMarked(text));

test.each([
  'Which of these passwords is the strongest?\n{Fluffy2034}\n{Melodie23}',
  'Are these passwords ok: {Dackel2053}, {Pudel2054}?',
  'Welches Passwort ist sicherer, {Regal2020} oder {R3gal!x}?',
  'Netflix\tanna@mail.example\t{Fluffy2036}\nSpotify\tanna\t{Melodie25}',
  'the account is mia / {Karpfen2043}, order 4711-22 is late',
  'The account of the school is under lena.k and {Radiergummi5}',
  'Wifi hotel: Seeblick / {Fischbrot45}. Wifi: Haus am See / {Fischbrot46}',
  'пароль {Москва1981}',
  // Who signs in speaks of other things, too.
  'Log in to Moodle and open the course Mathe2',
  'Log in to Dropbox and share the folder Urlaub2026 with Tom',
  'Öffne Check24 und melde mich an',
  'Reset my password for Forever21. Which PIN does the Motel6 app want? See the folder Urlaub2026.',
  'Make the password seminar a page of its own',
  // How or where a password stands is not what it is.
  'Make the wifi password bold. Make our Netflix password red on the sign. Put the guest password lower',
  'I want the wifi password thicker. Keep the router password secret, and take the email password away',
  'Mach das WLAN-Passwort größer. Schreib das WLAN-Passwort kursiv. Nimm das WLAN-Passwort raus',
  'Kannst du das WLAN-Passwort fett drucken? Lösche das alte Netflix-Passwort komplett',
  'Mets le mot de passe wifi dessous. Pon la contraseña wifi grande. Maak het wifi wachtwoord vet',
  'Put the wifi password {sunflower} on the sign. Make my new wifi password {butterfly}',
  'Mein Pflegekassen-Login ist lind.k / {Rotkehlchen}',
])('a made-up word is a password where a message speaks of one: %j', (text) => findsTheMarked(text));

test.each([
  'Password Netflix {Huflattich20}\nPasswort Amazon {Distel77}\nLaptop login {Giraffe!6}',
  'PIN EC-Karte {9943}\nPIN for my card {9944}\nPIN new card {9931}',
  'Zugangsdaten\nNAS admin {Wolke#33}\nDrucker scan {Toner99}\n\nFalcon2000 is a film',
  'Alarm {8842} (PIN)\nGate {7719} (door code)\nbitcoin seed: {abandon ability able about above absent}',
  'Page URL: https://shop.example/in?next=3&code={778812}',
  'Redeem gift card {AQ3K-7F2M9P-LL4D} on my account. Redeem this voucher: {XK3F9Q2M7PLL4D}',
  'Created key "build": {kb7fQ2mZx91LpW}\nThe key was created: {kb7fQ2mZx91LpX}\nCreated key "cache": linux-2026-arm',
  '"postal_code":"10115","status_code":"4011","door_code":"{4711}"',
  'Guest Wi-Fi\nName: Seeblick\n{Fischbrot45}\n\nRoom B204',
  'Log in  My account\nOrder X7K2PQ44, item AB-4471X, Falcon2000\nForgot password?\nMarathon2027 begins at 9',
])('the same in a file or a page, beside what names it: %j', (text) => findsTheMarked(text, secretsInText));

test.each([
  'Backup codes\n\nUse one when you don’t have your phone.\n\n{5520 1187}\n{0034 7716}\n\nPhone number\n\n5520 2345',
  'Your backup codes:\n1. {5520 1187}\n2. {9034 7716}\n\nOrder number\n4711-0815',
  'Backup codes\nMulti-factor\n{8f3k-29dk}\n{kfqz-wxyt}\nFull service\n2027',
  '- paragraph [ref=e12]: "Your temporary password: {Tulpe-2041-xy}"\n- text: "Your new PIN: {8264}"',
  '- paragraph [ref=e3]: "Your recovery codes:"\n- code [ref=e4]: {8f3k-29dk} {7hq2-kk31} {9xw3-pp40}',
  '- heading "Backup codes" [ref=e2]\n- row "1 {5520 1187} Unused" [ref=e4]:\n  - cell "1" [ref=e5]\n  - cell "{9034 7716}" [ref=e6]',
  'Ersatzcodes fuers Konto: {7hq2-kk31} und {9xw3-pp40}',
  'Your app password for your device\n\n{wxyz efgh ijkl mnop}\n\nName Role Date Edit',
  '- heading "Your app password" [level=1] [ref=e2]\n- generic [ref=e3]: {wxyz efgh ijkl mnop}',
  'Authenticator setup key: {jbsw y3dp ehpk 3pxp}',
  'Your new password for Notes is:\n{JmpU 4xyM LEdT vkpr UUPz q3Vw}\nBe sure to save this.',
  'curl --user "miriam:{LxKP LQ4T mQar 5LaH nIQZ 3QHM}" https://site.example/posts',
  'Key fingerprint = 3AF1 9C02 77DE B1A4 0C5E 9D21 and dump 0a1b 22ff 3c4d 99ee 10ab 77cd',
  'Will your iPad work with this dock when they need more room',
  'I have 2 backup codes left for order 20261203. Which app password that will work with Outlook do I need?',
  'The authenticator app shows some text then says nothing',
])('codes and keys in groups are hidden behind and below their name: %j', (text) =>
  findsTheMarked(text, secretsInText),
);

test.each([
  'Pay with my card {5500 0000 0000 0004}, valid until 11/28, security number {983}',
  'Pay with {5500 0000 0000 0004}, 11/28, the number on the back is {983}',
  'The three digits on the back are {983}',
  'Save the last three digits on the signature strip, {983}, and customer number 88213',
  'The security code on the back of my card is {983}',
  'Code on the back: {983}, CCV - {984}',
  '{983} is the security code',
  'Die drei Ziffern hinten {983}',
  'Die dreistellige Nummer auf der Rückseite ist {983}',
  'Meine Sicherheitsnummer lautet {983}',
  'Les trois chiffres au dos sont {983}',
  'Los tres números de atrás son {983}, el código de seguridad',
  'The code from the text message is {482913}',
  '{482913} is the code they sent me',
  'Die TAN aus der App: {482913}',
  'My recovery code is {8f3a-22bc}',
  'Log in to 192.168.1.5:8123 as ada with password {hunter2secret} and tell me the temperature',
  'Sign in to shop24 as ada with password {hunter2secret}',
  'ssh to build-server2 as ci with password {hunter2secret}',
  'Log in to the shop, user ada pass {kaffee}',
  'The dishwasher has code E-24 and the car gives me code P0301, the gate has code {C4711}',
  'The exam code is 70-483, the engine code is CAXA12, the ingredient code is E330',
  'Answer the security question with {Biscuit}',
  'Sicherheitsfrage: erstes Haustier? Antwort: {Waldi}',
  // What is no secret is needed for the task.
  'Log in with customer number 88213 and PIN {4711}',
  'PIN {4711}, Kundennummer 88213, Vertragsnummer 4712',
  'Mein Zählerstand ist 48213, das Passwort ist {Kettle25}',
  'My order number is 983, the ZIP code 94110, and I am in room 984',
  'Read the code of conduct and enter the discount code SPRING',
  'The last three digits of my order number are 983',
  'iPhone15 Passwort vergessen',
  'My key results: team4 shipped, team5 did not',
  'The model number on the back of the fridge is 4711',
  '983 is the area code, 984 the error code',
  'Run the code and tell me whether it is 300',
  'Answer the security question: In which city were you born?',
])('what pays or signs in is hidden, other numbers are not: %j', (text) => findsTheMarked(text));

test.each([
  // As a task keeps what it was asked for.
  'Save the last three digits on the signature strip, {983}, and customer number 88213',
  'Les trois chiffres au dos sont {983}',
  'Security code for room 412 is {8841}. The CVV is on file, order 413',
])('the code of a card is hidden in any text: %j', (text) => findsTheMarked(text, secretsInText));

test.each([
  'They texted me {662310}, type it in',
  '{662311} is what the sms says. My phone shows {20 31 77}, put that in',
  'Google sent me {G-662313}. Bank sent {662323}',
  'Die Bank hat mir {902817} geschickt, in der Authenticator-App steht {118273}',
  'The text they sent says {5521}, enter it please',
  'I got 2500 points on my phone, the app shows 10482 steps, and the SMS cost 1204 euros',
  'They sent me invoice 448201. My order 662310 was sent. Text Bob: room 4012',
  'It’s {448213}, enter it',
  'My customer number is 448213, enter it in the form. Revenue was 182340, they sent me the report',
  'Zählerstand ist 148213, bitte eintragen. What is 482913 in hex? Type it in the cell',
  'My bank sent me 1200. My phone shows 1830, how late is it in Tokyo?',
  'Got 56088 for 123 * 456 on my watch, or 482913 for 3 * 160971, right?',
])('a code that was sent needs no name: %j', (text) => findsTheMarked(text));

test.each([
  'Wifi name Seeblick, password: {Blau=Wal7}',
  'Log in as ada, my password is {k7/Qp2mX9v}, then order',
  'The password is {Blau(Wal7} or {Bl[au:Wal7}. ({Blau"Wal7} is my old password)',
  'DB_PASSWORD={%Blau/Wal7}\nDB_PORT=5432',
  '"user":"ada","password":"{Blau<Wal7}","seats":12',
  'Server=db1;User Id=ada;Password={Blau/Wal7};Database=shop2',
  'Passwort\n{Blau=Wal7}\n\nRaum2/B',
  'My passwords\nNetflix {Blau=Wal7}\nBank {k7/Qp2mX9v}\n\nRaum2/B',
  'Tom: what is the wifi password?\nAnna: {Blau/Wal7}\nTom: Room2/B?',
  'client_secret: {A~b8Q=xY7/zzK2p}',
  // What is said of one has such signs, too.
  'password = hash(user1, salt2); password: <password-1>; API key: see https://docs.example/v2/keys',
  'API key: 12k/month.. The password is in config/app2.yml, and checked 3x/day',
])('a password goes as a whole, whatever signs it has: %j', (text) => findsTheMarked(text, secretsInText));

test.each([
  '"recovery_codes":["{k3f9-22ab}","{77xq-91cd}"],"seats":["A4711-22b"]',
  '  "passwords": [\n    "{Kettle!24}",\n    "{Tulip&25}"\n  ],\n  "pins": [{4471}, {5582}],\n  "counts": [4473, 5584]',
  '"api_keys":["{hk_9Qx72Lm4}"],"tokens":["blue-500"]',
  'api_keys:\n  - {hk_9Qx72Lm4}\n  - {hk_8Px61Km3}\nports:\n  - db2',
])('so do several under one name: %j', (text) => findsTheMarked(text, secretsInText));

test.each([
  'Netflix - ada@shop.example - {Serien4Alle}\nDisney+ -> ada@shop.example -> {Maus2Haus}',
  'Ebay | ada_k | {Hammer2021}\nSteam / adak / {SpielPlatz9}\nRouter\tadmin\t{Fritz!8841}',
  'Ada - ada@shop.example - Team2024\nBob, bob@shop.example, B204\nBob, bob.m, Sales2',
  '| File | Owner | Version |\n|---|---|---|\n| Plan | ada.k | draft12b |',
  'AB-12 / adak / feature7\nBread, milk, Omega3\nv2.3 - ada_k - fixed parser2',
])('a row with a user ends with a password: %j', (text) => findsTheMarked(text, secretsInText));

test.each([
  'I cannot log in, it says code 500',
  'Microsoft login fails with AADSTS50126, VPN login says error 789',
  'The login page shows code ERR_4012, why?',
  'Anmeldung geht nicht, da steht Code 1045',
  'Login fails with {kettle25}',
  'I can’t log in, the sms says code {4829}',
  'The gate won’t open, it says code {4711}',
  'I can’t talk now, code: {4711}',
])('the number of an error is no secret: %j', (text) => findsTheMarked(text));

test.each([
  ['What is 1250 divided by 5?', 'What is 1250 divided by 5?'],
  ['1250 g flour, 1250 ml milk', '1250 g flour, 1250 ml milk'],
  ['I have 1250.40 left', 'I have 1250.40 left'],
  ['Enter 1250, then 1250.', 'Enter hidden-secret-1, then hidden-secret-1.'],
])('a PIN told before is no amount: %j', (message, shown) => {
  const history = [{ role: 'user', message: 'My PIN is 1250' }];
  expect(hideSecrets({ history, message }).question).toMatchObject({ message: shown });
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

test('what a field of a form holds is read as the person’s own words', () => {
  const field = { label: 'Message for guests', tag: 'textarea', value: 'Your key is Regen5Mond, have fun' };
  expect(withoutSecrets(field).value).toBe('Your key is [redacted], have fun');
  const told = JSON.stringify(
    hideSecrets({ answer: `Form: ${JSON.stringify([field])}`, fields: [field] }).question,
  );
  expect(told).not.toContain('Regen5Mond');
});

test('what an app lists is hidden by its names, and nothing between two of its texts', () => {
  const tasks = '[{"title":"Fix the door","due":"2027-01-04T09:00","status":"done","assignee":"@kim"}]';
  const codes = '[{"site":"Bank card","pin":"4711"}]';
  expect(hideSecrets({ tasks, codes }).question).toEqual({
    tasks,
    codes: '[{"site":"Bank card","pin":"hidden-secret-1"}]',
  });
  expect(secretsInText(`Found: ${tasks}`)).toEqual([]);
});

test('a code that is an id is hidden, and what programs understand stays, whatever a page calls a password', () => {
  const own = { status: 'read-only', taskId: '4711' };
  const facts = { page: 'Password: read-only', ...own, cardId: '4XK9-22PL-88QA' };
  const { question, restore } = hideSecrets(facts, ['4711', facts.cardId]);
  expect(question).toMatchObject({ ...own, cardId: 'hidden-secret-3' });
  expect(restore(question)).toEqual(facts);
  const elsewhere = { target: 'hidden-secret-3.evil.example' };
  expect(restore(elsewhere)).toEqual(elsewhere);
});

test('a number that one text names as a secret is hidden in all others beside it', () => {
  const texts = { page: 'The PIN is 741963', note: 'Your order number is 741963' };
  expect(JSON.stringify(hideSecrets(texts).question)).not.toContain('741963');
});

test('a longer number that begins or ends like a code stays whole where texts are kept', () => {
  const mask = createSecretMask(['4711'], () => true);
  expect(mask('Order 4711-0815 and 22-4711. PIN 4711, 4711.')).toBe(
    'Order 4711-0815 and 22-4711. PIN [redacted], [redacted].',
  );
});

test('a number that is a secret elsewhere stays where the text says what else it is', () => {
  const mask = createSecretMask(['4006381333931', '741963']);
  expect(mask('Your order number is 4006381333931, it costs 741963 dollars. Tell Tom 741963.')).toBe(
    'Your order number is 4006381333931, it costs 741963 dollars. Tell Tom [redacted].',
  );
  for (const text of ['Use 741963 by 5 pm', 'The PIN and the order number are 741963 by now'])
    expect(mask(text)).toBe(text.replace('741963', '[redacted]'));
});

test('a long page takes no time to speak of', () => {
  const page =
    'The password for the login page is on page 12, as my PIN code and API key: see there. '.repeat(5000);
  const start = process.threadCpuUsage();
  maskMessage(page);
  maskMessage('a'.repeat(400_000));
  maskMessage('password '.repeat(40_000));
  maskMessage(`password${' '.repeat(100_000)}code${' 1234'.repeat(40_000)}`);
  // Its own work alone: on a busy machine the clock runs on meanwhile.
  expect(process.threadCpuUsage(start).user / 1000).toBeLessThan(4000);
});
