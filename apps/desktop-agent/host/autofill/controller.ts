// Answers websites' fields: offers what the person has saved, and gives out the one value that they choose.
import type { PageView, Sender } from '#shell/types/index.ts';
import type { AuthorizeOwner } from '../passwords/contract.ts';
import type { FormUrlHistory } from './details/form-url-history.ts';
import {
  type PersonalDetailSuggestion,
  personalDetailSuggestions,
} from './details/personal-detail-suggestions.ts';
import type { PersonalDetailsStore } from './details/personal-details-store.ts';
import { type FieldOwner, type FieldRequest, readFieldRequest } from './field-request.ts';

/** A website's page at this moment, and whether its fields may be filled. */
export interface PersonalDetailsContext {
  /** Of the page's top document. */
  readonly topOrigin: string;
  readonly profileId: string;
  /** The profile's folder. */
  readonly root: string;
  /** The person lets forms be filled. */
  readonly enabled: boolean;
  readonly incognito: boolean;
  /** In front of the person. */
  readonly active: boolean;
}

export interface PersonalDetailsController {
  /** The chosen value, or null: the page never hears why it got nothing. */
  suggest(sender: Sender, message: unknown): Promise<string | null>;
  /** Whether the address that was typed there is kept. */
  remember(sender: Sender, message: unknown): Promise<boolean>;
}

/** A field's request, and whether everything still is as it was when it came. */
interface Ask {
  readonly owner: FieldOwner & PersonalDetailsContext;
  readonly field: FieldRequest;
  readonly isCurrent: () => boolean;
}

export function createPersonalDetailsController(parts: {
  /** Undefined for a page that is no website's. */
  readonly context: (page: PageView) => PersonalDetailsContext | undefined;
  readonly store: (owner: PersonalDetailsContext) => PersonalDetailsStore;
  readonly history: (owner: PersonalDetailsContext) => FormUrlHistory;
  readonly authorize: AuthorizeOwner;
  /** The key of the one that the person chooses. */
  readonly choose: (
    sender: Sender,
    offers: readonly PersonalDetailSuggestion[],
    field: FieldRequest,
  ) => Promise<string | null>;
}): PersonalDetailsController {
  /**
   * The pages for which the person is just being asked. A page is offered one field's values at a time,
   * whichever of its frames asks.
   */
  const asking = new Set<PageView>();

  const usableContext = (page: PageView) => {
    const context = parts.context(page);
    return context?.enabled && context.active && !context.incognito ? context : undefined;
  };

  async function attend<Answer>(
    sender: Sender,
    message: unknown,
    answer: (ask: Ask) => Promise<Answer>,
  ): Promise<Answer | null> {
    const { view: page, frame, url: frameUrl } = sender;
    const context = usableContext(page);
    const field = readFieldRequest(message);
    const origin = URL.parse(frameUrl)?.origin;
    if (!context || !field || !origin) return null;
    // A sandboxed frame has an address of the site and is no part of it.
    if (origin !== sender.origin || field.origin !== origin) return null;
    if (![context.topOrigin, origin].every((one) => one.startsWith('https://'))) return null;

    const pageUrl = page.state.url;
    let isStale = false;
    const stopWatching = page.on('navigation-started', ({ inPage }) => {
      if (!inPage) isStale = true;
    });
    function isCurrent(): boolean {
      const now = usableContext(page);
      const isSamePage = !page.state.closed && page.state.url === pageUrl;
      const isSameFrame = !frame.detached && frame.url === frameUrl && frame.origin === origin;
      const isSameOwner = now?.profileId === context?.profileId && now?.topOrigin === context?.topOrigin;
      return !isStale && isSamePage && isSameFrame && now !== undefined && isSameOwner;
    }

    try {
      const owner = { ...context, origin, frameUrl };
      return await answer({ owner, field, isCurrent });
    } finally {
      stopWatching();
    }
  }

  async function offersFor(owner: Ask['owner'], field: FieldRequest): Promise<PersonalDetailSuggestion[]> {
    const saved = personalDetailSuggestions(await parts.store(owner).read(), field);
    const typed = await parts
      .history(owner)
      .suggestions(owner, field)
      .catch(() => []);
    const offers = [...typed.filter(({ value }) => !saved.some((one) => one.value === value)), ...saved];
    const start = field.value.trim().toLocaleLowerCase();
    if (!start) return offers;
    return offers.filter(({ sensitive, value }) => !sensitive && value.toLocaleLowerCase().startsWith(start));
  }

  async function suggest(sender: Sender, { owner, field, isCurrent }: Ask): Promise<string | null> {
    const offers = await offersFor(owner, field);
    if (offers.length === 0 || !isCurrent()) return null;
    const key = await parts.choose(sender, offers, field);
    const chosen = offers.find((offer) => offer.key === key);
    if (!chosen || !isCurrent()) return null;
    if (!chosen.sensitive) return chosen.value;
    const isOwner = await parts.authorize({ kind: 'autofill', origin: owner.origin });
    // The system's question took the keyboard.
    if (isCurrent()) await sender.view.focus();
    return isOwner && isCurrent() ? chosen.value : null;
  }

  return Object.freeze({
    async suggest(sender, message) {
      const { view } = sender;
      if (asking.has(view)) return null;
      asking.add(view);
      try {
        return await attend(sender, message, (ask) => suggest(sender, ask));
      } finally {
        asking.delete(view);
      }
    },
    remember: async (sender, message) =>
      (await attend(sender, message, ({ owner, field, isCurrent }) =>
        parts.history(owner).remember(owner, field, isCurrent),
      )) === true,
  } satisfies PersonalDetailsController);
}
