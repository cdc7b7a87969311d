import type { VoiceModePresentationFeature, VoiceModeState } from '../../../contracts/voice/voice-mode.ts';
import { isOutcomeUnknown } from '../../../page/results/outcome-unknown.ts';
import { resultNeedsApproval } from '../../../page/results/result-approval.ts';
import { ownFilesInWords } from '../../../page/utilities/own-files.ts';
import { inOneLine } from '../../../page/voice/plain-answer.ts';
import { brandText } from '../../core/brand-text.ts';
import { surfaceState } from '../../core/surface-state.ts';

/** What each state says. Without a copy of its own the copy is emptied; `dock` is what the dock's status line says. */
interface Wording {
  readonly status: string;
  /** When the details have no message. */
  readonly copy?: string;
  readonly dock?: string;
  /** The dock button's name, of the states that the dock sums up. */
  readonly label?: string;
}

const AGAIN = 'Try again when you’re ready.';
const SAY_YES = 'Say yes to approve, or cancel';
const FAILED = 'Ask by voice couldn’t continue';

const WORDING: Readonly<Record<Exclude<VoiceModeState, 'idle'>, Wording>> = {
  starting: { status: 'Starting microphone' },
  listening: { status: 'Listening' },
  transcribing: { status: 'Understanding…' },
  retry: { status: 'I didn’t catch that', copy: AGAIN },
  working: { status: 'Working on it' },
  speaking: { status: 'Speaking' },
  error: { status: FAILED, copy: AGAIN, dock: FAILED },
  completed: {
    status: 'Answer ready',
    copy: 'The result is ready.',
    dock: 'Result ready',
    label: 'Open result: ',
  },
  approval_required: {
    status: 'Your approval is needed',
    copy: 'Please approve the proposed action.',
    dock: 'Awaiting approval',
    label: 'Approve by voice or review the task',
  },
  needs_input: {
    status: 'One more detail',
    copy: 'What would you like to add?',
    dock: 'Listening next',
    label: 'Continue the voice conversation',
  },
  blocked: {
    status: 'Couldn’t complete',
    copy: 'Open the task to review what happened.',
    dock: 'Review task',
    label: 'Open task for review',
  },
};
const STATES = Object.keys(WORDING) as VoiceModeState[];

const isIn = (state: VoiceModeState, ...states: VoiceModeState[]) => states.includes(state);

export function createVoiceModePresentation(): VoiceModePresentationFeature {
  const controls = surfaceState('voiceMode');
  const shell = surfaceState('assistantShell');

  return Object.freeze<VoiceModePresentationFeature>({
    render(state, details = {}, options = {}) {
      const { hasCaptureAnchor = false, automaticListening = false, hasUtterance = false } = options;
      const { awaitsApproval = false, hasVoice = true } = options;
      const isListening = isIn(state, 'starting', 'listening');
      // The strip over the composer has no room for a proposal.
      const capture =
        !awaitsApproval &&
        (isListening ||
          isIn(state, 'transcribing', 'retry') ||
          (hasCaptureAnchor && isIn(state, 'working', 'speaking')));

      controls.className('voice-mode-panel', 'is-capture', capture);
      controls.className('voice-mode-record', 'is-starting', state === 'starting');
      controls.className('voice-mode-copy', 'is-structured', false);
      controls.classNames(
        'voice-mode-form',
        Object.fromEntries(STATES.map((name) => [`is-${name}`, name === state])),
      );
      controls.patch('voice-mode-record', { hidden: state !== 'retry' });
      controls.patch('voice-mode-open-task', {
        hidden: !isIn(state, 'completed', 'blocked', 'approval_required'),
      });
      controls.patch('voice-mode-retry', {
        hidden: !details.again && !isIn(state, 'completed', 'error'),
        children: state === 'completed' ? 'Ask again' : 'Try again',
      });
      controls.patch('voice-mode-stop-audio', { hidden: !hasUtterance });
      controls.patch('voice-mode-live', {
        hidden: isIn(state, 'idle', 'retry', 'needs_input', 'blocked', 'error'),
      });

      const name = isListening ? 'Stop listening' : 'Open Ask by voice';
      controls.patch('voice-mode-dock', {
        'aria-label': name,
        title: isListening ? name : 'Ask by voice',
        classes: {
          'is-complete': isIn(state, 'completed', 'needs_input', 'approval_required', 'blocked'),
          'is-listening': isListening,
        },
      });
      shell.classNames('assistant-dock', {
        'is-voice-active': state !== 'idle',
        'is-listening': isListening,
      });
      const title = state === 'idle' ? brandText('Ask {{BRAND_NAME}}') : 'Ask by voice';
      shell.patch('assistant-dock-title', { children: title, title });
      if (state === 'idle') return { capture, summary: null };

      const wording = WORDING[state];
      const listening = awaitsApproval ? SAY_YES : automaticListening && 'Listening for your next question';
      const asksForLeave = resultNeedsApproval(details.result ?? {});
      const instead: Partial<Record<VoiceModeState, string | false>> = {
        listening,
        // With a message something failed, and the words were not to blame.
        retry: Boolean(details.message) && FAILED,
        speaking: !hasVoice && WORDING[asksForLeave ? 'approval_required' : 'completed'].status,
        blocked: isOutcomeUnknown(details.result?.execution ?? {}) && 'Result unconfirmed',
      };
      const status = instead[state] || wording.status;
      const text = wording.copy ? ownFilesInWords(details.message || wording.copy) : '';
      controls.patch('voice-mode-status', { children: status });
      if (state === 'retry') controls.patch('voice-mode-command', { placeholder: '' });
      const isDrawn =
        state === 'completed' && options.renderVoiceModeStructuredResult?.(details.result) === true;
      // The card tells what is asked.
      const answers = state === 'approval_required' ? SAY_YES : '';
      const isToldByCard = awaitsApproval && !isIn(state, 'retry', 'error');
      if (!isDrawn) controls.patch('voice-mode-copy', { children: isToldByCard ? answers : text });
      const { dock = state === 'retry' ? text : status, label } = wording;
      if (!label) {
        controls.patch('voice-mode-dock-status', { children: dock });
        return { capture, summary: null };
      }
      const named = state === 'completed' ? label + text : label;
      return { capture, summary: { title: inOneLine(text), status: dock, label: named } };
    },
  });
}
