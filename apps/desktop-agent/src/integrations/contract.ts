export { isGmailSourceUrl } from './google-source-urls.ts';
