/** Notices any change of the markup, in open shadow roots too. A field's new value alone is none. */
export function watchMutations() {
  function rootsOf(root: Document | ShadowRoot): (Document | ShadowRoot)[] {
    const inner = [...root.querySelectorAll('*')].flatMap(({ shadowRoot }) =>
      shadowRoot ? rootsOf(shadowRoot) : [],
    );
    return [root, ...inner];
  }

  let changed = false;
  const observer = new MutationObserver(() => {
    changed = true;
    observer.disconnect();
  });
  const roots = rootsOf(document);
  for (const root of roots) {
    observer.observe(root, { childList: true, attributes: true, characterData: true, subtree: true });
  }

  return {
    isUnchanged(): boolean {
      const now = rootsOf(document);
      changed ||= now.length !== roots.length || now.some((root, index) => root !== roots[index]);
      return !changed;
    },
    stop: () => observer.disconnect(),
  };
}
