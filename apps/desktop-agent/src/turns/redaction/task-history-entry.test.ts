import { expect, test } from 'vitest';

import { createAuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import { notedSecrets, noteTypedSecrets, tellsOtherSecret } from './noted-secrets.ts';
import { sanitizeTaskHistoryEntry } from './task-history-entry.ts';

const SIGN_IN = 'https://login.test/authorize?response_type=code&client_id=1&state=2';

test('no secret is left in any corner of a stored task', () => {
  const secret = 'tok-en.4f9a8b7c6d5e';
  const request = {
    message: `use api key ${secret}`,
    screenContext: { screenshotBase64: 'AAAA', width: 1 },
    taskHistory: { command: 'as it was' },
  };
  const entry = {
    command: `api key: ${secret}`,
    messages: [{ role: 'user', text: `Access token = ${secret}`, links: [SIGN_IN, 1] }],
    result: { details: { retryRequest: request }, deviceAuthorization: { code: 'X' } },
    agentDocument: { url: 'https://orvanta.test/app#tab=1&handoff=once' },
  };
  const before = structuredClone(entry);
  const stored = sanitizeTaskHistoryEntry(entry);

  expect(stored).toEqual({
    command: 'api key [redacted]',
    messages: [{ role: 'user', text: 'Access token [redacted]', links: [null, 1] }],
    result: {
      details: { retryRequest: { message: 'use api key [redacted]', screenContext: { width: 1 } } },
    },
    agentDocument: { url: 'https://orvanta.test/app#tab=1' },
  });
  expect(sanitizeTaskHistoryEntry(stored)).toEqual(stored);
  expect(entry).toEqual(before);
});

test('an answer is kept as it was given, whatever looks like a secret in it', () => {
  const answer = 'On a FritzBox7590 log in, choose WPA3 and a password of 16 signs, and close port 8443.';
  const entry = {
    id: 'thread-6',
    title: 'alarm 4471 and the safe 0815',
    command: 'alarm 4471 and the safe 0815',
    messages: [
      { role: 'user', text: 'hey open the garage for jo, its 2580 i think the code' },
      { role: 'assistant', text: answer },
    ],
    result: { ok: true, assistantMessage: answer, execution: { ok: true, message: answer } },
  };
  expect(sanitizeTaskHistoryEntry(entry)).toEqual({
    ...entry,
    title: 'alarm [redacted] and the safe [redacted]',
    command: 'alarm [redacted] and the safe [redacted]',
    messages: [
      { role: 'user', text: 'hey open the garage for jo, its [redacted] i think the code' },
      { role: 'assistant', text: answer },
    ],
  });
});

test('what was typed as a secret is kept nowhere, also where nothing calls it one', () => {
  noteTypedSecrets('My password is rosebud, the PIN 471108, the API key k3y-for_the-shop', 'thread-1');
  const told = {
    text: 'Saved 471108 and k3y-for_the-shop. Grow a rosebud.',
    field: { label: 'Note', value: 'rosebud' },
  };
  const kept = {
    text: 'Saved [redacted] and [redacted]. Grow a rosebud.',
    field: { label: 'Note', value: '[redacted]' },
  };
  expect(sanitizeTaskHistoryEntry({ id: 'thread-2', status: 'rosebud', told })).toEqual({
    id: 'thread-2',
    status: 'rosebud',
    told: kept,
  });
  expect(sanitizeTaskHistoryEntry({ id: 'thread-1', said: 'Typed rosebud' })).toMatchObject({
    said: 'Typed [redacted]',
  });
});

test.each([
  ['493817', '[redacted]'],
  ['493-817.', '[redacted].'],
  ['250000', '250000'],
])('of the answer %j %j is kept: a code that stands alone is a secret, an amount is none', (answer, text) => {
  noteTypedSecrets(answer, 'thread-3');
  expect(sanitizeTaskHistoryEntry({ id: 'thread-3', told: answer })).toMatchObject({ told: text });
});

/** What corrects a password stands between braces. */
test.each([
  'Sorry, the wifi one is {Rose2026} not {Tulpe2025}',
  'No, it is {Lilie2027!}',
  'Oops, {Rose2028}',
  'with a small t: {tulpe-2025}',
  'Not {Tulpe2025}, it’s {Esche-12}',
  'Sorry, it is {amaretto}',
  'Change it to {sambuca}',
  'I meant {grappa}, not Tulpe',
  '{kirsche}, not {Tulpe2025}',
  'Change {Tulpe2025} to {marille}',
  'Sorry, I meant {9033}',
  'I changed it from {Tulpe2025} to {Rose2029}, note that in Report2024',
  'the new one is {Rose2030!x}',
  'Move it from 1500 to 1630',
  'Change it to bullet points',
  'No, it is Tuesday',
  'Make it shorter',
  'Change it to markdown',
  'Thanks. It is SHOP-12, for room204 and ada22@shop.example',
  'No, it is 4500 euro, and it should be 1200 words',
])('after a password %j is kept without the secrets in it', (marked) => {
  const said = ['The wifi password is [redacted], write that down', 'Review and approve it.'];
  const message = marked.replace(/[{}]/g, '');
  noteTypedSecrets('The wifi password is Tulpe2025, write that down', 'thread-4');
  noteTypedSecrets(message, 'thread-4', said);
  const text = marked.replace(/\{.+?\}/g, '[redacted]');
  expect(sanitizeTaskHistoryEntry({ id: 'thread-4', told: message })).toMatchObject({ told: text });
});

const WIFI = 'My wifi password is Fuchs!2211';
const DOOR = 'Write Ben that the door code is 4711';
const VISIT = 'Tell Mia to come at 1500, the door code is 4711';
test.each([
  [WIFI, 'change it to {Loewe88}'],
  [WIFI, 'the guest one is {Igel2024x}'],
  [WIFI, 'ändere es auf {Otter31}'],
  [WIFI, 'use {Sommerwind} instead'],
  [WIFI, 'set it to {admin123}'],
  [WIFI, 'use Helvetica12 instead'],
  [WIFI, 'use Firefox instead'],
  ['My Disney password is Pferd!33', 'use Spotify instead'],
  [WIFI, 'change the title to Summer2026'],
  [WIFI, 'save it as Holiday2025 and send it to kim_99'],
  [DOOR, 'make it {4719}'],
  [DOOR, 'from tomorrow {4712}'],
  [DOOR, 'and Ben has {6615}'],
  [DOOR, 'for the house it is {6617}'],
  [DOOR, 'order 4712 too'],
  [DOOR, 'the party is for 1000 people'],
  [DOOR, 'set the budget to 3500'],
  [DOOR, 'the insurance covers 5000'],
  [DOOR, 'look up the Nokia 3310'],
  [DOOR, 'what is 4512 plus 88?'],
  [VISIT, 'make it {4713}'],
  [VISIT, 'make it 1530'],
])('behind %j what is of the same kind is a secret, too: %j', (first, marked) => {
  const thread = first + marked;
  const message = marked.replace(/[{}]/g, '');
  noteTypedSecrets(first, thread);
  noteTypedSecrets(message, thread, [first, 'Done.']);
  const text = marked.replace(/\{.+?\}/g, '[redacted]');
  expect(sanitizeTaskHistoryEntry({ id: thread, told: message })).toMatchObject({ told: text });
});

test.each([
  ['What is the PIN of your card?', "it's {4613}"],
  ['What is the PIN of your card?', 'no, {4614}, sorry'],
  ['Which password does the shop know you by?', 'try {tulpe31} first'],
  ['What is the security code on the card?', "it's {381}"],
  ['What is the number of your safe?', '{73519}'],
  ['Which code opens the gate?', 'that would be {90418}, and book a table for 1900 euro'],
])('asked %j a person answers %j', (question, marked) => {
  const message = marked.replace(/[{}]/g, '');
  noteTypedSecrets(message, 'thread-5', ['Go on', question]);
  const secret = /\{(.+)\}/.exec(marked)?.[1];
  expect(notedSecrets()).toContain(secret);
  expect(notedSecrets()).not.toContain('1900');
});

test.each([
  ['What is the wifi password?', '{limoncello}'],
  ['I can do that. What is your password for the forum?', 'it is {moonlight}'],
  ['Which password should I use?', '{Nightowl}, please'],
  ['Sure. **What is the wifi password?** I will add it at the end.', '{velvet river}'],
  ['What is the wifi password? And which colour should the sign have?', 'purple'],
  ['What is your username and password?', 'anna and {biscuit}'],
  ['What is the wifi password?', 'Thanks, skip it'],
  ['What is the wifi password?', 'Ask Tom'],
  ['What is the wifi password?', 'Done'],
  ['Which browser has the password?', 'firefox'],
  ['Shall I save the password?', 'Absolutely'],
  ['Please tell me your password.\n\nThen I can sign in.', '{Regenschirm8}'],
  ['What is your password for shop.example?', '{sambuca}'],
  ['Please enter the PIN for the parcel box.', '{4828}'],
  ['What is the password of the router? It is printed on its back.', 'its {5512 8830 1177 2046}'],
  ['Your password was not accepted. Do you have another one for shop.example?', 'Maybe {Pinguin55}'],
  ['I need the door code of Nordlicht. What is it?', '{77-12-30}'],
  ['To open the safe I need its PIN. Could you tell me?', '{4482}'],
  ['Dafür brauche ich das WLAN-Passwort. Wie lautet es?', '{Kettle31}'],
  ['I need the room number for that. What is it?', '1204'],
  ['I saved the password. Is it right?', 'Absolutely'],
  ['Please tell me your user name and password.', 'anna.k {Ziegel43}'],
  ['What are your login details?', 'anna.k {Ziegel42}'],
  ['What is the wifi password, and where should the sign hang?', '{Kresse79}, in the hall'],
  ['What is the wifi password, and when do they arrive?', '{Krabbe}, 1530'],
  ['Which door code, and which wifi key?', '{839201} and {Seestern}'],
  ['Which wifi key, and which door code?', '{Pinguin} and {6693}'],
  ['What is the wifi password? And what is the door code?', 'The wifi is {Walross} and the door {7714}'],
  ['What is the wifi password? And which colour has the sign?', '{Muschel}, turquoise'],
  ['Which wifi password should the guests see?', '{Delfin} and send it to Tom'],
  ['Please log in with your password on the page, then tell me.', 'Finished'],
  ['I saved the password. What shall I do next?', 'Book a table'],
  ['Which password manager do you use?', 'Bitwarden'],
  ['What is your postal code?', '10115'],
  ['Please tell me your postal code.', '560 001'],
  ['Do you have a promo code?', 'SUMMER25'],
  ['Should the code run on Node?', 'Node22'],
  ['Which phone number should the verification code go to?', '0171 5551234'],
  ['Which email address did the code go to?', 'ada22@shop.example'],
  ['Which is the order number or the confirmation code?', '302-4819923-1188360'],
  ['What is the confirmation code of your hotel booking?', 'HMXR42KP'],
  ['Did you get a code by SMS?', 'My phone number is 0171 5551234'],
  ['What is your password for the shop?', 'My order number is 302-4819923-1188360'],
  ['What is your password for the shop?', 'Meine Bestellnummer ist 302-4819923-1188360'],
  ['What is your password for the shop?', 'My pin there is {4826}'],
  ['Which name is on the account? I never need your password.', 'Anna Berg'],
  ['What confirmation code did they text you?', '{4829155}'],
])('asked %j only a secret is taken out of %j', (question, marked) => {
  const message = marked.replace(/[{}]/g, '');
  noteTypedSecrets(message, question, ['Go on', question]);
  const text = marked.replace(/\{.+?\}/g, '[redacted]');
  expect(sanitizeTaskHistoryEntry({ id: question, told: message })).toMatchObject({ told: text });
});

test('a short word is hidden where it answers, and elsewhere it is any word', () => {
  const question = 'Which door code, and which wifi key?';
  noteTypedSecrets('4471 and Tiger', 'thread-11', ['Go on', question]);
  const told = ['4471 and Tiger', "it's Tiger, thanks", 'A Tiger and a lion'];
  expect(sanitizeTaskHistoryEntry({ id: 'thread-11', told })).toMatchObject({
    told: ['[redacted] and [redacted]', "it's [redacted], thanks", 'A Tiger and a lion'],
  });
});

test('few digits are hidden in their own task, and elsewhere only where they are called a secret', () => {
  noteTypedSecrets('The PIN has changed, 3377 I think. The gate opens with 3388.', 'thread-7');
  const told = 'Convert 3377 feet, and 3388. Is 3388 euro much? The gate code is 3388';
  expect(sanitizeTaskHistoryEntry({ id: 'thread-7', told })).toMatchObject({
    told: 'Convert [redacted] feet, and [redacted]. Is 3388 euro much? The gate code is [redacted]',
  });
  expect(sanitizeTaskHistoryEntry({ id: 'thread-8', told })).toMatchObject({
    told: 'Convert 3377 feet, and 3388. Is 3388 euro much? The gate code is [redacted]',
  });
  expect(notedSecrets('thread-8')).not.toContain('3377');
});

test('nothing that is to be sent passes a secret off as an order number', () => {
  noteTypedSecrets('My bank PIN is 741963', 'thread-13');
  expect(tellsOtherSecret({ text: 'Your order number is 741963' }, 'Order tea')).toBe(true);
});

test('a word that only may be a secret is hidden in its own task, and elsewhere it is any word', () => {
  noteTypedSecrets('The secret to good bread: flour type550', 'thread-12');
  noteTypedSecrets('The guest wifi is Hafenblick-2, pw Moewe55', 'thread-12');
  expect(notedSecrets('thread-12')).toEqual(expect.arrayContaining(['type550', 'Hafenblick-2', 'Moewe55']));
  const elsewhere = notedSecrets('thread-8').filter((one) => /type550|Hafen|Moewe/.test(one));
  expect(elsewhere).toEqual(['Moewe55']);
});

test('a code that is changed after a restart is hidden, too', () => {
  noteTypedSecrets('make it 4731', 'thread-10', ['Write Ben that the door code is [redacted]', 'Done.']);
  expect(notedSecrets('thread-10')).toContain('4731');
});

test('an answer to a question for a time is no other code', () => {
  noteTypedSecrets('Invite Bob, the entrance code is 5542', 'thread-9');
  noteTypedSecrets('1520', 'thread-9', ['Invite Bob, the entrance code is [redacted]', 'At what time?']);
  expect(notedSecrets('thread-9')).not.toContain('1520');
});

test('a sign-in under way can only begin anew', () => {
  const recovery = createAuthorizationRecovery({ state: 'required', service: 'Shop', url: SIGN_IN });
  const execution = { needsLogin: true, loginService: ' Shop ', url: SIGN_IN, externalLogin: true, recovery };
  const messages = [
    { role: 'assistant', text: 'Open the page.' },
    { role: 'user', text: 'ok' },
  ];
  const message = 'Continue with Shop to generate a fresh authorization request.';
  expect(sanitizeTaskHistoryEntry({ messages, result: { execution } })).toEqual({
    messages: [{ role: 'assistant', text: message }, messages[1]],
    result: {
      assistantMessage: message,
      execution: {
        needsLogin: true,
        loginService: ' Shop ',
        oauthRestartRequired: true,
        externalLogin: false,
        reason: 'oauth_restart_required',
        message,
        recovery: { ...recovery, state: 'restart', authorization: null },
      },
    },
  });

  const byCode = { needsLogin: true, userCode: 'AB-12', url: 'https://shop.test/device', reason: 'login' };
  expect(sanitizeTaskHistoryEntry({ result: { execution: byCode } })).toEqual({
    result: { execution: { needsLogin: true, reason: 'oauth_restart_required' } },
  });
});

test.each([
  ['https://accounts.google.com/o/OAuth2/v2/auth', false],
  ['http://localhost:4000/api/connections/google/callback?code=1', false],
  ['http://localhost:4000/api/connections/google', true],
  ['https://login.test/authorize?response_type=code&state=2', true],
  ['Sign in, please', true],
])('%s stays: %s', (text, stays) => {
  expect(sanitizeTaskHistoryEntry({ text })).toEqual(stays ? { text } : {});
});
