export interface FileType {
  readonly extension: string;
  readonly mimeType: string;
}

/** A file that a page shows. The ids are time origins, which differ for each load of a document. */
export interface DocumentSource {
  readonly url: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly sourceUrl: string;
  readonly documentId: number;
  /** The page or frame that refers to the file. */
  readonly ownerUrl: string;
  readonly ownerId: number;
  /** What the PDF viewer shows, counted from 1. */
  readonly pageNumber?: number;
}

export type DocumentSelection = DocumentSource | { readonly error: 'ambiguous' | 'blocked' | 'unsupported' };

/** Finds the file that the page shows, by its markup alone: no ordinary link and no wording establishes one. */
export function discoverOpenPageDocument(types: readonly FileType[]): DocumentSelection | null {
  const mimePart = (type?: string | null) => (type ?? '').split(';')[0]!.trim().toLowerCase();
  const extensionOf = (name: string) => /\.[^.\s/\\]+$/.exec(name)?.[0].toLowerCase() ?? '';
  const isText = (mimeType: string) => mimeType === 'text/plain' || mimeType === 'text/csv';
  const visible = (root: ParentNode, selector: string) =>
    [...root.querySelectorAll(selector)].filter((element) =>
      element.checkVisibility({ visibilityProperty: true }),
    );

  function typeOf(name: string, declared: string): FileType | undefined {
    const byName = types.find(({ extension }) => extension === extensionOf(name));
    const byMime = types.find(({ mimeType }) => mimeType === declared);
    if (!byMime) return declared && declared !== 'application/octet-stream' ? undefined : byName;
    if (!byName) return byMime;
    const agree = byName.mimeType === declared || (isText(byName.mimeType) && isText(declared));
    return agree ? byName : undefined;
  }

  function nameInPath(url: URL): string {
    try {
      return url.protocol === 'data:' ? '' : decodeURIComponent(url.pathname.split('/').at(-1) ?? '');
    } catch {
      return '';
    }
  }

  function sourceOf(
    owner: Document,
    reference: string,
    name: string,
    contentType?: string | null,
  ): DocumentSelection[] {
    const url = URL.parse(reference, owner.baseURI);
    if (!url) return [];
    const pathName = nameInPath(url);
    const declared = mimePart(contentType);
    const type = typeOf(name || pathName, declared);
    if (!type)
      return declared && !/^(?:text\/html$|audio\/|video\/)/.test(declared) ? [{ error: 'unsupported' }] : [];
    const isOwn = /^(?:https?|blob):$/.test(url.protocol) && url.origin === location.origin;
    if (url.username || url.password || !(isOwn || url.protocol === 'data:')) return [{ error: 'blocked' }];

    const unnamed = extensionOf(pathName) === type.extension ? pathName : `document${type.extension}`;
    const filename = name ? name + (extensionOf(name) ? '' : type.extension) : unnamed;
    const ownerId = owner.defaultView?.performance.timeOrigin ?? 0;
    const page = { sourceUrl: location.href, documentId: performance.timeOrigin };
    return [{ url: url.href, filename, mimeType: type.mimeType, ...page, ownerUrl: owner.URL, ownerId }];
  }

  function sourcesIn(owner: Document, depth: number): DocumentSelection[] {
    if (types.some(({ mimeType }) => mimeType === owner.contentType)) {
      return sourceOf(owner, owner.URL, '', owner.contentType);
    }
    const embedded = visible(owner, 'embed[src], object[data], iframe').flatMap((element) => {
      const child = (element as HTMLIFrameElement).contentDocument;
      const declared = element.getAttribute('type') || child?.contentType;
      const reference = element.getAttribute(element.matches('object') ? 'data' : 'src') || 'about:blank';
      const found = sourceOf(owner, reference, '', mimePart(declared) === 'text/html' ? '' : declared);
      return found.length === 0 && child && depth < 2 ? sourcesIn(child, depth + 1) : found;
    });
    const offered = visible(owner, '[role="document"], [role="dialog"], dialog[open]')
      .flatMap((preview) => visible(preview, 'a[download][href]') as HTMLAnchorElement[])
      .flatMap((link) => sourceOf(owner, link.href, link.download, link.type));
    return [...embedded, ...offered];
  }

  /** The attachment that Gmail's viewer shows. Null when that viewer is not open. */
  function mailAttachments(): DocumentSelection[] | null {
    const query = new URLSearchParams(/\?(.*)/s.exec(location.hash)?.[1]);
    const part = query.get('messagePartId');
    if (location.origin !== 'https://mail.google.com' || query.get('projector') !== '1' || !part) return null;
    if (visible(document, '[role="document"]').length === 0) return [];
    return [...document.querySelectorAll('[download_url]')].flatMap((element): DocumentSelection[] => {
      const value = element.getAttribute('download_url') ?? '';
      const [, type, name = '', address = ''] = /^([^:]+):(.*?):(https:\/\/.+)$/s.exec(value) ?? [];
      const url = URL.parse(address);
      if (url?.origin !== location.origin || !url.pathname.startsWith(location.pathname)) return [];
      if (url.searchParams.get('view') !== 'att' || url.searchParams.get('attid') !== part) return [];
      return [sourceOf(document, url.href, name, type)[0] ?? { error: 'unsupported' }];
    });
  }

  const found = mailAttachments() ?? sourcesIn(document, 0);
  const failure = found.find((selection) => 'error' in selection);
  if (failure) return failure;
  const distinct = new Set((found as DocumentSource[]).map(({ url, mimeType }) => `${mimeType} ${url}`));
  return distinct.size > 1 ? { error: 'ambiguous' } : (found[0] ?? null);
}

/** Fetches the file with the page's own cookies and origin, and gives it as a data URL. */
export async function downloadDocument({ source, limit }: { source: DocumentSource; limit: number }) {
  const isText = (type: string) => type === 'text/plain' || type === 'text/csv';
  function check(holds: boolean): void {
    const isSameDocument = location.href === source.sourceUrl && performance.timeOrigin === source.documentId;
    if (!holds || !isSameDocument) throw new Error('The document cannot be downloaded.');
  }

  check(true);
  const ended = new AbortController();
  const timer = setTimeout(() => ended.abort(), 20_000);
  try {
    const response = await fetch(source.url, { credentials: 'same-origin', signal: ended.signal });
    const served = (response.headers.get('content-type') ?? '').split(';')[0]!.trim().toLowerCase();
    const fits =
      [source.mimeType, 'application/octet-stream'].includes(served) ||
      [served, source.mimeType].every(isText);
    check(response.ok && fits && !(Number(response.headers.get('content-length')) > limit));
    const reader = response.body!.getReader();
    const chunks: BlobPart[] = [];
    let size = 0;
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      size += chunk.value.length;
      check(size <= limit);
      chunks.push(chunk.value);
    }
    check(true);
    return await new Promise<string>((resolve, reject) => {
      const file = new FileReader();
      file.onload = () => resolve(String(file.result));
      file.onerror = reject;
      file.readAsDataURL(new Blob(chunks, { type: source.mimeType }));
    });
  } finally {
    clearTimeout(timer);
    ended.abort();
  }
}

/** The text of the page's one main region, else of its one article, else of all of it. */
export function readRenderedText(longest: number) {
  const only = (selector: string) => {
    const shown = [...document.querySelectorAll<HTMLElement>(selector)].filter((element) =>
      element.checkVisibility({ visibilityProperty: true }),
    );
    return shown.length === 1 ? shown[0] : undefined;
  };
  const text = (only('main, [role="main"]') ?? only('article') ?? document.body)?.innerText?.trim() ?? '';
  return {
    url: location.href,
    title: document.title,
    content: text.slice(0, longest),
    truncated: text.length > longest,
  };
}
