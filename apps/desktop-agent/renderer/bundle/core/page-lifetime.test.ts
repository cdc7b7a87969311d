import { expect, test, vi } from 'vitest';
import { createPageLifetime } from './page-lifetime.ts';

function hide(page: EventTarget, persisted: boolean) {
  page.dispatchEvent(Object.assign(new Event('pagehide'), { persisted }));
}

test('lets go of everything once, when the page is gone for good', () => {
  const page = new EventTarget();
  const lifetime = createPageLifetime(page);
  const order: string[] = [];
  lifetime.add(() => order.push('first'));
  const forget = lifetime.add(() => order.push('forgotten'));
  lifetime.add(() => order.push('last'));
  forget();

  hide(page, true);
  expect(order).toEqual([]);
  hide(page, false);
  hide(page, false);
  lifetime.dispose();
  expect(order).toEqual(['first', 'last']);

  lifetime.add(() => order.push('late'));
  expect(order).toEqual(['first', 'last', 'late']);
});

test('one failing disposer keeps no other from running', () => {
  const lifetime = createPageLifetime(new EventTarget());
  const last = vi.fn();
  lifetime.add(() => {
    throw new Error('broken');
  });
  lifetime.add(last);
  expect(() => lifetime.dispose()).toThrow(
    expect.objectContaining({ message: 'Page lifetime disposal failed', errors: [new Error('broken')] }),
  );
  expect(last).toHaveBeenCalledOnce();
  expect(() => lifetime.add('nothing' as never)).toThrow(
    new TypeError('Page lifetime disposer must be a function'),
  );
});

test('listeners and observers end with the page, or before', () => {
  const lifetime = createPageLifetime(new EventTarget());
  const button = new EventTarget();
  const listener = vi.fn();
  const stop = lifetime.listen(button, 'click', listener);
  lifetime.listen(button, 'click', listener);
  const observer = { observe: vi.fn(), disconnect: vi.fn() };
  expect(lifetime.observe(observer, 'target' as never)).toBe(observer);

  button.dispatchEvent(new Event('click'));
  expect(listener).toHaveBeenCalledTimes(1);
  stop();
  lifetime.dispose();
  button.dispatchEvent(new Event('click'));
  expect(listener).toHaveBeenCalledTimes(1);
  expect(observer.disconnect).toHaveBeenCalledOnce();

  const late = { observe: vi.fn(), disconnect: vi.fn() };
  lifetime.observe(late, 'target' as never);
  expect(late.disconnect).toHaveBeenCalledOnce();
});
