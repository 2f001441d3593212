/** A `SKILL.md` as a person edits it: what it is called, when it is used, what to do. All else of it stays as it was. */
import { splitMarkdown } from '../../../core-adapter/mcp/frontmatter.ts';

export interface SkillText {
  description: string;
  instructions: string;
  /** Further fields of its head, as they stand. */
  head: string;
}

const ownField = /^(?:name|description)\s*:/;

/** Null for one whose head can't be read: it is edited elsewhere. */
export function readSkillText(markdown: string): SkillText | null {
  const { fields, body } = splitMarkdown(markdown);
  if (!fields) return null;
  const lines = markdown
    .replace(/^\ufeff/, '')
    .replace(/\r\n?/g, '\n')
    .split('\n');
  const end = lines.findIndex((line, at) => at > 0 && (line === '---' || line === '...'));
  let isOwn = false;
  const head = lines.slice(1, end).filter(line => {
    // What is further in belongs to the field above it.
    if (/^[^\s#-]/.test(line)) isOwn = ownField.test(line);
    return !isOwn;
  });
  const description = fields.get('description');
  return {
    description: description?.kind === 'scalar' ? description.text.replace(/\s+/g, ' ').trim() : '',
    instructions: body,
    head: head.join('\n').trim(),
  };
}

export function writeSkillText(name: string, { description, instructions, head }: SkillText): string {
  const quoted = JSON.stringify(
    description
      .replace(/\s+/g, ' ')
      .replace(/[\u0000-\u001f]/g, '')
      .trim(),
  );
  const fields = [`name: ${name}`, `description: ${quoted}`, ...(head === '' ? [] : [head])];
  return `---\n${fields.join('\n')}\n---\n\n${instructions.trim()}\n`;
}

/** Letters that are no other letter with a mark. */
const SPELLED: Readonly<Record<string, string>> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  đ: 'd',
  ð: 'd',
  ł: 'l',
  þ: 'th',
  ı: 'i',
};

/** Core's form of a name: `Minutes of a meeting` is `minutes-of-a-meeting`. */
export const skillNameOf = (title: string): string =>
  title
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[ßæœøđðłþı]/g, letter => SPELLED[letter]!)
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 64)
    .replace(/^-+|-+$/g, '');
