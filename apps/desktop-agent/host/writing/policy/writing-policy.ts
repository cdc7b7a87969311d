// The gate for everything that touches the text of a page. It judges from the host's own records and the settings; what
// a page says of its field can only lead to a refusal.
import { randomBytes } from 'node:crypto';

import { parseWebUrl } from '#shared/web/web-url.ts';
import type { FieldCheckAnswer, WritingFieldMetadata } from '#shared/writing/editor.ts';
import type { WritingSender, WritingSenderContext, WritingSenderFacts } from '../contract.ts';
import { classifyField } from './field-eligibility.ts';
import { screenTextForSecrets } from './secret-screen.ts';
import { addressOf } from './senders.ts';
import type { WritingSettings } from './writing-settings.ts';

const GRANT_TTL_MS = 60_000;
const MAX_GRANTS = 32;
const MAX_ID_LENGTH = 200;

export type AIWriteState = Extract<FieldCheckAnswer, { allowed: true }>['aiWrite'];

export interface PolicyRefusal {
  readonly allowed: false;
  /** An identifier; the panel has words for it. */
  readonly reason: string;
  /** Of the field, when it is the field that is refused. */
  readonly category: string;
}

/** What still holds as long as `stillCurrent` says so. */
interface Permitted {
  readonly allowed: true;
  readonly profileId: string;
  readonly revision: number;
}

export type FieldCheckDecision = (Permitted & { readonly aiWrite: AIWriteState }) | PolicyRefusal;
export type RequestDecision = Permitted | PolicyRefusal;

/** What a grant was given for, and has to be used for. */
interface GrantPurpose {
  readonly viewId: number;
  readonly editorId: string;
  readonly profileId: string;
  readonly topOrigin: string;
}

interface Grant extends GrantPurpose {
  readonly revision: number;
  readonly expires: number;
}

export interface RewritePermit {
  readonly field: WritingFieldMetadata;
  readonly text: string;
  readonly editorId: string;
  readonly grant: string;
}

export interface WritingPolicy {
  /** Whether AI Write may be offered in a field. It permits nothing yet. */
  checkField(sender: WritingSender, field: WritingFieldMetadata): FieldCheckDecision;
  /** Whether this text may be sent, once, under a grant. */
  authorizeRewrite(sender: WritingSender, permit: RewritePermit): RequestDecision;
  /** To be called for an act of the person's. Never handed to a page. */
  issueGrantForSender(sender: WritingSender, editorId: string): string | undefined;
  stillCurrent(decision: Permitted | PolicyRefusal, sender: WritingSender): boolean;
  revokeGrantsFor(viewId: number): void;
  dispose(): void;
}

export function createWritingPolicy(parts: {
  readonly settings: WritingSettings;
  readonly context: WritingSenderContext;
  readonly now?: () => number;
}): WritingPolicy {
  const { settings, context, now = Date.now } = parts;
  const grants = new Map<string, Grant>();
  const stopListening = settings.subscribe(() => grants.clear());

  /** What holds for the field and for its text alike. */
  function judge(sender: WritingSender, field: WritingFieldMetadata) {
    const facts = factsOf(sender);
    if (!facts) return refuse('no_context');
    const frameOrigin = originOf(addressOf(sender.frame));
    const topOrigin = originOf(facts.topUrl);
    if (!frameOrigin || !topOrigin) return refuse('unsupported_page');
    const { enabled, checkInPrivateBrowsing } = settings.get();
    if (!facts.firstParty && !enabled) return refuse('agent_disabled');
    if (facts.protectedDocument) return refuse('protected_document');
    if (facts.incognito && !checkInPrivateBrowsing) return refuse('private_session');
    const isAllowed = [addressOf(sender.frame), facts.topUrl].every(settings.siteAllowed);
    if (!facts.firstParty && !isAllowed) return refuse('site_excluded');
    const { eligible, reason, category } = classifyField(field);
    if (!eligible) return refuse(`field_${reason}`, category);
    return { allowed: true, facts, topOrigin, sameOrigin: frameOrigin === topOrigin } as const;
  }

  function factsOf({ view, ...sender }: WritingSender): WritingSenderFacts | undefined {
    return view.state.closed ? undefined : context({ view, ...sender });
  }

  const permitted = (facts: WritingSenderFacts): Permitted => ({
    allowed: true,
    profileId: facts.profileId,
    revision: settings.revision(),
  });

  function checkField(sender: WritingSender, field: WritingFieldMetadata): FieldCheckDecision {
    const judged = judge(sender, field);
    if (!judged.allowed) return judged;
    const { facts, sameOrigin } = judged;
    const isOn = facts.firstParty || settings.get().aiWriteEnabled;
    // No text may leave the device from there.
    const isKept = facts.incognito || !sameOrigin;
    const aiWrite = isKept ? 'unavailable' : isOn ? 'available' : 'setup_required';
    return Object.freeze({ ...permitted(facts), aiWrite });
  }

  function authorizeRewrite(sender: WritingSender, permit: RewritePermit): RequestDecision {
    const judged = judge(sender, permit.field);
    if (!judged.allowed) return judged;
    const { facts, topOrigin, sameOrigin } = judged;
    if (facts.incognito) return refuse('cloud_private_session');
    if (!sameOrigin) return refuse('cross_origin_frame');
    if (!facts.firstParty && !settings.get().aiWriteEnabled) return refuse('ai_write_disabled');
    if (screenTextForSecrets(permit.text).sensitive) return refuse('secret_material');
    const { profileId } = facts;
    const purpose = { viewId: sender.view.id, editorId: permit.editorId, profileId, topOrigin };
    if (!useGrant(permit.grant, purpose)) return refuse('interaction_not_authorized');
    return Object.freeze(permitted(facts));
  }

  function issueGrantForSender(sender: WritingSender, editorId: string): string | undefined {
    const facts = factsOf(sender);
    const topOrigin = originOf(facts?.topUrl);
    if (!facts || !topOrigin || !editorId || editorId.length > MAX_ID_LENGTH) return undefined;
    dropExpired();
    if (grants.size >= MAX_GRANTS) return undefined;
    const value = randomBytes(24).toString('base64url');
    grants.set(value, {
      viewId: sender.view.id,
      editorId,
      profileId: facts.profileId,
      topOrigin,
      revision: settings.revision(),
      expires: now() + GRANT_TTL_MS,
    });
    return value;
  }

  /** Uses up a grant. It is gone after the first try, whatever comes of that. */
  function useGrant(value: string, purpose: GrantPurpose): boolean {
    dropExpired();
    const grant = grants.get(value);
    grants.delete(value);
    return (
      grant !== undefined &&
      grant.revision === settings.revision() &&
      (Object.keys(purpose) as (keyof GrantPurpose)[]).every((key) => grant[key] === purpose[key])
    );
  }

  function dropExpired(): void {
    for (const [value, { expires }] of grants) if (expires <= now()) grants.delete(value);
  }

  return Object.freeze({
    checkField,
    authorizeRewrite,
    issueGrantForSender,
    stillCurrent: (decision, sender) =>
      decision.allowed &&
      decision.revision === settings.revision() &&
      context(sender)?.profileId === decision.profileId,
    revokeGrantsFor(viewId) {
      for (const [value, grant] of grants) if (grant.viewId === viewId) grants.delete(value);
    },
    dispose() {
      stopListening();
      grants.clear();
    },
  } satisfies WritingPolicy);
}

function refuse(reason: string, category = ''): PolicyRefusal {
  return Object.freeze({ allowed: false, reason, category });
}

function originOf(address: string | undefined): string {
  return parseWebUrl(address)?.origin ?? '';
}
