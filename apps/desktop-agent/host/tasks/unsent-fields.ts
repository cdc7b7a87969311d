// What people have typed into the forms of our own pages and not sent outlives its page and the application.
import { join } from 'node:path';

import {
  readVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from '#common/storage/versioned-store.ts';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import { maskMessage } from '#shared/secrets/typed-secrets.ts';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import type { ProfileMember } from '../profile/local-profile.ts';
import { createTypedTextSaves } from '../profile/typed-text-saves.ts';
import { type OpenStorage, originalOf, withSealedOriginal } from './sealed-original.ts';

/** The most drafts that are kept. What was typed longest ago goes first. */
const MOST_DRAFTS = 100;
const STORE: VersionedStoreOptions<Stored> = {
  version: 1,
  holds: 'unsent',
  keepsCopy: true,
  createDefault: () => ({ drafts: [] }),
};

interface Stored {
  readonly drafts?: unknown;
  /** Of earlier versions, which had one draft of each form for all windows. */
  readonly forms?: unknown;
  readonly sealed?: string;
}

/** What stands in one form of one window. It never changes: whatever is typed next makes another one. */
interface Draft {
  readonly form: string;
  readonly windowKey: string;
  /** On screen there while it was typed, or empty. The draft goes where its tab goes. */
  readonly taskId: string;
  readonly fields: UnsentFieldTexts;
  /** Ends with the application. */
  readonly secret: UnsentFieldTexts;
}

/**
 * Every window has drafts of its own, and a page replaces or forgets only the one that it has shown last. So nobody's
 * typing mixes with another window's or goes with it.
 */
export interface UnsentFields<Page> {
  /** Without any field the page's draft is forgotten. What is `secret` is never written. */
  keep(page: Page, form: string, fields: unknown, secret?: unknown): Promise<void>;
  /** A window without a draft of its own takes up what was typed in one that is gone. */
  read(page: Page, form: string): Promise<UnsentFieldTexts>;
  /** Settles when everything is on the disk. */
  saved(): Promise<void>;
  readonly profileMember: ProfileMember;
}

export function createUnsentFields<Page extends object>(parts: {
  readonly keyOf: (page: Page) => string;
  readonly taskOf: (page: Page) => string;
  /** Whether the draft waits for another window, in which the page would not look for it. */
  readonly isOfAnother: (page: Page, draft: Draft) => boolean;
  readonly tellPerson: (notice: string) => void;
  readonly storage: OpenStorage;
}): UnsentFields<Page> {
  let file = '';
  /** From the file once somebody needs it; the newest last. */
  let opened: Promise<Draft[]> | undefined;
  let shown = new WeakMap<Page, Map<string, Draft | undefined>>();
  const saves = createTypedTextSaves({
    write: () => write(file, all(), parts.storage),
    tellPerson: parts.tellPerson,
  });

  function all(): Promise<Draft[]> {
    if (!opened) {
      opened = readVersionedStore(file, STORE)
        .then((stored) => originalOf(stored, parts.storage))
        .then(draftsFrom);
      // It may be readable the next time, and until then nothing is written over it.
      opened.catch(() => (opened = undefined));
    }
    return opened;
  }

  function show(page: Page, form: string, draft: Draft | undefined): void {
    shown.set(page, (shown.get(page) ?? new Map()).set(form, draft));
  }

  return Object.freeze({
    async keep(page, form, typed, typedSecret) {
      const drafts = await all();
      const before = drafts.indexOf(shown.get(page)?.get(form) as Draft);
      const [replaced] = before >= 0 ? drafts.splice(before, 1) : [];
      const [fields, secret] = [textsFrom(typed), textsFrom(typedSecret)];
      const draft = { form, windowKey: parts.keyOf(page), taskId: parts.taskOf(page), fields, secret };
      if (Object.keys({ ...fields, ...secret }).length > 0) drafts.push(draft);
      show(page, form, draft);
      drafts.splice(0, drafts.length - MOST_DRAFTS);
      if (Object.keys({ ...replaced?.fields, ...fields }).length > 0) saves.soon();
    },
    async read(page, form) {
      const drafts = await all();
      const ofForm = drafts.filter((draft) => draft.form === form);
      const windowKey = parts.keyOf(page);
      const found =
        ofForm.find((one) => one === shown.get(page)?.get(form)) ??
        ofForm.findLast((one) => one.windowKey === windowKey) ??
        ofForm.findLast((one) => !parts.isOfAnother(page, one));
      const hasMoved = found && found.windowKey !== windowKey;
      const draft = hasMoved ? { ...found, windowKey, taskId: parts.taskOf(page) || found.taskId } : found;
      if (hasMoved && draft) {
        // From now on it is this window's alone.
        drafts.splice(drafts.indexOf(found), 1, draft);
        saves.soon();
      }
      show(page, form, draft);
      return { ...draft?.fields, ...draft?.secret };
    },
    saved: saves.finish,
    profileMember: {
      leave: () => void saves.finish(),
      enter({ data }) {
        file = join(data, 'unsent-fields.json');
        opened = undefined;
        shown = new WeakMap();
      },
    },
  } satisfies UnsentFields<Page>);
}

function draftsFrom({ drafts, forms }: Stored): Draft[] {
  const earlier = Object.entries(membersOf(forms)).map(([form, fields]) => ({ form, fields }));
  return [...earlier, ...listOf(drafts)].map((stored) => {
    const { form, windowKey, taskId, fields } = membersOf<unknown>(stored);
    return {
      form: textOf(form),
      windowKey: textOf(windowKey),
      taskId: textOf(taskId),
      fields: textsFrom(fields),
      secret: {},
    };
  });
}

function textsFrom(fields: unknown): UnsentFieldTexts {
  const texts = Object.entries(membersOf(fields)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string',
  );
  return Object.fromEntries(texts);
}

async function write(file: string, all: Promise<readonly Draft[]>, storage: OpenStorage): Promise<void> {
  const drafts = (await all)
    .filter(({ fields }) => Object.keys(fields).length > 0)
    .map(({ secret: _, ...draft }) => draft);
  const masked = drafts.map((draft) => {
    const texts = Object.entries(draft.fields).map(([name, text]) => [name, maskMessage(text)]);
    return { ...draft, fields: Object.fromEntries(texts) };
  });
  const stored = await withSealedOriginal<Stored>({ drafts: masked }, { drafts }, storage);
  await writeVersionedStore(file, stored, STORE);
}
