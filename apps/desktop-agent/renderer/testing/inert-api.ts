/** Members that make something and hand it back; all others only act or answer. */
const FACTORY = /^(?:init|create\w*|start)$/;

/** For collaborators that a test doesn't look at: whatever is asked of it does nothing and answers nothing. */
export function createInertApi<Api extends object>(): Api {
  return inert({}) as Api;
}

function inert(target: object): object {
  return new Proxy(Object.freeze(target), {
    get: (_target, member) => (typeof member === 'string' ? inertMember(member) : undefined),
    apply: () => undefined,
  });
}

function inertMember(name: string): unknown {
  // With a `then` of its own it would pass for a promise that never settles.
  if (name === 'then') return undefined;
  // What a factory makes may be a function itself, such as one that stops what was started.
  return FACTORY.test(name) ? () => inert(() => undefined) : () => undefined;
}
