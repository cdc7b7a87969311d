import { expect, onTestFinished, test, vi } from 'vitest';
import { createInertApi, standIn } from './inert-api.ts';

interface Anything {
  init(options: object): Anything & (() => void);
  isOpen(): boolean;
  Store: new () => Anything;
}

test('a missing part can be composed, driven, awaited and disposed of without doing anything', async () => {
  const feature = createInertApi<Anything>();
  const controller = feature.init({});
  expect(controller.isOpen()).toBeUndefined();
  expect(controller()).toBeUndefined();
  expect(new feature.Store().isOpen()).toBeUndefined();
  expect(await feature).toBe(feature);
});

test('a stub or stand-in that is called says so, once for each operation', () => {
  const said = vi.spyOn(console, 'debug').mockImplementation(() => undefined);
  onTestFinished(() => said.mockRestore());
  const controller = createInertApi<Anything>('menu').init({});
  controller.isOpen();
  controller.isOpen();
  const shelf = standIn<{ has(name: string): boolean }>('shelf', { has: (name) => name === 'one' });
  expect(shelf.has('one')).toBe(true);
  expect(said.mock.calls.flat()).toEqual([
    'Stub called: menu.init',
    'Stub called: menu.init().isOpen',
    'Stub called: shelf.has',
  ]);
});
