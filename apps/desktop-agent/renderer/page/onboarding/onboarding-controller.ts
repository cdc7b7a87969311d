/*
 * Leads a new person through the welcome dialog or the import guide and stores how that ended. On
 * start, a stored state keeps both closed; otherwise one of them opens, depending on whether the
 * page has a welcome element. Both share one open flag, so the page hears of opening and closing
 * once per run. The guide stores its end at once, the welcome only after home and setup have had
 * their turn.
 */
import type {
  FirstRunEnd,
  OnboardingController,
  OnboardingGuideFeature,
  OnboardingOptions,
} from '../../contracts/onboarding/first-run.ts';
import type { WelcomeFinish } from '../../contracts/onboarding/welcome.ts';
import type { RendererRegistry } from '../../contracts/registry.ts';
import { nextFrame } from '../utilities/next-frame.ts';

const STATE_KEY = 'orvan.onboarding.v1';

/** The first run: the welcome dialog, or the guide on a page without one, and how it ended. */
export function createOnboardingController(
  options: OnboardingOptions,
  { getFeature, surfaceState }: Pick<RendererRegistry, 'getFeature' | 'surfaceState'>,
): OnboardingController {
  const { welcomeRoot, storage } = options;
  let isOpen = false;
  /** Made when it is first needed, which is hardly ever. */
  let guide: OnboardingGuideFeature | null = null;

  function showWelcome(isShown: boolean): void {
    if (welcomeRoot)
      surfaceState('onboarding').patch('onboarding-welcome', { hidden: !isShown, inert: false });
  }

  // Going from the welcome to the guide passes here twice, but onOpen is called only the first
  // time.
  function opened(): void {
    if (isOpen) return;
    isOpen = true;
    options.onOpen?.();
  }

  function end(state: FirstRunEnd): void {
    remember(state);
    close(state);
  }

  // Stores nothing by itself. The flag falls before onClose is called, so a callback that closes
  // again causes no second call.
  function close(state?: FirstRunEnd): void {
    guide?.close();
    showWelcome(false);
    const wasOpen = isOpen;
    isOpen = false;
    if (wasOpen) options.onClose?.(state);
  }

  /** Remembers how the first run ended. The dialogs must be closable even where nothing can be kept. */
  function remember(state: FirstRunEnd): void {
    try {
      storage.setItem(STATE_KEY, state);
    } catch {}
  }

  // Any text that is not empty counts, so a dismissed first run is as much over as a completed
  // one. Storage that cannot be read counts as not over.
  function isOver(): boolean {
    try {
      return Boolean(storage.getItem(STATE_KEY));
    } catch {
      return false;
    }
  }

  function open(): void {
    if (!welcomeRoot) {
      openImport();
      return;
    }
    guide?.close();
    welcomeRoot.dispatchEvent(new Event('onboarding-welcome:modechange'));
    showWelcome(true);
    opened();
    options.welcomeContinueButton?.focus();
  }

  function openImport(): void {
    showWelcome(false);
    opened();
    const { checkConnection, startConnection, loadImport, startImport } = options;
    guide = getFeature('onboardingGuide');
    guide?.open({
      requiresConnection: options.requiresConnection === true,
      requiresImport: options.requiresImport === true,
      starters: Array.isArray(options.starters) ? options.starters : [],
      checkConnection,
      startConnection,
      loadImport,
      startImport,
      onClose() {
        end('dismissed');
        options.onFirstRunFinished?.();
      },
      onComplete: options.finishAfterImport
        ? () => {
            end('completed');
            void options.onWelcomeComplete?.();
          }
        : undefined,
      async startTask(command) {
        // Stored before the task starts, so a task that fails does not bring the welcome back.
        end('completed');
        options.onFirstRunFinished?.();
        await options.startTask?.(command);
      },
    });
  }

  // Closes the dialog first but stores the state last. If onWelcomeComplete or startSetup throws,
  // nothing is stored and the next start opens the welcome again.
  async function finishWelcome({ startSetup, keepSetup, skipGuidedTour }: WelcomeFinish): Promise<void> {
    close('completed');
    const hasBackgroundSetup = typeof startSetup === 'function';
    const isHomeShown = await options.onWelcomeComplete?.({
      skipGuidedTour: skipGuidedTour === true,
      hasBackgroundSetup,
    });
    // Only a plain false means that home was not shown. A missing callback gives undefined, which
    // lets the setup start.
    if (isHomeShown === false) {
      keepSetup?.();
    } else {
      // Home is painted first.
      await nextFrame();
      await nextFrame();
      startSetup?.();
    }
    // Whoever quits before that has to be asked again, or what they chose is lost.
    remember('completed');
  }

  // A custom event sent without detail carries null, which becomes a finish with no setup to start
  // or keep.
  welcomeRoot?.addEventListener('capability-carousel:finish', (event) => {
    const { detail } = event as CustomEvent<WelcomeFinish | null>;
    void finishWelcome(detail ?? {});
  });

  return Object.freeze<OnboardingController>({
    initialize() {
      if (isOver()) {
        guide?.close();
        showWelcome(false);
        return false;
      }
      open();
      return true;
    },
    open,
    openImport,
    // Takes no state from the caller and stores none, so a first run closed this way is still open
    // to the next initialize.
    close: () => close(),
    completeConnection: () => guide?.completeConnection() ?? false,
  });
}
