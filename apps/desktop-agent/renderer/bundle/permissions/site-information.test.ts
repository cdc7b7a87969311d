import { expect, test } from 'vitest';
import { createSiteInformationController } from './site-information-controller.ts';

const ORIGIN = 'https://shop.example';
const pageAt = (url: string, tabId = 'tab') => ({ url, tabId, incognito: false, websiteDocument: true });

function open(isChoosing?: () => boolean) {
  const told: string[] = [];
  const done = (text: string) => Promise.resolve({ ok: told.push(text) > 0 });
  const controller = createSiteInformationController({
    orvanBrowser: {
      respondNotificationPermission: (id, decision) => done(`${id} ${decision}`),
      getCookieSiteState: async () => ({ state: 'blocked', insightExpiresAt: 0 }),
      allowCookiesForSite: (site, allowed) => done(`${site} ${allowed}`),
      showCookieToast: ({ detail }) => done(detail),
      hideCookieToast: () => done('hidden'),
    },
    render() {},
    focus() {},
    anchor: () => undefined,
    isChoosing,
  });
  controller.setPage(pageAt(ORIGIN));
  return { controller, told };
}

test('questions show in turn, once each, and are all dismissed with their site', () => {
  const { controller, told } = open();
  for (const requestId of ['a', 'a', 'b', 'c', 'd'])
    controller.request({ requestId, origin: ORIGIN, permission: 'camera' });
  controller.request({ requestId: 'insecure', origin: 'http://shop.example', permission: 'camera' });
  controller.request({ requestId: 'b', cancelled: true });
  controller.close({ decision: 'once' });
  controller.setPage(pageAt(`${ORIGIN}/cart`, 'another tab'));
  expect(controller.getState().prompt?.requestId).toBe('c');
  controller.setPage(pageAt('https://bank.example'));
  expect(told.sort()).toEqual(['a once', 'c default', 'd default']);
  expect(controller.isOpen()).toBe(false);
});

test('a page’s question goes with its tab, also to another one of the same site', () => {
  const { controller, told } = open();
  for (const [requestId, tabId] of Object.entries({ shown: 'tab', waiting: 'tab', next: 'another tab' }))
    controller.request({ requestId, tabId, origin: ORIGIN, permission: 'geolocation' });
  controller.setPage(pageAt(ORIGIN, 'another tab'));
  expect(told.sort()).toEqual(['shown default', 'waiting default']);
  expect(controller.getState().prompt?.requestId).toBe('next');
});

test('a question waits until the list of addresses, in whose place it would be, has gone', () => {
  let isChoosing = true;
  const { controller } = open(() => isChoosing);
  controller.request({ requestId: 'a', origin: ORIGIN, permission: 'camera' });
  controller.showNext();
  expect(controller.isOpen()).toBe(false);
  isChoosing = false;
  controller.showNext();
  expect(controller.getState().prompt?.requestId).toBe('a');
});

test('a yes to cookies allows them, and is no answer to a page that waits', () => {
  const { controller, told } = open();
  for (const decision of ['default', 'granted'] as const) {
    controller.request({ requestId: decision, origin: ORIGIN, permission: 'cookies' });
    controller.close({ decision });
  }
  expect(told).toEqual(['shop.example true']);
});

test('only notices about the page in front are shown, and they go with it', async () => {
  const { controller, told } = open();
  const notice = { tabId: 'tab', site: 'www.shop.example', rejected: false, blocked: 1 };
  for (const change of [{ tabId: 'other' }, { site: 'bank.example' }, {}])
    await controller.cookies.protectionNotice({ ...notice, ...change });
  await controller.cookies.cookieBreakage({ ...notice, reason: 'redirect_loop' });
  expect(controller.getState()).toMatchObject({ cookies: 'blocked', cookieNotice: true });
  controller.setPage(pageAt('https://bank.example'));
  expect(told).toEqual(['Cookie Agent blocked 1 tracking request on this page', 'hidden']);
  expect(controller.getState().cookieNotice).toBe(false);
});
