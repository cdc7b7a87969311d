import { createEpoch } from '#shared/epoch.ts';
import type { WebsiteSuggestion } from '../../../contracts/core/orvan-dialog.ts';
import type {
  AutocompleteItem,
  ComposerAutocomplete,
  ComposerAutocompleteList,
  ComposerAutocompleteSources,
  HomeChoice,
  SavedAutomation,
} from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { composerAutocompleteScore } from '../../../page/utilities/text-utils.ts';
import { patchElement } from '../../core/patch-element.ts';
import { createActionCatalog, type Trigger } from './action-catalog.ts';
import { inDisplayOrder } from './autocomplete-list.tsx';
import { homeIntentChoices } from './home-intents.ts';

type Field = HTMLTextAreaElement;

const HOME_COMPOSER = 'start-command';
const ASK_COMPOSER = 'browser-assistant-command';
const TRIGGER_COMPOSERS = [HOME_COMPOSER, 'command', ASK_COMPOSER];
const MOST_ROWS = { askedFor: 12, plainText: 5, related: 2 };
const SHORTEST_PLAIN_QUERY = 3;
const LONGEST_QUERY = 120;
const QUIET_MS = 200;
const LENT_MS = 300;

/** The suggestions for one text of one composer: waiting while it has no rows, then shown. */
interface Session {
  readonly field: Field;
  /** False once the user has typed on, left the field or closed the list. */
  readonly isCurrent: () => boolean;
  rows: readonly AutocompleteItem[];
  /** The user has moved the selection, so the rows hold still and Enter means the selected one. */
  isNavigated: boolean;
  /** All that "Actions" lists. Typing filters it. */
  pool?: readonly AutocompleteItem[];
  timer?: ReturnType<typeof setTimeout>;
}

/** Watches the composers, decides what their list shows, and writes the chosen row into the field. */
export function createComposerAutocomplete(
  sources: ComposerAutocompleteSources,
  list: ComposerAutocompleteList,
): ComposerAutocomplete {
  const catalog = createActionCatalog(sources);
  const sessions = createEpoch();
  const watched = new Map<unknown, { readonly field: Field; readonly onWritten: (text: string) => void }>();
  let session: Session | undefined;
  let chosen: { readonly field: Field; readonly row: AutocompleteItem; readonly text: string } | undefined;

  function setupComposerAutocomplete(field: Field | null, onWritten = (_text: string) => {}): void {
    if (!field || watched.has(field)) return;
    watched.set(field, { field, onWritten });
    const leave = () => session?.field === field && close();
    field.addEventListener('input', (event) => !(event as InputEvent).isComposing && suggestFor(field));
    field.addEventListener('compositionend', () => suggestFor(field));
    field.addEventListener('compositionstart', leave);
    let leaving: ReturnType<typeof setTimeout> | undefined;
    field.addEventListener('focus', () => clearTimeout(leaving));
    field.addEventListener('blur', () => {
      clearTimeout(leaving);
      // While an agent types in another tab, this page is without the keyboard for an instant with each key.
      if (field.ownerDocument.activeElement === field) leaving = setTimeout(leave, LENT_MS);
      else leave();
    });
  }

  function begin(field: Field): Session {
    clearTimeout(session?.timer);
    const isLatest = sessions.begin();
    const text = field.value;
    const isCurrent = () => isLatest() && field.value === text && field.ownerDocument.activeElement === field;
    session = { field, isCurrent, rows: [], isNavigated: false };
    return session;
  }

  function close(): void {
    clearTimeout(session?.timer);
    sessions.begin();
    session = undefined;
    list.clear();
  }

  function suggestFor(field: Field): void {
    if (chosen?.field === field) chosen = undefined;
    const pool = session?.field === field && session.pool;
    if (pool) showActions(begin(field), pool);
    else if (offersHomeIntents(field)) suggestHomeIntents(begin(field));
    else searchSoon(field);
  }

  function searchSoon(field: Field): void {
    close();
    const { trigger, query } = typedIn(field);
    const isTooShort = !trigger && [...query.replace(/\s/g, '')].length < SHORTEST_PLAIN_QUERY;
    if (isTooShort || query.length > LONGEST_QUERY) return;
    const mine = begin(field);
    if (trigger) void search(mine);
    else mine.timer = setTimeout(() => void search(mine), QUIET_MS);
  }

  async function search(mine: Session): Promise<void> {
    const { trigger, query } = typedIn(mine.field);
    const look = async () =>
      ranked(
        await catalog.itemsFor(mine.field, trigger),
        query,
        trigger ? MOST_ROWS.askedFor : MOST_ROWS.plainText,
      );
    let rows = await look();
    if (trigger && rows.length === 0 && catalog.renew()) rows = await look();
    if (mine.isCurrent()) show(mine, rows);
  }

  function offersHomeIntents(field: Field): boolean {
    const { trigger, query } = typedIn(field);
    return field.id === HOME_COMPOSER && !trigger && query !== '' && sources.canSearchHomeInput();
  }

  function homeIntents(field: Field, sites: readonly WebsiteSuggestion[] = []): AutocompleteItem[] {
    const text = field.value.trim();
    return homeIntentChoices(text, sources.getHomeNavigationUrl(text), sites);
  }

  /** Shows at once what the text alone says; known sites and related actions join as they arrive. */
  function suggestHomeIntents(mine: Session): void {
    const { field } = mine;
    const { query } = typedIn(field);
    let sites: readonly WebsiteSuggestion[] = [];
    let related: readonly AutocompleteItem[] = [];
    function draw(): void {
      if (!mine.isCurrent() || mine.isNavigated || !sources.canSearchHomeInput()) return;
      show(mine, [...homeIntents(field, sites), ...related]);
    }
    draw();
    const text = field.value.trim();
    // A passage names no site. To look for one with every letter would hold up whoever types on.
    if (text.length <= LONGEST_QUERY || sources.getHomeNavigationUrl(text)) {
      void sources.getHomeAddressSuggestions(text).then(
        (found) => {
          sites = found;
          if (sites.length > 0) draw();
        },
        () => undefined,
      );
    }
    void catalog.itemsFor(field).then((items) => {
      related = ranked(items, query, MOST_ROWS.related);
      if (related.length > 0) draw();
    });
  }

  async function openComposerActions(element: HTMLElement | null): Promise<boolean> {
    const field = watched.get(element)?.field;
    if (!field || field.disabled) return false;
    close();
    field.focus({ preventScroll: true });
    const mine = begin(field);
    const pool = await catalog.itemsFor(field);
    if (!mine.isCurrent()) return false;
    showActions(mine, pool);
    return list.isOpen();
  }

  function showActions(mine: Session, pool: readonly AutocompleteItem[]): void {
    mine.pool = pool;
    show(mine, actionsFor(mine.field, pool));
  }

  /** The actions that fit what the composer holds. */
  function actionsFor(field: Field, pool: readonly AutocompleteItem[]): readonly AutocompleteItem[] {
    const { query } = typedIn(field);
    return ranked(pool, query, MOST_ROWS.askedFor);
  }

  function show(mine: Session, rows: readonly AutocompleteItem[]): void {
    if (rows.length === 0) {
      close();
      return;
    }
    mine.rows = inDisplayOrder(rows);
    list.show({
      items: mine.rows,
      anchor: mine.field,
      query: typedIn(mine.field).query,
      onPoint: (index) => navigate(mine, index),
      onPress: (index) => choose(mine.field, mine.rows[index], { submits: true }),
    });
    list.select(0);
  }

  function navigate(mine: Session, index: number): void {
    mine.isNavigated = true;
    list.select(index);
  }

  function choose(field: Field, row: AutocompleteItem | undefined, { submits }: { submits: boolean }): void {
    if (!row || row.disabled) return;
    const text = row.kind === 'search' ? field.value : isLaunchable(row) ? `@${row.label}` : row.value;
    patchElement(field, 'value', text);
    chosen = { field, row, text };
    close();
    watched.get(field)?.onWritten(text);
    field.focus({ preventScroll: true });
    field.setSelectionRange(text.length, text.length);
    if (submits && row.homeIntent) sources.submitHomeInput();
  }

  function handleComposerAutocompleteKeydown(event: KeyboardEvent): boolean {
    const field = watched.get(event.target)?.field;
    const isTaken = field !== undefined && !event.isComposing && takeKey(field, event);
    if (isTaken) event.preventDefault();
    return isTaken;
  }

  function takeKey(field: Field, { key, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
    const isEnter = key === 'Enter' && !shiftKey;
    if (isEnter && altKey && !ctrlKey && !metaKey && offersHomeIntents(field)) {
      const webSearch = homeIntents(field).find(({ kind }) => kind === 'search');
      choose(field, webSearch, { submits: true });
      return true;
    }
    if (session?.field !== field) return false;
    if (!list.isOpen()) {
      if (['Escape', 'Enter', 'Tab'].includes(key)) close();
      return false;
    }
    const isAskedFor = session.pool !== undefined || typedIn(field).trigger !== undefined;
    if (isEnter && !session.isNavigated && !isAskedFor) {
      close();
      return false;
    }
    // They move the caret between the lines, and Enter would send the text elsewhere.
    if (key.startsWith('Arrow') && !isAskedFor && field.closest('.is-multiline')) return false;
    // Ctrl+Tab changes the tab, and Shift+Tab leaves the field.
    const isTab = key === 'Tab' && !ctrlKey && !metaKey && !shiftKey;
    if (isEnter || isTab) choose(field, session.rows[list.selectedIndex()], { submits: isEnter });
    else if (key === 'ArrowDown') navigate(session, list.selectedIndex() + 1);
    else if (key === 'ArrowUp') navigate(session, list.selectedIndex() - 1);
    else if (key === 'Escape') close();
    else return false;
    return true;
  }

  /** The row that was chosen for a composer, while the composer holds what the choice wrote. */
  function chosenFor(field: HTMLElement | null | undefined): AutocompleteItem | undefined {
    return chosen && chosen.field === field && chosen.field.value === chosen.text ? chosen.row : undefined;
  }

  function homeChoiceFor(field: HTMLElement | null | undefined): HomeChoice | null {
    const row = chosenFor(field);
    const isIntent = row?.kind === 'url' || row?.kind === 'search' || row?.kind === 'ask';
    return isIntent ? { kind: row.kind, value: row.value } : null;
  }

  async function resolveWorkflowForSubmission(
    element: HTMLElement | null,
    { allowUnprefixedExact = false } = {},
  ): Promise<SavedAutomation | null> {
    const field = watched.get(element)?.field;
    const picked = chosenFor(field)?.workflow;
    chosen = undefined;
    if (picked || !field) return picked ?? null;
    const { trigger, query } = typedIn(field);
    if (!query) return null;
    if (trigger === '@')
      return onlyNamed(session?.rows ?? [], query) ?? onlyNamed(await catalog.load(), query);
    // An address or a plain task never waits for the catalog. Typing has asked for it already.
    return allowUnprefixedExact ? onlyNamed(catalog.lastLoaded(), query) : null;
  }

  // The list beside a page would go on offering the tools of the site before.
  onPageEvent('mcp-context-change', () => session?.field.id === ASK_COMPOSER && close());

  return Object.freeze({
    setupComposerAutocomplete,
    openComposerActions,
    async hasComposerActions(element: HTMLElement | null) {
      const field = watched.get(element)?.field;
      return field !== undefined && actionsFor(field, await catalog.itemsFor(field)).length > 0;
    },
    handleComposerAutocompleteKeydown,
    closeComposerAutocomplete: close,
    resolveWorkflowForSubmission,
    selectedHomeChoice: () => homeChoiceFor(chosen?.field),
    consumeHomeChoiceFor(field: HTMLElement | null) {
      const choice = homeChoiceFor(field);
      if (choice) chosen = undefined;
      return choice;
    },
  });
}

function typedIn(field: Field): { readonly trigger: Trigger; readonly query: string } {
  const text = field.value.trim().toLocaleLowerCase();
  const [first] = text;
  const hasTrigger = (first === '@' || first === '/') && TRIGGER_COMPOSERS.includes(field.id);
  return hasTrigger ? { trigger: first, query: text.slice(1).trim() } : { trigger: undefined, query: text };
}

function isLaunchable({ kind }: AutocompleteItem): boolean {
  return kind === 'agent' || kind === 'workflow';
}

/** The best fits: by score, then skills last, then the most recently used. A passage fits none. */
function ranked(items: readonly AutocompleteItem[], query: string, limit: number): AutocompleteItem[] {
  if (query.length > LONGEST_QUERY) return [];
  return items
    .map((item) => {
      const { label, kind, searchText = '', recentAt = 0 } = item;
      const score = query ? composerAutocompleteScore({ label, searchText }, query) : 1;
      return { item, score, recentAt, last: Number(kind === 'skill') };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || one.last - other.last || other.recentAt - one.recentAt)
    .slice(0, limit)
    .map(({ item }) => item);
}

/** The workflow of the one row that has this name. Of several, none is guessed. */
function onlyNamed(items: readonly AutocompleteItem[], query: string): SavedAutomation | null {
  const [first, second] = items.filter(isLaunchable).filter(({ label, workflow }) => {
    const { name, command, originalQuery, aliases = [] } = workflow ?? {};
    return [label, name, command, originalQuery, ...aliases].some(
      (known) => known?.trim().toLocaleLowerCase() === query,
    );
  });
  return second ? null : (first?.workflow ?? null);
}
