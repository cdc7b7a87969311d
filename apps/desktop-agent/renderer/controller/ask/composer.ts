import { createEpoch } from '#shared/epoch.ts';
import { FILES_ONLY_MESSAGE, splitAtEnter } from '#shared/tasks/unsent-text.ts';
import type { AskTurnOptions } from '../../contracts/ask/session.ts';
import { brandText } from '../../page/utilities/brand-text.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createTypingPlace } from '../start/typing-place.ts';
import { askNext, expectTurns, whenWidthChanges, writeOnPress } from '../tasks/contract.ts';
import { STILL_LOADING, showOwningTask } from './open-ask.ts';

const HIGHEST = 132;
const BUILDER_READS_NO_FILES =
  'The Agent Builder can’t read files. Remove the file, and paste what the agent should know.';
const STILL_RESTORING = 'That conversation is still restoring. Try again in a moment.';

type Ask = (message: string, options: AskTurnOptions) => unknown;

export type AskComposer = ReturnType<typeof createAskComposer>;

export function isAgentBuilderDraftPage({ document, stores }: PageParts): boolean {
  const { preferencesRoute, agentBuilderDraftId } = stores.browser.snapshot();
  return (
    document.kind === 'agent-builder' && preferencesRoute === 'agent-builder' && agentBuilderDraftId !== ''
  );
}

/** The field of the Ask panel. Its text is the draft of the view on screen, and is kept with that view. */
export function createAskComposer(page: PageParts) {
  const { askSession: session, lifetime } = page;
  const { threads } = session;
  const { field } = page.askPanel;
  const controls = window.OrvanRenderer.surfaceState('browserAssistantPanel');
  const attachments = feature('chatAttachments');
  const layout = feature('composerLayout').create();
  const submissions = createEpoch();
  /** The text to which the field was fitted last. */
  let fitted = '';

  const isWorking = () => session.thread().task?.status === 'working';
  const keepDraft = (draft: string) => threads.patch(session.viewId(), { draft });

  const settingsAsk = feature('settingsAsk');

  function update(): void {
    if (settingsAsk.isActive()) settingsAsk.refresh();
    else show(session.thread().draft, isWorking());
  }

  function show(draft: string, working: boolean): void {
    const hasText = draft.trim() !== '';
    const hasContent = hasText || attachments.hasAttachments();
    // A change of settings is made alone; nothing waits behind it.
    const isStop = working && (!hasContent || settingsAsk.isActive());
    const label = working
      ? isStop
        ? 'Stop generating'
        : 'Queue follow-up'
      : brandText('Send to {{BRAND_NAME}}');
    controls.patch('browser-assistant-command', { value: draft });
    controls.classNames('browser-assistant-form', { 'has-command': hasText, 'is-working': working });
    controls.patch('browser-assistant-send', {
      classes: { 'is-stop-generation': isStop },
      'aria-label': label,
      title: label,
      disabled: !working && !hasContent,
    });
    controls.patch('browser-assistant-stop', {
      hidden: !working || !hasContent || settingsAsk.isActive(),
    });
    controls.patch('browser-assistant-voice', { disabled: working });
    // A conversation that is spoken can be ended at any time.
    controls.patch('browser-assistant-voice-mode', { disabled: working && !page.voice.isTalkingToAsk() });
    if (field?.value !== fitted) fitField();
  }

  function fitField(): void {
    layout.resize(field, field?.form ?? null, HIGHEST);
    fitted = field?.value ?? '';
  }

  /** Sends the draft to the view that it was typed beside. If that is left during a wait, the draft stays there. */
  async function submit(): Promise<void> {
    const viewId = session.viewId();
    // Whoever presses Enter again while a file is still being read means the same message.
    const isLatest = submissions.begin();
    const atEnter = threads.get(viewId).draft;
    const isHere = watchPlace();
    const isOvertaken = () => !isLatest() || !isHere();
    if (!viewId && !isAgentBuilderDraftPage(page)) return refuse(STILL_LOADING);

    const resolving = attachments.resolve().catch(() => null);
    const automation = await page.composer.resolveWorkflowForSubmission(field);
    if (isOvertaken()) return;
    page.composer.closeComposerAutocomplete();
    if (page.voiceInput.isBusyFor(field)) return;
    const files = await resolving;
    if (!files || isOvertaken()) return;
    if (files.length > 0 && isAgentBuilderDraftPage(page)) return refuse(BUILDER_READS_NO_FILES);
    const isLaunch = automation !== null && files.length === 0;
    const ask = isLaunch ? () => page.workflows.launchSavedWorkflow(automation) : await findWhoAnswers();
    if (!ask || isOvertaken()) return;
    const { text, next } = splitAtEnter(threads.get(viewId).draft, atEnter);
    const message = text || (files.length > 0 ? FILES_ONLY_MESSAGE : '');
    if (!message) return;

    attachments.clear(files);
    const speakResult = page.voiceInput.consumeResponse(field) === true;
    page.voiceInput.stop({ discard: true });
    threads.patch(viewId, { draft: next });
    ask(message, { attachments: files, speakResult });
  }

  /** Sends a text by itself: what is being written in the field, and its files, stay there. */
  async function send(text: string, options: AskTurnOptions = {}): Promise<void> {
    if (!session.viewId() && !isAgentBuilderDraftPage(page)) return refuse(STILL_LOADING);
    const ask = await findWhoAnswers();
    ask?.(text, options);
  }

  /** Gives the test whether the person is still at the same page of the same tab. */
  function watchPlace(): () => boolean {
    const [viewId, url] = [session.viewId(), session.readablePageUrl()];
    return () => session.viewId() === viewId && session.readablePageUrl() === url;
  }

  /** The conversation on screen that takes the next message; undefined when there is none, or it has been left. */
  async function findWhoAnswers(): Promise<Ask | undefined> {
    if (isAgentBuilderDraftPage(page)) return (message) => session.runAgentBuilderAssistant(message);
    const isHere = watchPlace();
    const isOfTask = await showOwningTask(page, session.viewId());
    if (!isHere()) return undefined;
    if (isOfTask === false) refuse(STILL_RESTORING);
    if (isOfTask === undefined) {
      // Beside a page that has just come back it may still be on its way, and the message goes on with it.
      await session.findConversation();
      if (!isHere()) return undefined;
      return (message, options) =>
        session.runAssistantTask(message, { ...options, activePageContext: true, assistantPane: true });
    }
    return isOfTask
      ? (message, { attachments: files }) =>
          askNext(page, message, { attachments: files, activePageContext: true, preserveBrowser: true })
      : undefined;
  }

  function refuse(reason: string): void {
    feature('toast').show(reason);
  }

  function onSubmit(event: SubmitEvent): void {
    event.preventDefault();
    const isPressed = event.submitter?.id === 'browser-assistant-send';
    if (settingsAsk.isActive()) return void settingsAsk.submit({ isPressed });
    if (session.thread().draft.trim() || attachments.hasAttachments()) return void submit();
    // Enter in an empty field never stops a turn; the button does.
    if (!isPressed || !isWorking()) return;
    stop();
  }

  function stop(): void {
    if (isAgentBuilderDraftPage(page)) session.stopAgentBuilderAssistant();
    else session.stopAssistantGeneration();
    field?.focus();
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (page.composer.handleComposerAutocompleteKeydown(event)) return;
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    field?.form?.requestSubmit();
  }

  page.composer.setupComposerAutocomplete(field, keepDraft);
  expectTurns(field, lifetime);
  writeOnPress(field, lifetime);
  for (const end of [
    controls.on('browser-assistant-form', 'submit', onSubmit),
    controls.on('browser-assistant-command', 'keydown', onKeyDown),
    controls.on('browser-assistant-command', 'input', () =>
      settingsAsk.isActive() ? settingsAsk.updateDraft() : keepDraft(field?.value ?? ''),
    ),
    controls.on('browser-assistant-stop', 'click', stop),
    controls.on('browser-assistant-add', 'click', ({ currentTarget }) =>
      feature('composerAddMenu').toggle(currentTarget as HTMLElement, field),
    ),
    attachments.subscribe(update),
    layout.dispose,
  ])
    lifetime.add(end);
  whenWidthChanges(field, lifetime, fitField);
  const typingPlace = field && createTypingPlace(page, field);

  return Object.freeze({
    update,
    /** Draws the field and its buttons for a text that is not the view's own draft. */
    show,
    send,
    returnToTyping: async () => typingPlace?.returnToTyping(),
    keepFromPage: async (pageId: string) => typingPlace?.keepFromPage(pageId),
  });
}
