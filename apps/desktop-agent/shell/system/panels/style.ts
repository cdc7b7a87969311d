/**
 * The style sheet of all panels. Panels look the same on every desktop, and have the colours of the
 * application, light or dark.
 */
export const PANEL_STYLE = `
:host { color-scheme: inherit; }
* { box-sizing: border-box; font: inherit; }
[hidden] { display: none !important; }
dialog {
  --accent: light-dark(oklch(0.46 0.083 178), oklch(0.8 0.1 175));
  --on-accent: light-dark(oklch(0.99 0.005 175), oklch(0.21 0.03 180));
  --text: light-dark(oklch(0.25 0.014 190), oklch(0.94 0.006 190));
  --surface: light-dark(oklch(1 0 0), oklch(0.245 0.008 200));
  --hover: color-mix(in oklch, var(--surface), var(--text) 7%);
  --border: light-dark(oklch(0.3 0.02 190 / 0.12), oklch(0.95 0.01 190 / 0.12));
  --border-strong: light-dark(oklch(0.3 0.02 190 / 0.24), oklch(0.95 0.01 190 / 0.24));
  font: 14px/1.45 Inter, system-ui, sans-serif;
  color: var(--text);
  background: var(--surface);
  border: 1px solid var(--border);
  border-radius: 12px;
  box-shadow: 0 18px 50px #0005;
  padding: 20px;
}
/* The frame page colours the window's frame to match. */
dialog::backdrop { background: rgb(0 0 0 / 27%); }
h1 { margin: 0 0 10px; font-size: 16px; font-weight: 600; }
p { margin: 0 0 8px; white-space: pre-wrap; overflow-wrap: anywhere; }
footer { display: flex; justify-content: flex-end; flex-wrap: wrap; gap: 8px; margin-top: 18px; }
button, input, select {
  color: inherit;
  background: var(--surface);
  border: 1px solid var(--border-strong);
  border-radius: 8px;
  padding: 6px 14px;
}
input:not([type=checkbox]) { border-color: light-dark(#0005, #fff5); padding-inline: 10px; }
button:hover { background: var(--hover); }
button.default { background: var(--accent); border-color: var(--accent); color: var(--on-accent); }
button.default:hover { background: color-mix(in oklch, var(--accent), light-dark(#000, #fff) 12%); }
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }

.message-box { width: min(440px, 92vw); }
.message-box h1[hidden] + .message { font-weight: 600; }
.message-box .detail { opacity: .8; max-height: 50vh; overflow: auto; }
.message-box.warning, .message-box.error { border-top: 3px solid #d9822b; }
.message-box.error { border-top-color: #d64545; }
.message-box label { display: flex; align-items: center; gap: 8px; margin-top: 12px; }
.message-box label.field { display: grid; justify-items: stretch; gap: 4px; }
.message-box .problem { margin: 8px 0 0; }

.menu { position: fixed; inset: 0; width: auto; height: auto; max-width: none; max-height: none; margin: 0;
  padding: 0; border: 0; background: none; box-shadow: none; }
.menu::backdrop { background: none; }
.menu ul { position: absolute; margin: 0; padding: 5px; list-style: none; min-width: 180px; width: max-content;
  background: var(--surface); border: 1px solid var(--border); border-radius: 9px;
  box-shadow: 0 8px 26px #0004; }
.menu ul:focus { outline: 0; }
.menu li { position: relative; }
.menu li > ul { display: none; left: 100%; top: -6px; }
.menu li > ul.to-left { left: auto; right: 100%; }
.menu li:focus-within > ul { display: block; }
.menu hr { border: 0; border-top: 1px solid var(--border); margin: 5px 8px; }
.menu button { display: flex; gap: 24px; justify-content: space-between; width: 100%; text-align: start;
  background: none; border: 0; padding: 5px 12px 5px 26px; position: relative; }
.menu button:focus { background: var(--accent); color: var(--on-accent); outline: 0; }
.menu button:disabled { opacity: .45; }
.menu button[aria-checked]::before { content: '✓'; position: absolute; left: 9px; }
.menu button[aria-haspopup]::after { content: '›' / ''; }
.menu kbd { opacity: .65; }

.file-panel { width: min(720px, 94vw); }
.file-panel form { display: grid; grid-template-columns: 140px 1fr; gap: 10px 14px; }
.file-panel :is(h1, p, footer, .name) { grid-column: 1 / -1; margin: 0; }
.file-panel nav { grid-row: span 2; margin-inline-start: -10px; display: flex; flex-direction: column; gap: 2px; }
.file-panel nav button, .entries button { text-align: start; background: none; border: 0; padding: 5px 10px; }
.file-panel nav button:hover, .entries button:not([aria-selected=true]):hover { background: var(--hover); }
.file-panel header { display: flex; gap: 8px; align-items: center; min-width: 0; }
.file-panel .path { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; direction: rtl; }
.entries { height: min(320px, 45vh); overflow: auto; display: flex; flex-direction: column;
  border: 1px solid var(--border); border-radius: 8px; padding: 4px; }
.entries button::before { content: ''; display: inline-block; margin-inline-end: 10px; border-radius: 2px; }
.entries .folder::before { width: 14px; height: 10px; background: #e0a83e; }
.entries .file::before { width: 10px; height: 12px; margin-inline: 2px 12px; border: 1px solid currentColor; opacity: .5; }
.entries [aria-selected=true] { background: var(--accent); color: var(--on-accent); }
.file-panel .name { display: flex; gap: 8px; }
.file-panel .name input { flex: 1; }
.problem { color: light-dark(#b3261e, #ff8a80); }
`;
