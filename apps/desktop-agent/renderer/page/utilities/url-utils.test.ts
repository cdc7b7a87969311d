import { describe, expect, test } from 'vitest';
import {
  browserDisplayDomain,
  directBrowserUrl,
  guessesScheme,
  normalizeBrowserUrl,
  normalizedHttpsPageUrl,
  normalizedHttpUrl,
  typedBrowserUrl,
  typedSignIn,
} from './url-utils.ts';

describe('text that is an address', () => {
  test.each([
    ['example.com/@channel', 'https://example.com/@channel'],
    ['localhost:3000/app', 'http://localhost:3000/app'],
    ['shop.localhost:3000', 'http://shop.localhost:3000'],
    ['192.168.1.7:8080', 'http://192.168.1.7:8080'],
    ['nas:5000/photos', 'http://nas:5000/photos'],
    ['router/', 'http://router/'],
    ['src/app/main.ts', ''],
    ['and/or', ''],
    ['admin@nas:5000', 'http://nas:5000'],
    ['admin@192.168.1.7/photos', 'http://192.168.1.7/photos'],
    ['lunch@12:30', ''],
    ['nas.local:5000', 'http://nas.local:5000'],
    ['printer.home.arpa', 'http://printer.home.arpa'],
    ['local.example', 'https://local.example'],
    ['[::1]:3000', 'http://[::1]:3000'],
    ['http:/nas:5000/photos', 'http://nas:5000/photos'],
    ['https//example.com', 'https://example.com'],
    ['http/2', ''],
    ['https:nas/photos', 'https://nas/photos'],
    ['http:\\\\nas:5000\\photos', 'http://nas:5000\\photos'],
    ['127.0.0.1:3000\\a', 'http://127.0.0.1:3000\\a'],
    ['my_nas:5000/photos', 'http://my_nas:5000/photos'],
    ['my_app.site.example/a?b=c', 'https://my_app.site.example/a?b=c'],
    ['my_list.append', ''],
    ['localhost.:3000', 'http://localhost.:3000'],
    ['192.168.1.7.', 'http://192.168.1.7.'],
    ['127.1:3000', 'http://127.1:3000'],
    ['example.com:', 'https://example.com:'],
    ['fd12:3456::7', 'http://[fd12:3456::7]'],
    ['::1', 'http://[::1]'],
    ['10:30:15', ''],
    ['00:1a:2b:3c:4d:5e', ''],
    ['std::abs', ''],
    ['１９２．１６８．１．７', 'http://192.168.1.7'],
    ['nas。local', 'http://nas.local'],
    ['これは。あれは', ''],
    ['\u200bhttp://nas/photos\u200b', 'http://nas/photos'],
    ['<http://nas/photos>', 'http://nas/photos'],
    ['münchen.de', 'https://münchen.de'],
    ['пример.рф/а', 'https://пример.рф/а'],
    ['example.com.', 'https://example.com.'],
    ['km/h', ''],
    ['3:10', ''],
    ['e.g.', ''],
    ['  HTTPS://Example.com/A ', 'HTTPS://Example.com/A'],
    ['file:///home/me/Report.PDF', 'file:///home/me/Report.PDF'],
    ['file:///home/me/My Notes/a b.html', 'file:///home/me/My%20Notes/a%20b.html'],
    ['/home/me/100% sure?.html', 'file:///home/me/100%25%20sure%3F.html'],
    ['C:\\Users\\me\\a.pdf', 'file:///C:/Users/me/a.pdf'],
    ['file:///home/me/notes.txt', ''],
    ['file://server/report.pdf', ''],
    ['file:///home/%E0%A4%A.pdf', ''],
    ['orvanta://preferences?section=account', 'orvanta://preferences?section=account'],
    ['orvanta://home:80', ''],
    ['orvanta://', ''],
    ['me@example.com', ''],
    ['mailto:me@example.com', ''],
    ['word', ''],
    ['todo:write to ann@example.com', ''],
    ['https://example.com/a b', ''],
    ['about:blank', ''],
    ['', ''],
  ])('%j opens %j', (text, url) => expect(directBrowserUrl(text)).toBe(url));
});

test.each([
  [
    'https://example.com/Shared Documents/Plan 2026.html',
    'https://example.com/Shared%20Documents/Plan%202026.html',
  ],
  ['nas/photos/a.jpg', 'http://nas/photos/a.jpg'],
  ['he/she/they', ''],
  ['localhost:3000/note?q=a b', 'http://localhost:3000/note?q=a%20b'],
  ['nas:5000/my photos', 'http://nas:5000/my%20photos'],
  ['www.example.com/a b', 'https://www.example.com/a%20b'],
  ['http:/nas/my photos', 'http://nas/my%20photos'],
  ['ann:secret@nas:5000/my photos', 'http://nas:5000/my%20photos'],
  ['https://example.com is down', ''],
  ['localhost:3000 refused to connect', ''],
  ['nas.local/my photos', 'http://nas.local/my%20photos'],
  ['admin:secret@nas/my photos', 'http://nas/my%20photos'],
  ['intranet.corp/wiki page', 'https://intranet.corp/wiki%20page'],
  ['me:secret@wiki.example.com/Main Page', 'https://wiki.example.com/Main%20Page'],
  ['10.0.0.0/8 private range', ''],
  ['B.Sc/M.Sc difference', ''],
  ['example.com / example.org which is older', ''],
  ['what is node.js / deno good for', ''],
  ['site:example.com ann@example.org', ''],
  ['node.js/express tutorial', ''],
  ['what is node.js', ''],
])('in the address box %j opens %j', (text, url) => expect(typedBrowserUrl(text)).toBe(url));

test.each([
  ['https://ann:secret@example.com/x', 'https://example.com/x'],
  ['https://ann@example.com/x', 'https://example.com/x'],
  ['ann:secret@example.com', 'https://example.com'],
  ['https://ann:s@cret@intranet/', 'https://intranet/'],
  ['admin:secret@nas:5000', 'http://nas:5000'],
  ['admin:secret@nas/photos', 'http://nas/photos'],
  ['ftp://ann:se/cret@nas/photos', 'ftp://nas/photos'],
  ['https://me:pa/ss@example.com/', 'https://example.com/'],
  ['https://me:pa?s s@example.com/', 'https://example.com/'],
  ['https://site.example:8080/@me', 'https://site.example:8080/@me'],
])('%j opens without its credentials', (text, url) => expect(normalizeBrowserUrl(text)).toBe(url));

test.each([
  ['https://ann:s%40cret@example.com/x', ['https://example.com', 'ann', 's@cret']],
  ['admin:50%@nas:5000/photos', ['http://nas:5000', 'admin', '50%']],
  ['https://site.example:8080/@me', null],
  ['ask ann:secret@example.com', null],
])('the credentials of %j are for its site alone', (text, expected) => {
  const login = typedSignIn(text);
  expect(login && [login.origin, login.username, login.password]).toEqual(expected);
});

test.each([
  'file:///home/me/My taxes.txt',
  '~/taxes.txt',
  '/home/me/taxes.txt',
  'C:/Users/me/taxes.txt',
  'file://server/taxes.pdf',
])('nobody is asked in a search about %j', (text) => expect(normalizeBrowserUrl(text)).toMatch(/^file:/));

test.each([
  'ftp://nas/my photos',
  'view-source:http://nas/photos',
  '\\\\nas\\photos\\My taxes.pdf',
  '//nas/photos/My taxes.pdf',
  './My taxes.pdf',
  '..\\taxes.pdf',
  '$HOME/taxes.pdf',
  '~ann/taxes.pdf',
  '%USERPROFILE%\\taxes.pdf',
])('%j is no web page, and no search either', (text) => expect(normalizeBrowserUrl(text)).toBe(text));

test('a search never carries a password or a local address typed into the address box', () => {
  const search = normalizeBrowserUrl('open https://ann:secret@example.com and look');
  expect(search).toBe(
    `https://www.google.com/search?q=${encodeURIComponent('open https://example.com and look')}`,
  );
  expect(normalizeBrowserUrl('curl -u ann:secret https://nas.lan')).not.toContain('secret');
  expect(normalizeBrowserUrl('see http://nas.lan/taxes and https://example.com/a')).toBe(
    `https://www.google.com/search?q=${encodeURIComponent('see and https://example.com/a')}`,
  );
  expect(normalizeBrowserUrl('lunch 12:30@noon')).toContain(encodeURIComponent('12:30@noon'));
});

test.each([
  ['dishwasher code 4015', 'dishwasher code 4015'],
  ['iphone code 4013', 'iphone code 4013'],
  ['my iphone code 4013', 'my iphone code'],
  ['golf fault code P0420', 'golf fault code P0420'],
  ['ps4 code CE-34878-0', 'ps4 code CE-34878-0'],
  ['ski pass 5400 yen or 6100', 'ski pass 5400 yen or 6100'],
  ['wifi password kettle24 too weak', 'wifi password too weak'],
  ['open the gate with code 4711', 'open the gate with code'],
  ['bank pin 4711 blocked', 'bank pin blocked'],
  [
    'tell the plumber to come at nine and to turn the alarm off with 2290 first',
    'tell the plumber to come at nine and to turn the alarm off with first',
  ],
])('of %j the web is searched for %j', (typed, searched) => {
  expect(new URL(normalizeBrowserUrl(typed)).searchParams.get('q')).toBe(searched);
});

test('anything else is searched for, and nothing at all is the blank page', () => {
  expect(normalizeBrowserUrl('$5/month')).toContain('/search?q=');
  expect(normalizeBrowserUrl('two words')).toBe('https://www.google.com/search?q=two%20words');
  expect(normalizeBrowserUrl('me@example.com')).toContain('/search?q=me%40example.com');
  expect(normalizeBrowserUrl('what is http://?')).toContain(encodeURIComponent('what is http://?'));
  expect(normalizeBrowserUrl('https://ann:secret@')).toMatch(/\/search\?q=https%3A%2F%2F$/);
  expect(normalizeBrowserUrl(' ')).toBe('about:blank');
});

test.each([
  ['https://www.example.com/x', 'example.com'],
  ['about:blank', 'Enter a website'],
  [undefined, 'Enter a website'],
  ['file:///home/me/My%20notes.txt', 'My notes.txt'],
  ['no address', 'Browser'],
  ['data:text/html,x', 'Browser'],
])('%j is shown as %j', (url, shown) => expect(browserDisplayDomain(url)).toBe(shown));

test('a page address needs a real host and a secure scheme', () => {
  expect(normalizedHttpsPageUrl('example.com')).toBe('https://example.com/');
  expect(normalizedHttpsPageUrl('https://[::1]/')).toBe('https://[::1]/');
  expect(normalizedHttpsPageUrl('localhost')).toBe('https://localhost/');
  for (const refused of ['word', 'http://example.com', '', 'mailto:a@b.c']) {
    expect(normalizedHttpsPageUrl(refused)).toBe('');
  }
  expect(normalizedHttpUrl(' http://EXAMPLE.com ')).toBe('http://example.com/');
  expect(normalizedHttpUrl('ftp://example.com')).toBe('');
});

test('only what was typed without a scheme may be a site without a secure page', () =>
  expect(['a.example/b', 'https//a.example', 'https://a.example', 'nas:5000'].map(guessesScheme)).toEqual([
    true,
    false,
    false,
    false,
  ]));
