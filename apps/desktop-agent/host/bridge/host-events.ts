import {
  type API_PROGRESS_EVENT,
  BRIDGE_EVENT_CHANNEL_NAMES,
  type HostEvent,
  type HostEventChannel,
} from '#shared/bridge/host-events.ts';
import { type ApiProgressPayload, BRIDGE_EVENT_CHANNEL, eventMessage } from '#shared/bridge/protocol.ts';
import type { EventArguments, EventAt, EventChannel, TypedEvent } from '#shared/contracts/host.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import type { SenderChecks } from './sender-checks.ts';
import type { BridgeSurfaces } from './surfaces.ts';

/**
 * What the host tells the UI unasked. Nothing is kept for pages that don't listen, but while the UI has no address, what
 * they are told waits.
 */
export interface HostEvents {
  /** To the window's page, and to every open internal document, which shows the same state. */
  pushToWindow<Channel extends EventChannel>(
    window: ShellWindow,
    channel: Channel,
    ...payload: EventArguments<EventAt<Channel>>
  ): void;
  /** To every page that shows the UI, for what all of them share. */
  pushToAll<Channel extends EventChannel>(
    channel: Channel,
    ...payload: EventArguments<EventAt<Channel>>
  ): void;
  pushToPage<Event extends TypedEvent>(page: PageView, event: Event, ...payload: EventArguments<Event>): void;
  pushToPage(page: PageView, event: typeof API_PROGRESS_EVENT, payload: ApiProgressPayload): void;
}

export function createHostEvents(surfaces: BridgeSurfaces, checks: SenderChecks): HostEvents {
  function pushToWindow(window: ShellWindow, channel: HostEventChannel, payload?: unknown): void {
    for (const page of [window.page, ...surfaces.internalDocuments]) {
      pushToPage(page, BRIDGE_EVENT_CHANNEL_NAMES[channel], payload);
    }
  }

  function pushToAll(channel: HostEventChannel, payload?: unknown): void {
    whenServed(() => {
      for (const page of checks.trustedPages()) {
        pushToPage(page, BRIDGE_EVENT_CHANNEL_NAMES[channel], payload);
      }
    });
  }

  function pushToPage(page: PageView, event: HostEvent | typeof API_PROGRESS_EVENT, payload?: unknown): void {
    whenServed(() => {
      if (checks.isTrustedFrontendContents(page))
        page.send(BRIDGE_EVENT_CHANNEL, eventMessage(event, payload));
    });
  }

  function whenServed(push: () => void): void {
    const { frontendAbsence } = surfaces;
    if (frontendAbsence) void frontendAbsence.then(push);
    else push();
  }

  return Object.freeze({ pushToWindow, pushToAll, pushToPage });
}
