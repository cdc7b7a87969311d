/*
 * Pins down small rules of the core that need no rendered component: filling in the brand name,
 * routing clicks, choosing message ids, leaving a closed page and composing controllers. Each test
 * calls the real function with plain facts or mocks and compares the result.
 */
import { expect, test, vi } from 'vitest';
import { brandText } from './brand-text.ts';
import { composeController } from './compose-controller.ts';
import { documentClickRouting } from './document-click-routing.ts';
import { userMessageIdFor, userMessageIdHeader } from './user-message-id.ts';
import { workspaceTransition } from './workspace-transition.ts';

test('the product’s name comes from the page, and a missing one stays a placeholder', () => {
  // The name holds "$&", which a plain string replacement would expand to the matched text. It has
  // to come out literally.
  document.documentElement.dataset.brandName = 'Name$&';
  expect(brandText('{{BRAND_NAME}} and {{BRAND_NAME}} at {{BRAND_DOMAIN}}')).toBe(
    'Name$& and Name$& at {{BRAND_DOMAIN}}',
  );
  expect(brandText(undefined)).toBe('undefined');
});

test('a click that launches something reaches nobody else', () => {
  document.body.innerHTML = '<button id="launch"></button><button id="other"></button>';
  const [launchButton, other] = document.querySelectorAll('button');
  const own = vi.fn();
  launchButton!.addEventListener('click', own);
  const action = { dispatch: vi.fn() };
  // Returning true says that the target was a launcher; only then is the click kept from the
  // button's own listener and from the action dispatcher.
  const launch = { dispatch: vi.fn((target: EventTarget | null) => target === launchButton) };
  const routing = documentClickRouting.start({ document, launch, action });

  launchButton!.click();
  expect(own).not.toHaveBeenCalled();
  expect(action.dispatch).not.toHaveBeenCalled();
  other!.click();
  expect(action.dispatch).toHaveBeenCalledOnce();
  routing.dispose();
  // Disposing twice must do no harm. Afterwards the launch button's own listener hears its click,
  // the first one it gets.
  routing.dispose();
  launchButton!.click();
  expect(own).toHaveBeenCalledOnce();
});

// A continuation yields no id even where one is given, and a fixed response of mere blanks counts
// as none.
test.each([
  [{ hasMessage: true }, 'new'],
  [{ hasMessage: false }, null],
  [{ hasMessage: true, options: { userMessageId: 'given' } }, 'given'],
  [{ hasMessage: true, options: { userMessageId: 'given', continuation: {} } }, null],
  [{ hasMessage: true, options: { fixedResponse: 'text' } }, null],
  [{ hasMessage: true, options: { fixedResponse: ' ' } }, 'new'],
  [{ hasMessage: true, options: { suppressUserMessageCount: true } }, null],
])('the message of the turn %j counts under %j', (turn, id) => {
  expect(userMessageIdFor({ createId: () => 'new', ...turn })).toBe(id);
});

test('without an id there is no header', () => {
  // A failing id source must not fail the turn: the error is swallowed and the header left out.
  const createId = () => {
    throw new Error('no randomness');
  };
  expect(userMessageIdHeader(userMessageIdFor({ hasMessage: true, createId }))).toEqual({});
  expect(userMessageIdHeader('a')).toEqual({ 'x-orvan-user-message-id': 'a' });
});

// Pages that remain outrank the originating task, and that outranks home. The task is reset only
// in the last case, where there is task state but no task to return to.
test.each([
  [undefined, 'home', false],
  [{ remainingPageCount: 2, originatingTaskId: 't', hasTaskState: true }, 'browser', false],
  [{ originatingTaskId: 't', hasTaskState: true }, 'task', false],
  [{ hasTaskState: true }, 'home', true],
])('closing a page with %j leads to %s', (facts, destination, resetTask) => {
  expect(workspaceTransition.resolveBrowserPageClose(facts)).toEqual({ destination, resetTask });
});

test('a controller never takes one operation from two of its parts', () => {
  // The name alone decides: even the very same function under "run" in two parts is refused.
  const run = () => 'ran';
  expect(composeController('task', [{ run }, { stop: run }]).run()).toBe('ran');
  expect(() => composeController('task', [{ run }, { run }])).toThrow(
    'task controller capability is duplicated: run',
  );
});
