const HEAD =
  '<!doctype html><meta charset="utf-8">' +
  `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src https:; ` +
  `style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">` +
  // Only for what the content leaves open.
  '<style>:where(body){margin:1rem;font:1rem/1.6 system-ui,sans-serif;overflow-wrap:anywhere}' +
  ':where(img,table){max-width:100%}</style>';

/** Images that are uploaded first, each with its own approval. Until then only this device has them. */
const OWN_IMAGES = 'img[src^="orvan-media:"]';

function withNamedImages(html: string): string {
  if (!html.includes('orvan-media:')) return html;
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  for (const image of body.querySelectorAll(OWN_IMAGES)) {
    const place = body.ownerDocument.createElement('span');
    place.textContent = `Image: ${image.getAttribute('alt') || 'from the document'}`;
    place.setAttribute(
      'style',
      'display:inline-block;padding:1em;border:1px dashed;border-radius:6px;opacity:.7',
    );
    image.replaceWith(place);
  }
  return body.innerHTML;
}

/** Foreign HTML as it will look: it runs nothing, sends nothing and cannot reach the page around it. */
export function IsolatedPreview({ title, html }: { readonly title: string; readonly html: string }) {
  return (
    <iframe
      className="isolated-preview"
      title={title}
      sandbox=""
      referrerPolicy="no-referrer"
      srcdoc={`${HEAD}<body>${withNamedImages(html)}</body>`}
    />
  );
}
