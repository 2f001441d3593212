/**
 * The rules of `.gitignore` files, as git itself follows them, down to its oddities: what git leaves out must not travel. A
 * folder may be somebody else's, and a rule in it written to keep this process busy: so a pattern is matched by going back to
 * its last star only, and never turned into a regular expression.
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
  negate: boolean;
  directoryOnly: boolean;
  /** Git compares bytes: there an `é` is two of them, and `?` takes one. */
  matchesBytes(path: string): boolean;
  /** What a person may have meant instead. It only ever leaves out more. */
  matchesCharacters(path: string): boolean;
}

/** From the first to the last of each pair. */
const CLASSES = new Map([
  ['alnum', 'azAZ09'],
  ['alpha', 'azAZ'],
  ['blank', '  \t\t'],
  ['cntrl', '\0\x1f\x7f\x7f'],
  ['digit', '09'],
  ['graph', '!~'],
  ['lower', 'az'],
  ['print', ' ~'],
  ['punct', '!/:@[`{~'],
  ['space', '  \t\n\r\r'],
  ['upper', 'AZ'],
  ['xdigit', '09afAF'],
]);

const isLetter = (one: string) => (one >= 'a' && one <= 'z') || (one >= 'A' && one <= 'Z');
/** Only these have two cases for git. */
const lower = (one: string) => (isLetter(one) ? one.toLowerCase() : one);
const upper = (one: string) => (isLetter(one) ? one.toUpperCase() : one);

const literally = (wanted: string, foldsCase: boolean): Step => ({
  is: 'one',
  fits: one => one === wanted || (foldsCase && lower(one) === lower(wanted)),
});

/** What stands in brackets from `at` on; null when it has no end or names an unknown class. */
function classAt(glob: string, at: number, foldsCase: boolean): { step: Step; end: number } | null {
  const isNegated = glob[at + 1] === '!' || glob[at + 1] === '^';
  const start = at + (isNegated ? 2 : 1);
  const singles = new Set<string>();
  let pairs = '';
  /** Where a range may begin. */
  let from = '';
  let close = 0;
  let end = start;
  for (; end === start || glob[end] !== ']'; end++) {
    if (end >= glob.length) return null;
    const isRange = glob[end] === '-' && from !== '' && end + 1 < glob.length && glob[end + 1] !== ']';
    if (isRange) end++;
    else if (glob.startsWith('[:', end)) {
      if (close < end + 2) close = glob.indexOf(']', end + 2);
      if (close < 0) return null;
      if (close > end + 2 && glob[close - 1] === ':') {
        const named = CLASSES.get(glob.slice(end + 2, close - 1));
        if (!named) return null;
        pairs += named;
        from = '';
        end = close;
        continue;
      }
    }
    if (glob[end] === '\\') end++;
    const one = glob[end];
    if (one === undefined) return null;
    if (isRange) pairs += from + one;
    else singles.add(one);
    from = isRange ? '' : one;
  }
  const isWithin = (one: string) => {
    for (let pair = 0; pair < pairs.length; pair += 2) if (one >= pairs[pair]! && one <= pairs[pair + 1]!) return true;
    return false;
  };
  const has = foldsCase
    ? (one: string) => singles.has(lower(one)) || isWithin(lower(one)) || isWithin(upper(one))
    : (one: string) => singles.has(one) || isWithin(one);
  /** So that a class of any length is gone through once for each character. */
  const known = new Map<string, boolean>([['/', false]]);
  const fits = (one: string) => {
    const does = known.get(one) ?? has(one) !== isNegated;
    known.set(one, does);
    return does;
  };
  return { step: { is: 'one', fits }, end: end + 1 };
}

function stepsOf(glob: string, foldsCase: boolean): Step[] | null {
  const steps: Step[] = [];
  // Git compares what stands before the first wildcard by itself, and begins anew there: `a**/b` takes `ab`.
  const firstWild = glob.search(/[*?[\\]/);
  for (let at = 0; at < glob.length; ) {
    const character = glob[at]!;
    if (character === '*') {
      let end = at + 1;
      while (glob[end] === '*') end++;
      const isWide = end > at + 1 && (at === firstWild || glob[at - 1] === '/');
      const slash = glob.startsWith('\\/', end) ? 2 : glob[end] === '/' ? 1 : 0;
      // An escaped slash asks for one folder at least.
      if (isWide && slash === 2) steps.push({ is: 'star' }, literally('/', foldsCase));
      if (isWide && slash > 0) steps.push({ is: 'folders' });
      else steps.push({ is: isWide && end === glob.length ? 'rest' : 'star' });
      at = isWide ? end + slash : end;
    } else if (character === '?') {
      steps.push({ is: 'one', fits: one => one !== '/' });
      at++;
    } else if (character === '[') {
      const found = classAt(glob, at, foldsCase);
      if (!found) return null;
      steps.push(found.step);
      at = found.end;
    } else {
      if (character === '\\') at++;
      if (at === glob.length) return null;
      steps.push(literally(glob[at]!, foldsCase));
      at++;
    }
  }
  return steps;
}

/** Whether a glob takes the whole subject; null for one that takes nothing, since git cannot read it. */
export function compileGlob(glob: string, foldsCase = false): ((subject: string) => boolean) | null {
  const steps = stepsOf(glob, foldsCase);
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

const bytesOf = (text: string) => Buffer.from(text).toString('latin1');

/** Without the blanks at its end, but for one that is escaped. Each character is looked at once. */
function withoutEnd(line: string): string {
  let end = line.length;
  while (line[end - 1] === ' ') end--;
  let text = end;
  while (line[text - 1] === '\\') text--;
  return line.slice(0, (end - text) % 2 === 1 ? end + 1 : end);
}

/** `base` is the folder that holds the `.gitignore`; '' is the root. */
function matcherOf(pattern: string, base: string, foldsCase: boolean): ((path: string) => boolean) | null {
  // With a slash in it, it is held against the whole path below `base`, and not the name alone.
  const isAnchored = pattern.includes('/');
  const fits = compileGlob(pattern.replace(/^\//, ''), foldsCase);
  const above = base === '' ? '' : `${base}/`;
  return (
    fits && (path => path.startsWith(above) && fits(path.slice(isAnchored ? above.length : path.lastIndexOf('/') + 1)))
  );
}

/** `foldsCase` where the disk takes `A` and `a` for the same name, since git does so there, too. */
export function parseGitignore(text: string, base: string, foldsCase = false): IgnoreRule[] {
  return text.split('\n').flatMap(written => {
    let line = withoutEnd(written.endsWith('\r') ? written.slice(0, -1) : written);
    if (line.startsWith('#')) return [];
    const negate = line.startsWith('!');
    if (negate) line = line.slice(1);
    const directoryOnly = line.endsWith('/');
    if (directoryOnly) line = line.slice(0, -1);
    if (line === '') return [];
    const matchesBytes = matcherOf(bytesOf(line), bytesOf(base), foldsCase);
    const differs = !negate && /[?[]/.test(line);
    const matchesCharacters = (differs && matcherOf(line, base, foldsCase)) || (() => false);
    return matchesBytes ? [{ negate, directoryOnly, matchesBytes, matchesCharacters }] : [];
  });
}

const matcherFor = (relativePath: string, isDirectory: boolean) => {
  const bytes = bytesOf(relativePath);
  return ({ directoryOnly, matchesBytes, matchesCharacters }: IgnoreRule) =>
    (isDirectory || !directoryOnly) &&
    (matchesBytes(bytes) || (bytes !== relativePath && matchesCharacters(relativePath)));
};

/** The last rule that matches decides. */
export const gitignored = (rules: readonly IgnoreRule[], relativePath: string, isDirectory: boolean): boolean =>
  rules.findLast(matcherFor(relativePath, isDirectory))?.negate === false;

/** Only a rule for any name takes it. */
const NO_NAME = '\0'.repeat(256);

/**
 * Without the rules by which git leaves out this folder and whatever it holds, as a lone `*` does: the person chose it all
 * the same. What others name in it stays left out.
 */
export function rulesInside(rules: readonly IgnoreRule[], folder: string): readonly IgnoreRule[] {
  const takesAnything = matcherFor(`${folder}/${NO_NAME}`, true);
  const dropped = new Set<IgnoreRule>();
  for (let end = folder.indexOf('/'); ; end = folder.indexOf('/', end + 1)) {
    const matches = matcherFor(end < 0 ? folder : folder.slice(0, end), true);
    const takenIn = rules.findLastIndex(rule => rule.negate && matches(rule));
    for (const rule of rules.slice(takenIn + 1)) if (matches(rule) && takesAnything(rule)) dropped.add(rule);
    if (end < 0) return rules.filter(rule => !dropped.has(rule));
  }
}
