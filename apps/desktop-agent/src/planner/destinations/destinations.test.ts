import { expect, test } from 'vitest';

import { parsePlannedTurn } from '#shared/turns/plan.ts';
import { browserDestinationCandidates } from './destination-candidates.ts';
import { applySavedAppDestination } from './saved-app-destination.ts';

const savedApps = [{ id: 'notes', title: 'My Notes', url: 'https://me:pw@www.notes.example/home' }];

test('each site is offered once, the way the user saved it, under all its names', () => {
  const candidates = browserDestinationCandidates({
    savedApps,
    importSummary: {
      topDomains: [{ url: 'ftp://files.example/' }, { url: 'http://intranet/' }],
      bookmarks: [{ url: 'https://notes.example/list', title: 'Lists' }],
    },
    knownSkills: [
      {
        id: 'drive',
        provider: 'google_drive',
        domains: ['drive.example'],
        browserUrl: 'https://drive.example/',
      },
      { id: 'hidden', domains: ['hidden.example'] },
    ],
  });
  expect(candidates).toEqual([
    {
      id: 'notes',
      title: 'My Notes',
      url: 'https://www.notes.example/home',
      domain: 'notes.example',
      source: 'saved_app',
      aliases: ['My Notes', 'notes.example', 'Lists'],
    },
    {
      id: 'built_in:drive',
      title: 'Google Drive',
      url: 'https://drive.example/',
      domain: 'drive.example',
      source: 'built_in_workflow',
      aliases: ['google_drive', 'drive.example', 'Google Drive'],
    },
  ]);
});

test.each([
  ['my notes', 'https://www.notes.example/home'],
  ['Notes', 'https://www.notes.example/home'],
  ['Unknown and My Notes', 'https://www.notes.example/home'],
  ['Unknown', undefined],
  ['', undefined],
])('a browser task for "%s" leads to %s', (service, url) => {
  const plan = { action: 'sandboxed_browser_steps', status: 'needs_input', missing_fields: ['url_or_query'] };
  const destinations = browserDestinationCandidates({ savedApps });
  const planned = applySavedAppDestination(parsePlannedTurn({ ...plan, task: { service } }), destinations);
  expect(planned).toMatchObject(
    url
      ? { status: 'ready', missing_fields: [], task: { destination_id: 'notes', url_or_query: url } }
      : { ...plan, task: { service } },
  );
});

test('a plan that knows where it goes, or does something else, stays as it is', () => {
  const destinations = browserDestinationCandidates({ savedApps });
  const named = { service: 'My Notes' };
  for (const plan of [
    {
      action: 'sandboxed_browser_steps' as const,
      task: { ...named, url_or_query: 'https://other.example/' },
    },
    { action: 'send_email' as const, task: named },
  ]) {
    expect(applySavedAppDestination(plan, destinations)).toBe(plan);
  }
});

test.each([{ service: 'BBC' }, { destination_id: 'news' }])(
  'a site that was saved without a title goes by its own name: %j',
  (named) => {
    const destinations = browserDestinationCandidates({
      savedApps: [
        { id: 'shop', url: 'https://shop.co.uk/' },
        { id: 'news', url: 'https://www.bbc.co.uk/' },
      ],
    });
    const planned = applySavedAppDestination({ task: { action: 'unsupported', ...named } }, destinations);
    expect(planned.task).toMatchObject({
      service: expect.stringMatching(/^bbc$/i),
      url_or_query: 'https://www.bbc.co.uk/',
    });
  },
);
