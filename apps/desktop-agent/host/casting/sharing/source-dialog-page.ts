export const SOURCE_DIALOG_STYLE = `
body { display: grid; place-items: center; height: 100vh; padding: var(--space-3); background: var(--backdrop); }
#picker { display: flex; flex-direction: column; gap: var(--space-3); width: 100%; max-width: 720px; height: 100%;
  max-height: 580px; padding: var(--space-5); border: 1px solid var(--border); border-radius: var(--radius-sheet);
  background: var(--surface-raised); box-shadow: var(--shadow-raised); }
h1 { margin: 0; font-size: var(--text-title); font-weight: var(--weight-strong); outline: 0 !important; }
h2 { margin: 0; font-size: var(--text-body); font-weight: var(--weight-strong); }
p { margin: 0; color: var(--text-muted); overflow-wrap: anywhere; }
p b { color: var(--text); font-weight: var(--weight-medium); }
[role="tablist"] { display: flex; gap: var(--space-1); border-bottom: 1px solid var(--border); }
[role="tab"] { padding: var(--space-2) var(--space-3); border: 0; border-bottom: 2px solid transparent; background: none;
  color: var(--text-muted); font-weight: var(--weight-medium); cursor: pointer; }
[role="tab"][aria-selected="true"] { border-color: var(--accent); color: var(--text); }
#sources { flex: 1; display: grid; grid-template-columns: repeat(auto-fill, minmax(190px, 1fr)); gap: var(--space-3);
  grid-auto-rows: max-content; align-content: start; min-height: 0; margin: 0 calc(-1 * var(--space-1));
  padding: var(--space-1); overflow: auto; }
#sources > p { grid-column: 1 / -1; padding: var(--space-6) var(--space-4); text-align: center; }
#sources > p b { display: block; }
.card { display: flex; flex-direction: column; min-width: 0; padding: 0; border: 1px solid var(--border); overflow: hidden;
  border-radius: var(--radius-large); background: var(--surface); text-align: start; cursor: pointer; }
.card:hover { border-color: var(--border-strong); }
.card[aria-pressed="true"] { border-color: var(--accent); box-shadow: 0 0 0 1px var(--accent); }
.preview { display: grid; place-items: center; width: 100%; aspect-ratio: 16 / 10; background: var(--surface-sunken);
  color: var(--text-muted); font-size: var(--text-small); }
.preview img { width: 100%; height: 100%; object-fit: contain; }
.name { display: flex; align-items: center; gap: var(--space-2); width: 100%; padding: var(--space-2) var(--space-3); }
.name img { width: 16px; height: 16px; }
.name span { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.name::after { content: '✓'; visibility: hidden; color: var(--accent); font-weight: var(--weight-strong); }
.card[aria-pressed="true"] .name::after { visibility: visible; }
#help { flex: 1; display: flex; flex-direction: column; gap: var(--space-3); overflow: auto; }
#help ol { display: grid; gap: var(--space-2); margin: 0; padding-inline-start: var(--space-5); }
#help div, footer { display: flex; align-items: center; gap: var(--space-2); }
#audio { display: flex; gap: var(--space-3); align-items: start; }
#audio input { margin-block-start: 4px; accent-color: var(--accent); }
#audio small { display: block; color: var(--text-muted); font-size: var(--text-small); }
footer p { flex: 1; font-size: var(--text-small); }`;

const category = (kind: string, label: string) =>
  `<button type="button" role="tab" data-kind="${kind}" aria-controls="sources">${label}</button>`;

export const SOURCE_DIALOG_BODY = `<div id="picker" role="dialog" aria-modal="true" aria-labelledby="heading">
<h1 id="heading" tabindex="-1">Share your screen</h1>
<p>Choose what <b id="site"></b> can see.</p>
<div role="tablist" aria-label="What to share">${category('tab', 'Orvanta tab')}${category('window', 'Window')}${category('screen', 'Entire screen')}</div>
<div id="sources" role="tabpanel"></div>
<section id="help" hidden><h2>Allow window and screen sharing</h2>
<p><b class="app"></b> does not currently have access to windows and screens.</p>
<ol><li>Open <b>System Settings → Privacy &amp; Security → Screen &amp; System Audio Recording</b> (Screen Recording on older macOS versions).</li>
<li>Make sure <b class="app"></b> is turned on, then select <b>Try again</b>.</li></ol>
<p>If it is already on and sharing still does not work, finish your call, fully quit and reopen <b class="app"></b>, then try again. For a development build, macOS may list the terminal or editor that launched it.</p>
<div><button type="button" id="settings" class="ui-button ui-button--primary">Open System Settings</button>
<button type="button" id="retry" class="ui-button ui-button--secondary">Try again</button></div></section>
<label id="audio"><input type="checkbox"><span>Also share tab audio<small>Share sound playing in this tab. Your microphone is controlled separately in the meeting.</small></span></label>
<p id="status" role="status"></p>
<footer><p id="hint">Select a source to continue.</p>
<button type="button" id="refresh" class="ui-button ui-button--secondary">Refresh</button>
<button type="button" id="cancel" class="ui-button ui-button--secondary">Cancel</button>
<button type="button" id="share" class="ui-button ui-button--primary" disabled>Share</button></footer></div>`;
