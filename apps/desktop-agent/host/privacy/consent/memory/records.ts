// The consent agent's memory: how it dealt with each site's prompt, and which cookies record the answers.
import { isOneOf, isRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { CookieAgentActivity } from '#shared/privacy/contract.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { ProfileFile } from '../../profile-file.ts';
import { type CookieConsentCache, createCookieConsentCache } from './prompt-verdicts.ts';

const STORE_VERSION = 2;
/**
 * The version of the rule for hidden prompts. Older files may hold some as hidden that the agent can answer
 * by now.
 */
const HIDDEN_RULE = 2;
const DAY_MS = 86_400_000;
const MAX_RECORDS = 500;
const MAX_SIGNATURE = 300;
const ANSWER_WINDOW_MS = 6_000;
const MAX_COOKIE_HOSTS = 200;
const MAX_COOKIES_PER_HOST = 20;
const MAX_HELD_PER_HOST = 40;

/** `none`: what was found is no consent prompt, or offered nothing to press. */
const ANSWERS = ['approve', 'reject', 'hidden', 'none'] as const;
export type RememberedAnswer = (typeof ANSWERS)[number];

interface AnswerRecord {
  readonly answer: RememberedAnswer;
  readonly handledAt: number;
  /** What the outcome is bound to. */
  readonly signature: string;
}

export interface CookieName {
  readonly host: string;
  readonly name: string;
}

export interface CookieAgentRecords extends Omit<CookieConsentCache, 'classify' | 'clear' | 'snapshot'> {
  /** What the service says of a prompt, or null. */
  readonly classifyPrompt: CookieConsentCache['classify'];
  get(host: string): (AnswerRecord & { readonly host: string }) | null;
  remember(host: string, outcome: Pick<AnswerRecord, 'answer' | 'signature'>): boolean;
  forget(host: string): void;
  /** From now on, for a moment, what the site stores may be its record of the answer. */
  openAnswerWindow(host: string): void;
  /** In milliseconds. */
  answerWindowRemaining(host: string): number;
  /** Whether a tracking cookie may stay. During an answer it does, and is held until it is judged. */
  keepsConsentCookie(host: string, name: string): boolean;
  /** Those held for the page. They are held no longer. */
  takePendingConsentCookies(pageHost: string): readonly CookieName[];
  confirmConsentCookie(host: string, name: string): boolean;
  /** Newest first. */
  list(): readonly CookieAgentActivity[];
  clear(): void;
}

/** What the Cookie Agent remembers of sites. Without a file it lives in memory, as for private tabs. */
export function createCookieAgentRecords(
  parts: Partial<ProfileFile> & { readonly now?: () => number } = {},
): CookieAgentRecords {
  const { now = Date.now } = parts;
  const stored = membersOf(parts.load?.());
  const records = readRecords(stored);
  const consentCookies = readConsentCookies(stored);
  const cache = createCookieConsentCache(stored.consentCache, now, save);
  const windows = new Map<string, number>();
  const held = new Map<string, Set<string>>();
  if (prune()) save();

  function save(): void {
    parts.save?.({
      version: STORE_VERSION,
      hiddenRule: HIDDEN_RULE,
      records: Object.fromEntries(records),
      consentCookies: Object.fromEntries(Array.from(consentCookies, ([host, names]) => [host, [...names]])),
      consentCache: cache.snapshot(),
    });
  }

  function isFresh({ answer, handledAt }: AnswerRecord): boolean {
    return now() - handledAt < (answer === 'none' ? 1 : 7) * DAY_MS;
  }

  function prune(): boolean {
    const before = records.size;
    for (const [host, record] of records) if (!isFresh(record)) records.delete(host);
    const oldestFirst = [...records].sort(([, one], [, other]) => one.handledAt - other.handledAt);
    for (const [host] of oldestFirst.slice(0, Math.max(0, records.size - MAX_RECORDS))) records.delete(host);
    return records.size < before;
  }

  const remaining = (host: string) => Math.max(0, (windows.get(host) ?? 0) - now());

  return Object.freeze({
    classifyPrompt: cache.classify,
    skipDiscovery: cache.skipDiscovery,
    rememberNoPrompt: cache.rememberNoPrompt,
    invalidateDiscovery: cache.invalidateDiscovery,
    get(host) {
      const record = records.get(host);
      if (record && isFresh(record)) return { host, ...record };
      if (records.delete(host)) save();
      return null;
    },
    remember(host, { answer, signature }) {
      if (!host || !isOneOf(answer, ANSWERS)) return false;
      records.set(host, { answer, handledAt: now(), signature: signature.slice(0, MAX_SIGNATURE) });
      prune();
      save();
      return true;
    },
    forget(host) {
      if (records.delete(host)) save();
    },
    openAnswerWindow(host) {
      for (const known of windows.keys()) if (remaining(known) === 0) windows.delete(known);
      if (host) windows.set(host, now() + ANSWER_WINDOW_MS);
    },
    answerWindowRemaining: remaining,
    keepsConsentCookie(host, name) {
      if (!host || !name) return false;
      if (consentCookies.get(host)?.has(name)) return true;
      if (![...windows.keys()].some((page) => remaining(page) > 0 && isRelated(page, host))) return false;
      const names = held.get(host) ?? new Set();
      if (!names.has(name) && names.size >= MAX_HELD_PER_HOST) return false;
      held.set(host, names.add(name));
      return true;
    },
    takePendingConsentCookies(pageHost) {
      const taken = [...held].filter(([host]) => isRelated(host, pageHost));
      for (const [host] of taken) held.delete(host);
      return taken.flatMap(([host, names]) => Array.from(names, (name) => ({ host, name })));
    },
    confirmConsentCookie(host, name) {
      const names = consentCookies.get(host) ?? new Set();
      if (!host || !name) return false;
      if (names.has(name)) return true;
      if (names.size >= MAX_COOKIES_PER_HOST) return false;
      if (names.size === 0 && consentCookies.size >= MAX_COOKIE_HOSTS) return false;
      consentCookies.set(host, names.add(name));
      save();
      return true;
    },
    list() {
      prune();
      return [...records]
        .flatMap(([host, { answer, handledAt }]) => (answer === 'none' ? [] : { host, answer, handledAt }))
        .sort((one, other) => other.handledAt - one.handledAt);
    },
    clear() {
      cache.clear();
      for (const all of [records, consentCookies, windows, held]) all.clear();
      save();
    },
  } satisfies CookieAgentRecords);
}

/** Whether one host is the other or lies below it. Two beside each other aren't related. */
function isRelated(one: string, other: string): boolean {
  return isWithinDomain(one, other) || isWithinDomain(other, one);
}

function readRecords({ records, hiddenRule }: ReturnType<typeof membersOf>): Map<string, AnswerRecord> {
  const readable = Object.entries(membersOf(records)).flatMap(([host, value]): [string, AnswerRecord][] => {
    const { answer, handledAt, signature } = membersOf(value);
    if (!isOneOf(answer, ANSWERS) || !Number.isFinite(handledAt) || typeof signature !== 'string') return [];
    if (answer === 'hidden' && hiddenRule !== HIDDEN_RULE) return [];
    return [[host, { answer, handledAt: Number(handledAt), signature: signature.slice(0, MAX_SIGNATURE) }]];
  });
  return new Map(readable);
}

/**
 * The cookies that hold the answer to a site. Those of earlier versions don't count: they took everything for one that
 * was written meanwhile, trackers included.
 */
function readConsentCookies({
  version,
  consentCookies,
}: ReturnType<typeof membersOf>): Map<string, Set<string>> {
  if (version !== STORE_VERSION || !isRecord(consentCookies)) return new Map();
  const hosts = Object.entries(consentCookies).filter(([, names]) => Array.isArray(names));
  return new Map(
    hosts.map(([host, names]) => [
      host,
      new Set(listOf(names).map(textOf).filter(Boolean).slice(0, MAX_COOKIES_PER_HOST)),
    ]),
  );
}
