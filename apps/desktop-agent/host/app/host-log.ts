import { BRAND_NAME } from '#shared/brand-config.ts';

/** Lines for whoever reads the host's output. They name no address, title or word of the person's. */
export const hostLog = Object.freeze({
  /** How things go step by step: for the log file, where there is one. */
  detail: (text: string) => console.debug(`[${BRAND_NAME}] ${text}`),
  info: (text: string) => console.log(`[${BRAND_NAME}] ${text}`),
  warn: (text: string) => console.warn(`[${BRAND_NAME}] ${text}`),
  error: (text: string) => console.error(`[${BRAND_NAME}] ${text}`),
});
