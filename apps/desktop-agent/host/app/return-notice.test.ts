import { expect, test } from 'vitest';

import { createReturnNotice } from './return-notice.ts';

test('what ended is told once, when all windows are back; the end of the browser is the larger news', () => {
  let hasWindow = false;
  const shown: string[] = [];
  const notice = createReturnNotice((text) => hasWindow && shown.push(text) > 0);
  notice.tell();
  notice.partEnded();
  notice.browserEnded();
  notice.partEnded();
  notice.pageEnded();
  notice.tell();
  hasWindow = true;
  notice.tell();
  expect(shown).toEqual([]);
  notice.windowsAreBack();
  notice.tell();
  expect(shown).toEqual([expect.stringContaining('The browser had to restart')]);

  notice.partEnded();
  notice.pageEnded();
  notice.tell();
  expect(shown[1]).toContain('the last words may be missing');
});
