/** The one line that Core writes for a run's status strip, and the choice of its words. */
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import {
  isRecord,
  nullable,
  or,
  orNull,
  type Read,
  type Reader,
  readable,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { count, int, is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { flag, tolerant } from '../../fact-forms/forms.ts';

export const RUN_STATUS_LINE_FRAME_TYPE = RUN_FRAME_TYPES.statusLine;
/** A note in the model's own words is shown this long after its line. */
export const RUN_STATUS_LINE_MODEL_NOTE_FRESH_MS = 20_000;
export const RUN_STATUS_LINE_STATES = [
  'booting',
  'running',
  'waiting',
  'delivered_background',
  'completed',
  'completed_with_gaps',
  'failed',
  'stopped',
] as const;
const MAX_REPORTS = 20;

/** Text on one line. Its length counts as it was sent, and it is kept without the white space at its ends. */
const oneLine = (max: number): Reader<string> =>
  to(text(max), value => (/[\r\n]/.test(value) ? undefined : value.trim() || undefined));
const anyText = text(Number.POSITIVE_INFINITY, 0);
const runId = oneLine(512);
const words = oneLine(160);

const sent = record({
  runId: nullable(runId),
  kind: or(oneLine(64), 'phase'),
  state: or(oneOf(RUN_STATUS_LINE_STATES), 'running'),
  source: orNull(oneOf(['system', 'model'])),
  code: or(oneLine(128), ''),
  text: record({ zh: words, en: words }),
  lang: or(is('en'), 'zh'),
  fallbackText: words,
  note: orNull(record({ text: oneLine(96), lang: or(anyText, 'zh') })),
  object: orNull(record({ label: words, kind: or(anyText, 'text') })),
  sequence: orNull(where(record({ i: int(1), n: int(1) }), ({ i, n }) => i <= n)),
  waitReason: orNull(oneLine(64)),
  subtasks: orNull(record({ total: count, running: count, waiting: count, completed: count, failed: count })),
  area: or(is('vesk'), 'veskbrell'),
  at: orNull(anyText),
  rev: orNull(int()),
  afterSeq: orNull(count),
  key: orNull(like(/^[0-9a-f]{16}$/)),
});

const line = to(sent, ({ at, source, note, waitReason, ...rest }) => {
  const isNoted = source === 'model' && note !== null;
  const atMs = at === null ? Number.NaN : Date.parse(at);
  return {
    runId: rest.runId,
    kind: rest.kind,
    state: rest.state,
    source: source === 'system' || isNoted ? source : ('fallback' as const),
    code: rest.code,
    text: rest.text,
    lang: rest.lang,
    fallbackText: rest.fallbackText,
    note: isNoted ? note : null,
    object: rest.object,
    sequence: rest.sequence,
    waitReason: rest.state === 'waiting' ? waitReason : null,
    subtasks: rest.subtasks,
    area: rest.area,
    atMs: Number.isNaN(atMs) ? null : atMs,
    rev: rest.rev,
    afterSeq: rest.afterSeq,
    key: rest.key,
  };
});
export type RunStatusLine = Read<typeof line>;
export const readRunStatusLine = tolerant(line);

const ofRun = where(line, ({ runId }) => runId !== null);
const hasType = record({ type: is(RUN_STATUS_LINE_FRAME_TYPE) });
export const readRunStatusLineFrame = (input: unknown): RunStatusLine | null =>
  hasType(input) ? (ofRun(input) ?? null) : null;

const report = record({
  runId,
  messageId: where(oneLine(512), value => /^[A-Za-z0-9._:-]+$/.test(value)),
  conversationSeq: orNull(count),
  state: orNull(oneLine(32)),
});
const readAnswer = to(
  record({
    ok: is(true),
    runId,
    terminal: flag,
    statusLine: nullable(line),
    veskReports: or(readable(report, { look: MAX_REPORTS }), []),
  }),
  ({ runId, terminal, statusLine, veskReports }) => ({
    runId,
    terminal,
    // A line of another run says nothing of this one.
    statusLine: statusLine?.runId === runId ? statusLine : null,
    veskReports,
  }),
);
export type RunStatusLineReadResponse = Read<typeof readAnswer>;
export const readRunStatusLineReadResponse = tolerant(readAnswer);

/** The line that greets the user where no run is. */
export function readRunStatusLineGreetingResponse(input: unknown): RunStatusLine | null {
  const greeting = isRecord(input) && input.ok === true ? line(input.statusLine) : undefined;
  return greeting?.runId === null ? greeting : null;
}

const SETTLED: ReadonlySet<RunStatusLine['state']> = new Set(['completed', 'completed_with_gaps', 'failed', 'stopped']);
/** Nothing more comes of the run. Subtasks may go on where it only delivered its reply. */
export const runStatusLineSettled = ({ state }: Pick<RunStatusLine, 'state'>): boolean => SETTLED.has(state);

/** The model's own words, with the place in the sequence that the system's words end in. */
export function runStatusLineModelNoteText({ source, note, sequence }: RunStatusLine): string | null {
  if (source !== 'model' || !note) return null;
  return sequence ? `${note.text} · ${sequence.i}/${sequence.n}` : note.text;
}

/** What the strip shows. */
export function runStatusLineDisplayText(line: RunStatusLine, locale: string, nowMs: number = Date.now()): string {
  const note = runStatusLineModelNoteText(line);
  if (note !== null && (line.atMs === null || nowMs - line.atMs <= RUN_STATUS_LINE_MODEL_NOTE_FRESH_MS)) return note;
  if (/^zh/i.test(locale)) return line.text.zh;
  return /^en/i.test(locale) ? line.text.en : line.fallbackText;
}
