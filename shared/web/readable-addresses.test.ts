import { domainToASCII } from 'node:url';
import { expect, test } from 'vitest';

import { hasEveryWord } from '../text/every-word.ts';
import { readableAddresses } from './readable-addresses.ts';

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
