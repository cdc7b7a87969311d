export type { BrowserPage, BrowserPages } from './browser-page-answers.ts';
