import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { cutCaption } from '#shared/meetings/caption-pieces.ts';
import type { MeetingInspection } from '#shared/meetings/contract.ts';
import { supportedMeetingPageUrl } from '#shared/meetings/meeting-page.ts';
import type { MeetingCaption } from '#shared/meetings/note.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import type { Host, HostArea } from '../area.ts';
import type { Tab } from '../tabs/contract.ts';
import { isInCall, readCaptions, showCaptions } from './meeting-page.in-page.ts';
import { createMeetingRecorder } from './meeting-recorder.ts';

const GOOGLE_MEET = 'meet.google.com';
const TRANSCRIPTION_LIMIT_MS = 120_000;
const SAVING_LIMIT_MS = 20_000;

/** Looks and listens into the tab of a web meeting, once the person has agreed to notes. */
export function create({ areas, bridge }: Host): HostArea {
  const { dispatchRuntimePost } = bridge.posts;
  const recorder = createMeetingRecorder({
    async transcribe(meetingId, audio) {
      const sound = { audio, mimeType: 'audio/webm', seconds: 10, meetingId };
      const reply = await dispatchRuntimePost(
        'meetings',
        '/api/voice/transcribe',
        sound,
        TRANSCRIPTION_LIMIT_MS,
        (_message, answer) => answer,
      );
      if (reply?.ok === true) return reply.text;
      throw new Error(textOf(reply?.error) || 'Could not transcribe meeting audio.');
    },
    async append(noteId, caption) {
      const reply = await dispatchRuntimePost(
        'meetings',
        `/api/meeting-notes/${encodeURIComponent(noteId)}/captions`,
        { captions: [caption] },
        SAVING_LIMIT_MS,
        (_message, answer) => answer,
      );
      if (reply?.ok !== true) {
        throw new Error(textOf(reply?.error) || 'Could not save the meeting transcript.');
      }
    },
  });

  const isRecording = () => recorder.state?.ended === false;
  let recordedId = '';

  /**
   * A tab of the window's own that may be listened to: never a private one. The recorded one may have been moved to
   * another window meanwhile.
   */
  function meetingTab(window: ShellWindow | undefined, id: unknown): Tab | undefined {
    const tab = textOf(id) ? areas.tabs.get(textOf(id)) : areas.tabs.selectedIn(window);
    if (!tab || tab.incognito || !supportedMeetingPageUrl(tab.currentUrl)) return undefined;
    const isRecorded = isRecording() && tab.id === recordedId;
    return isRecorded || areas.tabs.windowOf(tab) === window ? tab : undefined;
  }

  /** Has the meeting show its captions. They tell who speaks, and are there when the sound can't be had. */
  const turnCaptionsOn = ({ view }: Tab, isStart: boolean) =>
    view.call(showCaptions, [isStart], { userGesture: true }).catch(() => {});

  return {
    connect() {
      const { mainIpc } = bridge;
      const currentWindow = () => areas.windows.workspace.current;

      mainIpc.handle('orvan-browser:inspect-meeting', async (_, id): Promise<MeetingInspection> => {
        const tab = meetingTab(currentWindow(), id);
        const recording = recorder.state;
        if (!tab) return { ok: false, inMeeting: false, recording };
        const inMeeting = await tab.view.call(isInCall, []).catch(() => false);
        const { title } = tab.view.state;
        return { ok: true, inMeeting, id: tab.id, url: tab.currentUrl, title, recording };
      });

      mainIpc.handle('orvan-browser:prepare-meeting-audio', async (_, id) => {
        const tab = meetingTab(currentWindow(), id);
        if (!tab) return { ok: false, error: `Open a supported meeting in a regular ${BRAND_NAME} tab.` };
        if (isGoogleMeet(tab)) await turnCaptionsOn(tab, true);
        return { ok: true };
      });

      mainIpc.handleForCaller('orvan-browser:record-meeting-audio', async (asker, pageId, noteId, url) => {
        // Another window would go on saying that it takes notes.
        if (isRecording()) {
          return { ok: false, error: 'Notes are being taken of another meeting. Finish those first.' };
        }
        const tab = meetingTab(currentWindow(), pageId);
        const ok = tab && (await recorder.start(tab.view, textOf(url), textOf(noteId), asker.view));
        if (!ok) return { ok: false, error: 'Meeting audio capture is unavailable.' };
        recordedId = tab.id;
        return { ok };
      });

      mainIpc.handle('orvan-browser:stop-meeting-audio', async () => ({
        ok: true,
        ...(await recorder.stop()),
      }));

      mainIpc.handle('orvan-browser:write-meeting-audio-again', async () => ({
        ok: true,
        ...(await recorder.tryAgain()),
      }));

      mainIpc.handle('orvan-browser:forget-meeting-audio', async (_, noteId) => {
        recorder.forget(textOf(noteId));
        return { ok: true };
      });

      mainIpc.handle('orvan-browser:capture-meeting-captions', async (_, id) => {
        const tab = meetingTab(currentWindow(), id);
        if (!tab) return { ok: false, error: `Open Google Meet in a regular ${BRAND_NAME} tab.` };
        if (!isGoogleMeet(tab)) {
          return { ok: false, error: 'Meeting notes work only on an active Google Meet tab.' };
        }
        if (isRecording()) await turnCaptionsOn(tab, false);
        const captions: MeetingCaption[] = await tab.view.call(readCaptions, []).catch(() => []);
        // The page may be that of the next meeting, which nobody has agreed to.
        if (!isRecording()) return { ok: true, captions: [] };
        return {
          ok: true,
          captions: captions.flatMap(cutCaption),
          url: tab.currentUrl,
          title: tab.view.state.title,
        };
      });
    },
    // What was heard last is still to be written down.
    finishWithRuntime: recorder.stop,
  };
}

const isGoogleMeet = ({ currentUrl }: Tab) => URL.parse(currentUrl)?.hostname === GOOGLE_MEET;
