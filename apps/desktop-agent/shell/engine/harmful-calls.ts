import type { Method } from './connection.ts';

const ANY_SESSION = 'any';
const BROWSER = 'browser';

/** Calls that the engine accepts and that then break the application. Found out the hard way. */
const HARMFUL: Partial<Record<Method, { on: string; when?: (params: object) => boolean; because: string }>> =
  {
    'Target.setAutoAttach': {
      on: BROWSER,
      because: 'the first window a page opens would hang that page for good',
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

export function refuseHarmfulCall(sessionId: string, method: Method, params: object | undefined): void {
  const rule = HARMFUL[method];
  if (!rule || (rule.on === BROWSER && sessionId !== '')) return;
  if (rule.when && !rule.when(params ?? {})) return;
  throw new Error(`${method} is refused: ${rule.because}.`);
}
