import type { EngineSession } from '../engine/connection.ts';
import { ignoreGone } from '../engine/errors.ts';
import type { FrameLink } from '../windows/frame-link.ts';
import type { FrameViewPlace, FrameViewSettings } from '../windows/frame-page.in-page.ts';
import { BLANK_PAGE, firstAddress } from './live-view.ts';
import type { ViewSessions } from './sessions.ts';

const BLANK = 'about:blank';

/** A page that is there and waits to be made ready. */
export interface Born {
  readonly targetId: string;
  readonly session: EngineSession;
}

export interface Birthplace {
  readonly link: FrameLink;
  readonly sessions: ViewSessions;
  readonly key: string;
  readonly settings: FrameViewSettings;
  readonly place: FrameViewPlace;
  /** The document it begins with; the engine's own blank one unless told otherwise. */
  readonly document?: string | undefined;
}

/** A page that another page opened. */
export interface Popup {
  /** By which the frame page knows it. */
  readonly question: number;
  readonly targetId: string;
  readonly url: string;
  readonly referrer: string;
}

export async function createPage(birthplace: Birthplace): Promise<Born> {
  const { link, sessions, key, settings, place, document } = birthplace;
  const address = firstAddress(key, document);
  const appeared = sessions.targetAt(address);
  await link.command('add', key, settings, place, address);
  const targetId = await Promise.race([appeared, link.session.gone]);
  return { targetId, session: await sessions.attach(targetId) };
}

/**
 * The engine would load the address before anything of ours is in the page. Its first request is stopped, and the page
 * loads again as if nothing had been; a blank page in between makes the engine take a new document.
 */
export async function adoptPage(birthplace: Birthplace, popup: Popup): Promise<Born> {
  const { link, sessions, key, settings, place } = birthplace;
  const { targetId, question, url } = popup;
  const session = await sessions.attach(targetId);
  await Promise.all([
    url === BLANK ? undefined : stopFirstRequest(session),
    link.command('adopt', question, key, settings, place),
  ]);
  return { targetId, session };
}

/** Begins with what the page was opened for; a blank one is written by its opener. */
export async function showFirstAddress(session: EngineSession, { url, referrer }: Popup): Promise<void> {
  if (url === BLANK) return;
  await session.send('Page.navigate', { url: BLANK_PAGE });
  session.send('Page.navigate', { url, referrer, transitionType: 'link' }).catch(ignoreGone);
}

async function stopFirstRequest(session: EngineSession): Promise<void> {
  const stopped = new Promise<void>((resolve, reject) => {
    const off = session.on('Fetch.requestPaused', ({ requestId }) => {
      off();
      session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).then(() => resolve(), reject);
    });
  });
  await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] });
  await Promise.race([stopped, session.gone]);
  await session.send('Fetch.disable');
}
