/** A frame that loads only when it comes near the viewport holds nothing until then, and would never answer. */
export function isEmptyUntilScrolledTo(owner: Node): boolean {
  if (!(owner instanceof HTMLIFrameElement) || owner.loading !== 'lazy') return false;
  return owner.contentDocument?.body?.childElementCount === 0;
}
