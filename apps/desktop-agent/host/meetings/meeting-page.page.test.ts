import { expect, test, vi } from 'vitest';

import { readCaptions, showCaptions } from './meeting-page.in-page.ts';

test('captions are turned on as soon as the call offers them, and stay off once the person turned them off until the next recording', () => {
  showCaptions(false);
  document.body.innerHTML = '<button aria-label="Leave call"></button><button aria-label="Turn on captions">';
  const button = document.querySelectorAll('button')[1] as HTMLButtonElement;
  button.onclick = () => {
    const isOff = button.getAttribute('aria-label') === 'Turn on captions';
    button.setAttribute('aria-label', isOff ? 'Turn off captions' : 'Turn on captions');
  };
  showCaptions(false);
  showCaptions(false);
  expect(button.getAttribute('aria-label')).toBe('Turn off captions');
  button.click();
  showCaptions(false);
  expect(button.getAttribute('aria-label')).toBe('Turn on captions');
  showCaptions(true);
  expect(button.getAttribute('aria-label')).toBe('Turn off captions');
});

test('an answer that is given twice is read twice, one that is found inside of another row once, and a long one whole', () => {
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 9, 9));
  const row = (speaker: string, text: string) =>
    `<p data-caption-index><b class="speaker">${speaker}</b> <i data-caption-text>${text}</i></p>`;
  const long = `And${' so on'.repeat(300)}?`;
  document.body.innerHTML = `<div jsname="dsyhDe"><div>${row('Bob', 'Yes')}</div>${row('Ada', long)}${row('Bob', 'Yes')}</div>`;
  expect(readCaptions().map(({ text }) => text)).toEqual(['Yes', long, 'Yes']);
});
