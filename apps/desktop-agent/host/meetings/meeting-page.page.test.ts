import { expect, test } from 'vitest';

import { showCaptions } from './meeting-page.in-page.ts';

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
