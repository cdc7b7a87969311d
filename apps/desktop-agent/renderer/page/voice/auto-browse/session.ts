/*
 * Runs a loop that turns speech into browser actions: capture, let the planner choose, carry out,
 * listen again. At most one session is current, and asynchronous work keeps the one it began with
 * and compares the two after waiting, so that a late answer doesn't disturb a newer session. All
 * waits share one timer, so a new wait replaces the pending one. A failed action sets the session
 * aside while its message is shown and then puts the same one back. Failed captures are counted
 * instead, and too many in a row end the session.
 */
import { isRecord, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import {
  AUTO_BROWSE_TRACE_HEADER,
  type AutoBrowseEvent,
  type AutoBrowseTraceDetails,
  isSpokenAction,
  SPOKEN_ACTIONS,
  type SpokenAction,
} from '#shared/voice/auto-browse.ts';
import type { AutoBrowse, AutoBrowseSources } from '../../../contracts/voice/auto-browse.ts';
import type { DictationEvents } from '../../../contracts/voice/voice-input.ts';
import { brandText } from '../../utilities/brand-text.ts';
import { playAutoBrowseCue } from './cue.ts';
import { BROWSE_STEPS, type PlannedAction, plannedActionOf, type SpokenPlan } from './planned-action.ts';

/**
 * Silence of this length ends the session.
 */
const NO_SPEECH_TIMEOUT_MS = 20_000;
const ERROR_DISPLAY_MS = 3000;
const LISTEN_AGAIN_MS = 180;
/** How long it rests after each failure in a row. One more ends the session. */
const RESTS_MS = [1000, 3000, 9000];

const NOT_STARTED = 'Auto Browse could not start listening.';
const NOT_COMPLETED = 'Auto Browse could not complete that request.';

/** From its start to its stop. Whatever still works for another one shows nothing. */
interface Session {
  readonly traceId: string;
  isPaused: boolean;
  /**
   * True from an accepted transcript to the end of its action. Meanwhile further transcripts,
   * pause and resume are refused, and reports of the capture are ignored.
   */
  isHandling: boolean;
  /**
   * Shown beside "Listening" on the next attempt, until a transcript arrives.
   */
  lastError: string;
  /** Captures that failed since something was understood. */
  failures: number;
}

export function createAutoBrowse(sources: AutoBrowseSources): AutoBrowse {
  const { voiceInput, apiRequest, getContext, actions, setPresentation } = sources;
  // Also undefined while the message of a failed action is shown, so `isActive` answers false
  // during that time.
  let session: Session | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let cancelCapture: (() => void) | undefined;

  const isOwn = (own: Session) => session === own;

  // Nobody waits for it, and its failure is swallowed: a lost trace must not stop a command.
  function trace({ traceId }: Session, event: AutoBrowseEvent, details: AutoBrowseTraceDetails = {}): void {
    apiRequest('/api/auto-browse/trace', {
      method: 'POST',
      headers: { 'content-type': 'application/json', [AUTO_BROWSE_TRACE_HEADER]: traceId },
      body: jsonText({ event, details }),
    }).catch(() => {});
  }

  function after(ms: number, work: () => void): void {
    clearTimeout(timer);
    timer = setTimeout(work, ms);
  }

  function present(state: Parameters<typeof setPresentation>[0]['state'], message = ''): void {
    setPresentation({ state, message, level: 0 });
  }

  function start(): void {
    if (session) return;
    // A session set aside after a failure would otherwise come back through this timer.
    clearTimeout(timer);
    session = {
      traceId: crypto.randomUUID(),
      isPaused: false,
      isHandling: false,
      lastError: '',
      failures: 0,
    };
    playAutoBrowseCue();
    trace(session, 'session_started');
    listen(session);
  }

  function listen(own: Session): void {
    const { lastError } = own;
    present('listening', lastError ? `Listening · ${lastError}` : 'Listening');
    trace(own, 'capture_started');
    const isWaiting = () => isOwn(own) && !own.isHandling;
    // Ends the capture before it, so that there is one at a time.
    cancelCapture?.();
    try {
      cancelCapture = voiceInput.capture({
        traceId: own.traceId,
        noSpeechTimeoutMs: NO_SPEECH_TIMEOUT_MS,
        onState: (state) => isWaiting() && present(state),
        onLevel: (level) => isWaiting() && setPresentation({ level }),
        onNoSpeech: () => isWaiting() && stop(),
        onInterrupted: () => listenAgain(own),
        onTranscript: (text) => isOwn(own) && void handleTranscript(text),
        onError(message, lacksMicrophone) {
          if (!isWaiting()) return;
          own.lastError = message;
          // The first three failures rest for 1, 3 and 9 seconds. The fourth finds no entry and
          // gives up, as does a missing microphone at once.
          const rest = lacksMicrophone ? undefined : RESTS_MS[own.failures++];
          if (rest === undefined) return giveUp(message);
          present('error', message);
          listenAgain(own, rest);
        },
      });
    } catch (error) {
      present('error', errorMessage(error) || NOT_STARTED);
    }
  }

  /** Ends the session, and leaves the person time to read why. */
  function giveUp(message: string): void {
    // Must come first: `stop` clears the timer and shows "inactive", which would wipe out the
    // message.
    stop();
    present('error', message);
    after(ERROR_DISPLAY_MS, () => present('inactive'));
  }

  /** The microphone may still be busy with what was said last. */
  function listenAgain(own: Session, ms = LISTEN_AGAIN_MS): void {
    after(ms, () => {
      // Asked when the time is up, because the session may have been stopped, paused or given a
      // command since.
      if (!isOwn(own) || own.isHandling || own.isPaused) return;
      // Looks again after the short default time, not after the longer rest.
      if (voiceInput.isActive()) listenAgain(own);
      else listen(own);
    });
  }

  // Answers true when the command was carried out or ended the session, and false when it was
  // ignored, overtaken by a stop, or failed.
  async function handleTranscript(transcript: string): Promise<boolean> {
    const own = session;
    const message = transcript.trim();
    if (!own || own.isHandling || !message) return false;
    // Set before the first wait, so that a second transcript can't slip in while the planner
    // works.
    own.isHandling = true;
    own.lastError = '';
    own.failures = 0;
    trace(own, 'transcript_received', { transcriptLength: message.length });
    present('processing');
    try {
      const action = await plan(own, message);
      // A stop during planning means that the chosen action isn't run.
      if (!isOwn(own)) return false;
      if (action?.action === 'stop_auto_browse') {
        stop();
        return true;
      }
      await carryOut(own, action, message);
      if (isOwn(own)) present('completed');
      return true;
    } catch (error) {
      // If the session was stopped meanwhile, the failure is traced under another stage and not
      // shown.
      const stage = isOwn(own) ? 'execution' : 'capture';
      trace(own, 'flow_failed', { stage, errorCode: kindOf(error) });
      if (isOwn(own)) showFailure(own, errorMessage(error) || NOT_COMPLETED);
      return false;
    } finally {
      // Needed after a failure, too: the same object comes back later and would ignore its
      // captures if this stayed true.
      own.isHandling = false;
      // After a failure `own` is no longer current. Listening again here would replace the timer
      // that keeps the message up.
      if (isOwn(own)) listenAgain(own);
    }
  }

  async function plan(own: Session, message: string): Promise<PlannedAction | undefined> {
    const response = await apiRequest('/api/auto-browse/plan', {
      method: 'POST',
      headers: { 'content-type': 'application/json', [AUTO_BROWSE_TRACE_HEADER]: own.traceId },
      body: jsonText({ message, entrySurface: 'auto_browse' as const, context: getContext() }),
    });
    // Read before the status is checked, since a failed answer carries its reason in the body.
    const reply = membersOf(await response.json());
    if (!response.ok) throw new Error(textOf(reply.error) || 'Auto Browse planner request failed');
    const planned = reply.plan as SpokenPlan;
    const action = plannedActionOf(planned);
    const { assistant_message } = membersOf(membersOf(planned).data as Unread<PlannedTurn>);
    // The planner's own explanation takes the way of an error, so that it is shown as one.
    if (action?.action === 'unsupported' && assistant_message) throw new Error(textOf(assistant_message));
    // Traces tell whether a field was filled, not what it held.
    const has = (...fields: (keyof SpokenAction)[]) => fields.some((field) => Boolean(action?.[field]));
    trace(own, 'execution_received', {
      action: action?.action ?? '',
      hasPageRequest: has('page_request'),
      hasDestination: has('url_or_query'),
      hasTabId: has('tab_id'),
      hasMusicQuery: has('music_query', 'query'),
      hasMusicService: has('music_service', 'service'),
    });
    return action;
  }

  async function carryOut(own: Session, action: PlannedAction | undefined, message: string): Promise<void> {
    if (!action || !isSpokenAction(action.action)) {
      throw new Error('Auto Browse could not identify a browser action');
    }
    const step = BROWSE_STEPS[action.action];
    const needed = SPOKEN_ACTIONS[action.action];
    // Null means that the action needs nothing. Blank text counts as missing.
    if (needed && !textOf(action[needed]).trim()) throw new Error(brandText(step.lacking ?? NOT_COMPLETED));
    const [started, completed, rejected] = step.events;
    present('handing-off');
    trace(own, started);
    if ((await step.run(actions, action, message)) === false) {
      if (rejected) trace(own, rejected);
      throw new Error(brandText(step.refused ?? NOT_COMPLETED));
    }
    trace(own, completed);
    // "Go to that tab and do this" takes two steps: the tab first, then its request. The second
    // call has another action name, so it doesn't repeat itself.
    const goesOn = action.action === 'activate_open_tab' && textOf(action.page_request).trim();
    if (goesOn && isOwn(own)) await carryOut(own, { ...action, action: 'handoff_to_ask' }, message);
  }

  /** The session pauses while the person reads, and goes on by itself. */
  function showFailure(own: Session, message: string): void {
    session = undefined;
    endCapture();
    present('error', message);
    // Both `start` and `stop` clear this timer, and the session set aside then doesn't return.
    after(ERROR_DISPLAY_MS, () => {
      if (session) return;
      session = own;
      own.isPaused = false;
      listen(own);
    });
  }

  function endCapture(): void {
    cancelCapture?.();
    cancelCapture = undefined;
  }

  // Only `toggle` asks for the closing tone. Ends by silence, by command or by `dispose` make
  // none.
  function stop({ silent = true }: { readonly silent?: boolean } = {}): void {
    clearTimeout(timer);
    // Traced before the session is forgotten, because the trace needs its id.
    if (session) trace(session, 'session_stopped');
    session = undefined;
    endCapture();
    if (!silent) playAutoBrowseCue();
    present('inactive');
  }

  function pause(): boolean {
    if (!session || session.isHandling || session.isPaused) return false;
    // Otherwise a wait that is already running would fire during the pause for nothing.
    clearTimeout(timer);
    session.isPaused = true;
    endCapture();
    present('paused', 'Paused');
    return true;
  }

  function resume(): boolean {
    if (!session || session.isHandling || !session.isPaused) return false;
    session.isPaused = false;
    listen(session);
    return true;
  }

  // While it is on, what is dictated anywhere in the window is a command, too.
  const listeners = new AbortController();
  document.addEventListener(
    'voice-transcript-ready',
    (event) => {
      const { detail } = event as DictationEvents['voice-transcript-ready'];
      // A paused session leaves dictated text alone. While a command is being handled,
      // `handleTranscript` refuses the next one itself.
      if (session && !session.isPaused && isRecord(detail)) void handleTranscript(detail.text);
    },
    { signal: listeners.signal },
  );

  return Object.freeze<AutoBrowse>({
    start,
    stop,
    pause,
    resume,
    handleTranscript,
    // A paused session is resumed, not stopped, so ending it this way takes two calls.
    toggle: () => void (!session ? start() : session.isPaused ? resume() : stop({ silent: false })),
    isActive: () => session !== undefined,
    dispose() {
      // From here on dictated text no longer reaches the session.
      listeners.abort();
      stop();
    },
  });
}

/**
 * Reduces an error to one of three fixed words, so its message doesn't get into the trace.
 */
function kindOf(error: unknown): string {
  if (error instanceof TypeError) return 'type_error';
  return error instanceof Error && error.name === 'AbortError' ? 'aborted' : 'operation_failed';
}
