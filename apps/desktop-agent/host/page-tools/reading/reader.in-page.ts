import type { PageConnection } from '#shell/types/index.ts';
import type { ReaderArticle } from './extract-article.in-page.ts';

export interface ReaderData extends ReaderArticle {
  readonly sourceHost: string;
  /** JSON of the theme `t`, font `f`, spacing `p`, text size `z` and links `l`. */
  readonly preferences: string | null;
}

/** The reading window's page. Runs there as source text. */
export function runReader(host: PageConnection, article: ReaderData): void {
  const part = (id: string) => document.getElementById(id) as HTMLElement;
  const onClick = (id: string, act: () => void) => part(id).addEventListener('click', act);
  const main = part('text');

  showArticle();
  followScrolling();
  offerAppearance();
  offerReadingAloud();

  function showArticle(): void {
    part('title').textContent = article.title;
    part('source').textContent = [article.byline, article.sourceHost].filter(Boolean).join(' · ');
    main.append(...sanitised(new DOMParser().parseFromString(article.content, 'text/html').body));
    for (const click of ['click', 'auxclick'])
      main.addEventListener(click, (event) => event.preventDefault());
  }

  /** Builds the children anew, of plain text elements only. Of any other element the text is kept. */
  function sanitised(parent: Node): (Node | string)[] {
    const ALLOWED =
      /^(a|b|blockquote|br|code|del|div|em|h[1-6]|i|li|ol|p|pre|section|small|span|strong|sub|sup|u|ul)$/;
    return [...parent.childNodes].flatMap((node) => {
      if (node instanceof Text) return node.data;
      if (!(node instanceof Element) || node.matches('script, style')) return [];
      if (!ALLOWED.test(node.localName)) return sanitised(node);
      const element = document.createElement(node.localName);
      element.append(...sanitised(node));
      const href = node.localName === 'a' && node.getAttribute('href');
      const target = href ? URL.parse(href, article.baseUrl) : null;
      if (target && /^https?:$/.test(target.protocol))
        Object.assign(element, { href: target.href, title: node.getAttribute('title') ?? '' });
      return element;
    });
  }

  function followScrolling(): void {
    function show(): void {
      const way = document.documentElement.scrollHeight - innerHeight;
      const percent = way > 0 ? Math.min(Math.max((scrollY / way) * 100, 0), 100) : 0;
      part('progress').style.width = `${percent}%`;
      part('progress').ariaValueNow = String(Math.round(percent));
    }
    addEventListener('scroll', show, { passive: true });
    addEventListener('resize', show);
    show();
  }

  function offerAppearance(): void {
    const USUAL_SIZE = 20;
    const saved = savedPreferences();
    const selects = { t: 'theme', f: 'font', p: 'spacing' };
    const selectOf = (id: string) => part(id) as HTMLSelectElement;
    const sizeWithin = (size: number) => Math.min(Math.max(Math.trunc(size) || USUAL_SIZE, 16), 30);
    let size = sizeWithin(Number(saved.z));
    let hidesLinks = saved.l === 'hidden';

    function apply(): void {
      for (const id of Object.values(selects)) document.documentElement.dataset[id] = selectOf(id).value;
      main.style.fontSize = size === USUAL_SIZE ? '' : `${size}px`;
      main.classList.toggle('hides-links', hidesLinks);
      part('links').ariaPressed = String(!hidesLinks);
    }

    function save(): void {
      apply();
      const chosen = Object.entries(selects).map(([key, id]) => [key, selectOf(id).value]);
      const preferences = {
        ...Object.fromEntries(chosen),
        z: String(size),
        l: hidesLinks ? 'hidden' : 'shown',
      };
      host.send('orvan-browser:reading-mode-preferences:set', JSON.stringify(preferences));
    }

    for (const [key, id] of Object.entries(selects)) {
      const select = selectOf(id);
      select.selectedIndex = Math.max(
        [...select.options].findIndex(({ value }) => value === saved[key]),
        0,
      );
      select.addEventListener('change', save);
    }
    const changes = {
      smaller: () => (size = sizeWithin(size - 2)),
      reset: () => (size = USUAL_SIZE),
      larger: () => (size = sizeWithin(size + 2)),
      links: () => (hidesLinks = !hidesLinks),
    };
    for (const [id, change] of Object.entries(changes))
      onClick(id, () => {
        change();
        save();
      });
    apply();
  }

  function savedPreferences(): Record<string, unknown> {
    try {
      return { ...JSON.parse(article.preferences ?? '') };
    } catch {
      return {};
    }
  }

  function offerReadingAloud(): void {
    const BLOCKS = 'p, li, blockquote, h1, h2, h3, h4';
    const sentences = [...main.querySelectorAll(BLOCKS)]
      .filter((block) => !block.parentElement?.closest(BLOCKS))
      .flatMap((block) =>
        // biome-ignore lint/performance/useDomNodeTextContent: a line break must part the words.
        ((block as HTMLElement).innerText.replace(/\s+/g, ' ').match(/[^.!?]+[.!?]*/g) ?? [])
          .map((text) => ({ block, text: text.trim() }))
          .filter(({ text }) => text !== ''),
      );
    let index = 0;
    let current: SpeechSynthesisUtterance | undefined;

    function stop(notice = ''): void {
      current = undefined;
      speechSynthesis.cancel();
      main.querySelector('.is-spoken')?.classList.remove('is-spoken');
      Object.assign(part('play'), { textContent: 'Read aloud', ariaPressed: 'false' });
      part('notice').textContent = notice;
    }

    function speak(wanted: number): void {
      stop();
      index = Math.min(Math.max(wanted, 0), sentences.length - 1);
      const sentence = sentences[index];
      if (!sentence) return;
      const utterance = new SpeechSynthesisUtterance(sentence.text);
      current = utterance;
      utterance.addEventListener('end', () => {
        if (current !== utterance) return;
        if (index + 1 < sentences.length) speak(index + 1);
        else stop();
      });
      utterance.addEventListener('error', () => {
        const hasVoices = speechSynthesis.getVoices().length > 0;
        if (current === utterance)
          stop(hasVoices ? 'Reading aloud has stopped.' : 'This computer has no voice for reading aloud.');
      });
      sentence.block.classList.add('is-spoken');
      sentence.block.scrollIntoView({ behavior: 'smooth', block: 'center' });
      Object.assign(part('play'), { textContent: 'Pause', ariaPressed: 'true' });
      speechSynthesis.speak(utterance);
    }

    part('aloud').hidden = !('speechSynthesis' in window) || sentences.length === 0;
    onClick('play', () => (current ? stop() : speak(index)));
    onClick('previous', () => speak(index - 1));
    onClick('next', () => speak(index + 1));
    addEventListener('pagehide', () => current && stop());
  }
}
