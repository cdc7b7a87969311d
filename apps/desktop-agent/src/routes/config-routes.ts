import type { ProductPolicy } from '../hosted/policy/product-policy.ts';
import type { SiteAddresses } from '../hosted/policy/site-urls.ts';
import type { RouteHandler, RouteReply } from '../runtime/route.ts';
import { createRouteTable, type Route } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

/** The sections of the product policy that the UI works with. */
const SECTIONS = {
  '/api/config/browser-suggestions': 'browserAssistantSuggestions',
  '/api/config/chat-attachments': 'chatAttachments',
  '/api/config/product-policy/resumeProcessing': 'resumeProcessing',
  '/api/config/product-policy/meetingCapture': 'meetingCapture',
  '/api/config/product-policy/taskFeedback': 'taskFeedback',
} as const;

export function createConfigRouteHandler({
  productPolicy: { featureProductPolicySnapshot },
  siteAddresses: { getSiteUrlSnapshot },
}: {
  readonly productPolicy: ProductPolicy;
  readonly siteAddresses: SiteAddresses;
}): RouteHandler {
  const sections = Object.entries(SECTIONS).map(([path, section]) =>
    snapshotRoute(path, () => {
      const snapshot = featureProductPolicySnapshot(section);
      return { ok: snapshot.policy !== null, ...snapshot };
    }),
  );
  return createRouteTable([
    ...sections,
    snapshotRoute('/api/config/actions', () => {
      const { policy, expiresAt } = featureProductPolicySnapshot('actionCommands');
      return { ok: policy !== null, commands: policy ?? {}, expiresAt };
    }),
    snapshotRoute('/api/config/site-urls', () => {
      const snapshot = getSiteUrlSnapshot();
      if (snapshot) return { ok: true, ...snapshot };
      return { ok: false, siteUrls: {}, expiresAt: 0, code: 'PRODUCT_POLICY_UNAVAILABLE' };
    }),
  ]);
}

function snapshotRoute(exact: string, read: () => { readonly ok: boolean }): Route {
  return {
    method: 'GET',
    exact,
    answer(_request, reply: RouteReply) {
      const snapshot = read();
      sendJson(reply, snapshot.ok ? 200 : 503, snapshot);
    },
  };
}
