export { VoiceDockButton, VoiceDockStatus } from './voice-dock.tsx';
