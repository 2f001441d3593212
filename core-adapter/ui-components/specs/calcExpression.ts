/**
 * The formulas of calculators. A formula becomes a small tree that is walked by a switch, and names are looked up in maps:
 * nothing in it reaches any other code. It has no loops, and each node that is visited costs a step of a budget.
 */
import { UI_EXPR_V1_NAME_PATTERN } from '../../../core-contracts/ui-components/values.ts';
import { exactNumber } from './calcNumber.ts';

export { UI_EXPR_V1_NAME_PATTERN };

export const UI_EXPR_V1_LIMITS = Object.freeze({
  sourceChars: 256,
  tokens: 128,
  nodes: 64,
  depth: 12,
  args: 8,
  numberChars: 32,
  nameChars: 64,
  steps: 4_096,
});
const limits = UI_EXPR_V1_LIMITS;

export const UI_EXPR_V1_FUNCTIONS = ['min', 'max', 'sum', 'round', 'ceil', 'floor', 'abs', 'if'] as const;
export type UiExprFunction = (typeof UI_EXPR_V1_FUNCTIONS)[number];
export const UI_EXPR_V1_RESERVED_NAMES = [
  ...UI_EXPR_V1_FUNCTIONS,
  ...(['row', 'true', 'false', 'null', 'NaN', 'Infinity'] as const),
] as const;

const ARGUMENTS = new Map<string, readonly [min: number, max: number]>([
  ['min', [1, limits.args]],
  ['max', [1, limits.args]],
  ['sum', [1, limits.args]],
  ['round', [1, 2]],
  ['ceil', [1, 1]],
  ['floor', [1, 1]],
  ['abs', [1, 1]],
  ['if', [3, 3]],
]);

export type UiExprValue = number | null;
export type UiExprNode =
  | { readonly kind: 'num'; readonly v: number }
  | { readonly kind: 'ref'; readonly name: string }
  | { readonly kind: 'row'; readonly field: string }
  | { readonly kind: 'un'; readonly op: string; readonly a: UiExprNode }
  | { readonly kind: 'bin'; readonly op: string; readonly a: UiExprNode; readonly b: UiExprNode }
  | { readonly kind: 'call'; readonly fn: string; readonly args: readonly UiExprNode[] };

export type UiExprParsed =
  | {
      readonly ok: true;
      readonly ast: UiExprNode;
      readonly refs: readonly string[];
      readonly rowFields: readonly string[];
      readonly nodes: number;
    }
  | { readonly ok: false; readonly error: string };

class ExprError extends Error {}
const fail = (message: string): never => {
  throw new ExprError(message);
};

export class UiExprBudgetErrorV1 extends Error {
  readonly code = 'ui_expr_budget_exceeded';
  constructor() {
    super('expression step budget exceeded');
  }
}

type Token = { kind: 'num'; value: number } | { kind: 'name' | 'op'; text: string };

const TWO_CHAR_OPS: ReadonlySet<string> = new Set(['<=', '>=', '==', '!=', '&&', '||']);
const ONE_CHAR_OPS: ReadonlySet<string> = new Set('+-*/%^<>!(),.');
const NUMBER = /(?:\d+(?:\.\d*)?|\.\d+)(?:[eE][+-]?\d+)?/y;
const NAME = /[A-Za-z_][A-Za-z0-9_]*/y;

function tokenize(source: string): Token[] {
  const tokens: Token[] = [];
  const matchAt = (pattern: RegExp, at: number) => {
    pattern.lastIndex = at;
    return pattern.exec(source)?.[0];
  };
  let at = 0;
  const add = (token: Token, length: number) => {
    if (tokens.push(token) > limits.tokens) fail('too many tokens');
    at += length;
  };
  while (at < source.length) {
    const char = source[at]!;
    if (char === ' ' || char === '\t') {
      at++;
      continue;
    }
    const literal = matchAt(NUMBER, at);
    if (literal !== undefined) {
      if (literal.length > limits.numberChars) fail('invalid number');
      const value = Number(literal);
      if (!Number.isFinite(value)) fail('number out of range');
      if (/[A-Za-z_]/.test(source[at + literal.length] ?? '')) fail('invalid number');
      add({ kind: 'num', value }, literal.length);
      continue;
    }
    const name = matchAt(NAME, at);
    if (name !== undefined) {
      if (name.length > limits.nameChars) fail('name too long');
      add({ kind: 'name', text: name }, name.length);
      continue;
    }
    const two = source.slice(at, at + 2);
    if (TWO_CHAR_OPS.has(two)) add({ kind: 'op', text: two }, 2);
    else if (ONE_CHAR_OPS.has(char)) add({ kind: 'op', text: char }, 1);
    else fail('unexpected character');
  }
  return tokens;
}

const ADDING = ['+', '-'];
const MULTIPLYING = ['*', '/', '%'];
const COMPARING = ['<', '<=', '>', '>=', '==', '!='];
const SIGNS = ['-', '+', '!'];

function parseTokens(tokens: readonly Token[]) {
  let at = 0;
  let nodes = 0;
  /** Parentheses, arguments, operands of signs and exponents each go one level deeper. */
  let depth = 0;

  const made = (node: UiExprNode): UiExprNode => {
    if (++nodes > limits.nodes) fail('too many nodes');
    return Object.freeze(node);
  };
  const opAt = (place: number) => {
    const token = tokens[place];
    return token?.kind === 'op' ? token.text : null;
  };
  const take = (ops: readonly string[]): string | null => {
    const op = opAt(at);
    if (op === null || !ops.includes(op)) return null;
    at++;
    return op;
  };
  const expect = (op: string) => take([op]) ?? fail(`expected ${op}`);
  const deeper = (read: () => UiExprNode): UiExprNode => {
    if (++depth > limits.depth) fail('nesting too deep');
    const node = read();
    depth--;
    return node;
  };
  const leftToRight = (operand: () => UiExprNode, ops: readonly string[]) => (): UiExprNode => {
    let a = operand();
    for (let op = take(ops); op !== null; op = take(ops)) a = made({ kind: 'bin', op, a, b: operand() });
    return a;
  };

  function call(fn: string): UiExprNode {
    const [min, max] = ARGUMENTS.get(fn) ?? fail('unknown function');
    const args: UiExprNode[] = [];
    if (take([')']) === null) {
      do {
        args.push(deeper(either));
        if (args.length > limits.args) fail('too many arguments');
      } while (take([',']) !== null);
      expect(')');
    }
    if (args.length < min || args.length > max) fail('wrong number of arguments');
    return made({ kind: 'call', fn, args: Object.freeze(args) });
  }
  function primary(): UiExprNode {
    const token = tokens[at++] ?? fail('unexpected end');
    if (token.kind === 'num') return made({ kind: 'num', v: token.value });
    if (token.kind === 'op') {
      if (token.text !== '(') fail('unexpected operator');
      const inner = deeper(either);
      expect(')');
      return inner;
    }
    if (take(['(']) !== null) return call(token.text);
    if (token.text !== 'row' || take(['.']) === null) return made({ kind: 'ref', name: token.text });
    const field = tokens[at++];
    return field?.kind === 'name' ? made({ kind: 'row', field: field.text }) : fail('expected a field');
  }
  function power(): UiExprNode {
    const a = primary();
    return take(['^']) === null ? a : made({ kind: 'bin', op: '^', a, b: deeper(unary) });
  }
  function unary(): UiExprNode {
    const op = take(SIGNS);
    return op === null ? power() : made({ kind: 'un', op, a: deeper(unary) });
  }
  const product = leftToRight(unary, MULTIPLYING);
  const sum = leftToRight(product, ADDING);
  /** One comparison at most: they do not chain. */
  function comparison(): UiExprNode {
    const a = sum();
    const op = take(COMPARING);
    return op === null ? a : made({ kind: 'bin', op, a, b: sum() });
  }
  const both = leftToRight(comparison, ['&&']);
  const either = leftToRight(both, ['||']);

  const ast = either();
  if (at < tokens.length) fail('unexpected token');
  return { ast, nodes };
}

function collect(node: UiExprNode, refs: Set<string>, rowFields: Set<string>): void {
  if (node.kind === 'ref') refs.add(node.name);
  else if (node.kind === 'row') rowFields.add(node.field);
  else if (node.kind === 'un') collect(node.a, refs, rowFields);
  else if (node.kind === 'call') for (const one of node.args) collect(one, refs, rowFields);
  else if (node.kind === 'bin') {
    collect(node.a, refs, rowFields);
    collect(node.b, refs, rowFields);
  }
}

export function parseUiExprV1(source: unknown): UiExprParsed {
  if (typeof source !== 'string') return { ok: false, error: 'an expression is a string' };
  if (source === '' || source.length > limits.sourceChars)
    return { ok: false, error: 'expression length out of range' };
  try {
    const { ast, nodes } = parseTokens(tokenize(source));
    const [refs, rowFields] = [new Set<string>(), new Set<string>()];
    collect(ast, refs, rowFields);
    return Object.freeze({ ok: true, ast, refs: [...refs], rowFields: [...rowFields], nodes });
  } catch (error) {
    return { ok: false, error: error instanceof ExprError ? error.message : 'expression could not be parsed' };
  }
}

export type UiExprScope = ReadonlyMap<string, UiExprValue>;
export interface UiExprBudget {
  remaining: number;
}

const truth = (is: boolean) => (is ? 1 : 0);

const BINARY = new Map<string, (a: number, b: number) => UiExprValue>([
  ['+', (a, b) => exactNumber(a + b)],
  ['-', (a, b) => exactNumber(a - b)],
  ['*', (a, b) => exactNumber(a * b)],
  ['/', (a, b) => (b === 0 ? null : exactNumber(a / b))],
  ['%', (a, b) => (b === 0 ? null : exactNumber(a % b))],
  ['^', (a, b) => exactNumber(a ** b)],
  ['<', (a, b) => truth(a < b)],
  ['<=', (a, b) => truth(a <= b)],
  ['>', (a, b) => truth(a > b)],
  ['>=', (a, b) => truth(a >= b)],
  ['==', (a, b) => truth(a === b)],
  ['!=', (a, b) => truth(a !== b)],
]);

function round(value: number, digits = 0): UiExprValue {
  if (!Number.isInteger(digits) || digits < 0 || digits > 6) return null;
  const scale = 10 ** digits;
  return exactNumber(Math.round(value * scale) / scale);
}
const FUNCTIONS = new Map<string, (args: readonly number[]) => UiExprValue>([
  ['min', args => Math.min(...args)],
  ['max', args => Math.max(...args)],
  ['sum', args => exactNumber(args.reduce((sum, one) => sum + one, 0))],
  ['round', ([value = 0, digits]) => round(value, digits)],
  ['ceil', ([value = 0]) => exactNumber(Math.ceil(value))],
  ['floor', ([value = 0]) => exactNumber(Math.floor(value))],
  ['abs', ([value = 0]) => Math.abs(value)],
]);

/** Null is “no value”, and whatever is computed from it has none either. */
export function evaluateUiExprV1(
  ast: UiExprNode,
  scope: UiExprScope,
  row?: UiExprScope | null,
  budget: UiExprBudget = { remaining: limits.steps },
): UiExprValue {
  const visit = (node: UiExprNode): UiExprValue => {
    if (--budget.remaining < 0) throw new UiExprBudgetErrorV1();
    switch (node.kind) {
      case 'num':
        return node.v;
      case 'ref':
        return scope.get(node.name) ?? null;
      case 'row':
        return row?.get(node.field) ?? null;
      case 'un': {
        const value = visit(node.a);
        if (value === null || node.op === '+') return value;
        return node.op === '-' ? exactNumber(-value) : truth(value === 0);
      }
      case 'bin':
        return node.op === '&&' || node.op === '||' ? logic(node) : binary(node);
      case 'call':
        return node.fn === 'if' ? choice(node.args) : call(node);
      default:
        return null;
    }
  };
  function logic({ op, a, b }: { op: string; a: UiExprNode; b: UiExprNode }): UiExprValue {
    const left = visit(a);
    if (left === null) return null;
    if ((left !== 0) === (op === '||')) return truth(left !== 0);
    const right = visit(b);
    return right === null ? null : truth(right !== 0);
  }
  function binary({ op, a, b }: { op: string; a: UiExprNode; b: UiExprNode }): UiExprValue {
    const left = visit(a);
    const right = visit(b);
    return left === null || right === null ? null : (BINARY.get(op)?.(left, right) ?? null);
  }
  function choice([condition, yes, no]: readonly UiExprNode[]): UiExprValue {
    const value = condition ? visit(condition) : null;
    const taken = value === 0 ? no : yes;
    return value === null || !taken ? null : visit(taken);
  }
  function call({ fn, args }: { fn: string; args: readonly UiExprNode[] }): UiExprValue {
    const values: number[] = [];
    for (const one of args) {
      const value = visit(one);
      if (value === null) return null;
      values.push(value);
    }
    return FUNCTIONS.get(fn)?.(values) ?? null;
  }
  return visit(ast);
}

/** Each id after those that it depends on, or the first cycle. */
export function uiExprOrderV1(
  deps: ReadonlyMap<string, readonly string[]>,
): { order: string[]; cycle?: undefined } | { order?: undefined; cycle: string[] } {
  const finished = new Set<string>();
  const open: string[] = [];
  const visit = (id: string): string[] | null => {
    if (finished.has(id)) return null;
    const begun = open.indexOf(id);
    if (begun >= 0) return [...open.slice(begun), id];
    open.push(id);
    for (const name of deps.get(id) ?? []) {
      const cycle = deps.has(name) ? visit(name) : null;
      if (cycle) return cycle;
    }
    open.pop();
    finished.add(id);
    return null;
  };
  for (const id of deps.keys()) {
    const cycle = visit(id);
    if (cycle) return { cycle };
  }
  return { order: [...finished] };
}
