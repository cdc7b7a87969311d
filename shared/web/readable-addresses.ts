const ENCODED_LETTERS = /(?:%[89a-f][\da-f])+/gi;
const ENCODED_LABEL = /(?<![a-z\d-])xn--([a-z\d-]+)/gi;

/**
 * The addresses in a text as people write them: `münchen.de/straße` for `xn--mnchen-3ya.de/stra%C3%9Fe`. To search in, not
 * to show: so written, the host of one site may look like that of another.
 */
export function readableAddresses(text: string): string {
  return text
    .replace(ENCODED_LETTERS, decodeLetters)
    .replace(ENCODED_LABEL, (label, encoded: string) => decodeLabel(encoded.toLowerCase()) ?? label);
}

/**
 * An address to show, with "straße" as it is written. It still leads to the same place, and its host stays. So does what
 * nobody would see or what turns the text around.
 */
export function writtenAddress(url: string): string {
  return url.replace(ENCODED_LETTERS, (letters) =>
    decodeLetters(letters).replace(/[\p{C}\p{Z}]/gu, encodeURIComponent),
  );
}

function decodeLetters(letters: string): string {
  try {
    return decodeURIComponent(letters);
  } catch {
    return letters;
  }
}

/** Punycode, as RFC 3492 defines it. Undefined for what is none. */
function decodeLabel(encoded: string): string | undefined {
  const plainEnd = Math.max(encoded.lastIndexOf('-'), 0);
  const letters = [...encoded.slice(0, plainEnd)];
  let [code, place, bias] = [128, 0, 72];
  for (let at = plainEnd && plainEnd + 1; at < encoded.length; ) {
    const before = place;
    for (let [weight, step] = [1, 36]; ; step += 36) {
      // The letters stand for 0 to 25, the digits for 26 to 35.
      const digit = (Number.parseInt(encoded[at++] ?? '', 36) + 26) % 36;
      if (Number.isNaN(digit)) return undefined;
      place += digit * weight;
      const threshold = Math.min(Math.max(step - bias, 1), 26);
      if (digit < threshold) break;
      weight *= 36 - threshold;
    }
    const count = letters.length + 1;
    let delta = Math.floor((place - before) / (before === 0 ? 700 : 2));
    delta += Math.floor(delta / count);
    for (bias = 0; delta > 455; bias += 36) delta = Math.floor(delta / 35);
    bias += Math.floor((36 * delta) / (delta + 38));
    code += Math.floor(place / count);
    if (code > 0x10_ff_ff) return undefined;
    place %= count;
    letters.splice(place++, 0, String.fromCodePoint(code));
  }
  return letters.join('');
}
