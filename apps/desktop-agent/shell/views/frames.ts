import type { EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import { names, PIECE_LENGTH, WORLD } from '../pages/page-program.ts';
import { values } from '../pages/values.ts';
import type { Frame, PageView, Sender } from '../types/index.ts';
import { createFrameScripting, type ScriptPlace } from './scripting.ts';

type Context = Payload<'Runtime.executionContextCreated'>['context'];
type EngineFrame = Payload<'Page.frameNavigated'>['frame'];

interface KnownFrame {
  readonly frame: Frame;
  readonly parent: string | undefined;
  session: EngineSession;
  url: string;
  name: string;
  origin: string;
  detached: boolean;
  /** The script contexts by world. They go with their document. */
  readonly contexts: Map<string, Context>;
}

export interface Frames {
  /** Follows the frames of one more process. */
  follow(session: EngineSession, rootFrameId: string): void;
  /** A frame shows another document. */
  navigated(session: EngineSession, frame: EngineFrame): void;
  readonly main: Frame;
  readonly all: readonly Frame[];
  byId(id: string): Frame | undefined;
  /** Who speaks in a context of a session, for which the engine vouches, and how to answer that very document. */
  speaker(session: EngineSession, contextId: number): Speaker | undefined;
  /** Starts over with another page, after a view has moved. */
  reset(): void;
}

export interface Speaker {
  readonly sender: Sender;
  readonly answer: (text: string) => void;
}

const PAGE_WORLD = '';

export function createFrames(view: () => PageView, mainFrameId: () => string): Frames {
  const frames = new Map<string, KnownFrame>();
  const contexts = new WeakMap<EngineSession, Map<number, Context>>();

  function follow(session: EngineSession, rootFrameId: string): void {
    const own = new Map<number, Context>();
    contexts.set(session, own);
    const root = frames.get(rootFrameId);
    if (root) move(root, session);
    else add(rootFrameId, undefined, session);

    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => add(frameId, parentFrameId, session));
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // A swapped frame goes on in another process and another session.
      if (reason !== 'swap') remove(frameId);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      // What was embedded in a document of another process goes without a word.
      removeChildren(frame.id);
      navigated(session, frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      const known = frames.get(frameId);
      if (known) known.url = url;
    });
    session.on('Runtime.executionContextCreated', ({ context }) => {
      own.set(context.id, context);
      frames.get(frameIdOf(context))?.contexts.set(worldOf(context), context);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      const context = own.get(executionContextId);
      own.delete(executionContextId);
      if (context) forget(context);
    });
    session.on('Runtime.executionContextsCleared', () => {
      for (const context of own.values()) forget(context);
      own.clear();
    });
  }

  function navigated(session: EngineSession, frame: EngineFrame): void {
    const known = frames.get(frame.id) ?? add(frame.id, frame.parentId, session);
    known.url = `${frame.url}${frame.urlFragment ?? ''}`;
    known.name = frame.name ?? '';
    known.origin = originOf(frame.securityOrigin);
  }

  function forget(context: Context): void {
    const known = frames.get(frameIdOf(context));
    if (known?.contexts.get(worldOf(context)) === context) known.contexts.delete(worldOf(context));
  }

  function move(known: KnownFrame, session: EngineSession): void {
    known.session = session;
    known.contexts.clear();
  }

  function add(id: string, parent: string | undefined, session: EngineSession): KnownFrame {
    const existing = frames.get(id);
    if (existing) return existing;
    const place: ScriptPlace = {
      get session() {
        return known.session;
      },
      frameId: id,
      get detached() {
        return known.detached;
      },
      context: (world) => known.contexts.get(world === 'page' ? PAGE_WORLD : WORLD)?.uniqueId,
    };
    const known: KnownFrame = {
      parent,
      session,
      url: '',
      name: '',
      origin: 'null',
      detached: false,
      contexts: new Map(),
      frame: Object.freeze({
        id,
        get view() {
          return view();
        },
        get parent() {
          return parent === undefined ? undefined : frames.get(parent)?.frame;
        },
        get url() {
          return known.url;
        },
        get origin() {
          return known.origin;
        },
        get name() {
          return known.name;
        },
        get detached() {
          return known.detached;
        },
        send: (channel: string, ...args: unknown[]) =>
          deliver(known, `event ${channel}\n${values.encode(args)}`),
        ...createFrameScripting(place),
      }),
    };
    frames.set(id, known);
    return known;
  }

  function remove(id: string): void {
    const known = frames.get(id);
    if (!known) return;
    known.detached = true;
    frames.delete(id);
    removeChildren(id);
  }

  function removeChildren(id: string): void {
    for (const [childId, child] of frames) if (child.parent === id) remove(childId);
  }

  function speaker(session: EngineSession, contextId: number): Speaker | undefined {
    const context = contexts.get(session)?.get(contextId);
    const known = context && frames.get(frameIdOf(context));
    if (!known) return undefined;
    const { frame, url } = known;
    return {
      sender: Object.freeze({ view: view(), frame, url, origin: originOf(context.origin) }),
      answer: (text) => void deliverTo(session, context.uniqueId, text),
    };
  }

  return Object.freeze({
    follow,
    navigated,
    speaker,
    byId: (id: string) => frames.get(id)?.frame,
    get main() {
      const main = frames.get(mainFrameId());
      if (!main) throw new Error('The view has no document yet.');
      return main.frame;
    },
    get all() {
      return [...frames.values()].map((known) => known.frame);
    },
    reset() {
      for (const known of frames.values()) known.detached = true;
      frames.clear();
    },
  });
}

/** Hands a message to the document that is there now; without one nobody listens either. */
function deliver(known: KnownFrame, text: string): void {
  const context = known.contexts.get(WORLD);
  if (context) void deliverTo(known.session, context.uniqueId, text);
}

async function deliverTo(session: EngineSession, uniqueContextId: string, text: string): Promise<void> {
  const sent: Promise<unknown>[] = [];
  for (let start = 0; start < text.length; start += PIECE_LENGTH) {
    const end = start + PIECE_LENGTH;
    const work = session.send('Runtime.callFunctionOn', {
      functionDeclaration: `function (text, more) { globalThis.${names.receiver}?.(text, more); }`,
      arguments: [{ value: text.slice(start, end) }, { value: end < text.length }],
      uniqueContextId,
      silent: true,
    });
    sent.push(work.catch(ignoreGone));
  }
  await Promise.all(sent);
}

function frameIdOf(context: Context): string {
  return (context.auxData as { frameId?: string } | undefined)?.frameId ?? '';
}

function worldOf(context: Context): string {
  return (context.auxData as { isDefault?: boolean } | undefined)?.isDefault ? PAGE_WORLD : context.name;
}

/** An origin as pages know it. The engine writes an opaque one in several ways. */
function originOf(origin: string): string {
  return origin === '' || origin === '://' ? 'null' : origin;
}
