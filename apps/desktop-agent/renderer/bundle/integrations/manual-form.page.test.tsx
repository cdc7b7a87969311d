import { render } from 'preact';
import { expect, test } from 'vitest';

import { ManualConnectionForm } from './manual-form.tsx';

test('what is typed right after the form has opened is its first field’s, not the web page’s beside it', () => {
  render(
    <ManualConnectionForm origin="https://example.com" method="mcp" onClose={() => {}} onSaved={() => {}} />,
    document.body,
  );

  // Without waiting: a frame later the page may have the keyboard.
  expect(document.activeElement?.getAttribute('name')).toBe('endpoint');
});
