// Takes the notes of a web meeting: from the person's consent to the saved note. The host listens to the tab.

import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { MeetingInspection, WrittenSound } from '#shared/meetings/contract.ts';
import { supportedMeetingPageUrl } from '#shared/meetings/meeting-page.ts';
import { MEETING_SOUND, type MeetingNote } from '#shared/meetings/note.ts';
import { createSingleFlight } from '#shared/single-flight.ts';
import { pluralize } from '#shared/text/pluralize.ts';
import { flushSync } from '../core/flush-sync.ts';
import { createObservableStore } from '../core/observable-store.ts';
import { openPopovers } from '../core/popover/page-cover.ts';
import { feature } from '../core/registry.ts';
import { askPerson } from '../settings/contract.ts';

export interface MeetingNotesState {
  readonly isOpen: boolean;
  readonly notes: readonly MeetingNote[];
  readonly selectedId: string;
  /** The note being taken. */
  readonly activeId: string;
  /** The one that another window is taking. */
  readonly activeElsewhereId: string;
  /** Its recording ends, and the last words are being written down. */
  readonly isFinishing: boolean;
  /** Notes of meetings that are over, whose summary is being written. */
  readonly summingUp: readonly string[];
  /** Some of what was said could not be written down. */
  readonly hasTrouble: boolean;
  /** The call in which the person is asked whether its notes shall be taken. */
  readonly offer: MeetingPage | null;
  /** Sound of meetings that are over, which the person can have written down once more. */
  readonly unwritten: readonly UnwrittenSound[];
  readonly status: string;
  readonly agent: AgentAvailability;
}

export interface UnwrittenSound {
  readonly noteId: string;
  /** The meeting's: the person may be in the next one already. */
  readonly title: string;
  readonly reason: string;
  answer(isAgain: boolean): void;
}

export interface AgentAvailability {
  readonly enabled: boolean;
  readonly label: string;
  readonly message: string;
}

/** A page that may hold a meeting, as the tab strip knows it. */
interface ShownPage {
  readonly id?: string;
  readonly url?: string;
  readonly incognito?: boolean;
}

/** A page in which a meeting was found. */
type MeetingPage = Pick<MeetingInspection, 'id' | 'url' | 'title'>;

const AGENT = 'orvanta.meeting_notes';
const LOOK_EVERY_MS = 3000;
const CAPTIONS_EVERY_MS = 1500;
const OFFER_DELAY_MS = 1800;
const ABSENCES_THAT_END = 3;
const RECORDING = 'Recording and transcribing this meeting tab’s audio…';
const FINISHING = 'Finishing your notes…';
const NOT_FINISHED = 'Could not finish meeting notes.';

const store = createObservableStore<MeetingNotesState>({
  isOpen: false,
  notes: [],
  selectedId: '',
  activeId: '',
  activeElsewhereId: '',
  isFinishing: false,
  summingUp: [],
  hasTrouble: false,
  offer: null,
  unwritten: [],
  status: `${BRAND_NAME} asks before it records or charges credits.`,
  agent: {
    enabled: false,
    label: 'Checking availability',
    message: 'Agent availability has not been loaded yet.',
  },
});
const api = () => window.OrvanApi;
const host = () => window.orvanBrowser;
const tell = (status: string): void => void store.patch({ status });
/** Tells news to whoever doesn't see the panel. */
const announce = (news: string): void => {
  if (!store.snapshot().isOpen) feature('toast').show(news);
};

/** Asks the person. The panel would lie over the question, so it steps aside for it. */
async function ask(question: Parameters<typeof askPerson>[0]): Promise<boolean> {
  const { isOpen } = store.snapshot();
  store.patch({ isOpen: false });
  const answer = await askPerson(question);
  store.patch({ isOpen });
  return answer !== null;
}

const loadAgent = async (): Promise<AgentAvailability> => {
  const agent = await api()
    .json('/api/agents')
    .then(
      ({ agents }) => readAvailability(agents.find(({ id }) => id === AGENT)),
      (error) => ({ enabled: false, label: 'Unavailable', message: errorMessage(error) }),
    );
  store.patch({ agent });
  return agent;
};

async function reload(selectedId = store.snapshot().selectedId): Promise<void> {
  const { notes } = await api().json('/api/meeting-notes');
  const { noteId = '', ended } = (await inspect())?.recording ?? {};
  const isThere = notes.some(({ id }) => id === selectedId);
  store.patch({
    notes,
    selectedId: isThere ? selectedId : (notes[0]?.id ?? ''),
    activeElsewhereId: ended || noteId === store.snapshot().activeId ? '' : noteId,
  });
}

/** Looks at the meeting of the tab on screen, unless another one is named. */
const inspect = async (pageId = '') =>
  host()
    ?.inspectMeeting?.(pageId)
    .catch(() => null);

/** `agreed` is the meeting whose notes the person has been asked about already. */
const startOnce = createSingleFlight(async (agreed?: MeetingPage): Promise<void> => {
  if (store.snapshot().activeId) return;
  const page = agreed ?? (await inspect());
  if (!page?.id || !supportedMeetingPageUrl(page.url ?? '')) {
    tell(`First open the meeting you want to capture in ${BRAND_NAME}.`);
    return;
  }
  recorded.set(page.id, page.url);
  await record(page, agreed !== undefined);
});

async function record(page: MeetingPage, hasConsent: boolean): Promise<void> {
  const { policy, expiresAt } = await api()
    .json('/api/config/product-policy/meetingCapture')
    .catch(() => {
      throw new Error('Refresh product settings and try again.');
    });
  const agreed =
    hasConsent ||
    (await ask({
      title: 'Take notes for this meeting?',
      detail: `${BRAND_NAME} will capture this meeting tab’s audio and transcribe it while notes are active. Raw audio is discarded after transcription; the transcript and notes stay on this device. Tell everyone and follow your organization’s recording policy.`,
      confirmLabel: 'Start recording',
      cancelLabel: 'Not now',
    }));
  if (!agreed) return;
  const left = new Date(expiresAt ?? 0).getTime() - Date.now();
  if (!policy || !(left > 0)) throw new Error('Refresh meeting capture settings before recording.');
  const { id: pageId = '', url = '', title } = page;
  const prepared = await host()?.prepareMeetingAudio?.(pageId);
  if (!prepared?.ok) throw new Error(prepared?.error || 'Meeting audio capture is unavailable.');
  const { note } = await api().json('/api/meeting-notes', {
    method: 'POST',
    body: { title: title || 'Meeting notes', role: 'general', meetingUrl: url },
  });
  const recording = await host()?.recordMeetingAudio?.(pageId, note.id, url);
  if (!recording?.ok) {
    await api().json(`/api/meeting-notes/${note.id}`, { method: 'DELETE' });
    throw new Error(recording?.error || 'Could not start meeting audio capture.');
  }
  store.patch({
    activeId: note.id,
    hasTrouble: false,
    status: RECORDING,
  });
  watch(pageId, note.id, Math.min(policy.recordingLimitMs, left));
  announce('Taking notes. You find them under Meeting notes in the profile menu.');
  await reload(note.id);
}

let stopWatching: (() => void) | undefined;
/** The tab whose meeting is watched, or was last. */
let lastPageId = '';

/** Ends the notes when the meeting, its sound or the time allowed for it is over. */
function watch(pageId: string, noteId: string, limitMs: number): void {
  let absences = 0;
  let hasToldTrouble = false;
  const isOver = () => {
    const { activeId, isFinishing } = store.snapshot();
    return activeId !== noteId || isFinishing;
  };
  const look = async () => {
    const seen = await inspect(pageId);
    if (isOver()) return;
    if (seen?.ok) absences = seen.inMeeting ? 0 : absences + 1;
    const { error, ended } = seen?.recording ?? {};
    if (ended || absences >= ABSENCES_THAT_END) return void finish();
    await reload().catch(() => undefined);
    if (isOver()) return;
    store.patch({ hasTrouble: error !== undefined });
    const count = store.snapshot().notes.find(({ id }) => id === noteId)?.transcript.length ?? 0;
    if (error) {
      tell(`${sentence(error)} Recording continues; Finish & save will process the final chunk.`);
      if (!hasToldTrouble) announce(store.snapshot().status);
      hasToldTrouble = true;
    } else
      tell(
        count > 0 ? `${pluralize(count, 'transcript segment')} saved locally · Recording audio` : RECORDING,
      );
  };
  const timers = [
    setInterval(look, LOOK_EVERY_MS),
    setInterval(() => void saveCaptions(pageId, noteId), CAPTIONS_EVERY_MS),
    setTimeout(finish, limitMs),
  ];
  stopWatching = () => {
    for (const timer of timers) clearInterval(timer);
    stopWatching = undefined;
  };
  lastPageId = pageId;
}

async function saveCaptions(pageId: string, noteId: string): Promise<void> {
  const seen = await host()
    ?.captureMeetingCaptions?.(pageId)
    .catch(() => null);
  const captions = seen?.captions ?? [];
  if (captions.length === 0) return;
  await api()
    .json(`/api/meeting-notes/${noteId}/captions`, { method: 'POST', body: { captions } })
    .catch(() => undefined);
}

async function finish(): Promise<void> {
  const { activeId, isFinishing } = store.snapshot();
  if (!activeId || isFinishing) return;
  stopWatching?.();
  store.patch({ status: FINISHING, isFinishing: true });
  await saveCaptions(lastPageId, activeId);
  const sound = await host()
    ?.stopMeetingAudio?.()
    .catch((failure) => ({ error: errorMessage(failure) }));
  // Nothing is recorded any more, and the person may be in the next call already: that one doesn't wait.
  store.patch({ activeId: '', isFinishing: false, selectedId: activeId });
  lookSoon();
  await sumUp(activeId, sound);
}

/**
 * Asks whether to write the sound down once more. Nobody has pressed anything, and the person may be writing
 * elsewhere: it stands there until they turn to it.
 */
function askWhetherAgain(noteId: string, reason: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const { title = '' } = store.snapshot().notes.find(({ id }) => id === noteId) ?? {};
  const question: UnwrittenSound = {
    noteId,
    title,
    reason,
    answer(isAgain) {
      store.patch({ unwritten: store.snapshot().unwritten.filter((other) => other !== question) });
      resolve(isAgain);
    },
  };
  store.patch({ unwritten: [...store.snapshot().unwritten, question] });
  return promise;
}

/** Gives why some of what was said is missing. Captions would have it all the same. */
async function writeRest(noteId: string, sound: WrittenSound | undefined): Promise<string | undefined> {
  if (!sound?.canTryAgain) return sound?.error;
  await reload().catch(() => undefined);
  const { transcript = [] } = store.snapshot().notes.find(({ id }) => id === noteId) ?? {};
  if (transcript.some(({ speaker }) => speaker !== MEETING_SOUND)) return sound.error;
  if (!(await askWhetherAgain(noteId, sentence(sound.error)))) return sound.error;
  const next = await host()
    ?.writeMeetingAudioAgain?.()
    .catch((failure) => ({ error: errorMessage(failure) }));
  return writeRest(noteId, next);
}

/** Finishes a note with its summary. One that could not be finished offers that itself. */
async function sumUp(noteId: string, sound?: WrittenSound): Promise<void> {
  store.patch({ summingUp: [...store.snapshot().summingUp, noteId] });
  const error = await writeRest(noteId, sound).catch(errorMessage);
  host()
    ?.forgetMeetingAudio?.(noteId)
    .catch(() => undefined);
  const news = await finishNote(noteId, error).catch((failure) => errorMessage(failure) || NOT_FINISHED);
  await reload().catch(() => undefined);
  const { activeId, summingUp } = store.snapshot();
  store.patch({ summingUp: summingUp.filter((id) => id !== noteId) });
  // The status is that of the meeting being recorded.
  if (!activeId) tell(news);
  announce(news);
}

/** Gives what to tell the person. */
async function finishNote(noteId: string, error?: string): Promise<string> {
  const { note } = await api().json(`/api/meeting-notes/${noteId}/finish`, {
    method: 'POST',
    body: { failed: Boolean(error) },
  });
  const captions = note.transcript.filter(({ speaker }) => speaker !== MEETING_SOUND).length;
  if (error && note.transcript.length === 0) {
    return `Meeting ended without a transcript. Direct audio transcription was unavailable: ${error}`;
  }
  if (error && captions < note.transcript.length) {
    return 'Meeting notes saved. Some of the meeting audio could not be transcribed.';
  }
  if (error) {
    const segments = captions === 1 ? 'segment' : 'segments';
    return `Meeting notes saved from ${captions} Google Meet caption ${segments}. Direct audio transcription was unavailable.`;
  }
  return note.transcript.length === 0
    ? 'Meeting ended without a transcript. No speech or captions were noticed.'
    : 'Meeting notes finished and saved locally.';
}

const sentence = (words = '') => (/[.!?…]$/.test(words) ? words : `${words}.`);
const told = (fallback: string) => (failure: unknown) => tell(errorMessage(failure) || fallback);
const start = (agreed?: MeetingPage) => startOnce(agreed).catch(told('Could not start meeting notes.'));

/** Meetings of which the person wants no notes. */
const declined = new Set<string>();
/**
 * The calls of which notes were taken, by tab. The next meeting may be at the same address: this holds until
 * they have left the call.
 */
const recorded = new Map<string | undefined, string | undefined>();
let offerTimer: ReturnType<typeof setTimeout> | undefined;

function lookSoon(): void {
  clearTimeout(offerTimer);
  offerTimer = setTimeout(() => void offerNotes().catch(() => undefined), OFFER_DELAY_MS);
}

/** Asks once the person is in the call on screen, and no longer when they have left it. */
const offerNotes = createSingleFlight(async (): Promise<void> => {
  const seen = await inspect();
  const { activeId, offer } = store.snapshot();
  const url = seen?.url ?? '';
  if (seen?.ok && !seen.inMeeting) recorded.delete(seen.id);
  const isRecorded = recorded.get(seen?.id) === url;
  const call = seen?.ok && !activeId && !declined.has(url) && !isRecorded ? seen : null;
  // Another window may be taking notes, perhaps of this very meeting.
  const isFree = seen?.recording?.ended !== false;
  const isOffered = isFree && call?.inMeeting === true && offer?.url === call.url;
  if (!isOffered) store.patch({ offer: null });
  if (!call) return isRecorded && !activeId ? lookSoon() : undefined;
  // The meeting's own question, whether it may use the microphone, comes first.
  if (call.inMeeting && isFree && !isOffered && openPopovers.size === 0) {
    if (!(await loadAgent()).enabled) return;
    // Whoever has turned to another tab meanwhile is asked when they come back.
    if ((await inspect())?.url === call.url) store.patch({ offer: call });
  }
  lookSoon();
});

export const meetingNotes = Object.freeze({
  subscribe: store.subscribe,
  snapshot: store.snapshot,

  async open(): Promise<void> {
    store.patch({ isOpen: true });
    const failed = told('Could not load your meeting notes.');
    await Promise.all([loadAgent(), reload().catch(failed)]);
  },
  close: () => void flushSync(() => store.patch({ isOpen: false })),
  select: (selectedId: string) => void store.patch({ selectedId }),

  start: () => start(),
  stop: finish,

  /** Finishes a note later: one that a reload or a crash has cut off, or whose summary failed. */
  finishAgain(id: string): Promise<void> {
    tell(FINISHING);
    return sumUp(id);
  },

  async remove(id: string): Promise<void> {
    const agreed = await ask({
      title: 'Delete these meeting notes?',
      detail: 'This permanently removes the local transcript and notes from this device.',
      confirmLabel: 'Delete',
      cancelLabel: 'Keep notes',
    });
    if (!agreed) return;
    await api()
      .json(`/api/meeting-notes/${id}`, { method: 'DELETE' })
      .then(() => reload())
      .catch(told('Could not delete these notes.'));
  },

  /** Looks for a meeting on every page that comes on screen. */
  schedulePermissionPrompt({ id, url = '', incognito }: ShownPage): void {
    clearTimeout(offerTimer);
    if (recorded.get(id) !== url) recorded.delete(id);
    if (!incognito && supportedMeetingPageUrl(url)) lookSoon();
    else store.patch({ offer: null });
  },

  async answerOffer(isAgreed: boolean): Promise<void> {
    const { offer } = store.snapshot();
    if (!offer) return;
    if (!isAgreed) declined.add(offer.url ?? '');
    store.patch({ offer: null });
    if (!isAgreed) return;
    await start(offer);
    const { activeId, status } = store.snapshot();
    if (!activeId) announce(status);
  },
});

function readAvailability(
  agent:
    | {
        readonly availability?: string;
        readonly compatible?: boolean;
        readonly hint?: string;
        readonly description?: string;
        readonly unavailableReason?: string | null;
      }
    | undefined,
): AgentAvailability {
  if (!agent) {
    const message = 'Agent availability has not been loaded yet.';
    return { enabled: false, label: 'Unavailable', message };
  }
  if (agent.availability === 'coming_soon') {
    const message = agent.hint || agent.description || 'This agent is not available yet.';
    return { enabled: false, label: 'Coming soon', message };
  }
  if (agent.availability !== 'available' || agent.compatible !== true) {
    const message = agent.unavailableReason || 'This agent requires a compatible desktop version.';
    return { enabled: false, label: 'Unavailable', message };
  }
  return { enabled: true, label: '', message: agent.description ?? '' };
}
