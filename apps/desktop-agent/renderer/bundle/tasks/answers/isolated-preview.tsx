const HEAD =
  '<!doctype html><meta charset="utf-8">' +
  `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src https:; ` +
  `style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">`;

/** Foreign HTML as it will look: it runs nothing, sends nothing and cannot reach the page around it. */
export function IsolatedPreview({ title, html }: { readonly title: string; readonly html: string }) {
  return (
    <iframe
      className="isolated-preview"
      title={title}
      sandbox=""
      referrerPolicy="no-referrer"
      srcdoc={`${HEAD}<body>${html}</body>`}
    />
  );
}
