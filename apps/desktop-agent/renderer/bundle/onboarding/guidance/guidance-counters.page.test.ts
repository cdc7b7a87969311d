import { expect, test } from 'vitest';
import { createGuidanceCounters, type Moment } from './guidance-counters.ts';

const DAY = 24 * 60 * 60 * 1000;

const HOME: Moment = {
  kind: 'home',
  pageId: '',
  pageUrl: '',
  browsing: false,
  incognito: false,
  hasCustomSpaces: false,
  websiteTabs: 0,
  websitePageIds: [],
  askEligible: false,
  voiceEligible: true,
  blocked: false,
  lastActivity: 0,
  eligibleAgentTips: [],
};
const site = (pageId: string, more: Partial<Moment> = {}): Moment => ({
  ...HOME,
  kind: 'web',
  pageId,
  browsing: true,
  websitePageIds: [pageId],
  ...more,
});

function memory() {
  const items = new Map<string, string>();
  return {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
}

/** The tips of a person whose clock the test turns. */
function open(storage = memory()) {
  let time = 1_000_000;
  const counters = createGuidanceCounters(storage, memory(), () => time);
  return {
    storage,
    counters,
    pass: (ms: number) => {
      time += ms;
    },
    now: () => time,
    /** What shows once the person has stayed there in peace. */
    settle(moment: Moment) {
      counters.evaluate(moment);
      counters.evaluate(moment);
      time += 8000;
      return counters.evaluate(moment);
    },
  };
}

test('Spaces are offered on Home after five websites, once in a session and twice at all', () => {
  const first = open();
  expect(first.settle(HOME)).toBe(null);
  for (const id of ['a', 'a', 'b', 'c', 'd']) first.counters.evaluate(site(id));
  expect(first.settle(HOME)).toBe(null);
  first.counters.evaluate(site('e'));
  expect(first.settle(HOME)).toBe('spaces');
  // It stays without waiting again, but never while the person is busy.
  expect(first.counters.evaluate({ ...HOME, lastActivity: first.now() })).toBe('spaces');
  expect(first.counters.evaluate({ ...HOME, blocked: true })).toBe(null);
  first.counters.dismiss('spaces');
  first.pass(8 * DAY);
  expect(first.settle(HOME)).toBe(null);

  const second = open(first.storage);
  expect(second.settle(HOME)).toBe(null);
  second.pass(8 * DAY);
  expect(second.settle(HOME)).toBe('spaces');
  second.counters.dismiss('spaces');
  const third = open(first.storage);
  third.pass(30 * DAY);
  expect(third.settle(HOME)).toBe(null);
});

test('somebody who types is left alone until they have stopped', () => {
  const { counters, settle, pass, now } = open();
  const page = site('a', { askEligible: true });
  counters.evaluate(page);
  counters.evaluate(page);
  pass(7000);
  const typing = { ...page, lastActivity: now() };
  pass(2000);
  expect(counters.evaluate(typing)).toBe(null);
  pass(6000);
  expect(counters.evaluate(typing)).toBe('ask');
  counters.markUsed('ask');
  expect(settle(page)).toBe(null);
});

test('an agent is introduced on one page, before any feature, and never again', () => {
  const { counters, settle } = open();
  const page = site('a', { askEligible: true, eligibleAgentTips: ['cookies'] });
  expect(settle(page)).toBe('cookies');
  counters.markIntroduced('cookies');
  expect(counters.evaluate(page)).toBe('cookies');
  expect(settle({ ...page, pageId: 'b' })).toBe('ask');
  // Its own tip follows only where AI Write was introduced.
  expect(settle(site('c', { eligibleAgentTips: ['writing-tip'] }))).toBe(null);
  counters.markIntroduced('writing');
  expect(settle(site('d', { eligibleAgentTips: ['writing-tip'] }))).toBe('writing-tip');
});

test('a page is only watched while a tip may still come or go there', () => {
  const { counters, settle } = open();
  expect(counters.isPending(HOME)).toBe(false);
  const page = site('a', { askEligible: true });
  expect(counters.isPending(page)).toBe(true);
  expect(settle(page)).toBe('ask');
  expect(counters.isPending(page)).toBe(true);
  counters.dismiss('ask');
  expect(counters.isPending(page)).toBe(false);
  expect(counters.isPending({ ...page, eligibleAgentTips: ['writing'] })).toBe(true);
});
