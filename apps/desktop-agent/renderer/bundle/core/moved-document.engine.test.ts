import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

test('a component whose node moves into another window still answers and redraws there', async () => {
  const page = await pages.open();
  await pages.run(
    page,
    `import { render } from 'preact';
     import { useState } from 'preact/hooks';
     import { SurfaceElement } from './bundle/core/surface-element.tsx';
     import { surfaceState } from './bundle/core/surface-state.ts';

     function Counter() {
       const [count, setCount] = useState(0);
       return (
         <div>
           <button id="count" onClick={() => setCount(count + 1)}>Count</button>
           {Array.from({ length: count }, (_, index) => <i key={index}>{index}</i>)}
           <SurfaceElement surface="taskHeader" id="task-title" as="input" />
         </div>
       );
     }
     const host = document.createElement('section');
     document.body.append(host);
     render(<Counter />, host);
     window.moveAway = () => window.open('about:blank').document.body.append(host);
     window.rename = (value) => surfaceState('taskHeader').patch('task-title', { value });
     window.title = () => surfaceState('taskHeader').get('task-title').value;`,
  );
  const [popup] = await Promise.all([page.waitForEvent('popup'), page.evaluate('void moveAway()')]);

  await popup.click('#count');
  await popup.click('#count');
  await expect.poll(() => popup.locator('i').allTextContents()).toEqual(['0', '1']);
  expect(await popup.evaluate(() => document.querySelector('i')?.ownerDocument === document)).toBe(true);

  await page.evaluate('rename("from the opener")');
  expect(await popup.inputValue('#task-title')).toBe('from the opener');
  await popup.fill('#task-title', 'typed in the popup');
  expect(await page.evaluate('title()')).toBe('typed in the popup');
});
