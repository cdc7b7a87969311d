// What the hosted service said of each consent prompt, so that it is asked once. Only fingerprints are kept, no words.

import { sha256 } from '#common/sha256.ts';
import {
  hasRepeats,
  isNumberWithin,
  isOneOf,
  listOf,
  matches,
  membersOf,
  type Unread,
} from '#shared/checks.ts';
import {
  CONSENT_EFFECTS,
  type ConsentEffect,
  type ConsentQuestion,
  type PromptVerdict,
} from '#shared/privacy/consent.ts';
import { oneLine } from '#shared/text/one-line.ts';

const MAX_ENTRIES = 500;
const MAX_EFFECTS = 12;
const FAILURE_TTL_MS = 60_000;
const DISCOVERY_TTL_MS = 15 * 60_000;
const DAY_MS = 86_400_000;
const FINGERPRINT = /^[0-9a-f]{64}$/;

interface Entry {
  readonly until: number;
  readonly consent: boolean;
  /** One per control, in their order. */
  readonly effects: readonly ConsentEffect[];
}

/** Gives the service's answer, unchecked. */
export type ChooseControl = (question: ConsentQuestion) => Promise<unknown>;

export type CookieConsentCache = ReturnType<typeof createCookieConsentCache>;

const lifetimeOf = (consent: boolean) => (consent ? 7 * DAY_MS : DAY_MS);

export function createCookieConsentCache(stored: unknown, now: () => number, save: () => void) {
  const { version, entries: storedEntries, emptyHosts: storedHosts } = membersOf(stored);
  const readable = version === 1;
  const entries = new Map(readable ? lastOf(storedEntries).filter(isEntry) : []);
  const emptyHosts = new Map(readable ? lastOf(storedHosts).filter(isEmptyHost) : []);
  const failures = new Map<string, number>();
  let pending = new Map<string, Promise<Entry | null>>();

  function isEntry(row: [string, unknown]): row is [string, Entry] {
    const [key, value] = row;
    const { until, consent, effects } = membersOf(value);
    return (
      matches(key, FINGERPRINT) &&
      typeof consent === 'boolean' &&
      isAhead(until, lifetimeOf(consent)) &&
      Array.isArray(effects) &&
      effects.length <= (consent ? MAX_EFFECTS : 0) &&
      effects.every((effect) => isOneOf(effect, CONSENT_EFFECTS))
    );
  }
  function isEmptyHost(row: [string, unknown]): row is [string, number] {
    return matches(row[0], FINGERPRINT) && isAhead(row[1], DISCOVERY_TTL_MS);
  }
  function isAhead(until: unknown, longest: number): boolean {
    return isNumberWithin(until, now() + 1, now() + longest);
  }

  function keep<Value>(all: Map<string, Value>, isFresh: (value: Value) => boolean): void {
    for (const [key, value] of all) if (!isFresh(value)) all.delete(key);
    for (const key of all.keys()) {
      if (all.size <= MAX_ENTRIES) return;
      all.delete(key);
    }
  }
  const isLater = (until: number) => until > now();

  async function classify(
    host: string,
    question: ConsentQuestion,
    choose: ChooseControl,
  ): Promise<PromptVerdict | null> {
    const key = fingerprintOf(host, question);
    const known = entries.get(key);
    if (known && isLater(known.until)) return verdictOn(question, known);
    if (isLater(failures.get(key) ?? 0)) return null;
    const request = pending.get(key) ?? ask(key, question, choose);
    pending.set(key, request);
    const entry = await request;
    return entry && verdictOn(question, entry);
  }

  async function ask(key: string, question: ConsentQuestion, choose: ChooseControl): Promise<Entry | null> {
    // `clear` begins another one: what was asked before it is no longer kept, or given.
    const generation = pending;
    const reply = (await choose({ dialogText: question.dialogText, controls: question.controls }).catch(
      () => undefined,
    )) as Unread<PromptVerdict> | undefined;
    if (generation !== pending) return null;
    pending.delete(key);
    const effects = acceptedEffects(question, reply);
    if (!effects) {
      failures.set(key, now() + FAILURE_TTL_MS);
      keep(failures, isLater);
      return null;
    }
    const consent = membersOf(reply).isConsentPrompt === true;
    const entry = { until: now() + lifetimeOf(consent), consent, effects };
    entries.set(key, entry);
    keep(entries, ({ until }) => isLater(until));
    save();
    return entry;
  }

  return Object.freeze({
    classify,
    /** Whether to leave out the search: the host showed no prompt a moment ago. */
    skipDiscovery: (host: string) => isLater(emptyHosts.get(hash(host)) ?? 0),
    rememberNoPrompt(host: string): void {
      emptyHosts.set(hash(host), now() + DISCOVERY_TTL_MS);
      keep(emptyHosts, isLater);
      save();
    },
    invalidateDiscovery(): void {
      if (emptyHosts.size === 0) return;
      emptyHosts.clear();
      save();
    },
    /** Saves nothing. */
    clear(): void {
      pending = new Map();
      for (const all of [entries, emptyHosts, failures]) all.clear();
    },
    snapshot() {
      keep(entries, ({ until }) => isLater(until));
      keep(emptyHosts, isLater);
      return { version: 1, entries: Object.fromEntries(entries), emptyHosts: Object.fromEntries(emptyHosts) };
    },
  });
}

const lastOf = (record: unknown) => Object.entries(membersOf(record)).slice(-MAX_ENTRIES);
const hash = (value: unknown) => sha256(JSON.stringify(value));

/** What tells one prompt from another. The same banner on another site is another question. */
function fingerprintOf(host: string, { dialogText, controls }: ConsentQuestion): string {
  const looks = controls.map(({ role, text, hint, state = '' }) => [
    role,
    oneLine(text),
    oneLine(hint),
    state,
  ]);
  return hash([host, oneLine(dialogText), looks]);
}

/**
 * What the service says that each control does. Undefined unless it spoke of exactly those that it was asked
 * about.
 */
function acceptedEffects(
  { controls }: ConsentQuestion,
  reply: Unread<PromptVerdict> | undefined,
): readonly ConsentEffect[] | undefined {
  const { isConsentPrompt, controls: told } = membersOf(reply);
  if (typeof isConsentPrompt !== 'boolean') return undefined;
  if (!isConsentPrompt) return [];
  const judged = listOf(told).map(membersOf);
  if (judged.length !== controls.length || hasRepeats(judged.map(({ id }) => id))) return undefined;
  const effects = controls.map(({ id }) => judged.find((control) => control.id === id)?.effect);
  return effects.every((effect) => isOneOf(effect, CONSENT_EFFECTS)) ? effects : undefined;
}

/**
 * The verdict for the controls as they are now. They are told apart by position: every search gives the
 * controls new ids.
 */
function verdictOn({ controls }: ConsentQuestion, { consent, effects }: Entry): PromptVerdict {
  return {
    isConsentPrompt: consent,
    controls: effects.flatMap((effect, index) => {
      const control = controls[index];
      return control ? { id: control.id, effect } : [];
    }),
  };
}
