/*
 * Checks the registry's promises about registering, refusing and lazily making features. The
 * registry is module state that these tests share, so order matters: the exact list in the first
 * test holds only while nothing else has been registered.
 */
import { expect, test, vi } from 'vitest';
import { offerFeature, registerFeature, registry } from './registry.ts';

test('a feature is offered once, frozen, also as a page global', () => {
  const agents = { open: () => true };
  expect(registry.getFeature('agents')).toBeNull();
  expect(registerFeature('agents', agents as never)).toBe(agents);
  registerFeature('music', { init: vi.fn() });
  registerFeature('secureStorageRecovery', { isFailure: () => false, recover: async () => false });

  // Freezing happens in place, so the caller's own object is the one frozen and handed out.
  expect(agents).toSatisfy(Object.isFrozen);
  expect(registry.getFeature('agents')).toBe(agents);
  expect(window.OrvanAgents).toBe(agents);
  expect(window.OrvanMediaFeature).toBe(registry.getFeature('music'));
  expect(registry.listFeatures()).toEqual(['agents', 'music', 'secureStorageRecovery']);
});

test.each([
  ['', {}, 'Renderer feature name is required.'],
  ['todos', null, 'Renderer feature todos must expose a bridge object.'],
  ['todos', () => {}, 'Renderer feature todos must expose a bridge object.'],
])('refuses %j with %j', (name, api, message) => {
  expect(() => registerFeature(name as 'todos', api as never)).toThrow(new TypeError(message));
});

test('the first registration of a name stays', () => {
  const first = registerFeature('todos', {} as never);
  expect(() => registerFeature('todos', {} as never)).toThrow(
    'Renderer feature todos is already registered.',
  );
  expect(registry.getFeature('todos')).toBe(first);
});

test('an offered feature is made when it is first asked for, by either name, and only then', () => {
  const make = vi.fn(() => ({}));
  offerFeature('spaces', make);
  expect(registry.listFeatures()).toContain('spaces');
  expect(make).not.toHaveBeenCalled();
  // Reading the global runs the getter and makes the feature; the lookup by name then gets the
  // kept object.
  expect(window.OrvanSpaces).toBe(registry.getFeature('spaces'));
  expect(make).toHaveBeenCalledOnce();
});
