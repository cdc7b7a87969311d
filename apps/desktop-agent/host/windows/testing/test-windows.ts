import { createOnboardingWindowPresentation } from '../onboarding-window.ts';
import { createShellWindows } from '../shell-windows.ts';
import { createWindowListeners } from '../window-listeners.ts';
import { createWorkspaceWindows } from '../workspace-windows.ts';

type Parts = Parameters<typeof createShellWindows>[0];

/** The host's windows without a UI in them, and without tabs unless the test brings some. */
export function createTestWindows(parts: Pick<Parts, 'windows' | 'screens'> & Partial<Parts>) {
  const listeners = createWindowListeners();
  const nothing = async () => {};
  const windows = createShellWindows({
    workspace: createWorkspaceWindows(),
    listeners,
    tabs: {
      opened: nothing,
      askToLeave: async () => true,
      askToMove: async () => true,
      handOver: nothing,
      closed: nothing,
    },
    mayClose: async () => true,
    onboarding: createOnboardingWindowPresentation(parts.screens),
    firstPlace: { read: () => undefined, follow() {} },
    title: 'Orvanta',
    theme: { appWindowBackground: () => '#ffffff', newWindowBackground: () => ({}) },
    pageScripts: () => [],
    fill: nothing,
    showInDock: nothing,
    quitting: () => false,
    showError: nothing,
    inBackground: false,
    ...parts,
  });
  return { windows, listeners };
}
