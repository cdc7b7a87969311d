import { mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';

interface Piece {
  /** What the others call it. */
  readonly url: string;
  /** Where its own relative addresses begin. */
  readonly base: string;
  readonly type: string;
  readonly content: Buffer;
}

/**
 * Writes a page as people expect it: the document at the path, and a folder beside it with everything it shows. The
 * engine gives all of it in one archive, each text in the encoding that it came in; `encoding` is the document's.
 */
export async function writeSavedPage(archive: string, path: string, encoding?: string): Promise<void> {
  const [page, ...resources] = readArchive(archive);
  if (!page) throw new Error('The engine gave an empty page.');
  const folder = `${basename(path, extname(path))}_files`;
  const names = new Map(resources.map((piece, index) => [piece.url, fileName(piece, index)]));

  if (resources.length > 0) await mkdir(join(dirname(path), folder), { recursive: true });
  await Promise.all([
    writeFile(path, localise(page, names, `${inAddress(folder)}/`, encoding)),
    ...resources.map((piece) =>
      writeFile(join(dirname(path), folder, names.get(piece.url) ?? ''), localise(piece, names, '')),
    ),
  ]);
}

export function readArchive(archive: string): Piece[] {
  const boundary = /boundary="([^"]+)"/.exec(archive)?.[1];
  if (boundary === undefined) return [];
  let first = '';
  return archive
    .split(`\r\n--${boundary}`)
    .slice(1, -1)
    .map((part) => {
      const end = part.indexOf('\r\n\r\n');
      const headers = part.slice(0, end).replaceAll(/\r\n\s+/g, ' ');
      const read = (name: string) => new RegExp(`^${name}: *(.*)$`, 'im').exec(headers)?.[1]?.trim() ?? '';
      const id = read('Content-ID').replace(/^<(.*)>$/, 'cid:$1');
      const location = read('Content-Location');
      first ||= location;
      return {
        url: id.startsWith('cid:') ? id : location,
        base: location.startsWith('cid:') ? first : location,
        type: read('Content-Type').replace(/;.*$/, ''),
        content: decode(part.slice(end + 4), read('Content-Transfer-Encoding')),
      };
    });
}

function decode(text: string, encoding: string): Buffer {
  if (encoding === 'base64') return Buffer.from(text, 'base64');
  if (encoding !== 'quoted-printable') return Buffer.from(text);
  const bytes = text
    .replaceAll(/=\r\n/g, '')
    .replaceAll(/=([0-9A-F]{2})/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
  return Buffer.from(bytes, 'latin1');
}

const STYLE_ADDRESS = /(url\((?:&quot;|["']|))(.*?)(?=(?:&quot;|["']|)\))/g;
const ELEMENT_ADDRESS = /(\s(?:src|(?:xlink:)?href|poster|background|data)=")([^"]*)(?=")/g;

/** Points what a text names to the files beside it, which `folder` leads to. */
function localise(
  { type, base, content }: Piece,
  names: ReadonlyMap<string, string>,
  folder: string,
  encoding?: string,
): Buffer | string {
  const isStyle = type === 'text/css';
  if (!isStyle && !/^(text\/html|application\/xhtml\+xml)$/.test(type)) return content;

  function point(all: string, start: string, address: string): string {
    const [url, ...fragment] = (URL.parse(address.replaceAll('&amp;', '&'), base)?.href ?? '').split('#');
    const name = names.get(url ?? '');
    return name ? start + [folder + name, ...fragment].join('#') : all;
  }
  const text = asUtf8(content, encoding).replaceAll(STYLE_ADDRESS, point);
  if (isStyle) return text;
  // The archive has only the picture that was shown, which the image itself names.
  return text.replaceAll(/(<source\b[^>]*?) srcset="[^"]*"/g, '$1').replaceAll(ELEMENT_ADDRESS, point);
}

const ENCODING = /(<meta\b[^>]*?charset=["']?|<\?xml\b[^>]*?encoding="|^@charset ")([\w:-]+)/i;

function asUtf8(content: Buffer, encoding = ENCODING.exec(content.toString('latin1'))?.[2]): string {
  const text = decoderOf(encoding).decode(content);
  const told = text.replace(ENCODING, (_, start: string) => `${start}utf-8`);
  // Where nothing tells it, a byte order mark does.
  return ENCODING.test(told) ? told : `\ufeff${told}`;
}

function decoderOf(encoding?: string): TextDecoder {
  try {
    return new TextDecoder(encoding);
  } catch {
    return new TextDecoder();
  }
}

/** A file's name as a part of an address, also inside of `url(…)`. */
function inAddress(name: string): string {
  return encodeURIComponent(name).replaceAll(/['()]/g, (letter) => `%${letter.charCodeAt(0).toString(16)}`);
}

const EXTENSIONS: Record<string, string> = {
  'text/html': '.html',
  'text/css': '.css',
  'image/jpeg': '.jpg',
  'image/svg+xml': '.svg',
};

function fileName({ url, type }: Piece, index: number): string {
  const last = URL.canParse(url) && /^https?:/.test(url) ? basename(new URL(url).pathname) : '';
  const stem =
    last
      .replaceAll(/[^\w.-]/g, '_')
      .slice(-80)
      .replace(/^\.+/, '') || 'file';
  const extension = extname(stem) || (EXTENSIONS[type] ?? `.${type.split('/')[1] ?? 'bin'}`);
  return `${index + 1}-${basename(stem, extname(stem))}${extension}`;
}
