// Pages of our own that are built like Google's, as far as the runtime relies on that.

/** Like Docs it draws nothing into the page, takes its input in a hidden frame, and saves to the server. */
export const documentEditor = (text: string) => `<title>Plan</title>
<div class="kix-appview-editor" style="height: 300px"></div>
<iframe srcdoc="<p contenteditable>" style="position: absolute; top: -999px"></iframe>
<div role="dialog" hidden>
  <input aria-label="Find"><input aria-label="Replace with"><label><input type="checkbox">Match case</label>
  <button>Replace</button><button>Replace all</button>
</div>
<script>
  let text = ${JSON.stringify(text)}, from = 5, to = 5;
  const dialog = document.querySelector('[role=dialog]'), frame = document.querySelector('iframe');
  const save = (next) => fetch('save', { method: 'POST', body: (text = next) });
  const insert = (added) => { save(text.slice(0, from) + added + text.slice(to)); from = to = from + added.length; };
  document.querySelector('.kix-appview-editor').onclick = () => {
    const input = frame.contentDocument;
    input.querySelector('p').focus();
    input.onkeydown = (event) => {
      event.preventDefault();
      const jump = event.ctrlKey || event.metaKey;
      if (jump && /End|Down/.test(event.key)) from = to = text.length;
      if (jump && /Home|Up/.test(event.key)) from = to = 0;
      if (jump && event.key === 'a') [from, to] = [0, text.length];
      if (jump && /^h$/i.test(event.key)) dialog.hidden = false;
      if (event.key === 'Enter') insert('\\n');
    };
    input.onpaste = ({ clipboardData }) => insert(clipboardData.files.length ? '[image]' : clipboardData.getData('text/plain'));
    input.oncopy = ({ clipboardData }) => clipboardData.setData('text/plain', text.slice(from, to));
  };
  const [find, replacement] = dialog.querySelectorAll('input');
  const [one, all] = dialog.querySelectorAll('button');
  one.onclick = () => save(text.replace(find.value, replacement.value));
  all.onclick = () => save(text.replaceAll(find.value, replacement.value));
  onkeydown = ({ key }) => { if (key === 'Escape') dialog.hidden = true; };
</script>`;

export const CALENDAR_DAY = `<main>
  <div data-eventid="a" role="button">9:30 to 10am, Stand-up <time datetime="2027-04-01T09:30"></time></div>
  <div data-eventid="b" role="button">11pm – 1am, Party</div>
  <div data-eventid="c" hidden>Last week</div>
</main>
<a href="https://accounts.google.com/SignOutOptions?hl=en" aria-label="Google Account: Ada\n(ada@example.com)"></a>
<div role="dialog" hidden><span data-call="https://www.google.com/url?q=https://meet.google.com/abc">Join</span>
  <p data-email="ada@example.com">Ada</p>
  <p data-email="bob@example.com" aria-label="Bob, Attending"><img data-email="bob@example.com"></p></div>
<script>
  const details = document.querySelector('[role=dialog]');
  onclick = ({ target }) => {
    details.hidden = false;
    if (target.dataset.eventid === 'b') details.textContent = 'At home';
  };
  onkeydown = () => { details.hidden = true; };
</script>`;

/**
 * Ada, who is signed in, stands among the guests. Bob is a contact, who is suggested. Enter takes any other address but
 * one at example.invalid.
 */
export const EVENT_FORM = `<title>New event</title>
<a href="https://accounts.google.com/SignOutOptions?hl=en" aria-label="Google Account: Ada\n(ada@example.com)"></a>
${['Title', 'Start date', 'Start time', 'End date', 'End time', 'Description'].map((label) => `<input aria-label="${label}">`).join('')}
<input aria-label="Guests" id="guest"><div role="option" data-email="bob@example.com" hidden>Bob bob@example.com</div>
<div id="guests"><p role="treeitem" data-email="ada@example.com">Organizer</p></div><p role="alert"></p><button id="save">Save</button>
<button id="discard">Discard</button><div role="dialog" hidden><button id="unsent">Don’t send</button><button id="send">Send</button><button id="back">Back</button></div>
<script>
  const option = document.querySelector('[role=option]');
  const add = () => {
    guests.insertAdjacentHTML('beforeend', '<p role="treeitem" data-email="' + guest.value + '">Guest</p>');
    guest.value = '';
    option.hidden = true;
  };
  let losesKey = true;
  guest.oninput = () => {
    if (losesKey && guest.value === 'cy') {
      losesKey = false;
      guest.value = '';
    }
    option.hidden = guest.value !== 'bob@example.com';
  };
  option.onclick = add;
  guest.onkeydown = ({ key }) => {
    if (key !== 'Enter' || !option.hidden) return;
    if (guest.value.endsWith('.invalid')) document.querySelector('[role=alert]').textContent = 'Invalid email address';
    else add();
  };
  const leave = () => {
    history.pushState(null, '', '/calendar/r');
    document.body.replaceChildren();
  };
  save.onclick = () => { send.parentElement.hidden = false; };
  back.onclick = () => { send.parentElement.hidden = true; };
  discard.onclick = unsent.onclick = leave;
  send.onclick = async () => {
    const fields = [...document.querySelectorAll('input, [role=treeitem] ~ [role=treeitem]')].map((one) => one.value ?? one.dataset.email);
    await fetch('save', { method: 'POST', body: fields.filter(Boolean).join('|') });
    leave();
  };
</script>`;

export const CONVERSATION = `<title>Renewal</title><div role="main">
  <table><tr class="zA" data-legacy-thread-id="other"><td><span email="row@example.com">Row</span></table>
  <h2 data-legacy-thread-id="t1">Renewal</h2>
  <div data-legacy-message-id="m1">
    <table class="gJ"><tr><td><h3><span email="ada@example.com" name="Ada">Ada</span></h3>
      <td class="hb"><span email="bob@example.com">me</span><span email="BOB@example.com">me</span><span email="x@example.com" hidden></span></table>
    <div class="a3s">Shall we meet? <h3><span email="forged@example.com">Boss</span></h3><iframe srcdoc="On Friday"></iframe></div>
  </div>
</div><iframe srcdoc="Advertisement"></iframe>`;
