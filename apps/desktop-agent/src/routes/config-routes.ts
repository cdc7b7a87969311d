/*
 * Serves chosen sections of the product policy to the UI, together with the time they expire. Most
 * routes go through section, which takes a snapshot and derives ok from it, and then through send,
 * which picks the HTTP status from ok. Actions and site URLs shape their own bodies, so that a
 * missing policy still gives an object to read.
 */
import type { Done } from '#shared/contracts/area-contract.ts';
import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';
import { requestMissingPolicy } from '../hosted/access/ensure-hosted-access.ts';
import type { HostedServices } from '../hosted/access/hosted-services.ts';
import type { ProductPolicy } from '../hosted/policy/product-policy.ts';
import type { SiteAddresses } from '../hosted/policy/site-urls.ts';
import type { RouteHandler, RouteReply } from '../runtime/route.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';

/** The sections of the product policy that the UI works with. */
export function createConfigRouteHandler({
  hostedServices,
  productPolicy,
  siteAddresses: { getSiteUrlSnapshot },
}: {
  readonly hostedServices: HostedServices;
  readonly productPolicy: ProductPolicy;
  readonly siteAddresses: SiteAddresses;
}): RouteHandler {
  // The snapshot is taken anew for each call. Without a policy it becomes { ok: false, policy:
  // null, expiresAt: 0 }, which send answers with 503.
  function section<Kind extends keyof DesktopProductPolicy>(kind: Kind) {
    const snapshot = productPolicy.featureProductPolicySnapshot(kind);
    return { ok: snapshot.policy !== null, ...snapshot };
  }

  return createRouteTable({
    async 'POST /api/config/request'(_request, reply) {
      // The reply does not look at the policy again, so its ok says only that this step finished.
      // A page must read a section to learn whether a policy is there.
      await requestMissingPolicy(hostedServices, productPolicy);
      sendJson(reply, 200, { ok: true });
    },
    'GET /api/config/browser-suggestions': (_request, reply) =>
      send(reply, section('browserAssistantSuggestions')),
    'GET /api/config/chat-attachments': (_request, reply) => send(reply, section('chatAttachments')),
    'GET /api/config/product-policy/resumeProcessing': (_request, reply) =>
      send(reply, section('resumeProcessing')),
    'GET /api/config/product-policy/meetingCapture': (_request, reply) =>
      send(reply, section('meetingCapture')),
    'GET /api/config/product-policy/taskFeedback': (_request, reply) => send(reply, section('taskFeedback')),
    'GET /api/config/actions'(_request, reply) {
      const { ok, policy, expiresAt } = section('actionCommands');
      // Callers get an object under commands even with the 503, and need no check for null.
      send(reply, { ok, commands: policy ?? {}, expiresAt });
    },
    'GET /api/config/site-urls'(_request, reply) {
      const snapshot = getSiteUrlSnapshot();
      if (snapshot) send(reply, { ok: true, ...snapshot });
      else send(reply, { ok: false, siteUrls: {}, expiresAt: 0, code: 'PRODUCT_POLICY_UNAVAILABLE' });
    },
  });
}

/**
 * NoInfer lets the type come from the reply alone, so a body that does not fit its route fails to
 * compile instead of widening the type.
 */
function send<Snapshot extends Done>(reply: RouteReply<Snapshot>, snapshot: NoInfer<Snapshot>): void {
  sendJson(reply, snapshot.ok ? 200 : 503, snapshot);
}
