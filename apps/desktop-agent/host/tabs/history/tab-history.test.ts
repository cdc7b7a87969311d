import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import type { ProfileFolder } from '../../profile/local-profile.ts';
import type { Tab } from '../tab.ts';
import { createTabHistory } from './tab-history.ts';

test('a tab that gets its page back makes no new visit, and the next page is one', async () => {
  const history = createTabHistory(() => {});
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const [article, next] = ['https://news.test/article', 'https://news.test/next'];
  const view = { state: { title: '' } };
  const tab = { view, userVisible: true, returningTo: article } as unknown as Tab;
  for (const url of [article, next]) history.listener.visited?.(tab, { url });
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ url }) => url)).toEqual([next]);
});

test('an address that led elsewhere is found by the title of where it led', async () => {
  const history = createTabHistory(() => {});
  history.profileMember.enter?.({ data: await mkdtemp(join(tmpdir(), 'history-')) } as ProfileFolder);
  const view = { state: { title: 'Bread' } };
  const tab = { view, userVisible: true, currentUrl: 'https://shop.test/bread' } as unknown as Tab;
  history.listener.requestLoaded?.(tab, { url: 'https://shop.test/1', title: 'Browser' });
  await history.store?.flush();
  expect((await history.store?.list())?.map(({ title }) => title)).toEqual(['Bread']);
});
