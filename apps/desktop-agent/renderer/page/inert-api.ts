import { STUB_CALL } from '#shared/bridge/stub-call.ts';

const reported = new Set<string>();

/** Members that make something and hand it back; all others only act or answer. */
const FACTORY = /^(?:init|create\w*|start)$/;

/**
 * Stands where a feature or script will be: whatever is asked of it does nothing and answers nothing, so
 * that the rest of the page composes before every part of it is built.
 */
export function createInertApi<Api extends object>(name = 'unnamed'): Api {
  return inert({}, name) as Api;
}

/** Operations that stand in for those of an area not built yet: they answer as given, and tell of the call. */
export function standIn<Operations extends object>(
  name: string,
  operations: NoInfer<Operations>,
): Operations {
  const members = Object.entries(operations).map(([member, operation]) => [
    member,
    (...given: unknown[]) => {
      reportCall(`${name}.${member}`);
      return operation(...given);
    },
  ]);
  return Object.freeze(Object.fromEntries(members));
}

/** Says it once in the page's console, from where it reaches the development log. */
function reportCall(path: string): undefined {
  if (!reported.has(path)) console.debug(STUB_CALL + path);
  reported.add(path);
}

function inert(target: object, path: string): object {
  return new Proxy(Object.freeze(target), {
    get: (_target, member) =>
      typeof member === 'string' ? inertMember(target, member, `${path}.${member}`) : undefined,
    apply: () => reportCall(path),
    construct: () => inert({}, path),
  });
}

function inertMember(target: object, name: string, path: string): unknown {
  if (Object.hasOwn(target, name)) return Reflect.get(target, name);
  // With a `then` of its own it would pass for a promise that never settles.
  if (name === 'then') return undefined;
  // What a factory makes may be a function itself, such as one that stops what was started.
  if (FACTORY.test(name)) {
    return () => {
      reportCall(path);
      return inert(class {}, `${path}()`);
    };
  }
  return /^[A-Z]/.test(name) ? inert(class {}, path) : () => reportCall(path);
}
