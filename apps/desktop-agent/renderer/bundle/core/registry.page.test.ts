import { expect, test } from 'vitest';
import { FEATURE_NAMES } from './feature-names.ts';
import { registerFeature, registry } from './registry.ts';

test('a feature is offered once, frozen, also under the global older scripts look for', () => {
  const agents = { open: () => true };
  expect(registry.getFeature('agents')).toBeNull();
  expect(registerFeature('agents', agents)).toBe(agents);
  registerFeature('music', {});
  registerFeature('settingsAsk', {});

  expect(agents).toSatisfy(Object.isFrozen);
  expect(registry.getFeature('agents')).toBe(agents);
  expect(window.OrvanAgents).toBe(agents);
  expect(window.OrvanMediaFeature).toBe(registry.getFeature('music'));
  expect(window).not.toHaveProperty('OrvanSettingsAsk');
  expect(registry.listFeatures()).toEqual(['agents', 'music', 'settingsAsk']);
});

test.each([
  ['', {}, 'Renderer feature name is required.'],
  ['todos', null, 'Renderer feature todos must expose a bridge object.'],
  ['todos', () => {}, 'Renderer feature todos must expose a bridge object.'],
])('refuses %j with %j', (name, api, message) => {
  expect(() => registerFeature(name as 'todos', api as object)).toThrow(new TypeError(message));
});

test('the first registration of a name stays', () => {
  const first = registerFeature('todos', {});
  expect(() => registerFeature('todos', {})).toThrow('Renderer feature todos is already registered.');
  expect(registry.getFeature('todos')).toBe(first);
});

test('every feature has its place', () => {
  expect(FEATURE_NAMES).toHaveLength(173);
});
