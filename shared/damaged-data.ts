import { BRAND_NAME } from './brand-config.ts';

/** What of the person's a file may hold, in the words in which they are told that it was damaged. */
const PERSONAL_DATA = Object.freeze({
  tasks: 'part of your task history',
  proposals: 'what you had approved or what waited for that',
  settings: 'your settings',
  permissions: 'what you had allowed',
  cookies: 'your cookie settings',
  credentials: 'your saved sign-ins',
  details: 'your saved cards and identity details',
  connections: 'your connected apps',
  tabs: 'the tabs you had open',
  automations: 'your automations',
  agents: 'your own agents',
  history: 'your browsing history',
  apps: 'your saved apps',
  spaces: 'your Spaces',
  folders: 'your app folders',
  bookmarks: 'your bookmarks',
  todos: 'your work queue',
  meetings: 'your meeting notes',
  downloads: 'your list of downloads',
  unsent: 'what you had typed and not sent',
  words: 'the words you had added to the dictionary',
  browsingTime: 'your browsing time',
  runs: 'the runs of your automations',
  jobSearch: 'your job search',
});

export type PersonalData = keyof typeof PERSONAL_DATA;

export function damageNotice(damaged: Iterable<PersonalData>): string {
  const names = Array.from(damaged, (data) => PERSONAL_DATA[data]);
  const list = new Intl.ListFormat('en').format(names);
  return `${BRAND_NAME} couldn’t read ${list}, because the data is damaged. It was set aside and not deleted.`;
}
