export { DownloadControls, DownloadProgress, interruptionLabel } from './download-parts.tsx';
