export interface LoadOptions {
  /** The page is of no use without this script: one that throws counts as not loaded. */
  readonly mustRun?: boolean;
}

export function loadScript(
  page: Window,
  source: string,
  { mustRun = false }: LoadOptions = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const script = page.document.createElement('script');
    let hasThrown = false;
    const noteFailure = (event: ErrorEvent) => {
      if (event.filename === source) hasThrown = true;
    };
    page.addEventListener('error', noteFailure);
    script.addEventListener('load', () => {
      page.removeEventListener('error', noteFailure);
      // The console has the error itself; it would tell the user nothing.
      if (mustRun && hasThrown) reject(new Error());
      else resolve();
    });
    script.addEventListener('error', () => {
      page.removeEventListener('error', noteFailure);
      reject(new Error(`Could not load ${source}`));
    });
    script.src = source;
    page.document.body.append(script);
  });
}

/** Fetches all of them at once, so that each is there when its turn to run comes. */
export function fetchAhead(document: Document, scripts: Iterable<{ readonly src: string }>): void {
  for (const { src } of scripts) {
    const link = document.createElement('link');
    link.rel = 'preload';
    link.as = 'script';
    link.href = src;
    document.head.append(link);
  }
}
