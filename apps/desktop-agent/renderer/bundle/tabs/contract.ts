export { BrowserTabIcon } from './chrome/tab-icon.tsx';
