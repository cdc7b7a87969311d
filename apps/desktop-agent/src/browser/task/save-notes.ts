// Pages that keep drafts say so beside what is written, at any moment: "Saving…", then "Draft saved 06:22 PM".

const SAVED =
  'saving|(?:auto-?)?saved|autosaving|gespeichert|speichert|enregistrée?s?|enregistrement|guardando|guardad[oa]s?|salvataggio|salvat[oaie]|opgeslagen';
const TIME = String.raw`\d{1,2}[:.]\d\d(?:[:.]\d\d)?|\d+\s?(?:s|sec|seconds?|min|minutes?|sek|sekunden|minuten)`;
const BESIDE =
  'all|your|last|changes?|drafts?|message|at|just|now|a|few|seconds?|minutes?|moment|ago|today|[ap]\\.?m\\.?|alle|letzte|änderungen|entwurf|automatisch|zuletzt|wurde|wird|um|uhr|vor|gerade|eben|brouillon|à|en|cours|borrador|las|bozza|in|corso|alle|concept|om';
const word = (words: string) => String.raw`(?<![\p{L}\d])(?:${words})(?![\p{L}\d])`;
const BREAK = String.raw`[ \t:,.…–-]+`;
const NOTE = new RegExp(
  `(?:${word(`${TIME}|${BESIDE}`)}${BREAK})*${word(SAVED)}(?:${BREAK}${word(`${TIME}|${BESIDE}`)})*[ .…]*`,
  'giu',
);
/** A line of a snapshot that has nothing left to say. */
const EMPTY = /^\s*(?:- (?:generic|text|paragraph|status|time|emphasis):?\s*(?:"\s*")?\s*)?$/;

export const withoutSaveNotes = (text: string): string =>
  text
    .split('\n')
    .map((line) => line.replace(NOTE, '').trimEnd())
    .filter((line) => !EMPTY.test(line))
    .join('\n');

export const isSaveNote = (text: string): boolean =>
  text.trim() !== '' && text.replace(NOTE, '').trim() === '';
