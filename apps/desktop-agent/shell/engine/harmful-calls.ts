import type { Method } from './connection.ts';

const ANY_SESSION = 'any';
const BROWSER = 'browser';

interface HarmfulCall {
  readonly on: string;
  readonly when?: (params: object) => boolean;
  readonly because: string;
}

/** Calls that the engine accepts and that then break the application. Found out the hard way. */
const CALLS: Partial<Record<Method, HarmfulCall>> = {
  'Target.setAutoAttach': {
    on: BROWSER,
    because: 'the first window a page opens would hang that page for good',
  },
  'Page.startScreenRecording': {
    on: ANY_SESSION,
    when: (params) => 'audio' in params,
    because: 'one time in thirty the engine crashes when a recording with sound is ended',
  },
  'Page.reload': {
    on: ANY_SESSION,
    because: 'it reloads the whole window with all its views; reload the view through its window',
  },
  'Runtime.evaluate': {
    on: ANY_SESSION,
    when: (params) => 'contextId' in params,
    because: 'context ids are used again after a navigation; name the context by its unique id',
  },
};

const HARMFUL = new Map<string, HarmfulCall>(Object.entries(CALLS));

export function refuseHarmfulCall(sessionId: string, method: string, params: object | undefined): void {
  const rule = HARMFUL.get(method);
  if (!rule || (rule.on === BROWSER && sessionId !== '')) return;
  if (rule.when && !rule.when(params ?? {})) return;
  throw new Error(`${method} is refused: ${rule.because}.`);
}
