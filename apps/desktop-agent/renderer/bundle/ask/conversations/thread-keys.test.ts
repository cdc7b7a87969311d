import { expect, test } from 'vitest';
import { chatsOfPage, latestChatOfPage, threadKeyForUrl } from './thread-keys.ts';

const DOCS = 'https://docs.google.com';
const DRIVE = 'https://drive.google.com';

test.each([
  ['https://WWW.Shop.example:443/a?b#c', 'https://shop.example'],
  ['http://shop.example:8080/', 'http://shop.example:8080'],
  ['https://me:secret@shop.example/', ''],
  ['orvanta://home', ''],
  ['file:///notes.txt', ''],
  ['file:///Report.PDF#page=3', 'file:///Report.PDF'],
  [`${DOCS}/document/u/1/d/abc/edit?tab=2`, `${DOCS}/document/d/abc`],
  [`${DOCS}/spreadsheets/d/abc`, `${DOCS}/spreadsheets/d/abc`],
  [`${DOCS}//`, `${DOCS}/`],
  [`${DRIVE}/drive/u/0/folders/f1/`, `${DRIVE}/folders/f1`],
  [`${DRIVE}/file/d/f2/view`, `${DRIVE}/file/f2`],
  [`${DRIVE}/open?id=a/b`, `${DRIVE}/file/a%2Fb`],
  [`${DRIVE}/open`, `${DRIVE}/open`],
])('the chat key of %s is "%s"', (url, key) => expect(threadKeyForUrl(url)).toBe(key));

const chat = (id: string, url: string, updatedAt: string) => ({
  id,
  updatedAt,
  browserSiteKey: new URL(url).origin,
  browserContext: { kind: 'page_chat', url } as const,
});

test('a document has only its own chats; a site also lists those that know only their domain', () => {
  const documents = [
    chat('other', `${DOCS}/document/d/b`, '3'),
    chat('own', `${DOCS}/document/d/a/edit`, '1'),
  ];
  expect(chatsOfPage(documents, `${DOCS}/document/d/a`)).toEqual([documents[1]]);
  expect(latestChatOfPage(documents, `${DOCS}/document/d/a`)?.id).toBe('own');

  const old = { id: 'old', updatedAt: '9', browserDomain: 'a.example' };
  const site = [old, chat('first', 'https://a.example/1', '1'), chat('second', 'https://a.example/2', '2')];
  expect(chatsOfPage(site, 'https://a.example/')).toEqual(site);
  expect(latestChatOfPage(site, 'https://a.example/')?.id).toBe('second');
});

test('a tab does not begin with a task that works on its site, perhaps in another window', () => {
  const task = {
    ...chat('order', 'https://a.example/order', '2'),
    browserContext: { kind: 'task', url: 'https://a.example/order' } as const,
  };
  expect(latestChatOfPage([task], 'https://a.example/')).toBe(undefined);
  expect(latestChatOfPage([task, chat('own', 'https://a.example/', '1')], 'https://a.example/')?.id).toBe(
    'own',
  );
});
