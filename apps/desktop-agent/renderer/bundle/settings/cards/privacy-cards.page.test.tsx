import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';
import { DiagnosticsCard } from './privacy-cards.tsx';

test.each([
  [null, undefined],
  [false, 'false'],
  [true, 'true'],
])('crash diagnostics can be switched only where reports can be sent (%s)', (enabled, shown) => {
  vi.stubGlobal('orvanBrowser', { getDiagnosticsEnabled: () => enabled });
  const root = document.createElement('div');
  onTestFinished(() => {
    render(null, root);
    vi.unstubAllGlobals();
  });
  render(<DiagnosticsCard />, root);
  const control = root.querySelector('[role=switch]');
  expect(control && String((control as HTMLInputElement).checked)).toBe(shown ?? null);
});
