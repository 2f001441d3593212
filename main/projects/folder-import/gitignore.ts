/**
 * The rules of `.gitignore` files. A folder may be somebody else's, and a rule in it written to keep this process busy: so a
 * pattern is matched by going back to its last star only, and never turned into a regular expression.
 */
type Step =
  | { is: 'one'; fits(character: string): boolean }
  /** Any run of characters within one name. */
  | { is: 'star' }
  /** Whole folders, or none. */
  | { is: 'folders' }
  /** Everything that is left. */
  | { is: 'rest' };

export interface IgnoreRule {
  /** The folder that holds the `.gitignore`; '' is the root. */
  base: string;
  negate: boolean;
  directoryOnly: boolean;
  /** Matched against the whole path below `base`, and not the name alone. */
  anchored: boolean;
  matches(subject: string): boolean;
}

const literally = (wanted: string): Step => ({ is: 'one', fits: character => character === wanted });

/** Null when its ranges make no sense. */
function classOf(text: string): Step | null {
  const isNegated = /^[!^]/.test(text);
  const members = [...(isNegated ? text.slice(1) : text)];
  const ranges: [string, string][] = [];
  for (let at = 0; at < members.length; at++) {
    const from = members[at]!;
    const isRange = members[at + 1] === '-' && at + 2 < members.length;
    const to = isRange ? members[at + 2]! : from;
    if (to < from) return null;
    ranges.push([from, to]);
    if (isRange) at += 2;
  }
  const fits = (one: string) => one !== '/' && ranges.some(([from, to]) => one >= from && one <= to) !== isNegated;
  return { is: 'one', fits };
}

function stepsOf(glob: string): Step[] | null {
  const steps: Step[] = [];
  for (let at = 0; at < glob.length; ) {
    const character = glob[at]!;
    const isFirst = at === 0 || glob[at - 1] === '/';
    const close = character === '[' ? glob.indexOf(']', at + 2) : -1;
    if (isFirst && glob.startsWith('**/', at)) {
      steps.push({ is: 'folders' });
      at += 3;
    } else if (glob.startsWith('**', at)) {
      steps.push({ is: isFirst && at + 2 === glob.length ? 'rest' : 'star' });
      at += 2;
    } else if (character === '*') {
      steps.push({ is: 'star' });
      at++;
    } else if (character === '?') {
      steps.push({ is: 'one', fits: one => one !== '/' });
      at++;
    } else if (close > 0) {
      const step = classOf(glob.slice(at + 1, close));
      if (!step) return null;
      steps.push(step);
      at = close + 1;
    } else {
      const isEscape = character === '\\' && at + 1 < glob.length;
      steps.push(literally(isEscape ? glob[at + 1]! : character));
      at += isEscape ? 2 : 1;
    }
  }
  return steps;
}

/** Whether a glob takes the whole subject; null for one that cannot be read. */
export function compileGlob(glob: string): ((subject: string) => boolean) | null {
  const steps = stepsOf(glob);
  if (!steps) return null;
  return subject => {
    let at = 0;
    let step = 0;
    let star: { at: number; step: number } | null = null;
    let folders: { at: number; step: number } | null = null;
    for (;;) {
      const next = steps[step];
      if (next?.is === 'rest') return true;
      if (next?.is === 'star') {
        star = { at, step: ++step };
        continue;
      }
      if (next?.is === 'folders') {
        folders = { at, step: ++step };
        star = null;
        continue;
      }
      if (next ? at < subject.length && next.fits(subject[at]!) : at === subject.length) {
        if (!next) return true;
        at++;
        step++;
        continue;
      }
      // The last star takes one character more, or, where it may not, the last run of folders one folder more.
      if (star && star.at < subject.length && subject[star.at] !== '/') {
        at = ++star.at;
        ({ step } = star);
        continue;
      }
      const slash = folders ? subject.indexOf('/', folders.at) : -1;
      if (!folders || slash < 0) return false;
      at = folders.at = slash + 1;
      ({ step } = folders);
      star = null;
    }
  };
}

/** Far more than a path that may travel has. */
const MAX_PATTERN = 4_096;

/** These two look at each character once, which a search for what ends the line does not. */
function withoutEnd(line: string): string {
  const trimmed = line.trimEnd();
  return trimmed.endsWith('\\') ? line.slice(0, trimmed.length + 1) : trimmed;
}

function withoutSlashes(line: string): string {
  let end = line.length;
  while (line[end - 1] === '/') end--;
  return line.slice(0, end);
}

export function parseGitignore(text: string, base: string): IgnoreRule[] {
  return text.split(/\r?\n/).flatMap(written => {
    let line = withoutEnd(written);
    if (line === '' || line.startsWith('#')) return [];
    const negate = line.startsWith('!');
    if (negate) line = line.slice(1);
    else if (/^\\[!#]/.test(line)) line = line.slice(1);
    const directoryOnly = line.endsWith('/');
    line = withoutSlashes(line);
    const anchored = line.includes('/');
    line = line.replace(/^\//, '');
    const matches = line === '' || line.length > MAX_PATTERN ? null : compileGlob(line);
    return matches ? [{ base, negate, directoryOnly, anchored, matches }] : [];
  });
}

/** The last rule that matches decides. */
export function gitignored(rules: readonly IgnoreRule[], relativePath: string, isDirectory: boolean): boolean {
  for (let at = rules.length - 1; at >= 0; at--) {
    const { base, negate, directoryOnly, anchored, matches } = rules[at]!;
    if ((directoryOnly && !isDirectory) || (base !== '' && !relativePath.startsWith(`${base}/`))) continue;
    const below = base === '' ? relativePath : relativePath.slice(base.length + 1);
    if (matches(anchored ? below : below.slice(below.lastIndexOf('/') + 1))) return !negate;
  }
  return false;
}
