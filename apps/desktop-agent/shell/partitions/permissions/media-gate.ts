import { setTimeout as sleep } from 'node:timers/promises';
import { createSequence } from '#shared/sequence.ts';
import { FRAME_PAGE_URL } from '../../engine/installation.ts';
import type { Internals } from '../../internals.ts';
import type { Frame, MediaType, Messages, PageView } from '../../types/index.ts';
import { MEDIA_CHANNEL } from './permission-questions.in-page.ts';

const BOTH: readonly MediaType[] = ['audio', 'video'];
const DEVICES = { audio: 'microphone', video: 'camera' } as const;
const MOST_CALLS = 32;
/** How long the engine is given to act on a yes before the devices are set for another one. */
const SETTLE_MS = 500;

interface Wanted {
  readonly frame?: Frame;
  readonly mediaTypes: readonly MediaType[];
}

/**
 * Tells the microphone from the camera, which the engine's question doesn't. Pages say beforehand what they want,
 * and may lie. So the engine holds them to it: a view gets only those devices that the application itself may use at
 * that moment.
 */
export function createMediaGate(engine: Internals['engine'], messages: Messages) {
  const calls = new WeakMap<PageView, (Wanted & { readonly call: unknown; readonly origin: string })[]>();
  const inTurn = createSequence();
  let last = { devices: '', at: 0 };

  // A call is told with what it wants, and once more without when it has ended.
  messages.handle(MEDIA_CHANNEL, ({ view, frame, origin }, call, ...wants) => {
    const others = (calls.get(view) ?? []).filter((one) => one.frame !== frame || one.call !== call);
    const mediaTypes = BOTH.filter((_, index) => wants[index] === true);
    if (mediaTypes.length > 0) others.push({ call, frame, origin, mediaTypes });
    calls.set(view, others.slice(-MOST_CALLS));
  });

  /** What the oldest open call of this origin wants; both for a page that has said nothing. */
  function takeWanted(view: PageView, origin: string): Wanted {
    const open = calls.get(view) ?? [];
    const wanted = open.find((one) => one.origin === origin && !one.frame?.detached);
    if (!wanted?.frame) return { mediaTypes: BOTH };
    open.splice(open.indexOf(wanted), 1);
    return { frame: wanted.frame, mediaTypes: wanted.mediaTypes };
  }

  async function setDevices(mediaTypes: readonly MediaType[]): Promise<void> {
    const devices = mediaTypes.join();
    if (devices !== last.devices) await sleep(Math.max(0, last.at + SETTLE_MS - Date.now()));
    for (const type of BOTH)
      await engine.connection.root.send('Browser.setPermission', {
        permission: { name: DEVICES[type] },
        setting: mediaTypes.includes(type) ? 'granted' : 'denied',
        origin: FRAME_PAGE_URL.slice(0, -1),
      });
    last = { devices, at: Date.now() };
  }

  /** True when a yes, given right now, opens these devices and no others. */
  function openOnly(mediaTypes: readonly MediaType[]): Promise<boolean> {
    return inTurn(() => setDevices(mediaTypes)).then(
      () => true,
      () => false,
    );
  }

  return Object.freeze({ takeWanted, openOnly });
}
