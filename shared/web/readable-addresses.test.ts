import { domainToASCII } from 'node:url';
import { expect, test } from 'vitest';

import { hasEveryWord } from '../text/every-word.ts';
import { readableAddresses, writtenAddress } from './readable-addresses.ts';

test.each([
  'münchen.de',
  'www.bücher-für-alle.example',
  'пример.рф',
  '東京.jp',
  'مثال.إختبار',
  'a.ünäöß.b.例え.test',
  '😀.example',
])('%s is read as it was written', (host) => {
  expect(readableAddresses(`https://${domainToASCII(host)}/`)).toBe(`https://${host}/`);
});

test('what only looks encoded stays', () => {
  const text = '100%25 %FF xn--- xn--99999999 a-xn--mnchen-3ya';
  expect(readableAddresses(text)).toBe(text);
});

test('a page is found by the words of its address in any writing', () => {
  const address = 'https://xn--mnchen-3ya.de/stra%C3%9Fe/%E6%9D%B1%E4%BA%AC';
  for (const search of ['münch', 'munchen', 'strasse 東京', 'xn--mnchen', '%e6%9d'])
    expect(hasEveryWord(address, search), search).toBe(true);
  expect(hasEveryWord(address, 'berlin')).toBe(false);
});

test.each([
  ['file:///home/J%C3%B6rg%20M/100%25.html', 'file:///home/Jörg%20M/100%25.html'],
  ['https://xn--mnchen-3ya.de/%E6%9D%B1?q=%F6', 'https://xn--mnchen-3ya.de/東?q=%F6'],
  ['https://a.example/%C3%B6%E2%80%AE%C2%A0', 'https://a.example/ö%E2%80%AE%C2%A0'],
])('%s is shown as %s, which leads there, too', (url, written) => {
  expect(writtenAddress(url)).toBe(written);
  expect(new URL(written).href).toBe(url);
});
