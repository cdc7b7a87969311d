/*
 * Plays the end of the welcome dialog with a home page that shows only when the test says so, to
 * check that the first run is remembered after the setup has started.
 */
import { expect, test, vi } from 'vitest';
import type { OnboardingOptions } from '../../contracts/onboarding/first-run.ts';
import { createOnboardingController } from './onboarding-controller.ts';

test('who quits before the chosen setup has begun is welcomed again', async () => {
  const welcomeRoot = document.createElement('section');
  const home = Promise.withResolvers<boolean>();
  const storage = { getItem: () => '', setItem: vi.fn() };
  const options = { welcomeRoot, storage, onWelcomeComplete: () => home.promise };
  const surface = { surfaceState: () => ({ patch() {} }), getFeature: () => null };
  createOnboardingController(options as unknown as OnboardingOptions, surface as never).initialize();

  // The check runs inside the callback: were the state already stored, it would throw and the test
  // would fail.
  const startSetup = vi.fn(() => expect(storage.setItem).not.toHaveBeenCalled());
  welcomeRoot.dispatchEvent(new CustomEvent('capability-carousel:finish', { detail: { startSetup } }));
  home.resolve(true);
  await vi.waitFor(() => expect(storage.setItem).toHaveBeenCalledWith(expect.any(String), 'completed'));
  expect(startSetup).toHaveBeenCalledOnce();
});
