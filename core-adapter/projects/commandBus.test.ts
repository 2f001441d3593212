import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductContext } from '../core-access/productContext.ts';
import {
  assertEvents,
  assertSameCommandBinding,
  parseCommandBusActionPlanResponse,
  parseCommandBusEditPlanResponse,
  parseCommandBusFileTreeResponse,
  parseCommandBusHydrateCompatResponse,
  parseCommandBusHydrateResponse,
  parseCommandBusPlanResponse,
  parseCommandBusSearchResponse,
} from './commandBus.ts';
import {
  parseCheckpointRestore,
  parseCommandBusPatchConflict,
  parseCommandBusPatchOperation,
  parsePatchSpec,
  parseSyntaxCheck,
} from './commandBusPatch.ts';
import { CommandBusActionResultV1, CommandBusProcessResultV1 } from './commandBusProcess.ts';
import { DIGEST, context as held, hex, projectId, TIME } from './testing/coreProjects.ts';

const context = { ...held, sessionGeneration: 1 } as ProductContext;
const commandId = hex('command');
const planId = hex('command_plan');
const command = {
  commandId,
  planId,
  authorizationVersion: 1,
  ...held,
  domain: 'assistant',
  projectId,
  runBinding: null,
  generation: 1,
  fence: 1,
  latestEventSeq: 7,
};
const patch = { baseContentHash: DIGEST, hunks: [{ find: 'a', replace: '' }] };
const patched = (ordinal: number, changes: object = {}) => ({
  ordinal,
  effect: 'patch',
  relativePath: 'src/a.ts',
  fileId: hex('workspace_file'),
  fileVersionId: hex('workspace_file_version'),
  currentContentDigest: DIGEST,
  proposedContentDigest: DIGEST,
  requiresConfirmation: true,
  source: null,
  patch,
  ...changes,
});
const plan = (...operations: object[]) => ({
  commandId,
  planId,
  authorizationVersion: 1,
  planDigest: DIGEST,
  confirmationChallenge: DIGEST,
  operations,
});

/** Each row must fail with its message, or pass where that is null. */
function judged(rows: [name: string, read: () => unknown, message: string | RegExp | null][]) {
  for (const [name, read, message] of rows) {
    if (message === null) assert.doesNotThrow(read, name);
    else assert.throws(read, typeof message === 'string' ? { message } : message, name);
  }
}

test('an answer about a command belongs to what was asked', () => {
  const edit = (value: object, target?: object) => () =>
    parseCommandBusEditPlanResponse(
      { ok: true, replayed: false, command, plan: plan(patched(1)), ...value },
      context,
      target,
    );
  const ofRun = (conversationId: string) => ({
    command: { ...command, runBinding: { domain: 'assistant', runId: 'r', conversationId } },
  });
  const foreign = 'Command Bus command does not belong to the current VeskBrell Assistant context.';
  const target = 'Command Bus response target does not match the selected Core facts.';
  const envelope = 'Command Bus response envelope is invalid.';
  judged([
    ['a plan of patches', edit({}, { projectId }), null],
    ['one more key', edit({ more: 1 }), envelope],
    ['ok as a text', edit({ ok: 'true' }), envelope],
    ['another context', edit({ command: { ...command, contextId: hex('context', '2') } }), foreign],
    ['a run without its chat', edit(ofRun('')), foreign],
    ['the run that was chosen', edit(ofRun('c'), { runId: 'r' }), null],
    ['no run where one was chosen', edit({}, { runId: 'r' }), target],
    ['another project', edit({}, { projectId: hex('workspace_project', '2') }), target],
    [
      'another authorization',
      edit({ plan: { ...plan(), authorizationVersion: 2 } }),
      'Command Bus plan response is inconsistent.',
    ],
    [
      'an action in it',
      edit({ plan: plan({ ordinal: 1, action: 'script.run' }) }),
      'Edit plans carry file operations only.',
    ],
    [
      'one place for two',
      edit({ plan: plan(patched(1), { ordinal: 1, effect: 'read' }) }),
      'Command Bus plan ordinals are not unique.',
    ],
    ['too many', edit({ plan: plan(...Array(257).fill({})) }), 'Command Bus plan operations are invalid.'],
    [
      'results that are none',
      () => parseCommandBusSearchResponse({ ok: true, results: null }),
      'Command Bus search response is invalid.',
    ],
    [
      'a tree of another project',
      () => parseCommandBusFileTreeResponse({ ok: true, files: [{ projectId }] }, 'other'),
      'Command Bus file tree belongs to a different Core project.',
    ],
    [
      'a file among actions',
      () =>
        parseCommandBusActionPlanResponse(
          { ok: true, replayed: true, command, plan: plan({ ordinal: 1, effect: 'read' }) },
          context,
        ),
      'Typed Command Bus action plan is inconsistent.',
    ],
    [
      'a changed binding',
      () => assertSameCommandBinding({ ...command, runBinding: undefined } as never, command as never),
      'Command Bus response changed the immutable command binding.',
    ],
  ]);
  const mixed = plan(patched(3), { ordinal: 2, effect: 'read' }, patched(1));
  const read = parseCommandBusEditPlanResponse({ ok: true, replayed: false, command, plan: mixed }, context);
  assert.deepEqual(
    read.plan.operations.map(one => one.ordinal),
    [1, 2, 3],
  );
  assert.throws(() =>
    parseCommandBusPlanResponse({ ok: true, command, plan: mixed }, context, undefined, {
      ...command,
      mode: 'x',
    } as never),
  );
});

test('what became of a command is told without gaps', () => {
  const event = (seq: number) => ({ commandId, seq });
  const hydrate = (changes: object) => () => {
    const told = {
      command,
      plan: plan(patched(1), { ordinal: 2, action: 'script.run' }),
      receipt: null,
      actionReceipts: [],
      events: [],
    };
    return parseCommandBusHydrateCompatResponse({ ok: true, hydrate: { ...told, ...changes } }, context, commandId);
  };
  const receipt = { commandId, planDigest: DIGEST, generation: 1, fence: 1 };
  const did = (ordinal: number, action = 'script.run') => ({ commandId, planId, ordinal, action });
  const facts = 'Command Bus receipt facts do not match the immutable plan and command fence.';
  const unbound = 'Command Bus action receipt is not bound to the immutable Core action plan.';
  judged([
    ['with all of it', hydrate({ receipt, actionReceipts: [did(2)], events: [5, 6, 7].map(event) }), null],
    ['a gap', hydrate({ events: [event(5), event(7)] }), 'Command Bus hydrate events are not ascending.'],
    ['older than the command', hydrate({ events: [event(6)] }), 'Command Bus hydrate cursor is stale.'],
    ['a receipt without a plan', hydrate({ plan: null, receipt }), facts],
    ['of another fence', hydrate({ receipt: { ...receipt, fence: 2 } }), facts],
    ['a receipt for a file', hydrate({ actionReceipts: [did(1)] }), unbound],
    ['two for one action', hydrate({ actionReceipts: [did(2), did(2)] }), unbound],
    [
      'another command',
      () =>
        parseCommandBusHydrateResponse(
          { ok: true, hydrate: { command, plan: null, receipt: null, actionReceipts: [], events: [] } },
          context,
          {},
          'x',
        ),
      'Command Bus hydrate returned a different command.',
    ],
    [
      'a page that follows',
      () => assertEvents({ commandId, afterSeq: 10, latestSeq: 12, events: [11, 12].map(event) }, command as never),
      null,
    ],
    [
      'one that leaves out',
      () => assertEvents({ commandId, afterSeq: 10, latestSeq: 13, events: [12, 13].map(event) }, command as never),
      'Command Bus events are not contiguous and ascending.',
    ],
    [
      'one that goes back',
      () => assertEvents({ commandId, afterSeq: 10, latestSeq: 9, events: [] }, command as never),
      'Command Bus event cursor is inconsistent.',
    ],
  ]);
});

test('patches keep to their bounds', () => {
  const spec = (changes: object) => () => parsePatchSpec({ baseContentHash: DIGEST, ...changes });
  const hunk = (changes: object = {}) => ({ hunks: [{ find: 'a', replace: 'b', ...changes }] });
  const one = 'A patch carries exactly one of hunks or unifiedDiff.';
  const text = 'Patch hunk text is invalid.';
  judged([
    ['neither', spec({}), one],
    ['both', spec({ ...hunk(), unifiedDiff: 'x' }), one],
    ['null is a value', spec({ hunks: null }), 'Patch hunks are invalid.'],
    ['too many', spec({ hunks: Array(129).fill({ find: 'a', replace: '' }) }), 'Patch hunks are invalid.'],
    ['nothing to find', spec(hunk({ find: '' })), text],
    ['just enough', spec(hunk({ find: 'a'.repeat(262_144), occurrence: 100_000 })), null],
    ['one byte more', spec(hunk({ find: `${'a'.repeat(262_143)}é` })), text],
    ['the 0th place', spec(hunk({ occurrence: 0 })), 'Patch hunk occurrence is invalid.'],
    ['a long diff', spec({ unifiedDiff: 'a'.repeat(524_288) }), null],
    ['one that grows as JSON', spec({ unifiedDiff: '\n'.repeat(524_288) }), 'Patch spec is too large.'],
    [
      'another base',
      () => parseCommandBusPatchOperation(patched(1, { currentContentDigest: 'e'.repeat(64) })),
      'Command patch operation base does not match its patch.',
    ],
    [
      'unconfirmed',
      () => parseCommandBusPatchOperation(patched(1, { requiresConfirmation: false })),
      'Command patch operation facts are invalid.',
    ],
    [
      'a path out of it',
      () => parseCommandBusPatchOperation(patched(1, { relativePath: '../a' })),
      'Patch path is invalid.',
    ],
    [
      'a conflict with more',
      () => parseCommandBusPatchConflict({ kind: 'noop', more: 1 }),
      'Patch conflict has unexpected or missing fields.',
    ],
    [
      'its language',
      () => parseCommandBusPatchConflict({ kind: 'noop', language: 'x'.repeat(17) }),
      'Conflict language is invalid.',
    ],
  ]);
  for (const other of [null, [], 'x', { kind: 'other' }])
    assert.equal(parseCommandBusPatchConflict(other), null, JSON.stringify(other));
  const conflict = { kind: 'find_ambiguous', line: 0, positions: [{ line: 1, column: 2 }], expected: null };
  assert.deepEqual(parseCommandBusPatchConflict(conflict), conflict);
});

test('a restored state and a checked syntax belong to the chosen project', () => {
  const from = hex('workspace_checkpoint');
  const checkpoint = {
    checkpointId: hex('workspace_checkpoint', '2'),
    projectId,
    changesetId: null,
    ordinal: 2,
    manifestDigest: DIGEST,
    entries: [],
    createdAt: TIME,
  };
  const restore = (changes: object) => () =>
    parseCheckpointRestore(
      {
        type: 'project_workspace.checkpoint_restore.v1',
        projectId,
        fromCheckpointId: from,
        checkpoint,
        previousHeadCheckpointId: from,
        restoredFileCount: 1,
        deletedFileCount: 0,
        unchangedFileCount: 0,
        replayed: false,
        ...changes,
      },
      projectId,
    );
  const file = {
    relativePath: 'a.ts',
    fileId: hex('workspace_file'),
    fileVersionId: hex('workspace_file_version'),
    language: 'ts',
    status: 'failed',
    diagnostics: [{ line: 1, column: 1, message: 'No.' }],
  };
  const check =
    (changes: object, of: object = {}) =>
    () => {
      const told = { type: 'project_workspace.syntax_check.v1', projectId, changesetId: 'c', status: 'failed' };
      return parseSyntaxCheck({ ...told, files: [{ ...file, ...of }], ...changes }, projectId, 'c');
    };
  const foreign = 'Checkpoint restore does not belong to the selected Core project.';
  judged([
    ['restored', restore({}), null],
    ['to itself', restore({ checkpoint: { ...checkpoint, checkpointId: from } }), foreign],
    [
      'of another project',
      restore({ checkpoint: { ...checkpoint, projectId: hex('workspace_project', '2') } }),
      foreign,
    ],
    ['a count', restore({ restoredFileCount: -1 }), 'restoredFileCount is invalid.'],
    ['checked', check({}), null],
    ['of another set', check({ changesetId: 'd' }), 'Syntax check does not belong to the selected Core changeset.'],
    ['passed with a failure', check({ status: 'passed' }), 'Syntax check status is inconsistent.'],
    ['failed without a reason', check({}, { diagnostics: [] }), 'Syntax file facts are inconsistent.'],
    [
      'skipped with a language',
      check({}, { status: 'skipped', diagnostics: [] }),
      'Syntax file facts are inconsistent.',
    ],
  ]);
});

test('how a program of an action ended', () => {
  const entry = (seq: number, message = 'x') => ({ seq, stream: 'stdout', message, occurredAt: TIME });
  const result = {
    type: 'command_bus.process_result.v1',
    terminationReason: 'exited',
    exitCode: 0,
    signal: null,
    startedAt: TIME,
    completedAt: TIME,
    entries: [entry(1), entry(5)],
    truncated: false,
    lastSeq: 5,
  };
  const rows: [object, boolean][] = [
    [{}, true],
    [{ exitCode: null }, false],
    [{ exitCode: null, terminationReason: 'timed_out' }, true],
    [{ signal: 'SIGKILL' }, false],
    [{ exitCode: null, signal: 'SIGKILL' }, true],
    [{ exitCode: null, signal: 'SIG' }, false],
    [{ exitCode: 256 }, false],
    [{ completedAt: '2026-01-02T03:04:04Z' }, false],
    [{ completedAt: '2026-01-02T04:04:05+01:00' }, true],
    [{ completedAt: '2026-01-02 03:04:05Z' }, false],
    [{ entries: [entry(2), entry(2)] }, false],
    [{ entries: [entry(6)] }, false],
    [{ entries: [1, 2, 3, 4, 5, 6, 7, 8].map(seq => entry(seq, 'x'.repeat(4_096))), lastSeq: 9 }, true],
    [
      { entries: [1, 2, 3, 4, 5, 6, 7, 8, 9].map(seq => entry(seq, 'x'.repeat(seq < 9 ? 4_096 : 1))), lastSeq: 9 },
      false,
    ],
    [{ more: 1 }, false],
  ];
  const error = { message: 'Invalid Core action result.' };
  for (const [changes, reads] of rows) {
    const read = () => CommandBusProcessResultV1.parse({ ...result, ...changes });
    if (reads) assert.doesNotThrow(read, JSON.stringify(changes));
    else assert.throws(read, error, JSON.stringify(changes));
  }
  const action = {
    type: 'command_bus.action_result.v1',
    commandId,
    planId,
    ordinal: 1,
    action: 'script.run',
    operationId: hex('command_action'),
    state: 'running',
    processResult: null,
    entries: [],
    durable: true,
  };
  assert.deepEqual(CommandBusActionResultV1.parse(action), action);
  assert.throws(() => CommandBusActionResultV1.parse({ ...action, action: 'Script.run' }), error);
});
