import { expect, test } from 'vitest';

import type { JsonRecord } from '#shared/checks.ts';
import {
  bindProviderSourceArguments,
  prepareProviderSource,
  providerSourceIsCurrent,
} from './source-bindings.ts';

const source = {
  items: [{ title: 'A', count: 0, gone: null }],
  late: '$completedOutputs.x',
  constructor: 'x',
};

test.for([
  ['$source.items[0].title', 'A'],
  ['$source.items.0.count', 0],
  ['see $source.items', 'see $source.items'],
  ['$stepsX', '$stepsX'],
  ['$source = fopen($path);', '$source = fopen($path);'],
  ['$source->close();', '$source->close();'],
])('%s binds %j', ([reference, value]) => {
  expect(bindProviderSourceArguments({ list: [reference] }, source)).toEqual({ list: [value] });
});

test.for([
  ['$source.items[02]', 'Invalid source reference'],
  ['$source.items.0.title.length', 'Available fields at this path: none.'],
  ['$source.constructor', 'Missing source field constructor'],
  ['$source.items.0.gone', 'Missing source value'],
  ['$source', 'Unresolved task output reference'],
])('%s is refused', ([reference, message]) => {
  expect(() => bindProviderSourceArguments(reference, source)).toThrow(message);
});

test('content is saved as a document, which is current until it is edited', async () => {
  const saved = { id: 'one', path: 'content/one', revision: 'r1', title: '', body: '', html: '' };
  const documents = {
    saveContentDocument: async (input: JsonRecord) => Object.assign(saved, input),
    loadContentDocument: async () => saved,
    loadContentImage: async () => new Uint8Array(),
  };
  const prepared = await prepareProviderSource(documents, [{ body: 'Hello' }, 'plain']);
  expect(prepared).toMatchObject([
    { answer: 'Hello', document: { title: 'Content draft', revision: 'r1' } },
    'plain',
  ]);
  expect(await providerSourceIsCurrent(documents, prepared)).toBe(true);

  saved.revision = 'r2';
  expect(await providerSourceIsCurrent(documents, prepared)).toBe(false);
  await expect(prepareProviderSource(documents, prepared)).rejects.toThrow('The retained source changed.');
});
