import type { Hosted, HostedArea } from '../area.ts';

/** What Home may suggest to someone of whom nothing is known yet. */
const DEFAULT_ACTIONS = [
  {
    label: 'Research',
    title: 'Look something up',
    detail: 'Get an answer with its sources.',
    command: 'Find out what is worth seeing in Lisbon in two days',
    effect: 'read',
    score: 20,
  },
  {
    label: 'Write',
    title: 'Draft a message',
    detail: 'Say what it is about and get a first version.',
    command: 'Draft a friendly message that moves tomorrow’s meeting to next week',
    effect: 'read',
    score: 10,
  },
];

export function create({ requireAccess }: Hosted): HostedArea {
  return {
    // Nobody here counts the days on which Home was open.
    routes: { 'POST /usage/v1/activity/home': requireAccess(() => ({ status: 200, body: { ok: true } })) },
    manifest: () => ({ defaultActions: DEFAULT_ACTIONS }),
  };
}
