import type { Params } from './client.ts';

/**
 * The engine's unique names for a page's script contexts. It numbers them anew after a navigation, so that a call meant
 * for the old page could run in the new one; the names don't come again.
 */
export interface ContextNames {
  hear(event: string, payload: Params): void;
  translate(method: string, params: Params): Params;
}

/** Calls that take a unique name, with the parameter that has the number. */
const NUMBER_PARAMETERS: Partial<Record<string, string>> = {
  'Runtime.evaluate': 'contextId',
  'Runtime.callFunctionOn': 'executionContextId',
};

export function createContextNames(): ContextNames {
  const uniqueNames = new Map<unknown, string>();

  function hear(event: string, payload: Params): void {
    if (event === 'Runtime.executionContextCreated') {
      const { id, uniqueId } = payload.context as { id: number; uniqueId: string };
      uniqueNames.set(id, uniqueId);
    }
    if (event === 'Runtime.executionContextDestroyed') uniqueNames.delete(payload.executionContextId);
    if (event === 'Runtime.executionContextsCleared') uniqueNames.clear();
  }

  function translate(method: string, params: Params): Params {
    const parameter = NUMBER_PARAMETERS[method];
    if (parameter === undefined || params[parameter] === undefined) return params;
    const { [parameter]: id, ...rest } = params;
    const uniqueContextId = uniqueNames.get(id);
    if (uniqueContextId === undefined) throw new Error('Cannot find context with specified id');
    return { ...rest, uniqueContextId };
  }

  return Object.freeze({ hear, translate });
}
