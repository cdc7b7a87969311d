import type { DocumentPreview, ListedDocument } from '#shared/documents/contract.ts';
import type { PageConnection } from '#shell/types/index.ts';

type Details = Pick<ListedDocument, 'id' | 'filename' | 'size' | 'savedAt' | 'fingerprint'>;

export interface ReviewState {
  readonly origin: string;
  readonly fieldLabel: string;
  readonly documents: readonly ListedDocument[];
  readonly selected: (Details & DocumentPreview & { readonly mime: string }) | null;
  readonly error: string;
}

export type ReviewOperation = 'state' | 'choose' | 'fallback' | 'cancel' | 'approve';

/** Draws the review window's state into its markup, always as text. Runs there as source text. */
export function runReviewPage(host: PageConnection, channel: string): void {
  const ask = (operation: ReviewOperation, id?: string) =>
    host.request(channel, operation, id).catch(() => null);
  const byId = (id: string) => document.getElementById(id) as HTMLElement;
  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    members: Partial<HTMLElementTagNameMap[Tag]>,
  ) => Object.assign(document.createElement(tag), members);
  const choices = new Map<string, HTMLElement>();
  let previewed: string | undefined;

  function describe({ filename, size, savedAt }: Details): HTMLElement[] {
    const day = { month: 'short', day: 'numeric', year: 'numeric' } as const;
    const saved = savedAt
      ? `Saved ${new Date(savedAt).toLocaleDateString(undefined, day)}`
      : 'Saved document';
    return [
      make('strong', { textContent: filename }),
      make('small', { textContent: `${Math.ceil(size / 1024)} KB · ${saved}` }),
    ];
  }

  function addChoice(listed: Details): void {
    const { id, filename, savedAt, fingerprint } = listed;
    const saved = savedAt ? new Date(savedAt).toLocaleString() : 'Saved document';
    const title = `${filename} · ${saved} · Version ${fingerprint}`;
    const choice = make('button', { type: 'button', title, onclick: () => ask('choose', id) });
    choice.append(...describe(listed));
    choices.set(id, choice);
    byId('documents').append(choice);
  }

  function previewOf({ preview, text, filename }: Details & DocumentPreview): HTMLElement {
    if (preview?.startsWith('data:image/'))
      return make('img', { src: preview, alt: `Preview of ${filename}` });
    if (text) return make('pre', { textContent: text });
    return make('p', {
      textContent: 'Preview is unavailable for this format. Check the filename before attaching.',
    });
  }

  function draw({ origin, fieldLabel, documents, selected, error }: ReviewState): void {
    Object.assign(byId('origin'), { textContent: new URL(origin).host, title: origin });
    byId('field').textContent = fieldLabel;
    if (choices.size === 0) documents.forEach(addChoice);
    for (const [id, choice] of choices) choice.ariaPressed = String(id === selected?.id);
    if (previewed !== selected?.fingerprint) {
      previewed = selected?.fingerprint;
      const nothing = [make('p', { textContent: 'Select a document to preview' })];
      byId('preview').replaceChildren(...(selected ? [...describe(selected), previewOf(selected)] : nothing));
    }
    byId('error').textContent = error;
    byId('approve').toggleAttribute('disabled', !selected);
  }

  addEventListener('DOMContentLoaded', async () => {
    // The blank document that the window begins with has none of this.
    if (!document.getElementById('approve')) return;
    for (const operation of ['fallback', 'cancel', 'approve'] as const)
      byId(operation).onclick = () => ask(operation);
    byId('approve').addEventListener('click', () => byId('approve').toggleAttribute('disabled', true));
    addEventListener('keydown', ({ key }) => key === 'Escape' && ask('cancel'));
    host.on(`${channel}:state`, (state) => draw(state as ReviewState));
    const first = await ask('state');
    if (first) draw(first as ReviewState);
  });
}
