export { DownloadControls, DownloadProgress } from './download-parts.tsx';
