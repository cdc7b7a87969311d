// A reviewed list of services that exist to measure or advertise to visitors. Nothing that people visit for itself
// belongs here, and nothing that delivers other people's files. An entry also counts for its subdomains.
import type { TrackerCategory } from '#shared/privacy/contract.ts';

const ENTRIES: Readonly<Record<TrackerCategory, string>> = {
  analytics: `
    google-analytics.com scorecardresearch.com quantserve.com chartbeat.net hotjar.io mxpnl.com omtrdc.net 2o7.net
    imrworldwide.com nr-data.net clicktale.net contentsquare.net tns-counter.ru ioam.de xiti.com webtrekk.net
    heapanalytics.com luckyorange.net clarity.ms
    static.hotjar.com script.hotjar.com api.mixpanel.com api-js.mixpanel.com api.segment.io cdn.segment.com
    api2.amplitude.com mc.yandex.ru rs.fullstory.com c.statcounter.com`,
  advertising: `
    doubleclick.net googlesyndication.com googleadservices.com 2mdn.net adnxs.com amazon-adsystem.com criteo.net
    rubiconproject.com pubmatic.com openx.net casalemedia.com adsrvr.org bidswitch.net smartadserver.com adform.net
    demdex.net bluekai.com rlcdn.com agkn.com tapad.com mathtag.com serving-sys.com everesttech.net crwdcntrl.net
    krxd.net 3lift.com id5-sync.com flashtalking.com moatads.com exelator.com adsafeprotected.com
    bat.bing.com`,
  social: `
    ads-twitter.com sc-static.net
    connect.facebook.net pixel.facebook.com analytics.tiktok.com analytics.twitter.com px.ads.linkedin.com
    snap.licdn.com ct.pinterest.com tr.snapchat.com alb.reddit.com`,
};

const CATEGORIES: ReadonlyMap<string, TrackerCategory> = new Map(
  (['analytics', 'advertising', 'social'] as const).flatMap((category) =>
    ENTRIES[category]
      .trim()
      .split(/\s+/)
      .map((host) => [host, category] as const),
  ),
);

/** What a listed service does with visitors; undefined for every other host. */
export function classifyTracker(host: string): TrackerCategory | undefined {
  let candidate = host.trim().toLowerCase().replace(/\.$/, '');
  for (;;) {
    const category = CATEGORIES.get(candidate);
    const dot = candidate.indexOf('.');
    if (category || dot < 0) return category;
    candidate = candidate.slice(dot + 1);
  }
}
