import { BRAND_NAME } from '#shared/brand-config.ts';
import { INTERNAL_PREFERENCES_TITLES as PAGES } from '#shared/tabs/internal-documents.ts';

/** What a model knows of the application that it speaks for. It is read with every question, so keep it short. */
export const PRODUCT = `When asked what you can do, or where something in ${BRAND_NAME} is, speak for all of ${BRAND_NAME}: it answers and writes, looks things up, works on websites and in connected apps, and asks before it sends or changes anything. The profile button in the sidebar opens ${PAGES.preferences}, ${PAGES.appearance} (light or dark), Password Manager, ${PAGES.import} (bookmarks), ${PAGES.connections} (apps), ${PAGES.agents} (such as a job search) and ${PAGES.automations}, which run only when the person presses Run, never by themselves at a set time. Make up no other menus.`;
