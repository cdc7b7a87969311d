import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { parseChromiumSession, readChromiumOpenTabs } from './open-tabs.ts';
import { navigation, type SessionCommand, sessionFile } from './testing/session-file.ts';
import { writeChromiumProfile } from './testing/write-chromium-profile.ts';

const [WINDOW, OTHER_WINDOW] = [1, 2];
const page = (name: string) => `https://${name}.example/`;
/** A tab with pages a, b, c and d behind each other. */
const pages = (tab: number) =>
  ['a', 'b', 'c', 'd'].map((name, index) => navigation(tab, index, page(name), name));
const shown = (commands: readonly SessionCommand[]) =>
  parseChromiumSession(sessionFile(commands)).map(({ title }) => title);

test.each<[string, SessionCommand[], string[]]>([
  ['the selected page', [[7, 10, 2]], ['c']],
  ['the last page, when what it selected is gone', [[7, 10, 9]], ['d']],
  [
    'a page that moved up with what was before it',
    [
      [7, 10, 3],
      [11, 10, 2],
    ],
    ['d'],
  ],
  [
    'its neighbour, when the selected one was taken out',
    [
      [7, 10, 1],
      [24, 10, 1, 2],
    ],
    ['a'],
  ],
  [
    'what is left in front',
    [
      [7, 10, 3],
      [5, 10, 1],
    ],
    ['a'],
  ],
  ['nothing once it is closed', [[16, 10]], []],
  ['nothing in a closed window', [[17, WINDOW]], []],
  ['nothing in an application’s window', [[9, WINDOW, 1]], []],
])('a tab shows %s', (_, commands, expected) => {
  expect(shown([[0, WINDOW, 10], ...pages(10), ...commands])).toEqual(expected);
});

test('tabs come in the order of windows and places, each address once and without logins', () => {
  const tab = (id: number, window: number, place: number, url: string): SessionCommand[] => [
    [0, window, id],
    [2, id, place],
    navigation(id, 0, url),
  ];
  const commands = [
    ...tab(1, OTHER_WINDOW, 0, page('last')),
    ...tab(2, WINDOW, 1, page('second')),
    ...tab(3, WINDOW, 0, page('first')),
    ...tab(4, OTHER_WINDOW, 1, page('first')),
    ...tab(5, WINDOW, 2, 'https://ada:secret@mail.example/'),
    ...tab(6, WINDOW, 3, 'file:///etc/passwd'),
  ];
  expect(shown(commands)).toEqual(['first.example', 'second.example', 'last.example']);
});

const whole = sessionFile([[0, WINDOW, 10], ...pages(10)]);
test.each([
  ['is cut short', whole.subarray(0, -1)],
  ['is encrypted', sessionFile([[255]], 5)],
  ['was not finished', sessionFile([[0, WINDOW, 10]], 3)],
  ['is no session', Buffer.from('This is a text.')],
  ['lacks numbers', sessionFile([[0, WINDOW]])],
  ['names a text longer than itself', sessionFile([[6, 16, 10, 0, 1_000_000, 0]])],
  ['takes out less than nothing', sessionFile([[11, 10, -1]])],
])('a file that %s is refused', (_, bytes) => {
  expect(() => parseChromiumSession(bytes)).toThrow('Unsupported or incomplete browser session.');
});

test('the session with the highest number counts, and never the closed tabs', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'session-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true }));
  const write = (name: string, title: string) =>
    writeFile(join(profile, name), sessionFile([[0, WINDOW, 10], navigation(10, 0, page(title), title)]));
  const titles = async () => (await readChromiumOpenTabs(profile)).map(({ title }) => title);

  await expect(titles()).rejects.toThrow('ENOENT');
  await write('Current Session', 'old');
  expect(await titles()).toEqual(['old']);
  await mkdir(join(profile, 'Sessions'));
  for (const name of ['Session_9', 'Session_10', 'Tabs_11']) await write(join('Sessions', name), name);
  expect(await titles()).toEqual(['Session_10']);
});

test('a tab whose title is not in the session yet has that of its visit', async () => {
  const root = await mkdtemp(join(tmpdir(), 'session-'));
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  const [plans, draft, unseen] = ['plans', 'draft', 'unseen'].map((name) => `https://wiki.example/${name}`);
  const history = [
    { url: plans!, title: 'Plans' },
    { url: draft!, title: 'A draft' },
  ];
  const profile = await writeChromiumProfile(root, { history });
  const tabs = [navigation(1, 0, plans!), navigation(2, 0, draft!, 'The text'), navigation(3, 0, unseen!)];
  const places: SessionCommand[] = [1, 2, 3].map((id) => [0, WINDOW, id]);
  await writeFile(join(profile, 'Current Session'), sessionFile([...places, ...tabs]));
  const titles = (await readChromiumOpenTabs(profile)).map(({ title }) => title);
  expect(titles).toEqual(['Plans', 'The text', 'wiki.example']);
});
