import type { Runtime, RuntimeArea } from '../area.ts';
import { createBriefSteps } from './brief-steps.ts';
import { createMeetingNotes, type MeetingNotes } from './meeting-notes.ts';
import { createMeetingNotesRoutes } from './notes-routes.ts';

export function create({ services, rootDir, ai, productPolicy }: Runtime): RuntimeArea<MeetingNotes> {
  const notes = createMeetingNotes(rootDir, async ({ role, transcript }) => {
    if (!ai.getAIClient()) throw new Error('Meeting summaries require a connected AI account.');
    const said = transcript.map(({ speaker, text }) => ({ speaker, text }));
    const longest = productPolicy.getDesktopProductPolicy()?.aiContext?.meetingTranscriptChars ?? 0;
    if (JSON.stringify({ role, transcript: said }).length > longest) {
      throw new Error('This transcript exceeds the summary limit. Your transcript is saved locally.');
    }
    return ai.requestAIOperation('summarizeMeetingWithAI', { role, transcript: said });
  });
  return {
    service: notes,
    routes: [{ step: 17, name: 'meetingNotes', create: (all) => createMeetingNotesRoutes(notes, all) }],
    executors: createBriefSteps(services),
  };
}
