export * from './meeting-brief.ts';
