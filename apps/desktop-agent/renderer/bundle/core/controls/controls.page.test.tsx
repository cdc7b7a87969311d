import { render } from 'preact';
import { expect, test, vi } from 'vitest';
import { ActionButtons } from './action-buttons.tsx';
import { AgentEnabledControl } from './agent-enabled-control.tsx';
import { Button } from './button.tsx';

function draw(element: preact.ComponentChild) {
  const root = document.body.appendChild(document.createElement('div'));
  render(element, root);
  return root;
}

test.each([
  [{}, 'ui-button ui-button--secondary'],
  [
    { variant: 'primary', size: 'compact', className: 'mine' },
    'ui-button ui-button--primary ui-button--compact mine',
  ],
] as const)('a button of %j has the classes %j', (props, classes) => {
  const ref = { current: null as HTMLButtonElement | null };
  const button = draw(<Button {...props} ref={ref} />).querySelector('button');
  expect(button?.className).toBe(classes);
  expect(ref.current).toBe(button);
});

test('the secondary action never submits, and no class changes what an action means', () => {
  const row = draw(
    <ActionButtons
      tone="danger"
      size="compact"
      primary={{ label: 'Delete', type: 'submit', className: 'is-danger ui-button--quiet' }}
      secondary={{ label: 'Keep', type: 'submit', className: 'is-primary primary ui-button--danger mine' }}
    >
      <span />
    </ActionButtons>,
  );
  const [keep, remove] = row.querySelectorAll('button');
  expect([keep?.type, keep?.className]).toEqual([
    'button',
    'ui-button ui-button--secondary ui-button--compact mine',
  ]);
  expect([remove?.type, remove?.className]).toEqual([
    'submit',
    'ui-button ui-button--danger ui-button--compact is-danger',
  ]);
  expect(row.firstElementChild?.firstElementChild?.tagName).toBe('SPAN');
});

test('an agent’s switch says what it knows', () => {
  const onChange = vi.fn();
  const control = (enabled?: boolean) => {
    const root = draw(<AgentEnabledControl label="Cookies" enabled={enabled} onChange={onChange} />);
    return { text: root.textContent, input: root.querySelector('input')! };
  };
  const loading = control();
  expect([loading.text, loading.input.disabled]).toEqual(['Loading…', true]);
  expect(control(true).input.getAttribute('aria-checked')).toBe('true');

  const off = control(false);
  expect([off.text, off.input.disabled, off.input.checked]).toEqual(['Off', false, false]);
  expect(off.input.getAttribute('role')).toBe('switch');
  off.input.click();
  expect(onChange).toHaveBeenCalledExactlyOnceWith(true);
});
