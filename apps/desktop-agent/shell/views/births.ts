import type { EngineSession } from '../engine/connection.ts';
import type { FrameLink } from '../windows/frame-link.ts';
import type { FrameViewPlace, FrameViewSettings } from '../windows/frame-page.in-page.ts';
import { firstAddress } from './live-view.ts';
import type { ViewSessions } from './sessions.ts';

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
}

export async function createPage(birthplace: Birthplace): Promise<Born> {
  const { link, sessions, key, settings, place, document } = birthplace;
  const address = firstAddress(key, document);
  const appeared = sessions.targetAt(address);
  await link.command('add', key, settings, place, address);
  const targetId = await Promise.race([appeared, link.session.gone]);
  return { targetId, session: await sessions.attach(targetId) };
}
