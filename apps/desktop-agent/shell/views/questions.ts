import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineSession } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { LeaveReason, Off, PageDialog, PageDialogAnswer, ViewQuestions } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

type Answerer<Question, Answer> = (question: Question) => Answer | Promise<Answer>;

/** One place for whoever answers a question, and what counts while nobody does. */
export interface Post<Question, Answer> {
  fill(answerer: Answerer<Question, Answer>): Off;
  ask(question: Question): Promise<Answer>;
  readonly filled: boolean;
}

export function createPost<Question, Answer>(otherwise: Answer): Post<Question, Answer> {
  let current: Answerer<Question, Answer> | undefined;
  return Object.freeze({
    fill(answerer: Answerer<Question, Answer>): Off {
      current = answerer;
      return () => {
        if (current === answerer) current = undefined;
      };
    },
    async ask(question: Question) {
      try {
        return current ? await current(question) : otherwise;
      } catch (error) {
        console.error('[Orvanta] A question of a page could not be answered:', error);
        return otherwise;
      }
    },
    get filled() {
      return current !== undefined;
    },
  });
}

export interface Leaving {
  /** The page wants a confirmation; the engine has already been told to go on. */
  objected(): void;
  /** A link of the page was pressed that leads to this address. */
  linkPressed(url: string): void;
  /** Tells that a program presses links, until what it returns is called. */
  drive(): () => void;
  /** Whether the navigation that comes now may leave the page. */
  mayLeave(url: string): Promise<boolean>;
}

export function createLeaving(answer: Post<LeaveReason, 'leave' | 'stay'>): Leaving {
  let objecting = false;
  let link: { readonly url: string; readonly reason: LeaveReason } | undefined;
  let drivers = 0;
  return {
    objected() {
      objecting = true;
    },
    linkPressed(url) {
      link = { url, reason: drivers > 0 ? 'driven-link' : 'link' };
    },
    drive() {
      drivers++;
      return () => void drivers--;
    },
    async mayLeave(url) {
      // A link for another program, such as a mail address, was followed by no request.
      const reason = objecting ? 'objection' : link?.url === url && link.reason;
      objecting = false;
      link = undefined;
      return !reason || (await answer.ask(reason)) === 'leave';
    },
  };
}

export interface QuestionPosts {
  readonly dialog: Post<PageDialog, PageDialogAnswer>;
  readonly leave: Post<LeaveReason, 'leave' | 'stay'>;
  readonly windowOpen: Post<
    Parameters<Parameters<ViewQuestions['answerWindowOpen']>[0]>[0],
    Awaited<ReturnType<Parameters<ViewQuestions['answerWindowOpen']>[0]>>
  >;
}

export function createPosts(): QuestionPosts {
  return {
    dialog: createPost({ accept: false }),
    leave: createPost('leave'),
    windowOpen: createPost({ action: 'deny' }),
  };
}

export function createQuestions(live: LiveView, posts: QuestionPosts): ViewQuestions {
  /**
   * Whether the page wants to be asked before it is left. A page that is too busy to answer may hold
   * something; one that is gone has nothing to say.
   */
  async function objectsToLeaving({ toPerson = false } = {}): Promise<boolean> {
    const { url, crashed } = live.state.current;
    if (toPerson && (!url || crashed)) return false;
    // What was written may stand in an embedded document.
    const answers = live.frames.all.map((frame) =>
      Promise.race([
        frame.call(pageObjects, [toPerson], { world: 'page' }).catch(() => false),
        sleep(ASK_PAGE_LIMIT_MS, !toPerson, { ref: false }),
      ]),
    );
    return (await Promise.all(answers)).includes(true);
  }

  async function askToLeave(): Promise<boolean> {
    return !(await objectsToLeaving({ toPerson: true })) || (await posts.leave.ask('objection')) === 'leave';
  }

  return {
    answerDialog: posts.dialog.fill,
    answerWindowOpen: posts.windowOpen.fill,
    answerLeave: posts.leave.fill,
    askToLeave,
    objectsToLeaving,
  };
}

const ASK_PAGE_LIMIT_MS = 1_000;

/** Runs in the page. */
function pageObjects(onlyIfUsed: boolean): boolean {
  if (onlyIfUsed && !navigator.userActivation.hasBeenActive) return false;
  const event = document.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent;
  event.initEvent('beforeunload', false, true);
  window.dispatchEvent(event);
  return event.defaultPrevented || (typeof event.returnValue === 'string' && event.returnValue !== '');
}

/** Answers what a page asks the person, or us. */
export function answerDialogs(
  session: EngineSession,
  posts: QuestionPosts,
  leaving: Leaving,
  takeQuestion: (text: string) => Promise<string> | undefined,
): void {
  let open = new AbortController();
  session.on('Page.javascriptDialogClosed', () => open.abort());
  session.on('Page.javascriptDialogOpening', ({ type, message, defaultPrompt = '', url }) => {
    open = new AbortController();
    const closed = open.signal;
    void answer()
      // A late answer would go to what the page asks next.
      .then((choice) => closed.aborted || session.send('Page.handleJavaScriptDialog', choice))
      .catch(ignoreGone);

    async function answer(): Promise<{ accept: boolean; promptText?: string }> {
      if (type === 'beforeunload') {
        // The engine leaves whatever it is told; the request for the next document is held instead.
        leaving.objected();
        return { accept: true };
      }
      const own = type === 'prompt' ? takeQuestion(message) : undefined;
      if (own) return { accept: true, promptText: await own };
      const { accept, text } = await posts.dialog.ask({
        kind: type,
        message,
        defaultText: defaultPrompt,
        url,
        closed,
      });
      return { accept, ...(text !== undefined && { promptText: text }) };
    }
  });
}
