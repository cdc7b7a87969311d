/*
 * Builds shop pages that show the consent banners of real libraries. The libraries are npm
 * packages, looked up when the module loads, and `consentBanners` is undefined unless all of them
 * were found. `BANNERS` pairs each variant with its library and the script that starts it;
 * `pageWithBanner` puts both into a single HTML text together with the library's style.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { findPeer, npmPeer } from './peer.ts';

/** Three consent libraries that real sites use. Each keeps the visitor's choice in a cookie. */
const LIBRARIES = {
  vanilla: {
    peer: await findPeer(npmPeer('vanilla-cookieconsent', '3.1.0')),
    files: {
      script: 'vanilla-cookieconsent/dist/cookieconsent.umd.js',
      style: 'vanilla-cookieconsent/dist/cookieconsent.css',
    },
  },
  klaro: {
    peer: await findPeer(npmPeer('klaro', '0.7.22')),
    files: { script: 'klaro/dist/klaro.js', style: undefined },
  },
  classic: {
    peer: await findPeer(npmPeer('cookieconsent', '3.1.1')),
    files: {
      script: 'cookieconsent/build/cookieconsent.min.js',
      style: 'cookieconsent/build/cookieconsent.min.css',
    },
  },
};

export type ConsentLibrary = keyof typeof LIBRARIES;

/** Undefined where they cannot be had. */
export const consentBanners = Object.values(LIBRARIES).every(({ peer }) => peer) || undefined;

const text = 'We use cookies to measure how you use this site and to improve it for everybody.';

/**
 * `firstStep` holds the button labels of the first dialog. The variants differ only in which
 * labels they pass: without `acceptNecessaryBtn`, for instance, that dialog has no button to
 * refuse.
 */
function vanilla(firstStep: object): string {
  const settings = {
    hideFromBots: false,
    categories: {
      necessary: { enabled: true, readOnly: true },
      analytics: { enabled: true },
      ads: { enabled: true },
    },
    language: {
      default: 'en',
      translations: {
        en: {
          consentModal: { title: 'Cookies', description: text, ...firstStep },
          preferencesModal: {
            title: 'Cookie preferences',
            savePreferencesBtn: 'Save preferences',
            closeIconLabel: 'Close modal',
            sections: ['necessary', 'analytics', 'ads'].map((linkedCategory) => ({
              title: `${linkedCategory} cookies`,
              linkedCategory,
            })),
          },
        },
      },
    },
  };
  // JSON can stand as a JavaScript expression, so the settings become source code directly. They
  // must stay plain data, since a function would be dropped.
  return `CookieConsent.run(${JSON.stringify(settings)})`;
}

const BANNERS = {
  vanilla: [
    'vanilla',
    vanilla({
      acceptAllBtn: 'Accept all',
      acceptNecessaryBtn: 'Reject all',
      showPreferencesBtn: 'Manage preferences',
    }),
  ],
  /** Refuses only behind a second step. */
  settings: ['vanilla', vanilla({ acceptAllBtn: 'Accept all', showPreferencesBtn: 'Manage preferences' })],
  /** Can't be refused at all. */
  acceptOnly: ['vanilla', vanilla({ acceptAllBtn: 'Accept all' })],
  klaro: ['klaro', ''],
  classic: [
    'classic',
    `cookieconsent.hasTransition = false; cookieconsent.initialise({ type: 'opt-in', content: { message: ${JSON.stringify(text)} } })`,
  ],
} as const satisfies Record<string, readonly [ConsentLibrary, string]>;

export type ConsentBanner = keyof typeof BANNERS;
/**
 * `Object.keys` is typed as plain strings, hence the cast. A new entry in `BANNERS` joins both the
 * type and this list by itself.
 */
export const CONSENT_BANNERS = Object.keys(BANNERS) as ConsentBanner[];

/** Nothing depends on how quickly a busy machine draws. */
const STILL = '* { transition: none !important; animation: none !important; }';

/** A page with the banner, in one file that asks for no other. */
export async function pageWithBanner(banner: ConsentBanner): Promise<string> {
  const [library, start] = BANNERS[banner];
  const { peer, files } = LIBRARIES[library];
  // If the package wasn't found, the path starts with 'undefined' and the read fails, so
  // `consentBanners` has to be checked beforehand.
  const read = (file: string) => readFile(join(String(peer), 'node_modules', file), 'utf8');
  const style = files.style ? await read(files.style) : '';
  // Klaro reads this global and starts by itself, which is why its own start script is empty. It
  // has to be set before the library runs.
  const settings = `klaroConfig = { services: [{ name: 'counter', purposes: ['analytics'], default: true }] }`;
  // The HTML parser ends a script at the first `</script`, even within a string. With the
  // backslash it no longer matches, while a JavaScript string keeps its value.
  const script = (await read(files.script)).replaceAll('</script', '<\\/script');
  // Inline scripts run in order: settings, library, start. They come after `<body>`, so there is a
  // body to add the banner to. The button changes the title, which shows from outside whether a
  // click got through to the page.
  return `<!doctype html><title>Shop</title><style>${style} ${STILL}</style><body><h1>Shop</h1><button onclick="document.title='Bought'">Buy now</button>
    <script>${settings}</script><script>${script}</script><script>${start}</script>`;
}
