import { expect, test } from 'vitest';
import { createInertApi } from './inert-api.ts';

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
