import { expect, test } from 'vitest';

import { MAX_CSV_COLUMNS, MAX_CSV_FIELD_CHARACTERS, parsePasswordCsv } from './csv-file.ts';

const ADA = { origin: 'https://a.test/login', username: 'ada', password: 'p' };

test.each([
  ['Chrome and Edge', 'name,url,username,password,note\r\na.test,https://a.test/login,ada,p,\r\n'],
  ['Safari', 'Title,URL,Username,Password,Notes,OTPAuth\na.test (ada),https://a.test/login,ada,p,,\n'],
  [
    'Firefox',
    '"url","username","password","httpRealm","formActionOrigin","guid"\n"https://a.test/login","ada","p",,"https://a.test","{1}"',
  ],
  ['old Macs, with a mark and blank lines', '\uFEFFpassword,username,url\r\r,,\rp,ada,https://a.test/login'],
])('reads what %s exports', (_, text) => {
  expect(parsePasswordCsv(text)).toEqual([ADA]);
});

test('a password may hold quotes, commas and line breaks', () => {
  const [login] = parsePasswordCsv('url,username,password\nhttps://a.test,"","a,""\r\nb"');
  expect(login).toEqual({ origin: 'https://a.test', username: '', password: 'a,"\r\nb' });
});

test.each([
  ['nothing', '', 'Invalid CSV header'],
  ['a column twice', 'url,URL,username,password', 'Invalid CSV header'],
  ['a column with a space', ' url,username,password', 'Invalid CSV header'],
  ['a short row', 'url,username,password\na,b,c\na,b', 'Invalid CSV row'],
  ['a space after a quoted cell', 'url,username,password\n"a" ,b,c', 'Malformed CSV'],
  ['a quote inside a cell', 'url,username,password\na"a,b,c', 'Malformed CSV'],
  ['an open quote', 'url,username,password\na,b,"c', 'Malformed CSV'],
  ['too many accounts', `url,username,password${'\na,b,c'.repeat(5_001)}`, 'CSV limit'],
  ['too many columns', ','.repeat(MAX_CSV_COLUMNS), 'CSV columns limit'],
  ['too long a cell', 'x'.repeat(MAX_CSV_FIELD_CHARACTERS + 1), 'CSV field limit'],
])('refuses a file with %s', (_, text, message) => {
  expect(() => parsePasswordCsv(text)).toThrow(message);
});
