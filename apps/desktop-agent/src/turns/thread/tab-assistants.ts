import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isIntegerWithin, isRecord, textOf } from '#shared/checks.ts';
import type { AgentTurnRequest } from '#shared/turns/request.ts';
import type { TabAssistantState } from '#shared/turns/tab-assistant.ts';
import { invalidRequest } from '../../runtime/request-errors.ts';

/** Remembers which conversation belongs to which browser tab. */
export interface TabAssistants {
  getTabAssistantState(tabId: unknown): Promise<TabAssistantState | null>;
  bindTabAssistantConversation(binding: {
    tabId: unknown;
    conversationId: unknown;
  }): Promise<TabAssistantState | null>;
  /** Forgets a tab's conversation; with an expected one it keeps any other. Tells whether the tab lost one. */
  deleteTabAssistantState(tabId: unknown, expectedConversationId?: unknown): Promise<boolean>;
  /** Binds the page that a turn is about, so that it finds its answer even if the UI is gone by then. */
  bindTabAssistantTurn(turn: TurnFields): Promise<TabAssistantState | null>;
}

type TurnFields = Pick<
  AgentTurnRequest,
  'activePageContext' | 'activeBrowserPageId' | 'threadId' | 'privateSession'
>;
type Binding = Omit<TabAssistantState, 'tabId'>;
type Bindings = Readonly<Record<string, Binding>>;

const MOST_TABS = 200;

const store: VersionedStoreOptions<{ tabs: Bindings }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ tabs: {} }),
  migrate: (document, version) => (version || isRecord(document.tabs) ? document : { tabs: {} }),
  validate: ({ tabs }) => {
    if (!isRecord(tabs)) throw new Error('Tab assistant state is invalid.');
    for (const [tabId, binding] of Object.entries(tabs)) {
      validateTabId(tabId);
      validateBinding(binding);
    }
  },
};

export function createTabAssistants(rootDir: string, now: () => number = Date.now): TabAssistants {
  const file = join(rootDir, 'data', 'tab-assistant-state.json');

  async function getTabAssistantState(tab: unknown) {
    const tabId = validateTabId(tab);
    return publicBinding((await readVersionedStore(file, store)).tabs, tabId);
  }

  async function bindTabAssistantConversation(request: { tabId: unknown; conversationId: unknown }) {
    const tabId = validateTabId(request.tabId);
    const conversationId = validateConversationId(request.conversationId);
    const updatedAt = new Date(now()).toISOString();
    const { tabs } = await updateVersionedStore(file, store, (document) => {
      const revision = (bindingOf(document.tabs, tabId)?.revision ?? 0) + 1;
      const others = Object.entries(document.tabs).filter(([other]) => other !== tabId);
      return { tabs: latest([[tabId, { conversationId, revision, updatedAt }], ...others]) };
    });
    return publicBinding(tabs, tabId);
  }

  async function deleteTabAssistantState(tab: unknown, expectedConversationId?: unknown) {
    const tabId = validateTabId(tab);
    const expected = expectedConversationId ? validateConversationId(expectedConversationId) : null;
    let isRemoved = false;
    await updateVersionedStore(file, store, ({ tabs }) => {
      const binding = bindingOf(tabs, tabId);
      isRemoved = binding !== null && (expected === null || binding.conversationId === expected);
      if (!isRemoved) return { tabs };
      return { tabs: Object.fromEntries(Object.entries(tabs).filter(([other]) => other !== tabId)) };
    });
    return isRemoved;
  }

  async function bindTabAssistantTurn(turn: TurnFields) {
    const { activePageContext, activeBrowserPageId: tabId, threadId, privateSession } = turn;
    if (privateSession || activePageContext !== true || !tabId || !threadId) return null;
    return bindTabAssistantConversation({ tabId, conversationId: threadId });
  }

  return Object.freeze({
    getTabAssistantState,
    bindTabAssistantConversation,
    deleteTabAssistantState,
    bindTabAssistantTurn,
  });
}

function latest(tabs: [string, Binding][]): Bindings {
  const newestFirst = tabs.sort(([, one], [, other]) => compareText(other.updatedAt, one.updatedAt));
  return Object.fromEntries(newestFirst.slice(0, MOST_TABS));
}

function compareText(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}

/** What a tab is bound to. Its id may be the name of something that every record inherits. */
function bindingOf(tabs: Bindings, tabId: string): Binding | null {
  return (Object.hasOwn(tabs, tabId) && tabs[tabId]) || null;
}

function publicBinding(tabs: Bindings, tabId: string): TabAssistantState | null {
  const binding = bindingOf(tabs, tabId);
  return binding && { tabId, ...binding };
}

function validateTabId(value: unknown): string {
  const id = textOf(value).trim();
  const isName = id !== '' && id.length <= 240 && !/\p{Cc}/u.test(id);
  if (!isName || ['__proto__', 'prototype', 'constructor'].includes(id)) {
    throw invalidRequest('Invalid browser tab id.');
  }
  return id;
}

function validateConversationId(value: unknown): string {
  const id = textOf(value).trim();
  if (!/^[\w.:-]{8,240}$/.test(id)) throw invalidRequest('Invalid conversation id.');
  return id;
}

function validateBinding(binding: unknown): void {
  if (!isRecord(binding)) throw new Error('Tab assistant entry is invalid.');
  validateConversationId(binding.conversationId);
  if (!isIntegerWithin(binding.revision, 1, Number.MAX_SAFE_INTEGER)) {
    throw new Error('Tab assistant revision is invalid.');
  }
  if (Number.isNaN(Date.parse(textOf(binding.updatedAt)))) {
    throw new Error('Tab assistant update time is invalid.');
  }
}
