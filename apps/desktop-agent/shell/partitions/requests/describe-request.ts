import type { Payload } from '../../engine/connection.ts';
import type { HeaderList, PageView, ResourceType } from '../../types/index.ts';

type Paused = Payload<'Fetch.requestPaused'>;
type EngineType = Paused['resourceType'];

const TYPES: Partial<Record<EngineType, ResourceType>> = {
  Stylesheet: 'stylesheet',
  Script: 'script',
  Image: 'image',
  Font: 'font',
  Media: 'media',
  XHR: 'fetch',
  Fetch: 'fetch',
  EventSource: 'fetch',
  WebSocket: 'websocket',
  Ping: 'ping',
};

export function resourceType(
  type: EngineType | undefined,
  frameId: string | undefined,
  view: PageView,
): ResourceType {
  if (type === 'Document') return frameId === view.targetId ? 'main-frame' : 'sub-frame';
  return (type && TYPES[type]) ?? 'other';
}

export function requestHeaders(headers: Paused['request']['headers']): HeaderList {
  return Object.entries(headers);
}

export function referrerOf(headers: Paused['request']['headers']): string {
  return headers.Referer ?? headers.referer ?? '';
}

export function inEngineWords(headers: HeaderList): { name: string; value: string }[] {
  return headers.map(([name, value]) => ({ name, value }));
}
