import { createSingleFlight } from '#shared/single-flight.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { FILES_ONLY_MESSAGE } from '../tasks/contract.ts';
import { homeNavigationAddress } from './home-intent.ts';
import { createHomeTaskLaunch, type HomeTaskOptions } from './home-task-launch.ts';

export interface HomeSubmission {
  submitHome(): Promise<void>;
  /** Lets the submit button say what Enter will do. */
  syncHomeComposerIntent(): void;
  runHomeTask(message: string, options?: HomeTaskOptions): Promise<TaskResult | null>;
  runHomeMusicExample(command: string, query: string): Promise<void>;
  /** One quick start at a time, and only from Home itself. */
  runHomeQuickStart<Outcome>(launch: () => Promise<Outcome>): Promise<Outcome | null>;
  resetHomeQuickStartState(): void;
}

export function createHomeSubmission(page: PageParts): HomeSubmission {
  const attachments = feature('chatAttachments');
  const starter = feature('taskStarter');
  const starterControls = window.OrvanRenderer.surfaceState('taskStarter');
  const { startInput } = page.stores.view;
  const { browserDisplayDomain } = window.OrvanUrlUtils;
  const { runHomeTask } = createHomeTaskLaunch(page);
  let isQuickStartPending = false;

  // Whoever presses Enter again while a file is still being read means the same message.
  const submitHome = createSingleFlight(async (): Promise<void> => {
    // Whoever has turned to something else meanwhile has its files and its privacy on screen: the message waits on Home.
    const isLeft = () => !page.assistant.isNewTaskComposerSurface();
    const choice = page.composer.consumeHomeChoiceFor(startInput);
    const automation = await page.composer.resolveWorkflowForSubmission(startInput, {
      allowUnprefixedExact: !choice,
    });
    if (isLeft()) return;
    page.composer.closeComposerAutocomplete();
    if (page.voiceInput.isBusyFor(startInput)) return;
    page.voiceInput.stop({ discard: true });

    if (!startInput?.value.trim() && !attachments.hasAttachments()) return;
    const files = await attachments.resolve();
    if (!files || isLeft()) return;
    const text = startInput?.value.trim() ?? '';
    if (!text && files.length === 0) return;
    attachments.clear();
    if (automation && files.length === 0) return void page.workflows.launchSavedWorkflow(automation);

    const speakResult = page.voiceInput.consumeResponse(startInput) === true;
    const privateSession = page.stores.privacy.isDraft();
    const typed = { text, choice, hasAttachments: files.length > 0 };
    const address = automation ? '' : homeNavigationAddress(typed, window.OrvanUrlUtils);
    const isKept = !address && !privateSession;
    const launched = isKept ? page.unsentText.leavingHome(text, files) : undefined;
    if (choice?.kind !== 'search') {
      page.turns.setPrivateTaskDraft(false);
      starterControls.patch('start-command', { value: '' });
    }
    page.taskView.resizeHomeComposer();
    syncHomeComposerIntent();

    if (address) return openAddress(address, privateSession);
    const options = { speakResult, privateSession, attachments: files };
    void runHomeTask(text || FILES_ONLY_MESSAGE, options).then(launched);
  });

  function openAddress(address: string, incognito: boolean): void {
    if (address.startsWith('orvanta:')) {
      void page.documents.openInternalAddress(address);
      return;
    }
    void page.browser.openShortcutUrl(address, {
      taskContext: false,
      incognito,
      manualNavigation: true,
      reuseExisting: false,
    });
  }

  function syncHomeComposerIntent(): void {
    if (!startInput || !document.getElementById('start-send')) return;
    const typed = {
      text: startInput.value,
      choice: page.composer.selectedHomeChoice(),
      hasAttachments: attachments.hasAttachments(),
    };
    const address = homeNavigationAddress(typed, window.OrvanUrlUtils);
    starter.setIntent(
      address ? { kind: 'navigate', domain: browserDisplayDomain(address) } : { kind: 'task', domain: '' },
    );
  }

  return Object.freeze({
    submitHome,
    syncHomeComposerIntent,
    runHomeTask,
    async runHomeMusicExample(command: string, query: string) {
      if (!command.trim() || !query.trim()) return;
      const isActive = () => page.assistant.isDefaultHomeSurface();
      if (!(await starter.demonstrate(command.trim(), { isActive }))) return;
      await page.music.playFromQuery(query.trim());
    },
    async runHomeQuickStart<Outcome>(launch: () => Promise<Outcome>) {
      if (isQuickStartPending || !page.assistant.isDefaultHomeSurface()) return null;
      isQuickStartPending = true;
      try {
        return await launch();
      } finally {
        isQuickStartPending = false;
      }
    },
    resetHomeQuickStartState() {
      isQuickStartPending = false;
    },
  });
}
