/*
 * Tries each attachment limit at its edge, with limits small enough to count by hand.
 */
import { expect, test } from 'vitest';

import { validatePreparedAttachments } from './chat-attachment-policy.ts';

const limits = { count: 2, totalBytes: 4, textChars: 3 };
const image = (base64: string) => ({ imageDataUrl: `data:image/png;base64,${base64}` });

// Eight base64 characters stand for six bytes less padding: `AAAAAA==` gives 4 and passes,
// `AAAAAAA=` gives 5. The last pair adds 2 and 3.
test.each<[object[], string | undefined]>([
  [[{ text: 'abc' }, { text: 'abc' }], undefined],
  [[{}, {}, {}], 'The attachment count exceeds the current limit.'],
  [[{ text: 'abcd' }], 'Attachment text exceeds the current limit.'],
  [[image('AAAAAA==')], undefined],
  [[image('AAAAAAA=')], 'Attachment images exceed the current size limit.'],
  [[image('AAA='), image('AAAA')], 'Attachment images exceed the current size limit.'],
])('lets through what the limits allow: %#', (items, refusal) => {
  const validate = () => validatePreparedAttachments(items, limits);
  if (refusal) expect(validate).toThrow(refusal);
  else expect(validate()).toBe(items);
});
