import { createSingleFlight } from '#shared/single-flight.ts';
import { FILES_ONLY_MESSAGE, splitAtEnter } from '#shared/tasks/unsent-text.ts';
import type { BrowserOpenOptions } from '../../contracts/tabs/pages/operations.ts';
import type { ChatAttachment } from '../../contracts/tasks/composer/chat-attachments.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { withoutSignIn } from '../../page/utilities/typed-login.ts';
import { browserDisplayDomain, guessesScheme } from '../../page/utilities/url-utils.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { homeNavigationAddress } from './home-intent.ts';
import { createHomeTaskLaunch, type HomeTaskOptions } from './home-task-launch.ts';

export interface HomeSubmission {
  submitHome(): Promise<void>;
  /** Settles when what was sent from here has its task, or is back in the field. Undefined when nothing is on its way. */
  whenBegun(): Promise<void> | undefined;
  /** Lets the submit button say what Enter will do. */
  syncHomeComposerIntent(): void;
  runHomeTask(message: string, options?: HomeTaskOptions): Promise<TaskResult | null>;
  runHomeMusicExample(command: string, query: string): Promise<void>;
  /** One quick start at a time, and only from Home, which also shows for a new task. */
  runHomeQuickStart<Outcome>(launch: () => Promise<Outcome>): Promise<Outcome | null>;
  resetHomeQuickStartState(): void;
}

/** A message of Home whose task is not there yet. Until then, all that is typed on belongs to that task. */
interface Launch {
  /** The tab in which it was sent. Whoever writes in another one means another task. */
  readonly tabId: string;
  readonly next: NextMessage[];
  readonly begun: PromiseWithResolvers<void>;
}

interface NextMessage {
  readonly message: string;
  readonly attachments: readonly ChatAttachment[];
  readonly launched: (result: unknown) => void;
}

export function createHomeSubmission(page: PageParts): HomeSubmission {
  const attachments = feature('chatAttachments');
  const starter = feature('taskStarter');
  const starterControls = window.OrvanRenderer.surfaceState('taskStarter');
  const { startInput } = page.stores.view;
  const { runHomeTask } = createHomeTaskLaunch(page);
  let isQuickStartPending = false;
  let launch: Launch | undefined;
  /** What was in the field when the message was sent that is still being looked at. Null once a task has it. */
  let atEnter: string | null = null;
  let submitting = Promise.resolve();

  // Whoever presses Enter again while a file is still being read means the same message.
  const submitText = createSingleFlight(async (): Promise<void> => {
    // Whoever has turned to something else meanwhile has its files and its privacy on screen: the message waits on Home.
    const isLeft = () => !page.assistant.isNewTaskComposerSurface();
    if (launch && launch.tabId !== selectedTabId()) await launch.begun.promise;
    const resolving = attachments.resolve().catch(() => null);
    const choice = page.composer.consumeHomeChoiceFor(startInput);
    const automation = await page.composer.resolveWorkflowForSubmission(startInput, {
      allowUnprefixedExact: !choice,
    });
    if (isLeft()) return;
    page.composer.closeComposerAutocomplete();
    if (page.voiceInput.isBusyFor(startInput)) return;
    page.voiceInput.stop({ discard: true });

    if (!startInput?.value.trim() && !attachments.hasAttachments()) return;
    const files = await resolving;
    if (!files || isLeft() || atEnter === null) return;
    const { text, next } = splitAtEnter(startInput?.value ?? '', atEnter);
    if (!text && files.length === 0) return;
    attachments.clear(files);
    if (automation && files.length === 0) {
      leaveInField(next);
      return void page.workflows.launchSavedWorkflow(automation);
    }

    const message = withoutSignIn(text) || FILES_ONLY_MESSAGE;
    if (launch) {
      launch.next.push({ message, attachments: files, launched: page.unsentText.leavingHome(text, files) });
      return leaveInField(next);
    }
    const speakResult = page.voiceInput.consumeResponse(startInput) === true;
    const privateSession = page.stores.privacy.isDraft();
    const typed = { text, choice, hasAttachments: files.length > 0 };
    const address = automation ? '' : homeNavigationAddress(typed);
    if (address) {
      if (choice?.kind !== 'search') {
        page.turns.setPrivateTaskDraft(false);
        leaveInField(next);
      }
      return openAddress(address, {
        incognito: privateSession,
        schemeIsGuessed: choice?.kind !== 'search' && guessesScheme(text),
      });
    }
    const launched = page.unsentText.leavingHome(text, files);
    leaveInField(next);
    void launchTask(message, { speakResult, privateSession, attachments: files }).then(launched);
  });

  function submitHome(): Promise<void> {
    atEnter = startInput?.value ?? '';
    submitting = submitText().finally(() => (atEnter = null));
    return submitting;
  }

  function whenBegun(): Promise<void> | undefined {
    if (atEnter === null) return launch?.begun.promise;
    return submitting.then(() => launch?.begun.promise);
  }

  const selectedTabId = () => page.stores.workspace.snapshot().selectedTabId;

  function leaveInField(next: string): void {
    starterControls.patch('start-command', { value: next });
    page.taskView.resizeHomeComposer();
    syncHomeComposerIntent();
  }

  async function launchTask(message: string, options: HomeTaskOptions): Promise<TaskResult | null> {
    const mine: Launch = { tabId: selectedTabId(), next: [], begun: Promise.withResolvers() };
    launch = mine;
    function end(): void {
      if (launch === mine) launch = undefined;
      mine.begun.resolve();
    }
    function onTaskCreated(taskId: string): void {
      end();
      for (const { message: next, attachments: files, launched } of mine.next.splice(0)) {
        page.followUps.enqueue(taskId, next, { attachments: files });
        launched(taskId);
      }
      if (page.stores.task.snapshot().currentTaskId !== taskId) return;
      const isBeingSent = startInput !== null && startInput.value === atEnter;
      page.unsentText.moveFromHome(taskId);
      page.turns.setPrivateTaskDraft(false);
      // Its files were still being read.
      if (!isBeingSent) return;
      atEnter = null;
      document.querySelector<HTMLFormElement>('#command-form')?.requestSubmit();
    }
    const result = await runHomeTask(message, { ...options, onTaskCreated });
    end();
    // Each goes back before what is on Home already.
    for (const { launched } of mine.next.toReversed()) launched(null);
    return result;
  }

  function openAddress(
    address: string,
    given: Pick<BrowserOpenOptions, 'incognito' | 'schemeIsGuessed'>,
  ): void {
    if (address.startsWith('orvanta:')) {
      void page.documents.openInternalAddress(address);
      return;
    }
    void page.browser.openShortcutUrl(address, {
      ...given,
      taskContext: false,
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
    const address = homeNavigationAddress(typed);
    starter.setIntent(
      address ? { kind: 'navigate', domain: browserDisplayDomain(address) } : { kind: 'task', domain: '' },
    );
  }

  return Object.freeze({
    submitHome,
    whenBegun,
    syncHomeComposerIntent,
    runHomeTask,
    async runHomeMusicExample(command: string, query: string) {
      if (!command.trim() || !query.trim()) return;
      const isActive = () => page.assistant.isNewTaskComposerSurface();
      // It is shown in the field, which may hold what the person is writing.
      const isFree = !startInput?.value;
      if (isFree && !(await starter.demonstrate(command.trim(), { isActive }))) return;
      await page.music.playFromQuery(query.trim());
    },
    async runHomeQuickStart<Outcome>(launch: () => Promise<Outcome>) {
      if (isQuickStartPending || !page.assistant.isNewTaskComposerSurface()) return null;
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
