import { isRecord } from '#shared/checks.ts';

/** Base64 texts of PNG and JPEG pictures start like this. */
const PICTURE = /^(?:data:image\/[a-z+.-]+;base64,|(iVBORw0KGgo|\/9j\/))/;

/** Takes the pictures out of the facts and leaves their numbers there, since models look at pictures separately. */
export function takePictures(facts: unknown): { facts: unknown; pictures: string[] } {
  const pictures: string[] = [];
  return { facts: withoutPictures(facts), pictures };

  function withoutPictures(value: unknown): unknown {
    if (typeof value === 'string') return PICTURE.test(value) ? numberOf(value) : value;
    if (Array.isArray(value)) return value.map(withoutPictures);
    if (!isRecord(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withoutPictures(member)]));
  }

  function numberOf(picture: string): string {
    const isBare = !picture.startsWith('data:');
    pictures.push(
      isBare ? `data:image/${picture.startsWith('i') ? 'png' : 'jpeg'};base64,${picture}` : picture,
    );
    return `picture ${pictures.length}`;
  }
}
