import type { EngineConnection, EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { EngineAccess, PageSession, PageSessions } from '../internals.ts';
import { createPieceJoiner, type MessageHub } from '../pages/messages.ts';
import { keyRulesProgram, names, pageProgram, WORLD } from '../pages/page-program.ts';
import type { KeyRule, Off, PageScript } from '../types/index.ts';
import { installKeyRules } from './key-rules.ts';
import type { LiveView } from './live-view.ts';

export interface ViewSessions extends Pick<PageSessions, 'prepare' | 'addPartitionScript'> {
  /** The target that shows an address, as soon as there is one. */
  targetAt(url: string): Promise<string>;
  attach(targetId: string): Promise<EngineSession>;
  /**
   * Makes a view's page ready for its first document. A page that another one opened has a blank one already, which
   * gets our scripts too: its opener may write into it, and a document of the same origin takes over its globals.
   */
  prepareView(live: LiveView, page?: { readonly hasDocument: boolean }): Promise<void>;
  /** The view whose page began a worker or a frame with a process of its own. */
  ownerOf(targetId: string): LiveView | undefined;
}

export interface SessionParts {
  readonly engine: EngineAccess;
  readonly hub: MessageHub;
  /** Keys of the whole application. */
  readonly sharedRules: () => readonly KeyRule[];
  /** Listens to a document's session before anything happens in it. */
  readonly watch: (live: LiveView, session: EngineSession) => void;
}

const KINDS: Record<string, PageSession['kind']> = {
  iframe: 'frame',
  worker: 'worker',
  shared_worker: 'worker',
  service_worker: 'service-worker',
};

export function createSessions(parts: SessionParts): ViewSessions {
  const steps = new Set<(page: PageSession) => Promise<void> | void>();
  const awaited = new Map<string, (targetId: string) => void>();
  const scripts = new Map<string, Set<PageScript>>();
  const owners = new Map<string, LiveView>();

  parts.engine.onStart(({ root }) => {
    const seen = ({ targetInfo }: Payload<'Target.targetCreated'>) => {
      awaited.get(targetInfo.url)?.(targetInfo.targetId);
      awaited.delete(targetInfo.url);
    };
    root.on('Target.targetCreated', seen);
    root.on('Target.targetInfoChanged', seen);
    root.on('Target.targetDestroyed', ({ targetId }) => owners.delete(targetId));
  });

  async function attach(targetId: string): Promise<EngineSession> {
    const { connection } = parts.engine;
    const { sessionId } = await connection.root.send('Target.attachToTarget', { targetId, flatten: true });
    return connection.session(sessionId);
  }

  async function prepareView(live: LiveView, { hasDocument } = { hasDocument: false }): Promise<void> {
    await prepare(parts.engine.connection, live, live.session, 'page', live.targetId, hasDocument);
    // A page of this computer is there at once.
    if (hasDocument || live.options.local) return;
    // The blank document that it begins with has the keyboard for as long as a slow site is awaited.
    const rules = keyRulesProgram([...live.keyRules, ...parts.sharedRules()]);
    await live.frames.main.evaluate(`${pageProgram([], live.pressedAgain).isolated} ${rules}`);
  }

  async function prepare(
    connection: EngineConnection,
    live: LiveView,
    session: EngineSession,
    kind: PageSession['kind'],
    targetId: string,
    runImmediately = false,
  ): Promise<void> {
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = connection.session(sessionId);
      owners.set(targetInfo.targetId, live);
      prepare(connection, live, child, KINDS[targetInfo.type] ?? 'worker', targetInfo.targetId)
        // A page whose frame waits for ever is worse than a frame that lacks something.
        .finally(() => child.send('Runtime.runIfWaitingForDebugger'))
        .catch(ignoreGone);
    });
    const work: Promise<unknown>[] = [];
    if (kind === 'page' || kind === 'frame') {
      for (const document of live.documents) if (document.closed) live.documents.delete(document);
      live.documents.add(session);
      live.frames.follow(session, targetId);
      parts.watch(live, session);
      work.push(...prepareDocuments(live, session, runImmediately));
    }
    work.push(
      session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
      ...[...steps].map(async (step) => step({ session, view: live.view, kind })),
    );
    await Promise.all(work);
  }

  function prepareDocuments(
    live: LiveView,
    session: EngineSession,
    runImmediately: boolean,
  ): Promise<unknown>[] {
    const join = createPieceJoiner();
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== names.binding) return;
      const text = join(executionContextId, payload);
      if (text === undefined) return;
      const speaker = live.frames.speaker(session, executionContextId);
      if (speaker) parts.hub.receive(text, speaker.sender, speaker.answer);
    });
    const pageScripts = [...partitionScripts(live.options.partition), ...live.scripts];
    const program = pageProgram(pageScripts, live.pressedAgain);
    return [
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Network.enable', { maxTotalBufferSize: 0, maxResourceBufferSize: 0 }),
      session.send('Runtime.addBinding', { name: names.binding, executionContextName: WORLD }),
      installKeyRules(session, [...live.keyRules, ...parts.sharedRules()], runImmediately),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: program.isolated,
        worldName: WORLD,
        runImmediately,
      }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: program.page, runImmediately }),
    ];
  }

  function partitionScripts(partition: string): readonly PageScript[] {
    return [...(scripts.get(partition) ?? [])];
  }

  return Object.freeze({
    attach,
    prepareView,
    ownerOf: (targetId: string) => owners.get(targetId),
    targetAt: (url: string) =>
      new Promise<string>((resolve) => {
        awaited.set(url, resolve);
      }),
    prepare(step: (page: PageSession) => Promise<void> | void): Off {
      steps.add(step);
      return () => void steps.delete(step);
    },
    addPartitionScript(partition: string, script: PageScript): Off {
      const own = scripts.get(partition) ?? new Set();
      scripts.set(partition, own.add(script));
      return () => void own.delete(script);
    },
  });
}
