import type { EngineSession, Payload } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { ConsoleLine, LoadFailure, ViewHistory } from '../types/index.ts';
import { isFirstAddress, type LiveView } from './live-view.ts';
import type { Arrival } from './past.ts';

/**
 * How long a page may take to make way for the next document. A page that is well makes way for the next
 * document at once.
 */
const MAKES_WAY_WITHIN_MS = 5_000;
/**
 * When the next script of a page that hangs is ended. Whoever presses a button again that does not answer
 * starts its script again: it runs after the one before.
 */
const NEXT_SCRIPT_AFTER_MS = 200;

/** Turns what the engine tells of a document's session into the events and the state of the view. */
export function watchLife(live: LiveView, session: EngineSession): void {
  const { events, state, frames } = live;
  const statuses = new Map<string, number>();
  const isMain = (frameId: string) => frameId === live.targetId;
  let method = '';
  /** The request for the next document of the main frame. */
  let requested = '';
  let hasOwnEntry = false;
  /** The address of the document on screen if a form was sent for it. Others that it gives itself need no form. */
  let formAnswer = '';
  /** Loaders of the engine's own error pages, which are no documents for anyone but the person. */
  const errorPages = new Set<string>();
  let endOfScript: NodeJS.Timeout | undefined;
  /** The history as it will be with the document of a loader, where a step leads to it. */
  const histories = new Map<string, ViewHistory>();
  /** How many documents the page has had. */
  let documents = 0;

  const isFormAnswer = (url: string) => formAnswer !== '' && withoutFragment(url) === formAnswer;

  /**
   * Tells an event once the history is known. Events wait for the history, so that whoever hears them finds
   * the state complete; their order stays.
   */
  function tell(event: () => void): void {
    if (live.historyKnown) void live.historyKnown.then(event);
    else event();
  }

  function readHistory(arrival: Omit<Arrival, 'answersForm'>): void {
    const former = live.historyKnown;
    const reading = untilHistoryShows(arrival)
      .catch(ignoreGone)
      .then(() => former);
    live.historyKnown = reading;
    void reading.then(() => {
      if (live.historyKnown === reading) live.historyKnown = undefined;
    });
  }

  /**
   * Waits until the engine's history has the page that has arrived. The page tells that it is there a moment
   * before the engine has moved on in its history.
   */
  async function untilHistoryShows(arrival: Omit<Arrival, 'answersForm'>): Promise<void> {
    const { url } = arrival;
    const answersForm = isFormAnswer(url);
    for (let tries = 0; tries < 15; tries++) {
      // While the page changes processes the engine refuses the question.
      const isThere = await live.past.arrive({ ...arrival, answersForm }).catch(() => false);
      // A page may have given itself the next address meanwhile, which has a reading of its own.
      if (isThere || state.current.closed || state.current.url !== url) return;
      await new Promise((resolve) => setTimeout(resolve, 3 + tries * 3));
    }
    await live.past.read();
  }

  session.on('Page.frameRequestedNavigation', ({ frameId, reason, url, disposition }) => {
    if (isMain(frameId) && reason === 'anchorClick' && disposition === 'currentTab')
      live.leaving.linkPressed(url);
  });
  session.on('Page.frameStartedNavigating', ({ frameId, url, loaderId, navigationType }) => {
    const frame = frames.byId(frameId);
    const inPage = navigationType.endsWith('ameDocument');
    if (isMain(frameId) && !inPage) {
      live.awaitsDocument = true;
      method = '';
      hasOwnEntry = navigationType === 'differentDocument';
      const history = live.past.setsOut(url);
      if (history) histories.set(loaderId, history);
      // A page that listens is asked before it is left, and only then is the next one requested.
      makeWay();
    }
    if (!frame || isFirstAddress(url)) return;
    const before = documents;
    tell(() =>
      events.emit('navigation-started', {
        url,
        frame,
        mainFrame: isMain(frameId),
        // A page that another one opened gets its first document by a reload.
        reload: navigationType.startsWith('reload') && frame.url !== '',
        returning: navigationType === 'historyDifferentDocument' || live.past.isReturning,
        inPage,
        arrived: isMain(frameId) && documents > before,
      }),
    );
  });
  session.on('Page.frameStartedLoading', ({ frameId }) => {
    if (isMain(frameId)) tell(() => setLoading(true));
  });
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (!isMain(frameId)) return embeddedWentOn();
    live.awaitsDocument = false;
    tell(() => setLoading(false));
  });

  /**
   * Tells when an embedded document has gone on to another page. A link in an embedded document makes an
   * entry, too. What the page itself does has a reading of its own.
   */
  function embeddedWentOn(): void {
    tell(() => {
      if (live.awaitsDocument) return;
      const { current } = state.current.history;
      const tellStep = (now: ViewHistory) => {
        if (!live.historyKnown && now.current !== current) events.emit('embedded-went-on', undefined);
      };
      live.past.read().then(tellStep).catch(ignoreGone);
    });
  }

  function setLoading(loading: boolean): void {
    if (state.change({ loading })) events.emit('loading', loading);
  }

  session.on('Network.requestWillBeSent', ({ requestId, frameId = '', type, redirectResponse, request }) => {
    if (type !== 'Document') return;
    const document = { url: request.url, mainFrame: isMain(frameId) };
    if (document.mainFrame) {
      method = request.method;
      requested = requestId;
      // A slow server may take its time, and the page goes on meanwhile.
      clearTimeout(endOfScript);
    }
    if (redirectResponse) tell(() => events.emit('redirected', { ...document, from: redirectResponse.url }));
    tell(() => events.emit('document-requested', { ...document, method: request.method }));
  });
  session.on('Network.requestWillBeSentExtraInfo', ({ requestId }) => {
    if (requestId === requested) tell(() => events.emit('document-request-sent', undefined));
  });
  /**
   * Notes that a page changes its document. From the server's answer until a moment after the new one is there, keys
   * reach no page.
   */
  function changesDocument(frameId: string): void {
    if (isMain(frameId) && state.current.focused) live.own.escapedKeys.unwatched();
  }

  /**
   * Ends a script that keeps the next document waiting. A script that never ends would keep its page in place
   * for ever, and the new document outside.
   */
  function makeWay(): void {
    clearTimeout(endOfScript);
    // The blank page that a view begins with has none. The engine would end the first script of the new document.
    if (state.current.url === '') return;
    const endScript = () => {
      if (!live.awaitsDocument || state.current.closed) return;
      session.send('Runtime.terminateExecution').catch(ignoreGone);
      endOfScript = setTimeout(endScript, NEXT_SCRIPT_AFTER_MS).unref();
    };
    endOfScript = setTimeout(endScript, state.current.responsive ? MAKES_WAY_WITHIN_MS : 0).unref();
  }

  session.on('Network.responseReceived', ({ frameId = '', loaderId, type, response }) => {
    if (type !== 'Document') return;
    statuses.set(loaderId, response.status);
    changesDocument(frameId);
    if (isMain(frameId)) makeWay();
  });
  session.on('Page.frameNavigated', ({ frame: { id, url, urlFragment = '', loaderId, unreachableUrl } }) => {
    const frame = frames.byId(id);
    const httpStatus = statuses.get(loaderId) ?? 0;
    statuses.delete(loaderId);
    const history = histories.get(loaderId);
    histories.delete(loaderId);
    changesDocument(id);
    if (isMain(id)) {
      live.awaitsDocument = false;
      documents += 1;
    }
    if (!frame || isFirstAddress(`${url}${urlFragment}`)) return;
    if (isMain(id)) {
      const shownUrl = unreachableUrl ?? `${url}${urlFragment}`;
      const answersForm = method === 'POST';
      formAnswer = answersForm ? withoutFragment(shownUrl) : '';
      state.change({ url: shownUrl, answersForm, title: '', icons: [], crashed: false });
      readHistory({
        url: state.current.url,
        isNew: formAnswer !== '' && hasOwnEntry,
        isDocument: !unreachableUrl,
        history,
      });
    }
    // The engine puts up an error page of its own; the failure has been told by then.
    if (unreachableUrl) return void errorPages.add(loaderId);
    tell(() => events.emit('committed', { url: frame.url, frame, mainFrame: isMain(id), httpStatus }));
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    const frame = frames.byId(frameId);
    if (!frame) return;
    if (isMain(frameId)) {
      state.change({ url, answersForm: isFormAnswer(url) });
      readHistory({ url, isNew: false, isDocument: false });
    } else embeddedWentOn();
    tell(() => events.emit('navigated-in-page', { url, frame, mainFrame: isMain(frameId) }));
  });
  session.on('Page.lifecycleEvent', ({ frameId, name, loaderId }) => {
    const frame = frames.byId(frameId);
    if (!frame?.url || isFirstAddress(frame.url) || errorPages.has(loaderId)) return;
    const where = { frame, mainFrame: isMain(frameId) };
    if (name === 'DOMContentLoaded') tell(() => events.emit('dom-ready', where));
    if (name === 'load') tell(() => events.emit('loaded', where));
  });
  session.on('Runtime.consoleAPICalled', (payload) => events.emit('console', describeConsole(payload)));
  session.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception, url = '', lineNumber } }) =>
    events.emit('console', {
      level: 'error',
      message: exception?.description ?? text,
      url,
      line: lineNumber + 1,
    }),
  );
}

const withoutFragment = (url: string) => url.replace(/#.*/s, '');

/** Tells of the document that an adopted page had before anybody listened: one that needed no request. */
export function tellMissedDocument(live: LiveView, shown: Payload<'Page.frameNavigated'>['frame']): void {
  const frame = live.frames.main;
  if (frame.url !== '' || !URL.canParse(shown.url)) return;
  live.frames.navigated(live.session, shown);
  live.state.change({ url: frame.url });
  live.events.emit('committed', { url: frame.url, frame, mainFrame: true, httpStatus: 0 });
}

const LEVELS: Partial<Record<string, ConsoleLine['level']>> = {
  debug: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

function describeConsole({ type, args, stackTrace }: Payload<'Runtime.consoleAPICalled'>): ConsoleLine {
  const place = stackTrace?.callFrames[0];
  return {
    level: LEVELS[type] ?? 'info',
    message: args
      .map((arg) => String(arg.value ?? arg.unserializableValue ?? arg.description ?? arg.type))
      .join(' '),
    url: place?.url ?? '',
    line: (place?.lineNumber ?? -1) + 1,
  };
}

/** Tells of a load that failed. */
export function tellFailure(live: LiveView, failure: LoadFailure, mainFrame: boolean): void {
  live.events.emit('load-failed', { ...failure, mainFrame });
}
