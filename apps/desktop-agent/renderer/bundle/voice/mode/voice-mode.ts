import { isOneOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import type {
  DockSummary,
  ListeningStart,
  VoiceModeController,
  VoiceModeDetails,
  VoiceModePage,
  VoiceModeState,
} from '../../../contracts/voice/voice-mode.ts';
import { chartmogulCompactViewModel, isRevenueAction } from '../../../page/results/revenue-models.ts';
import { brandText } from '../../core/brand-text.ts';
import { feature } from '../../core/registry.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { createAskConversation } from './ask-conversation.ts';
import { createCaptureLayout } from './capture-layout.ts';
import { createConversation } from './conversation.ts';
import { createSpeech } from './speech.ts';
import { answerStep } from './spoken-approval.ts';
import { spokenProposal } from './spoken-proposal.tsx';

const isHearing = (state: VoiceModeState) => isOneOf(state, ['starting', 'listening', 'transcribing']);

/** What both kinds of conversation do with the panel. */
export interface VoicePanel {
  /** Whatever began before it moves is overtaken. */
  readonly generations: ReturnType<typeof createEpoch>;
  state(): VoiceModeState;
  isHidden(): boolean;
  /** Whether nobody is listened to after the answer: whoever spoke has turned to something else. */
  isSilent(): boolean;
  show(): void;
  hide(): void;
  open: VoiceModeController['openVoiceMode'];
  leave(): void;
  listen: VoiceModeController['startVoiceModeListening'];
  render: VoiceModeController['renderVoiceModeState'];
  speak(text: string, onEnd?: () => void): void;
  stopSpeech(): void;
}

/** Joins the panel, the microphone and the voice to a conversation: one of its own, or the one beside a page. */
export function createVoiceMode(page: VoiceModePage): VoiceModeController {
  const controls = surfaceState('voiceMode');
  const shell = surfaceState('assistantShell');
  const { voiceInput, stores } = page;
  const generations = createEpoch();
  const layout = createCaptureLayout();
  const speech = createSpeech();
  let state: VoiceModeState = 'idle';
  let automatic = false;
  let isSilent = false;
  let writeDownAgain: VoiceModeDetails['again'];

  const panelElement = () => document.getElementById('voice-mode-panel');
  const isHidden = () => controls.get('voice-mode-panel').hidden !== false;
  /** Whether a page of the host is in front: a website, or one of the product's own documents, such as Preferences. */
  const isOverPage = () =>
    isOneOf(stores.workspace.snapshot().selectedTabDocumentKind, ['web', 'internal']) &&
    stores.browser.isBrowserPanelVisible();

  const panel: VoicePanel = {
    generations,
    isHidden,
    show,
    hide,
    open,
    leave,
    listen,
    render,
    state: () => state,
    isSilent: () => isSilent,
    speak: speech.speak,
    stopSpeech,
  };
  const conversation = createConversation(page, panel);
  const ask = createAskConversation(page, panel, layout);

  function show(): void {
    shell.patch('assistant-preview', { hidden: true });
    shell.patch('assistant-dock', { hidden: true });
    controls.patch('voice-mode-panel', { hidden: false });
    controls.patch('voice-mode-dock', { hidden: true });
    stores.view.app?.classList.toggle('has-assistant-preview', layout.anchor() === null);
    surfaceState('taskStarter').patch('start-voice-mode', { 'aria-expanded': 'true' });
    const element = panelElement();
    // An answer opens it by itself, and the person may be writing in the page.
    if (element && isOverPage() && !ask.isHere()) feature('pageCover').openAt(element);
  }

  /** Minimizes the panel. The conversation goes on in the dock. */
  function hide(): void {
    takeAway();
    shell.patch('assistant-dock', { hidden: state === 'idle' });
    page.assistant.updateAssistantDockVisibility();
  }

  function takeAway(): void {
    layout.release();
    controls.patch('voice-mode-panel', { hidden: true });
    controls.patch('voice-mode-dock', { hidden: false });
    const keepsPreview = shell.get('assistant-preview').hidden === false;
    if (!keepsPreview) stores.view.app?.classList.remove('has-assistant-preview');
    surfaceState('taskStarter').patch('start-voice-mode', { 'aria-expanded': 'false' });
    const element = panelElement();
    if (element) feature('pageCover').closeAt(element);
  }

  function open({ newSession = false, anchor }: Parameters<VoicePanel['open']>[0] = {}): void {
    voiceInput.clearNotices();
    if (newSession && conversation.task() && conversation.task()?.status !== 'working') {
      generations.begin();
      stopSpeech();
      reset();
      layout.forget();
    }
    if (anchor) layout.setAnchor(anchor);
    show();
    if (isHearing(state)) requestAnimationFrame(layout.position);
    if (isHearing(state) && voiceInput.isActive()) return;
    const task = conversation.task();
    if (!task) listen();
    else render(task.status, { ...task, message: task.displayMessage });
  }

  function listen({ automatic: isAutomatic = false, ...options }: ListeningStart = {}): void {
    if (conversation.task()?.status === 'working') return;
    if (isAutomatic && (isSilent || isTypedBelow())) {
      // Nothing would be left to see.
      if (state === 'speaking') end();
      return;
    }
    voiceInput.stop({ discard: true });
    stopSpeech();
    if (!options.continueConversation) reset();
    automatic = isAutomatic && options.continueConversation === true;
    conversation.forgetTask();
    controls.patch('voice-mode-command', { value: '' });
    if (!options.keepPanelState) show();
    controls.patch('voice-mode-open-task', { hidden: true });
    controls.patch('voice-mode-retry', { hidden: true });
    render('starting');
    const [button, field] = ['voice-mode-record', 'voice-mode-command'].map((id) =>
      document.getElementById(id),
    );
    if (!button || !field) return;
    void voiceInput.toggle(button, field as HTMLInputElement, { composer: layout.anchor() });
  }

  /** Whether the person is writing below the panel. It would lie down on that. */
  const isTypedBelow = () => !isHidden() && layout.anchor()?.contains(document.activeElement) === true;

  /** Goes back to how it was before anybody spoke. Only the place over the composer is kept. */
  function reset(): void {
    conversation.forget();
    automatic = false;
    controls.patch('voice-mode-command', { value: '' });
    render('idle');
    summarize({ title: brandText('Ask {{BRAND_NAME}}'), status: 'Ready', label: '' });
  }

  function render(next: VoiceModeState, details: VoiceModeDetails = {}): void {
    state = next;
    if (isOneOf(next, ['starting', 'listening'])) isSilent = false;
    writeDownAgain = details.again;
    const proposal = conversation.proposal();
    controls.patch('voice-mode-proposal', {
      hidden: !proposal,
      children: proposal && spokenProposal(proposal, conversation.approve),
    });
    const { capture, summary } = feature('voiceModePresentation').render(next, details, {
      awaitsApproval: proposal !== undefined,
      hasCaptureAnchor: layout.anchor() !== null,
      automaticListening: automatic,
      hasUtterance: speech.isSpeaking(),
      hasVoice: next === 'idle' || speech.hasVoice(),
      renderVoiceModeStructuredResult: drawRevenue,
    });
    if (capture && !isHidden()) {
      layout.position();
      requestAnimationFrame(layout.position);
    } else layout.release();
    if (summary) summarize(summary);
  }

  function drawRevenue(result: TaskResult | null | undefined): boolean {
    const execution = result?.execution;
    if (!isRevenueAction(execution?.action)) return false;
    const model = chartmogulCompactViewModel(execution);
    if (!model) return false;
    controls.className('voice-mode-copy', 'is-structured', true);
    feature('structuredPreview').renderVoiceModeChartmogul(model);
    return true;
  }

  function summarize({ title, status, label }: DockSummary): void {
    shell.patch('assistant-dock-title', { children: title, title });
    shell.patch('assistant-dock-chat', { 'aria-label': label || brandText('Open {{BRAND_NAME}} chat') });
    controls.patch('voice-mode-dock-status', { children: status });
  }

  function stopSpeech(): void {
    conversation.cancelContinuation();
    speech.stop();
  }

  function end(): void {
    ask.forget();
    generations.begin();
    voiceInput.stop({ discard: true });
    stopSpeech();
    reset();
    layout.forget();
    takeAway();
    shell.patch('assistant-dock', { hidden: true });
    const { task } = page.askSession.thread();
    const status = task ? (task.status === 'working' ? 'Working on it' : 'Result ready') : 'Ready';
    controls.patch('voice-mode-dock-status', { children: status });
    page.assistant.updateAssistantDockVisibility();
    ask.syncButton();
  }

  const fieldBelow = () =>
    layout.anchor()?.querySelector<HTMLElement>(':is(input, textarea):not([readonly])');

  function leave(): void {
    voiceInput.setAside();
    end();
  }

  function fallSilent(): void {
    isSilent = true;
    // What was said to the end is still asked.
    if (state === 'transcribing' || !voiceInput.isActive()) return;
    const isListening = isOneOf(state, ['starting', 'listening']);
    const keepsWords = voiceInput.setAside();
    // They come into the composer below, which is to be seen. So is a step that waits for a "yes".
    if (isListening && !conversation.proposal() && (keepsWords || !conversation.hasBegun())) end();
  }

  function stepAside(): void {
    if (isHearing(state) || isOneOf(state, ['retry', 'error'])) leave();
    else if (state !== 'idle') {
      isSilent = true;
      hide();
    }
  }

  function leaveForTask(): void {
    generations.begin();
    voiceInput.setAside();
    stopSpeech();
    takeAway();
    reset();
    shell.patch('assistant-dock', { hidden: true });
    page.assistant.updateAssistantDockVisibility();
  }

  return Object.freeze<VoiceModeController>({
    openVoiceMode: open,
    hideVoiceMode: hide,
    makeRoomForPage() {
      // Only an answer that is on its way may still lead back to Ask.
      if (ask.isLeft() && !isOneOf(state, ['working', 'speaking'])) leave();
      else if (!isHidden() && isOverPage() && !ask.isHere()) hide();
    },
    endVoiceMode: end,
    leaveVoiceMode: leave,
    fallSilent,
    stepAside,
    makeRoomForTyping() {
      if (!layout.anchor()?.inert) return;
      const field = fieldBelow();
      stepAside();
      field?.focus();
    },
    returnToPreviousChatFromVoiceMode() {
      const field = fieldBelow();
      end();
      requestAnimationFrame(() => field?.focus());
    },
    handleVoiceModeDockClick() {
      if (isOneOf(state, ['starting', 'listening']) && voiceInput.isActive()) voiceInput.stop();
      else open();
    },
    startVoiceModeListening: listen,
    askAgain: () => (writeDownAgain ? writeDownAgain() : listen({ continueConversation: true })),
    renderVoiceModeState: render,
    positionVoiceModeCapturePanel: layout.position,
    isVoiceModeCapture: layout.isCapture,
    getVoiceModeState: () => state,
    heed: (transcript) => (ask.isHere() ? ask.run(transcript) : conversation.run(transcript)),
    answerStep,
    speakVoiceMode: (text, { onEnd } = {}) => speech.speak(text, onEnd),
    stopVoiceModeSpeech: stopSpeech,
    openVoiceModeTask() {
      const id = conversation.task()?.id;
      leaveForTask();
      if (id) void page.history.restoreTaskHistory(id);
    },
    leaveForTask,
    toggleBrowserAssistantVoiceConversation: () => (ask.isActive() ? end() : ask.start()),
    getBrowserAssistantVoiceSessionActive: ask.isActive,
  });
}
