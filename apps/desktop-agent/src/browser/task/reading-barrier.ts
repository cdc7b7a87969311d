// Keeps a task from sending what nobody has approved, and one that only reads from taking what it knows elsewhere,
// whatever the page says and the AI believes.
import type { ElementHandle, Page, Request, Route } from 'playwright-core';

import { pause } from '#common/schedule.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { inFrames, readBrowserContext } from '../safety/bounded-read.ts';
import { comeToRest } from '../session/targets.in-page.ts';
import { createAwaitedRequests, refuse } from './awaited-requests.ts';
import { onlyFillsBasket } from './baskets.ts';
import { deletesByLink } from './deleting-links.ts';
import {
  awaitPress,
  awaitPressOn,
  keepFormsHere,
  keepFormsUsable,
  noticePresses,
  sendAgain,
} from './forms.in-page.ts';
import { keepMessages } from './held-messages.in-page.ts';
import { createPageHabits } from './page-habits.ts';
import { putOffFor, wasPutOff } from './put-off.in-page.ts';
import {
  asksForContact,
  CONTACT,
  carried,
  carries,
  type HeldRequest,
  habitOf,
  hostOf,
  isAgain,
  isHarmless,
  looksUp,
  MESSAGE,
  noteRequest,
  tellingOf,
  withoutQuery,
} from './request-content.ts';

/**
 * What is held back: by a task that only reads, everything that writes. Another lets pages save what they save, and a press
 * that says so put something into a basket.
 */
export type Watch = 'reading' | 'press' | 'basket';

export interface ReadingBarrier {
  /**
   * From now on the page has been touched. What it sent before was its own business; what it sends now is held until
   * something else is allowed, also when it waits with it. What was typed may not leave for other sites, and what stands
   * in the fields may not be sent there.
   */
  arm(watch: Watch, typed?: readonly unknown[], standing?: readonly string[]): Promise<void>;
  /** Something is filled in, which the page may save. With `isTyped` it shows what it saves by itself. */
  fill(isTyped: boolean, texts: readonly unknown[]): Promise<void>;
  /** The person has approved what comes now, or wants it to lead on. */
  open(): Promise<void>;
  /**
   * Lets held requests go when the page makes them again, and from then on all others. They are sent as they were, as the
   * page may have counted the press with which it made them first.
   */
  letGo(requests: readonly HeldRequest[]): Promise<void>;
  /**
   * Whether all of them can still go as the page has sent them, as nothing else was done there since. They need no second
   * press then, which it would count, too.
   */
  keeps(requests: readonly HeldRequest[]): boolean;
  /**
   * Says who has sent them once one has gone. Where the page doesn't make them again, as it has shown the message and
   * emptied its field, they are sent without it, unless `onlyByPage`. Null when that can't be, and so nothing was sent.
   */
  awaitSent(options?: { readonly onlyByPage?: boolean }): Promise<'page' | 'task' | null>;
  /** The task has its hands off the page while it thinks: what the person presses there meanwhile is theirs, and goes. */
  share(): Promise<void>;
  /**
   * Takes the task's hands off the page while the person is asked, and what was held stays. Tells when they save
   * something where one of the requests would go, as that could undo it.
   */
  pause(asked?: readonly HeldRequest[], onSaved?: () => void): Promise<void>;
  /**
   * Tells when the person themselves presses what the task has asked about, and whether with the same texts. What was held
   * for it may then go once.
   */
  followPresses(control: ElementHandle, onPress: (isSame: boolean) => void, isMoved?: boolean): Promise<void>;
  /** Waits for what a press has put off, as long as one could undo it. */
  awaitPutOff(signal: AbortSignal | null): Promise<void>;
  /** Whether the page has saved that by itself, after the task had typed it. */
  hasSaved(text: string): boolean;
  /** What was held since the last question. */
  takeHeld(): Promise<readonly HeldRequest[]>;
  /**
   * What the page tries to send again and again stays here until the page is left, and what it has put off until that is
   * over.
   */
  close(): Promise<void>;
}

const READING_METHODS = ['GET', 'HEAD', 'OPTIONS'];
/** Where shops keep what nobody has ordered yet. */
const BASKET = /\b(?:cart|basket|bag)(?:\/(?:add|items?|lines?|update|change))?(?:\.\w+)?\/?$/i;
/** Where editors save a draft by themselves, every few seconds. No press goes there. */
const AUTOSAVE = /\/autosaves?\/?$/i;
const IN_BASKET = /\b(?:cart|basket|bag)\b/i;

/** Barriers that still hold something after their task. */
const lasting = new WeakMap<Page, ReadingBarrier>();

export function createReadingBarrier(page: Page): ReadingBarrier {
  const earlier = lasting.get(page);
  lasting.delete(page);
  return earlier ?? createBarrier(page);
}

function createBarrier(page: Page): ReadingBarrier {
  const everything = () => true;
  const habits = createPageHabits(page);
  let learns = true;
  let watch: Watch = 'reading';
  /** What the task has typed. */
  const typed = new Set<string>();
  /** What of that the page has sent since, each on one line. */
  const saved = new Set<string>();
  /** What the task has typed, and what it has found in the fields. */
  let texts: ReadonlySet<string> = typed;
  let isInstalled = false;
  let isTouched = false;
  let isLoading = false;
  let phase: 'holds' | 'fills' | 'open' = 'open';
  /**
   * The texts of a press that is still put off. Until then only what takes these along is the saving of a
   * field.
   */
  let savedTexts: ReadonlySet<string> | null = null;
  let isShared = false;
  /** Whether something was pressed since the page was shared. */
  let isPressed = false;
  let isPaused = false;
  let onPassed = (_: Request) => {};
  let approved: readonly HeldRequest[] = [];
  let onSent = () => {};
  let held: HeldRequest[] = [];
  let answers: Promise<unknown> = Promise.resolve();
  /** Until a refused form can be sent again. */
  let usable: Promise<unknown> = Promise.resolve();
  /**
   * How often each was refused, and when the page last heard of it; then what has gone since the last approval. Pages
   * try again by themselves, some a little later.
   */
  const refused = new Map<
    string,
    { readonly tries: number; readonly texts: readonly string[]; readonly heardAt: number }
  >();
  const awaited = createAwaitedRequests(page, (habit) => {
    const known = refused.get(habit);
    if (known) refused.set(habit, { ...known, heardAt: Date.now() });
  });
  const sent = new Set<string>();
  /** What the person has pressed again themselves, so that it may go although it was refused. */
  let pressedAgain = new Set<string>();
  /** What the page tries again, or may, although it has gone. */
  const repeated = new Set<string>();
  /** What must not leave after the task either. */
  const kept = new Set<string>();
  /** What the planner knows of. */
  const told = new Set<string>();

  const onRequest = (request: Request) => {
    if (isInstalled || READING_METHODS.includes(request.method())) return;
    noteSaved(request);
    if (learns) void habits.learnSaving(request);
  };
  page.on('request', onRequest);

  function judge(route: Route): Promise<void> {
    const request = route.request();
    if (!isInstalled) return route.fallback();
    if (READING_METHODS.includes(request.method())) {
      const isAsked = approved.some((one) => isAgain({ method: request.method(), url: request.url() }, one));
      if (isPageNavigation(request) && (isAsked || takesTextAway(request) || givesContact(request)))
        return hold(route);
      const mayDelete = watch !== 'reading' && IN_BASKET.test(withoutQuery(request.url()));
      if (isTouched && !mayDelete && deletesByLink(request.url())) return hold(route);
      isLoading ||= isPageNavigation(request);
      return route.fallback();
    }
    const habit = habitOf(request);
    if (refused.has(habit)) return hold(route);
    if (!isTouched) void habits.learnSending(request);
    const isHabit = !isTouched || habits.isSending(request);
    const address = withoutQuery(request.url());
    const mayChange =
      watch !== 'reading' && (BASKET.test(address) || AUTOSAVE.test(address) || habits.isSaving(request));
    const isOwnSite = isSameSite(hostOf(request.url()), hostOf(page.url()));
    // Not all shops have an address that names their basket.
    const fillsBasket =
      watch === 'basket' && isOwnSite && onlyFillsBasket(request) && !carries(request, texts);
    if (isHarmless(request)) return route.fallback();
    if (isHabit || mayChange || fillsBasket) return pass(route);
    if (isOwnSite || request.isNavigationRequest()) return hold(route);
    // What an embedded page of another site does in the background is no reason to stop a task that reads.
    if (watch === 'reading') return phase === 'open' ? route.fallback() : refuse(route);
    return carries(request, texts) ? hold(route) : letPass(route);
  }

  function pass(route: Route): Promise<void> {
    if (isPaused) onPassed(route.request());
    return letPass(route);
  }

  function noteSaved(request: Request): void {
    for (const text of carried(request, typed)) saved.add(oneLine(text));
  }

  function letPass(route: Route): Promise<void> {
    noteSaved(route.request());
    return route.fallback();
  }

  async function hold(route: Route): Promise<void> {
    const request = route.request();
    const one = noteRequest(request);
    const known =
      approved.find(({ habit }) => habit === one.habit) ?? approved.find((other) => isAgain(one, other));
    if (known) {
      phase = 'open';
      approved = approved.filter((other) => other !== known);
      sent.add(known.habit);
      onSent();
      const { url, body } = known;
      return route.continue({ ...(url !== request.url() && { url }), ...(body && { postData: body }) });
    }
    const { tries = 0 } = refused.get(one.habit) ?? {};
    // Once it was approved, it goes once.
    const mayPass =
      phase === 'open'
        ? !kept.has(one.habit) && !(tries && sent.has(one.habit))
        : phase === 'fills' && !tries && (!savedTexts || carries(request, savedTexts));
    if (mayPass || (await isPersons(one, tries > 0))) {
      sent.add(one.habit);
      // The page may still want to send what the task has pressed.
      if (!mayPass && tries > 0) repeated.add(one.habit);
      if (phase === 'fills' && learns) void habits.learnSaving(request);
      return pass(route);
    }
    refused.set(one.habit, { tries: tries + 1, texts: carried(request, texts), heardAt: Date.now() });
    if (sent.has(one.habit)) repeated.add(one.habit);
    const isNews = !told.has(one.habit) && !isPaused;
    told.add(one.habit);
    if (isNews) held.push(one);
    if (isNews && tries === 0 && one.headers) return awaited.keep(one, route);
    await refuse(route);
    if (request.isNavigationRequest()) usable = keepUsable(true);
  }

  async function isPersons({ habit }: HeldRequest, wasRefused: boolean): Promise<boolean> {
    if (!isShared && lasting.get(page) !== barrier) return false;
    const at = Date.now();
    // News of their press may come after the request.
    await pause(NEWS_MS);
    if (wasRefused) return pressedAgain.delete(habit);
    if (!isShared || !isPressed) return false;
    // An "Undo" that has run out sends what the task has pressed, whatever the person does there meanwhile.
    const answers = await inFrames(page, (frame) => frame.evaluate(wasPutOff, at));
    return !answers.includes(true);
  }

  /** Whether a request takes a typed text to another site, where a form of the page may lead. */
  const takesTextAway = (request: Request) =>
    !isSameSite(hostOf(request.url()), hostOf(page.url())) && carries(request, typed);

  /**
   * Whether a request tells the site how to reach somebody. Some forms are sent as an address. Searches take
   * words and dates along, but not how to reach somebody.
   */
  function givesContact(request: Request): boolean {
    if (looksUp(request.url())) return false;
    const given = carried(request, texts);
    const isContact = (text: string) => CONTACT.test(text);
    // Alone it may be what is searched for. No search asks for both a name and an address, also when that is left empty.
    if (given.length > 1 && given.some(isContact)) return true;
    return !given.every(isContact) && asksForContact(request.url());
  }

  const isPageNavigation = (request: Request) =>
    request.isNavigationRequest() && request.frame() === page.mainFrame();
  // The request may be gone by the time it is answered.
  const handler = (route: Route) => judge(route).catch(() => {});
  const onNavigated = (frame: unknown) => {
    // A new address alone is no new document.
    if (frame !== page.mainFrame() || !isLoading) return;
    isLoading = isTouched = false;
    if (lasting.get(page) === barrier) void end();
  };

  let forNewDocuments: Promise<AsyncDisposable> | undefined;
  async function keepForms(isKept: boolean): Promise<void> {
    if (isKept === (forNewDocuments !== undefined)) return;
    const script = forNewDocuments;
    forNewDocuments = isKept ? page.addInitScript(keepFormsHere, true) : undefined;
    await script?.then((one) => one[Symbol.asyncDispose]()).catch(() => {});
    await Promise.all([forNewDocuments, inFrames(page, (frame) => frame.evaluate(keepFormsHere, isKept))]);
  }

  function noteTyped(given: readonly unknown[]): void {
    for (const text of tellingOf(given)) typed.add(text);
  }

  async function arm(
    next: Watch,
    given: readonly unknown[] = [],
    standing: readonly string[] = [],
  ): Promise<void> {
    isTouched = true;
    await goOn();
    await awaited.refuseAll();
    learns = false;
    phase = 'holds';
    watch = next;
    approved = [];
    told.clear();
    sent.clear();
    repeated.clear();
    noteTyped(given);
    texts = new Set([...typed, ...tellingOf(standing)]);
    if (!isInstalled) {
      isInstalled = true;
      page.on('framenavigated', onNavigated);
      await page.route(everything, handler);
    }
    await Promise.all([keepForms(true), keepUsable(false), askSockets({ texts: [...texts] }), putOff()]);
  }

  const keepUsable = (isRefused: boolean) =>
    inFrames(page, (frame) => frame.evaluate(keepFormsUsable, isRefused));

  /** For how long the page may still send by itself what was begun before. */
  async function putOff(): Promise<number> {
    if (!isInstalled || phase === 'open') return 0;
    const waits = await inFrames(page, (frame) => frame.evaluate(putOffFor));
    return Math.min(LONGEST_PUT_OFF_MS, Math.max(0, ...waits.map((wait) => wait ?? 0)));
  }

  async function share(): Promise<void> {
    if (!isInstalled) return;
    isShared = true;
    isPressed = false;
    const notePress = () => {
      isPressed = true;
    };
    // Once a form is on its way its page answers no question.
    for (const frame of page.frames()) frame.evaluate(awaitPress).then(notePress, () => {});
    await inFrames(page, (frame) => frame.evaluate(noticePresses, true));
  }

  async function goOn(): Promise<void> {
    if (isShared) await inFrames(page, (frame) => frame.evaluate(noticePresses, false));
    isShared = isPaused = false;
  }

  const askSockets = async (order: Parameters<typeof keepMessages>[0]) =>
    isInstalled ? (await inFrames(page, (frame) => frame.evaluate(keepMessages, order))).flat() : [];

  async function end(): Promise<void> {
    lasting.delete(page);
    page.off('request', onRequest);
    page.off('framenavigated', onNavigated);
    isInstalled = false;
    await page.unroute(everything, handler).catch(() => {});
  }

  /** Lets the page send again what it wants, but for what it may still try and nobody has approved. */
  async function letPageGo(): Promise<void> {
    const isLate = lasting.get(page) === barrier;
    await Promise.all([keepForms(false), askSockets({ texts: [] })]);
    if (isLate && lasting.get(page) !== barrier) return;
    const unheard = awaited.habits();
    for (const [habit, { tries, texts, heardAt }] of refused) {
      const mayTry = tries > 1 || unheard.has(habit) || Date.now() - heardAt < TRIES_WITHIN_MS;
      const goesOn = sent.has(habit) ? repeated.has(habit) : mayTry;
      if (goesOn && texts.length > 0) kept.add(habit);
      else refused.delete(habit);
    }
    phase = 'open';
    isShared = isPaused = false;
    await awaited.refuseAll();
    if (refused.size > 0 && !page.isClosed()) lasting.set(page, barrier);
    else await end();
  }

  const barrier: ReadingBarrier = {
    arm,
    async fill(isTyped, given) {
      noteTyped(given);
      await goOn();
      await awaited.refuseAll();
      const isWaiting = (await putOff()) > 0;
      savedTexts = isWaiting ? new Set(tellingOf(given)) : null;
      learns = isTyped && !isWaiting;
      phase = 'fills';
      if (!isWaiting) await askSockets({ texts: [] });
    },
    async open() {
      await goOn();
      await awaited.refuseAll();
      phase = 'open';
      learns = false;
      sent.clear();
      kept.clear();
      await Promise.all([keepForms(false), askSockets({ texts: [], ending: 'forget' })]);
    },
    async letGo(requests) {
      const going = requests.filter(awaited.isWaitedFor);
      const routes = awaited.take(going);
      await arm('reading');
      approved = requests.filter((one) => !going.includes(one));
      answers = Promise.resolve();
      if (going.length === 0) return;
      for (const { habit } of going) sent.add(habit);
      if (approved.length === 0) phase = 'open';
      answers = Promise.all(routes.map((route) => route.request().response()))
        .then(() => page.evaluate(comeToRest))
        .catch(() => {});
      await Promise.all(routes.map((route) => route.continue()));
    },
    keeps: (requests) => requests.length > 0 && requests.every(awaited.has),
    async awaitSent({ onlyByPage = false } = {}) {
      await readBrowserContext(() => answers, { timeoutMs: ANSWER_WITHIN_MS });
      if (approved.some(({ method }) => method === MESSAGE)) {
        const went = await askSockets({ texts: [], ending: 'send' });
        if (went.length > 0) phase = 'open';
      }
      const going = new Promise<true>((resolve) => {
        onSent = () => resolve(true);
      });
      const wasSent =
        phase === 'open' || (await readBrowserContext(() => going, { timeoutMs: SENT_WITHIN_MS }));
      if (wasSent) return 'page';
      if (onlyByPage) return null;
      const wanted = approved.filter(({ headers, method }) => headers && method !== MESSAGE);
      for (const { headers = {}, body, method, url } of wanted) {
        const request = { method, url, headers, body: body?.toString('base64') ?? null };
        const send = () => page.evaluate(sendAgain, request);
        const isTaken = await readBrowserContext(send, { timeoutMs: ANSWER_WITHIN_MS });
        if (!isTaken) throw new Error('The site did not confirm what was sent.');
      }
      return wanted.length > 0 ? 'task' : null;
    },
    share,
    async pause(asked = [], onSaved = () => {}) {
      if (!isInstalled) return;
      isPaused = true;
      const isKnown = habits.asKnown();
      onPassed = (request) => {
        if (isKnown(request) || !asked.some((one) => isAgain(noteRequest(request), one))) return;
        // News of their press may come after the request.
        void pause(NEWS_MS).then(() => isPressed && onSaved());
      };
      pressedAgain.clear();
      await Promise.all([keepForms(false), share()]);
    },
    async followPresses(control, onPress, isMoved) {
      // Ends with the document.
      for (;;) {
        const values = await control.evaluate(awaitPressOn, isMoved).catch(() => null);
        if (!values) return;
        let isSame = true;
        if (isShared || lasting.get(page) === barrier) {
          // With other words it is another request, and what they have corrected stays here.
          const standing = values.map((value) => oneLine(value));
          const stands = (text: string) => standing.some((value) => value.includes(oneLine(text)));
          const again = [...refused].filter(([, { texts }]) => texts.every(stands));
          pressedAgain = new Set(again.map(([habit]) => habit));
          isSame = again.length > 0 || refused.size === 0;
        }
        onPress(isSame);
      }
    },
    async awaitPutOff(signal) {
      const until = Date.now() + LONGEST_PUT_OFF_MS;
      if ((await putOff()) === 0) return;
      // A countdown goes on by the second.
      while ((await putOff()) > 0 && held.length === 0 && Date.now() < until && !signal?.aborted)
        await pause(250);
      // What it sends at the last moment is still on its way.
      await pause(500);
    },
    hasSaved: (text) => saved.has(oneLine(text)),
    async takeHeld() {
      await usable;
      const messages = (await askSockets({})).flatMap((url) =>
        url ? [{ method: MESSAGE, url, body: null, habit: '', headers: {} }] : [],
      );
      const taken = [...held, ...messages];
      held = [];
      return taken;
    },
    async close() {
      if ((await putOff()) > 0 && !page.isClosed()) {
        // The person may use the page, but what the task has pressed there is not theirs.
        await barrier.pause();
        await awaited.refuseAll();
        held = [];
        lasting.set(page, barrier);
        // The next task may have taken it over.
        void barrier.awaitPutOff(null).then(() => {
          if (lasting.get(page) === barrier) void letPageGo();
        });
        return;
      }
      await letPageGo();
    },
  };
  return barrier;
}

const NEWS_MS = 100;
/** The longest time for which sending is put off. Sites give up to half a minute to undo something. */
const LONGEST_PUT_OFF_MS = 30_000;
const SENT_WITHIN_MS = 4000;
/** How soon a page tries again what was refused. One that nobody sees has its timers slowed down. */
const TRIES_WITHIN_MS = 5000;
const ANSWER_WITHIN_MS = 15_000;

/**
 * Whether a task that only reads may open the address: on a site where it has been, by a link of the page, or where the
 * person wants it to go. Any other address may be one that a page has made up to learn something.
 */
export function mayOpen(
  url: string,
  { visited, snapshot, words }: { visited: readonly string[]; snapshot: string; words: string },
): boolean {
  const host = hostOf(url);
  if (visited.some((one) => isSameSite(hostOf(one), host))) return true;
  if (words.toLowerCase().includes(host.replace(/^www\./, ''))) return true;
  const links = snapshot.matchAll(/^\s*- \/url: (?:"(.*)"|(.*))$/gm);
  return [...links].some(
    ([, quoted, plain]) => URL.parse(quoted ?? plain ?? '')?.href === URL.parse(url)?.href,
  );
}
