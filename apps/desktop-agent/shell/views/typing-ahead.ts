import { setTimeout as sleep } from 'node:timers/promises';
import { createEpoch, type Epoch } from '#shared/epoch.ts';
import { ignoreGone } from '../engine/errors.ts';
import { PRESSED_AGAIN, type ReportedKey } from '../pages/keys.in-page.ts';
import { FRAME_HAS_KEYS, keepKeysProgram, releaseKeysProgram } from '../pages/page-program.ts';
import type { Frame, KeyStroke } from '../types/index.ts';
import type { OwnWindow } from '../windows/window.ts';
import { canBeRepeated, pressKey, pressPointerAgain, sendKey } from './input.ts';
import type { LiveView } from './live-view.ts';
import { isLentTo, type Loan } from './loans.ts';
import { isPressingShortcut } from './writing.ts';

/**
 * How long to wait for the keyboard. From one page of a window to another it always gets, if late on a busy
 * machine.
 */
const KEYBOARD_LIMIT_MS = { within: 10_000, intoWindow: 500 };
/** How often a key may fail to arrive. A key that never arrives must not be pressed for ever. */
const MOST_MISSES = 20;
const PATIENCE_MS = 500;
const LOOK_AGAIN_MS = 5;
const ACCENT = /^\p{Mn}$/u;
const COMPOSING = /^(Dead|Process|\p{Mn})$/u;
/** How long to wait for the letter of an accent. Whoever stops after the accent gets the rest meanwhile. */
const COMPOSING_LIMIT_MS = 1_000;
/**
 * How long a kept key waits for the view that is to have it. Whoever is to have the keyboard next is asked
 * for at once.
 */
const AWAITED_LIMIT_MS = 2_000;
/**
 * How long a page may take to tell what it has kept. A page that hangs must not keep the others from what was
 * typed; one that is only busy tells in time.
 */
const TELLING_LIMIT_MS = 2_000;

/**
 * What the person types while the keyboard is on its way from one view of a window to another, as the address after
 * Ctrl+T. The pages that these keys still reach keep them from their scripts and tell of them, and they are pressed
 * again where they belong.
 */
interface TypingAhead {
  /** Not pressed again yet, the oldest first. */
  readonly strokes: StrayKey[];
  /** The views whose pages keep keys. */
  readonly keepers: Set<LiveView>;
  /** How many kept keys a document has told of. Each counts its own. */
  readonly heard: Map<Frame, number>;
  /** Where the shortcut was pressed that began it. */
  source?: LiveView;
  /** Pressed again, that shortcut is heard at once. */
  repeats?: boolean | undefined;
  /** One for each view that was asked for: with the next one, the rest of the keys goes there. */
  readonly receivers: Epoch;
  receiver?: LiveView;
  /** When the host last asked for one, by the clock that all pages share. */
  askedAt: number;
  /** For whoever gets the keyboard next, asked for or not. */
  isForNext?: boolean;
  misses: number;
  /** Of a letter that takes several keys, the last one came then, and the letter has yet to come. */
  composingSince?: number | undefined;
}

/**
 * Where a key came that was meant for another view: to some view's page, or to the frame page, which has the keyboard
 * for an instant on its way. `missed`: it was pressed again, and has not come to its view.
 */
export type StrayKey = KeyStroke &
  Pick<ReportedKey, 'stray' | 'pressedAt' | 'isAwaited' | 'isOfLoan'> & {
    readonly frame?: Frame;
    /** No key, but a press of the mouse in this view. It takes its turn, and what was typed after it belongs there. */
    readonly pressedIn?: LiveView;
  };
export type StrayPlace = 'view' | 'frame-page' | 'missed';

const underWay = new WeakMap<OwnWindow, TypingAhead>();
/** Where the last of it went. */
const lastReceivers = new WeakMap<OwnWindow, LiveView>();
const receivedAt = new WeakMap<OwnWindow, number>();
/** Which view of the window told last that it has the keyboard. */
const holders = new WeakMap<OwnWindow, LiveView>();

function typingIn({ own }: LiveView): TypingAhead {
  const typing = underWay.get(own) ?? {
    strokes: [],
    keepers: new Set(),
    heard: new Map(),
    receivers: createEpoch(),
    askedAt: Number.NEGATIVE_INFINITY,
    misses: 0,
  };
  underWay.set(own, typing);
  return typing;
}

/**
 * Has the page keep what is typed from now on, because a key was pressed that leads to another view. False when that key
 * has yet to wait for what was typed before it, and would take it along: it is pressed again in its turn.
 */
export function beginTypingAhead(live: LiveView, frame: Frame, press: ReportedKey): boolean {
  const typing = typingIn(live);
  const { repeats, pressedAt = Number.NEGATIVE_INFINITY } = press;
  typing.keepers.add(live);
  typing.heard.delete(frame);
  const isEarlier = (stroke: StrayKey) => (stroke.pressedAt ?? 0) < pressedAt;
  if (typing.receiver === live && typing.strokes.some(isEarlier)) {
    insertInOrder(typing.strokes, press);
    return false;
  }
  // When it was itself typed ahead, what followed it waits for the next view.
  typing.receivers.begin();
  Object.assign(typing, { source: live, receiver: undefined, repeats });
  return true;
}

/** Whether a key acts at once. Whoever presses the same kind again has typed nothing that would have to come first. */
export function goesOnAtOnce(live: LiveView, frame: Frame, { repeats, stray = 0 }: ReportedKey): boolean {
  const typing = underWay.get(live.own);
  if (!repeats || !typing?.repeats || typing.strokes.length > 0) return false;
  typing.keepers.add(live);
  typing.heard.set(frame, stray);
  return true;
}

export function hearTypedAhead(live: LiveView, stroke: StrayKey, at: StrayPlace): void {
  if (at === 'missed') {
    pressOnceMore(live, stroke);
    return;
  }
  const wasUnderWay = isUnderWay(live);
  const last = lastReceivers.get(live.own);
  const typing = typingIn(live);
  const { strokes } = typing;
  if (stroke.stray) typing.keepers.add(live);
  countHeard(typing, stroke);
  if (canBeRepeated(stroke)) insertInOrder(strokes, stroke);
  typing.composingSince = COMPOSING.test(stroke.key) ? performance.now() : undefined;
  if (wasUnderWay) return;
  if (stroke.isAwaited && live.view === live.own.window.page) {
    typing.isForNext = true;
    const holder = holders.get(live.own) ?? live;
    if (holder.state.current.focused) followKeyboardTo(holder);
    void sleep(AWAITED_LIMIT_MS).then(() => {
      if (underWay.get(live.own) === typing) returnTyping(live).catch(ignoreGone);
    });
    return;
  }
  // A late one follows the others. From the frame page the engine would never bring it to its view.
  receiveTyping(at === 'view' && last?.state.current.focused ? last : live).catch(ignoreGone);
}

function countHeard({ heard }: TypingAhead, { frame, stray }: StrayKey): void {
  if (frame && stray) heard.set(frame, stray);
}

/** Notes that a view has the keyboard now. What was typed for whoever gets it next belongs there. */
export function followKeyboardTo(live: LiveView): void {
  const { own } = live;
  holders.set(own, live);
  const { isForNext, receiver } = underWay.get(own) ?? {};
  if (isForNext && !receiver && live.view !== own.window.page) receiveTyping(live).catch(ignoreGone);
}

/**
 * Has what is typed from now on follow a press of the mouse that its view had at once, while another is just getting the
 * keyboard. What was typed before it still takes it there. `isLeaving`: the keyboard is just going back from here, where
 * automation had been lent it.
 */
export function followPress(live: LiveView, pressedAt: number, isLeaving: boolean): void {
  const typing = underWay.get(live.own);
  if (!typing) return;
  const { receiver, askedAt } = typing;
  // A busy tab may tell only when the person has gone on from it. The window's page tells before it asks for another view.
  const isLate = live.view !== live.own.window.page && pressedAt < askedAt;
  const isElsewhere = receiver && receiver !== live && !isLate;
  if (!(isLeaving || isElsewhere)) return;
  typing.keepers.add(live);
  void ask(live, keepKeysProgram(KEYBOARD_LIMIT_MS.within));
  insertInOrder(typing.strokes, { key: '', pressedIn: live, pressedAt });
}

/**
 * Notes that the host asks for a view. What was pressed until now has led to that, and takes the keyboard nowhere else.
 * A press that its page has held back has yet to act.
 */
export function outdatePresses(live: LiveView): void {
  const typing = typingIn(live);
  const { strokes } = typing;
  typing.askedAt = Date.now();
  strokes.splice(0, strokes.length, ...strokes.filter(({ pressedIn, stray }) => !pressedIn || stray));
}

/** The next of the kept keys. An accent whose letter was typed in another page goes onto it. */
function takeNext(strokes: StrayKey[]): StrayKey | undefined {
  const next = strokes.shift();
  if (!next || !ACCENT.test(next.key)) return next;
  const letter = strokes.shift();
  const key = letter && (letter.key + next.key).normalize();
  return letter && key?.length === 1 ? { ...letter, key } : letter;
}

function insertInOrder(strokes: StrayKey[], stroke: StrayKey): void {
  const { pressedAt = 0 } = stroke;
  const before = strokes.findLastIndex((other) => (other.pressedAt ?? 0) <= pressedAt);
  strokes.splice(before + 1, 0, stroke);
}

/** Presses a key once more that the engine has lost on its way to this view, and would never bring there by itself. */
function pressOnceMore(live: LiveView, { pressedAt: _, ...stroke }: StrayKey): void {
  const typing = underWay.get(live.own);
  if (!typing || typing.misses++ > MOST_MISSES) return;
  live.own.link.command('focus', live.key, false).catch(ignoreGone);
  typing.strokes.unshift(stroke);
}

/** Gives back what was typed while the keyboard was lent for a moment. What comes now waits until that is through. */
export async function returnCaught(loan: Loan, caught: readonly StrayKey[]): Promise<void> {
  const { own, frames } = loan.to;
  loan.state = 'ending';
  // The person is being brought elsewhere, or a key has yet to tell where it leads. What was caught comes along.
  const isOnItsWay = underWay.has(own);
  const isClosed = () => loan.owner.state.current.closed;
  if (isClosed() && !isOnItsWay) {
    // It has it when the loan is over, unless somebody else is called before.
    own.window.page.focus().catch(ignoreGone);
    return;
  }
  const typing = typingIn(loan.to);
  const isLatest = isOnItsWay ? () => false : typing.receivers.begin();
  // Should they not get the keyboard, what they type is theirs all the same, and not automation's.
  if (!isOnItsWay) typing.source = loan.owner;
  typing.keepers.add(loan.to);
  for (const frame of frames.all) typing.heard.delete(frame);
  for (const stroke of caught) {
    countHeard(typing, stroke);
    if (canBeRepeated(stroke)) insertInOrder(typing.strokes, stroke);
  }
  // Whoever goes on meanwhile gets all of it there, and that page, too, must have nothing newer before.
  for (let asked: LiveView | undefined; asked !== loan.owner; ) {
    asked = loan.owner;
    await ask(asked, keepKeysProgram(KEYBOARD_LIMIT_MS.within));
  }
  loan.state = 'returning';
  // It may still count as the one that has it.
  if (!isClosed()) await loan.owner.takeKeyboard().catch(ignoreGone);
  if (isLatest()) await receiveTyping(loan.owner);
}

/**
 * Waits until all that was kept is where it was meant. Until then its pages take any other key for one of the person's,
 * too.
 */
export async function untilTyped(live: Pick<LiveView, 'own'>, limitMs: number): Promise<void> {
  for (const end = performance.now() + limitMs; isUnderWay(live) && performance.now() < end; )
    await sleep(LOOK_AGAIN_MS);
}

export const isUnderWay = ({ own }: Pick<LiveView, 'own'>): boolean => underWay.has(own);

/**
 * The view that is just being given the keyboard for the person, or has been since then. Behind a dialog nobody gets
 * it.
 */
export function receiverOf(own: OwnWindow, since = Number.POSITIVE_INFINITY): LiveView | undefined {
  const isSince = (receivedAt.get(own) ?? Number.NEGATIVE_INFINITY) >= since;
  return underWay.get(own)?.receiver ?? (isSince ? lastReceivers.get(own) : undefined);
}

/** Whether the page still keeps keys for another. What it keeps would go with it. */
export const keepsTyping = (live: LiveView): boolean => underWay.get(live.own)?.keepers.has(live) === true;

/**
 * Waits for whoever is pressing a shortcut in a page, before its next document begins: between two documents the engine
 * drops all keys. When the shortcut leads to another view, it waits until the keyboard is gone.
 */
export async function untilShortcutIsHeard(live: LiveView): Promise<void> {
  const { own, state } = live;
  // Until the next view is known it may itself be waiting for an answer of the next document.
  const leadsAway = () => (underWay.get(own)?.receiver ?? live) !== live;
  // A page in which automation works may only believe that it has the keyboard.
  const isPressing = () =>
    state.current.focused && live.pretenders === 0 && (isPressingShortcut(own.window) || leadsAway());
  for (const end = performance.now() + AWAITED_LIMIT_MS; isPressing() && performance.now() < end; )
    await sleep(LOOK_AGAIN_MS);
}

/** Settles when the keyboard has left such a page, and all that was typed there is known here. */
export async function untilAllIsTold(live: LiveView): Promise<void> {
  for (const end = performance.now() + PATIENCE_MS; live.state.current.focused && performance.now() < end; )
    await sleep(LOOK_AGAIN_MS);
  await ask(live, 'true');
}

/**
 * Whether the view has got the keyboard. Then its page has `first`, and all that was typed since, in order. `isFree`: the
 * keyboard is lent until then.
 */
export async function receiveTyping(
  live: LiveView,
  first?: StrayKey,
  ready?: Promise<unknown>,
  isFree?: Promise<void>,
): Promise<boolean> {
  const getsReady = Promise.resolve(ready).then(
    () => true,
    () => false,
  );
  // It only keeps what is typed until then. Whoever is given the keyboard meanwhile must not lose it to this one.
  const onlyKeeps = ready !== undefined && !first && live.view.state.focused;
  const typing = typingIn(live);
  const isLatest = typing.receivers.begin();
  typing.receiver = live;
  lastReceivers.set(live.own, live);
  receivedAt.set(live.own, performance.now());
  typing.keepers.add(live);
  // A page that gets ready is at work. Without an answer it keeps no keys yet, and would have the latest ones first.
  const patience = ready && KEYBOARD_LIMIT_MS.within;
  const hasEarlier = typing.strokes.length > 0;
  await ask(live, keepKeysProgram(KEYBOARD_LIMIT_MS.within, { hasEarlier }), patience);
  await isFree;
  // Another view may have been given the keyboard since.
  if ((patience || isFree) && typing.receiver !== live) return live.view.state.focused;
  const { pressedIn = live } = (!first && typing.strokes[0]) || {};
  if (pressedIn !== live && isLatest()) {
    // The person has clicked elsewhere before anything was typed for this one. Their field would lose its caret.
    await handOn(live, typing, isLatest);
    return live.view.state.focused;
  }
  const hasKeyboard = onlyKeeps || (await takeKeyboard(live));
  if (hasKeyboard && !onlyKeeps) await returnToFrame(live);
  if (!isLatest()) return hasKeyboard;
  if (first && hasKeyboard) await pressAgain(live, first);
  const isReady = await keepUntil(getsReady, live, isLatest);
  if (isLatest()) await handOn(hasKeyboard && isReady ? live : sourceOf(typing, live), typing, isLatest);
  return hasKeyboard;
}

/** Ends what a key began that has led nowhere: what followed it was meant for its page after all. */
export async function returnTyping(live: LiveView): Promise<void> {
  const typing = underWay.get(live.own);
  if (typing && !typing.receiver) await handOn(sourceOf(typing, live), typing, typing.receivers.begin());
}

/**
 * Has a dialog that the frame page is about to open receive what is typed, when a key has asked for one. Gives what to
 * call once it is there.
 */
export async function receiveInDialog(own: OwnWindow): Promise<() => Promise<void>> {
  const { link } = own;
  const typing = underWay.get(own);
  if (!typing || typing.receiver) return async () => {};
  const isLatest = typing.receivers.begin();
  await link.command('keepKeys', true);
  return async () => {
    const { strokes, keepers } = typing;
    try {
      for (const live of keepers) if (!(await release(typing, live))) await release(typing, live);
      await link.call(() => {});
      await pressAll();
    } finally {
      // What it has told until then comes before the answer.
      await link.command('keepKeys', false);
      await pressAll();
      if (isLatest()) underWay.delete(own);
    }
    async function pressAll(): Promise<void> {
      while (isLatest()) {
        const next = takeNext(strokes);
        if (!next) return;
        // What was pressed with the mouse is behind the dialog now.
        if (!next.pressedIn) await sendKey(link.session, next, PRESSED_AGAIN.inWindowPage);
      }
    }
  };
}

/**
 * Has the page keep its keys until the other view is ready. A window that is just opening may take longer
 * than pages keep their keys.
 */
async function keepUntil<Result>(
  ready: Promise<Result>,
  live: LiveView,
  isLatest: () => boolean,
): Promise<Result> {
  const { within } = KEYBOARD_LIMIT_MS;
  const renewing = setInterval(() => isLatest() && void ask(live, keepKeysProgram(within)), within / 2);
  return ready.finally(() => clearInterval(renewing));
}

function sourceOf({ source, keepers }: TypingAhead, otherwise: LiveView): LiveView {
  const [first = otherwise] = keepers;
  return source ?? first;
}

async function handOn(to: LiveView, typing: TypingAhead, isLatest: () => boolean): Promise<void> {
  const { strokes, keepers } = typing;
  // Its answer comes after all that it has told.
  const hearFramePage = () => to.own.link.call(() => {}).catch(ignoreGone);
  let keptSince = Number.NEGATIVE_INFINITY;
  try {
    let isOver = false;
    while (!isOver) {
      // What the other pages have yet to tell may have been typed first. Asked once more, all they kept is known.
      // Where the mouse was pressed since, the person goes on typing: that one keeps its keys until it is its turn.
      const isPressed = (live: LiveView) => strokes.some(({ pressedIn }) => pressedIn === live);
      const others = [...keepers].filter((live) => live !== to && !isPressed(live));
      for (const live of others)
        if ((await release(typing, live)) || (await release(typing, live))) keepers.delete(live);
      await Promise.all([hearFramePage(), to.awaitsDocument || ask(to, 'true')]);
      if (!isLatest()) return;
      await untilComposed(typing);
      for (let next = takeNext(strokes); next; next = takeNext(strokes)) {
        // Whoever types faster than the machine can follow must not get ahead of what still waits.
        if (performance.now() - keptSince > KEYBOARD_LIMIT_MS.within / 2) {
          keptSince = performance.now();
          void ask(to, keepKeysProgram(KEYBOARD_LIMIT_MS.within, { hasEarlier: true }));
        }
        if (next.pressedIn && next.pressedIn !== to) return void (await receiveTyping(next.pressedIn, next));
        await pressAgain(to, next);
        // One that was missed is pressed once more before the next. One that leads on takes the next along.
        await Promise.all([hearFramePage(), mayLeadOn(next) && ask(to, AFTER_PAGE)]);
        await untilComposed(typing);
        if (!isLatest()) return;
      }
      isOver =
        [...keepers].every((live) => live === to) &&
        (await release(typing, to, KEYBOARD_LIMIT_MS.within)) &&
        strokes.length === 0;
      if (!isLatest()) return;
    }
  } finally {
    if (isLatest()) underWay.delete(to.own);
  }
}

async function pressAgain(live: LiveView, stroke: StrayKey): Promise<void> {
  if (!stroke.pressedIn) return pressKey(live, stroke, 'again');
  await pressPointerAgain(live, stroke);
  // What was typed after it belongs to what it leads to, such as another tab. A page that hangs must not keep it for ever.
  const timeoutMs = KEYBOARD_LIMIT_MS.within / 2;
  if (live.view === live.own.window.page)
    await live.frames.main.call(untilAtRest, [timeoutMs], { timeoutMs }).catch(() => {});
}

/** Runs in the window's page, which marks how long it is choosing a tab, or giving one the keyboard. */
async function untilAtRest(limitMs: number): Promise<void> {
  const end = Date.now() + limitMs;
  const isChoosing = () => document.body?.matches('[data-choosing-tab], [data-gives-keyboard]');
  // A click on a control gives the keyboard back two frames later.
  for (let frames = 0; (frames < 3 || isChoosing()) && Date.now() < end; frames += 1)
    await new Promise(requestAnimationFrame);
}

/**
 * Waits while a letter is composed of several keys. A key that is pressed again in the middle of it would
 * come between its parts.
 */
async function untilComposed(typing: TypingAhead): Promise<void> {
  while (performance.now() - (typing.composingSince ?? Number.NEGATIVE_INFINITY) < COMPOSING_LIMIT_MS)
    await sleep(LOOK_AGAIN_MS);
}

/** Lets a page's kept keys go. False when it has kept more than are known here. */
async function release(
  { heard }: TypingAhead,
  live: LiveView,
  timeoutMs = TELLING_LIMIT_MS,
): Promise<boolean> {
  // A page whose next document is on the way would answer only then.
  if (live.awaitsDocument) return true;
  // The end of the loan releases them, and tells what was kept.
  if (isLentTo(live)) return true;
  const isReleased = await ask(live, (frame) => releaseKeysProgram(heard.get(frame) ?? 0), timeoutMs);
  // It begins to count anew when it has to keep keys once more.
  if (isReleased) for (const frame of live.frames.all) heard.delete(frame);
  return isReleased;
}

const mayLeadOn = ({ key, control, alt, meta }: KeyStroke) =>
  control || alt || meta || /^(Escape|F\d+)$/.test(key);

/**
 * Waits in the page until its own scripts have had the key. A key that the page may use first is given to the
 * host a moment after it was pressed.
 */
const AFTER_PAGE = 'new Promise((resolve) => setTimeout(resolve, 0, true))';

/** Runs it in all frames. False when one says no; one that says nothing doesn't object. */
async function ask(
  live: LiveView,
  program: string | ((frame: Frame) => string),
  timeoutMs = PATIENCE_MS,
): Promise<boolean> {
  const answers = live.frames.all.map((frame) =>
    frame
      .evaluate(typeof program === 'string' ? program : program(frame), { timeoutMs })
      .catch(() => undefined),
  );
  return !(await Promise.all(answers)).includes(false);
}

/**
 * Lets the page's keys go, once the frame page has told of all that went astray on the way, and an embedded document has
 * got the keyboard back. Those typed until then follow.
 */
export async function letKeysGo(live: LiveView): Promise<void> {
  await live.own.link.call(() => {}).catch(ignoreGone);
  await returnToFrame(live);
  // What the page has kept comes before all that is typed in the embedded document.
  if (await live.frames.main.evaluate(FRAME_HAS_KEYS)) await ask(live, FRAME_HAS_KEYS);
}

/**
 * Gives the keyboard back to the embedded document in which the person wrote. From outside the page its own
 * document gets the keyboard, and gives it back to an embedded one in which was written.
 */
async function returnToFrame({ writtenIn, frames, pretenders, returning }: LiveView): Promise<void> {
  if (!writtenIn || writtenIn.detached) return;
  await returning;
  // One that automation works in doesn't tell of each time.
  if (pretenders > 0) return;
  await frames.main.call(untilFocusIsPlaced, [PATIENCE_MS]).catch(ignoreGone);
}

/** Runs in the page. */
async function untilFocusIsPlaced(limitMs: number): Promise<void> {
  const isFree = () => (document.activeElement ?? document.body) === document.body;
  for (const end = Date.now() + limitMs; isFree() && Date.now() < end; )
    await new Promise((resolve) => setTimeout(resolve, 5));
}

/** Runs in the frame page, which may keep the keyboard a while after a dialog has closed. */
const isInDialog = () => Boolean(document.activeElement?.shadowRoot?.querySelector('dialog[open]'));

/** Gives a view the keyboard. It cannot get it behind a dialog, or in a window that isn't in front. */
export function takeKeyboard(live: LiveView): Promise<boolean> {
  const { view } = live;
  if (view.state.focused) return Promise.resolve(true);
  const { within, intoWindow } = KEYBOARD_LIMIT_MS;
  return new Promise((resolve) => {
    const timer = setTimeout(end, view.window.state.focused ? within : intoWindow);
    // One that was put away meanwhile, as by whoever goes on to another Space, never gets it. Neither does one behind a
    // question: a key that leads away from that would wait here, too.
    const look = setInterval(async () => {
      if (!view.state.visible || (await live.own.link.call(isInDialog).catch(() => false))) end();
    }, PATIENCE_MS);
    const stop = view.on('focus', end);
    live.takeKeyboard().catch(end);

    function end(): void {
      clearTimeout(timer);
      clearInterval(look);
      stop();
      resolve(view.state.focused);
    }
  });
}
