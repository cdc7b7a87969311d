export * from './meeting-brief.ts';
export type { MeetingNotes } from './meeting-notes.ts';
