export function readStripRect() {
  const { left, top, right, bottom } =
    document.getElementById('browser-tabs-bar')?.getBoundingClientRect() ?? {};
  return { left, top, right, bottom };
}
