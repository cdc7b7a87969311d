import {
  AlignmentType,
  Document,
  ExternalHyperlink,
  HeadingLevel,
  LevelFormat,
  Packer,
  Paragraph,
  TextRun,
} from 'docx';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { hyphenated } from '#shared/hyphenated.ts';
import type { DesktopProductPolicy } from '#shared/policy/desktop-product-policy.ts';

type ExportPresentation = NonNullable<DesktopProductPolicy['reportExport']>;

const MIME_TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
const BULLETS = { reference: 'research-bullets', level: 0 };
const NUMBERS = { reference: 'research-numbering', level: 0 };
const HEADINGS = [HeadingLevel.HEADING_1, HeadingLevel.HEADING_2, HeadingLevel.HEADING_3];
/** An inch in twentieths of a point. */
const INCH = 1440;
const MARGIN = { top: INCH, right: INCH, bottom: INCH, left: INCH, header: 708, footer: 708 };

/** An answer and its sources as a word-processor document. Every label and style comes from the policy. */
export async function createResearchReportDocument(report: JsonRecord, look: ExportPresentation) {
  const title = cleaned(report.title, 180) || look.defaultTitle;
  const content = cleaned(report.content, 120_000);
  if (!content) throw new Error('Research report content is required.');
  const created = new Date(textOf(report.createdAt));
  const date = (Number.isNaN(created.getTime()) ? new Date() : created).toLocaleDateString(look.dateLocale, {
    year: 'numeric',
    month: 'long',
    day: 'numeric',
  });
  const prepared = new TextRun({
    text: `${look.preparedLabel} ${date}`,
    italics: true,
    color: look.mutedColor,
  });

  const document = new Document({
    creator: BRAND_NAME,
    title,
    description: look.description.replaceAll('{{BRAND_NAME}}', BRAND_NAME),
    styles: { default: styles(look) },
    numbering: {
      config: [list(BULLETS, LevelFormat.BULLET, '•'), list(NUMBERS, LevelFormat.DECIMAL, '%1.')],
    },
    sections: [
      {
        properties: { page: { margin: MARGIN } },
        children: [
          new Paragraph({ text: title, heading: HeadingLevel.TITLE }),
          new Paragraph({ children: [prepared] }),
          new Paragraph({}),
          ...content.split('\n').map((line) => paragraphOf(line.trim())),
          ...sourceParagraphs(report.sources, look),
        ],
      },
    ],
  });
  const slug = hyphenated(title.normalize('NFKD')).slice(0, 80) || 'research-report';
  return { filename: `${slug}.docx`, mimeType: MIME_TYPE, buffer: await Packer.toBuffer(document) };
}

/** A text without the characters that XML cannot hold. */
function cleaned(value: unknown, longest: number): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
  const text = textOf(value).replace(/[\0-\x08\v\f\x0e-\x1f\x7f\ufffe\uffff]/g, '');
  return text.trim().slice(0, longest).toWellFormed();
}

/** A line as a paragraph. Of Markdown only headings and lists are understood. */
function paragraphOf(line: string): Paragraph {
  const [, mark = '', text] = /^(#{1,3}|[-*]|\d+[.)])\s+(.+)$/.exec(line) ?? [];
  if (!text) return new Paragraph(line ? { text: line } : {});
  if (mark.startsWith('#')) return new Paragraph({ text, heading: HEADINGS[mark.length - 1] });
  return new Paragraph({ text, numbering: mark.length === 1 ? BULLETS : NUMBERS });
}

function sourceParagraphs(sources: unknown, look: ExportPresentation): Paragraph[] {
  const titles = new Map<string, string>();
  for (const { url, title, name } of listOf(sources).slice(0, 50).map(membersOf)) {
    const link = cleaned(url, Number.POSITIVE_INFINITY);
    if (/^https:\/\//i.test(link) && !titles.has(link)) titles.set(link, cleaned(title || name, 200));
  }
  const items = Array.from(titles, ([link, title]) => {
    const label = new TextRun({ text: `${title || look.sourceLabel}: `, bold: true });
    const address = new ExternalHyperlink({
      link,
      children: [new TextRun({ text: link, style: 'Hyperlink' })],
    });
    return new Paragraph({ numbering: BULLETS, children: [label, address] });
  });
  return items.length > 0 ? [new Paragraph({ text: look.sourcesLabel, heading: HEADINGS[0] }), ...items] : [];
}

function styles(look: ExportPresentation) {
  const { font } = look;
  const heading = (size: number, color: string, before: number, after: number) => ({
    run: { font, size, bold: true, color },
    paragraph: { spacing: { before, after }, keepNext: true },
  });
  return {
    document: {
      run: { font, size: look.bodySize, color: look.bodyColor },
      paragraph: { spacing: { before: 0, after: 120, line: 264 } },
    },
    title: heading(look.titleSize, look.titleColor, 0, 120),
    heading1: heading(look.heading1Size, look.headingColor, 320, 160),
    heading2: heading(look.heading2Size, look.headingColor, 240, 120),
    heading3: heading(look.heading3Size, look.subheadingColor, 160, 80),
    hyperlink: { run: { font, color: look.linkColor, underline: { type: 'single' } } },
  } as const;
}

function list({ reference, level }: typeof BULLETS, format: 'bullet' | 'decimal', text: string) {
  const paragraph = {
    indent: { left: INCH / 2, hanging: INCH / 4 },
    spacing: { before: 0, after: 160, line: 280 },
  };
  return {
    reference,
    levels: [{ level, format, text, alignment: AlignmentType.LEFT, style: { paragraph } }],
  };
}
