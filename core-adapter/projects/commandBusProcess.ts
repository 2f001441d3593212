/** What an action of the Command Bus left behind, and the program that it ran with its output. */
import { COMMAND_BUS_ACTIONS } from '../../core-contracts/projects/commandBusActions.ts';
import { exact, list, nullable, type Read, type Reader, rules, strict, where } from '../../shared/reading/read.ts';
import { bool, byteLength, bytes, count, id, int, is, like, oneOf } from '../../shared/reading/values.ts';

const TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d+)?(?:Z|[+-]\d{2}:\d{2})$/;
const time = where(like(TIME), value => Number.isFinite(Date.parse(value)));

const ENTRIES = 256;
const ENTRY_BYTES = 4_096;
const OUTPUT_BYTES = 32_768;

const entry = exact({
  seq: int(1),
  stream: oneOf(['stdout', 'stderr']),
  message: bytes(ENTRY_BYTES, 0),
  occurredAt: time,
});
const entries = where(
  list(entry, ENTRIES),
  all =>
    all.every(({ seq }, at) => at === 0 || seq > all[at - 1]!.seq) &&
    all.reduce((sum, { message }) => sum + byteLength(message), 0) <= OUTPUT_BYTES,
);

const processResult = rules(
  exact({
    type: is('command_bus.process_result.v1'),
    terminationReason: oneOf(['exited', 'cancelled', 'timed_out', 'spawn_failed', 'outcome_unknown']),
    exitCode: nullable(int(0, 255)),
    signal: nullable(like(/^SIG[A-Z0-9]{1,16}$/)),
    startedAt: time,
    completedAt: time,
    entries,
    truncated: bool,
    lastSeq: count,
  }),
  (one, report) => {
    const hasCode = one.exitCode !== null;
    const hasSignal = one.signal !== null;
    if (hasCode && hasSignal) report('It ended in two ways.');
    if (one.terminationReason === 'exited' && !hasCode && !hasSignal) report('It ended in no way.');
    if (Date.parse(one.completedAt) < Date.parse(one.startedAt)) report('It ended before it began.');
    if ((one.entries.at(-1)?.seq ?? 0) > one.lastSeq) report('There is output after the last.');
  },
);

const actionResult = exact({
  type: is('command_bus.action_result.v1'),
  commandId: id('command'),
  planId: id('command_plan'),
  ordinal: int(1),
  action: oneOf(COMMAND_BUS_ACTIONS),
  operationId: id('command_action'),
  state: oneOf(['not_started', 'running', 'cancel_requested', 'succeeded', 'failed', 'cancelled', 'outcome_unknown']),
  processResult: nullable(processResult),
  entries,
  durable: bool,
});

/** One sentence for every fault. */
const reading = <T>(read: Reader<T>) =>
  Object.freeze({ parse: strict(read, () => new Error('Invalid Core action result.')) });

export const CommandBusProcessResultV1 = reading(processResult);
export const CommandBusActionResultV1 = reading(actionResult);
export type CommandBusProcessResultV1 = Read<typeof processResult>;
export type CommandBusActionResultV1 = Read<typeof actionResult>;
