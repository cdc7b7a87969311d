/** Members that make something and hand it back; all others only act or answer. */
const FACTORY = /^(?:init|create\w*|start)$/;

/**
 * Stands where a feature or script will be: whatever is asked of it does nothing and answers nothing, so
 * that the rest of the page composes before every part of it is built.
 */
export function createInertApi<Api extends object>(): Api {
  return inert({}) as Api;
}

function inert(target: object): object {
  return new Proxy(Object.freeze(target), {
    get: (_target, member) => (typeof member === 'string' ? inertMember(target, member) : undefined),
    apply: () => undefined,
    construct: () => inert({}),
  });
}

function inertMember(target: object, name: string): unknown {
  if (Object.hasOwn(target, name)) return Reflect.get(target, name);
  // With a `then` of its own it would pass for a promise that never settles.
  if (name === 'then') return undefined;
  // What a factory makes may be a function itself, such as one that stops what was started.
  if (FACTORY.test(name)) return () => inert(class {});
  return /^[A-Z]/.test(name) ? inert(class {}) : () => undefined;
}
