import { afterEach, expect, test, vi } from 'vitest';

import {
  type GeneralSpace,
  generalRemovalPlan,
  generalVisibilityChange,
  libraryCleanupAfterSpaceRemoval,
  type SavedApp,
  type SpaceResource,
  savedAppSpaceRemovalPlan,
  slackWorkspaceLabelFromPage,
  type UserSpace,
} from '#shared/home/contract.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import { registerFeature } from '../../core/registry.ts';
import { spaceList } from '../sidebar/space-list.ts';
import { savedAppIconUrls } from '../site-icon.tsx';
import { filing, loadFolders, toggleFolder } from './folders.ts';
import { library, loadSavedApps, persistSavedAppPageUrls, renderSavedApps } from './library.ts';
import { findOpenSavedAppPage, railItems } from './rail-items.ts';
import { removeSavedAppRow } from './removal.ts';
import { dropPosition, type Row } from './rows.ts';

const inbox = (slot: number, view = '') => `https://mail.google.com/mail/u/${slot}/${view}`;
const account = (id: string, slot: number, label: string) => ({
  id,
  accountKey: `slot:${slot}`,
  label,
  url: inbox(slot),
});
const gmail = {
  id: 'gmail-app',
  title: 'Gmail',
  url: inbox(0),
  serviceKey: 'gmail',
  supportsAccounts: true,
  accounts: [account('own', 0, 'ada@gmail.com'), account('job', 1, 'ada@acme.example')],
} as unknown as SavedApp;
const wiki = {
  id: 'wiki',
  title: 'Wiki',
  url: 'https://wiki.example/',
  serviceKey: 'domain:wiki.example',
  accounts: [],
} as unknown as SavedApp;

const entry = (refId: string): SpaceResource => {
  const kind = refId.startsWith('https:')
    ? 'web'
    : ['own', 'job'].includes(refId)
      ? 'saved_account'
      : 'saved_app';
  return { id: `of-${refId}`, kind, refId, label: '' };
};
const work = (...hidden: string[]) =>
  ({ id: '__general__', name: 'Work', hidden: hidden.map(entry) }) as unknown as GeneralSpace;
const clients = (...held: string[]) =>
  ({ id: 'clients', name: 'Clients', resources: held.map(entry) }) as unknown as UserSpace;
const tab = (url: string, more: Partial<PageListEntry> = {}) =>
  ({
    id: url,
    url,
    title: '',
    launchContextSpaceId: null,
    savedAppLaunch: true,
    lastActivatedAt: 0,
    ...more,
  }) as PageListEntry;
const sources = { apps: [gmail, wiki], pages: [], currentUrl: '' };

const toast = registerFeature('toast', { show: vi.fn(), dismiss() {}, showLater() {} });
registerFeature('orvanDialog', {
  open: ({ onConfirm }: { onConfirm(answer: object): void }) => onConfirm({}),
  close() {},
} as never);

/** A runtime that answers as the test says; gives what it was asked. */
function runtime(answer: (call: string) => unknown): string[] {
  const calls: string[] = [];
  const json = async (path: string, { method = 'GET' } = {}) =>
    answer(calls[calls.push(`${method} ${path}`) - 1]!);
  vi.stubGlobal('OrvanApi', { json });
  return calls;
}
const refused = () => Promise.reject(new Error('Refused.'));
afterEach(() => void vi.unstubAllGlobals());

test.each([
  [work(), ['gmail-app ada@gmail.com', 'job ada@acme.example AC', 'wiki Wiki']],
  [work('own', 'wiki'), ['job ada@acme.example AC']],
  [
    clients('own', 'https://www.page.example/a'),
    ['gmail-app ada@gmail.com', 'space-web:of-https://www.page.example/a page.example'],
  ],
  [clients('domain:wiki.example'), ['wiki Wiki']],
])('the rows of Space %#', (space, rows) => {
  expect(
    railItems(sources, space).map(({ id, title, accountBadge = '' }) =>
      `${id} ${title} ${accountBadge}`.trim(),
    ),
  ).toEqual(rows);
});

test('an account takes its own tab of this Space, the one used last', () => {
  const pages = [
    tab(inbox(0), { lastActivatedAt: 9 }),
    tab(inbox(1, '#old'), { lastActivatedAt: 1 }),
    tab(inbox(1, '#minimized'), { lastActivatedAt: 2, savedAppLaunch: false, minimized: true }),
    tab(inbox(1, '#elsewhere'), { lastActivatedAt: 9, launchContextSpaceId: 'clients' }),
    tab(inbox(1, '#private'), { lastActivatedAt: 9, incognito: true }),
  ];
  expect(findOpenSavedAppPage(pages, work(), gmail, 'job')?.url).toBe(inbox(1, '#minimized'));
  expect(slackWorkspaceLabelFromPage('general | Acme Slack | Slack', 'https://app.slack.com/client/T1')).toBe(
    'Acme',
  );
});

test('a removal deletes only what no other Space shows', () => {
  expect(generalRemovalPlan(wiki, [work(), clients('wiki')])).toMatchObject({
    hideApp: true,
    deleteApp: false,
  });
  expect(generalRemovalPlan(gmail, [work(), clients()])).toMatchObject({
    deleteApp: true,
    deleteAccountIds: [],
  });
  expect(generalRemovalPlan(gmail, [work(), clients('job')])).toEqual({
    deleteApp: false,
    hideApp: false,
    hideAccountIds: ['job'],
    deleteAccountIds: ['own'],
  });
  expect(libraryCleanupAfterSpaceRemoval(gmail, [entry('gmail-app')], [work('job'), clients()])).toEqual({
    deleteApp: false,
    deleteAccountIds: ['job'],
  });
  const [own, job] = gmail.accounts;
  expect(savedAppSpaceRemovalPlan(clients('gmail-app'), gmail, job)).toEqual({
    removeResourceIds: ['of-gmail-app'],
    keepAccounts: [own],
  });
  expect(generalVisibilityChange(work('gmail-app'), gmail, [job!])).toEqual({
    showEntryIds: ['of-gmail-app'],
    hideAccounts: [{ kind: 'saved_account', refId: 'own' }],
  });
});

test('an app that left its last Space and cannot be deleted comes back in Work', async () => {
  let space = clients('wiki');
  const [item] = railItems(sources, space);
  const calls = runtime((call) => {
    if (call.includes('/resources/')) space = clients();
    if (call === 'DELETE /api/saved-apps/wiki') return refused();
    return { generalSpace: work('wiki'), spaces: [space], apps: [wiki] };
  });
  await spaceList.load();
  await removeSavedAppRow(item!, space);
  expect(calls).toContain('DELETE /api/spaces/__general__/hidden/of-wiki');
  expect(toast.show).toHaveBeenLastCalledWith(expect.stringContaining('It is available in Work'));
});

test('a list that cannot be loaded stays, and tabs tell each label and visit once, or again after a failure', async () => {
  renderSavedApps([gmail, wiki]);
  const calls = runtime((call) => (call.includes('gmail-app') ? { app: gmail } : refused()));
  await loadSavedApps();
  expect(library.snapshot().apps).toHaveLength(2);

  const pages = [
    tab(inbox(1), { title: 'Inbox - Ada@New.example - Gmail', savedAppLaunch: false }),
    tab(inbox(0), { title: 'Inbox - secret@else.example', incognito: true }),
    tab('https://wiki.example/page'),
  ];
  await Promise.all([persistSavedAppPageUrls(pages), persistSavedAppPageUrls(pages)]);
  await persistSavedAppPageUrls(pages);
  const visit = 'PUT /api/saved-apps/wiki/last-visited-url';
  expect(calls.slice(1)).toEqual(['PUT /api/saved-apps/gmail-app/accounts/job/label', visit, visit]);
});

test('a folder shows the last click while its writes are on their way, and what is stored when they fail', async () => {
  const writes: PromiseWithResolvers<object>[] = [];
  const stored = { folders: [{ id: 'docs', collapsed: false }], assignments: {}, orders: {} };
  runtime((call) =>
    call.startsWith('GET') ? stored : writes[writes.push(Promise.withResolvers()) - 1]?.promise,
  );
  const folder = () => filing.snapshot().folders[0]!;
  await loadFolders();
  const clicks = [1, 2, 3].map(() => toggleFolder(folder()));
  for (const [index, click] of clicks.entries()) {
    await expect.poll(() => writes.length).toBe(index + 1);
    expect(folder().collapsed).toBe(true);
    if (index < 2) writes[index]?.resolve({});
    else writes[index]?.reject(new Error('The disk is full.'));
    await click;
  }
  expect(folder().collapsed).toBe(false);
  expect(toast.show).toHaveBeenLastCalledWith('The disk is full.');
});

test.each([
  ['app a', 'folder f', 0.5, 'inside'],
  ['app a f', 'folder f', 0.5, null],
  ['app a f', 'folder f', 0.2, 'before'],
  ['app a f', 'app b f', 0.6, 'after'],
  ['app a', 'app b f', 0.6, 'refused'],
  ['folder g', 'app b f', 0.5, 'refused'],
  ['folder g', 'folder f', 0.5, 'after'],
])('dragging %s to %s at %d', (source, target, fraction, position) => {
  const row = (text: string) => {
    const [kind, id, folderId = null] = text.split(' ');
    return { kind, id, folderId } as Row;
  };
  expect(dropPosition(row(source), row(target), fraction)).toBe(position);
});

test('the icon service learns only the origin of a public site', () => {
  const asked = (url: string) =>
    URL.parse(savedAppIconUrls({ url }).fallbackIconUrl)?.searchParams.get('domain_url');
  expect(asked('https://docs.python.org/3/?token=secret')).toBe('https://docs.python.org');
  for (const url of [
    'http://192.168.0.7/',
    'http://wiki.internal/',
    'http://fritz.box/',
    'http://localhost/',
  ])
    expect(asked(url)).toBeUndefined();
});
