/** Deletions, protected files, lists of operations and output folders, as the person decides about them. */
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { checkConfirmation } from '../approvals/confirmations.ts';
import { contentOf, journalOf } from '../changes/journal.ts';
import { foldersOf, sha256 } from '../folders/folders.ts';
import { Refusal, type Subject } from '../runner.ts';
import { type FileBatch, heldWorkOf, type Proposal } from './held.ts';

export const heldMethods: Subject = runner => {
  const folders = foldersOf(runner);
  const journal = journalOf(runner);
  const held = heldWorkOf(runner);
  const text = (digest: string | null) => journal.image(digest)?.toString() ?? '';
  const ofRoot =
    (rootId: unknown) =>
    (item: { rootId: string }): boolean =>
      rootId === undefined || item.rootId === rootId;

  const proposalRow = ({ before: _, after, ...proposal }: Proposal) => ({
    ...proposal,
    bytes: journal.image(after)?.length ?? 0,
  });
  const diffOf = ({ path, before, after }: Proposal) => {
    const lines = (sign: string, digest: string | null) =>
      digest === null
        ? []
        : text(digest)
            .split('\n')
            .map(line => sign + line);
    return [`--- ${path}`, `+++ ${path}`, ...lines('-', before), ...lines('+', after)].join('\n');
  };
  const dropProposal = (id: unknown) =>
    held.set(
      'proposals',
      held.get('proposals').filter(({ proposalId }) => proposalId !== id),
    );

  const batchRow = ({ items, ...batch }: FileBatch) => {
    const of = (op: string) => items.filter(item => item.op === op).length;
    return {
      ...batch,
      origin: 'isolated_copy',
      deletes: of('delete'),
      moves: 0,
      creates: of('create'),
      modifies: of('modify'),
      outside: 0,
      operations: items.length,
      originals: of('delete') + of('modify'),
      reviewRequired: true,
      paths: items.map(({ path }) => path),
    };
  };
  const decideBatch = (id: unknown, state: FileBatch['state']) => {
    held.set(
      'batches',
      held.get('batches').map(batch => (batch.batchId === id ? { ...batch, state } : batch)),
    );
    const { rootId, runId } = held.find('batches', id, 'file_batch_not_found');
    runner.report({ kind: 'file_batch.decided', runId, payload: { rootId, batchId: id, decision: state } });
  };

  function endDeletions(id: unknown) {
    held.set(
      'deletions',
      held.get('deletions').filter(({ batchId }) => batchId !== id),
    );
  }

  return {
    'sourceWrite.heldDeletions': ({ rootId }) => ({
      batches: held
        .get('deletions')
        .filter(ofRoot(rootId))
        .map(({ revisions: _, ...batch }) => ({ ...batch, count: batch.paths.length })),
    }),
    'sourceWrite.confirmDeletions'({ batchId, listDigest }) {
      const batch = held.find('deletions', batchId, 'held_deletions_not_found');
      if (batch.listDigest !== listDigest) throw new Refusal('held_deletions_changed');
      const folder = folders.find(batch.rootId);
      const isSame = (path: string) => sha256(contentOf(folder, path) ?? '') === batch.revisions[path];
      const deleted = batch.paths.filter(isSame);
      for (const path of deleted) journal.write(folder, { runId: batch.runId }, path, null);
      endDeletions(batchId);
      const conflicts = batch.paths.filter(path => !deleted.includes(path)).map(path => ({ path, reason: 'changed' }));
      return { batchId, decision: 'confirmed', deleted, conflicts, kept: conflicts.length };
    },
    'sourceWrite.discardDeletions'({ batchId }) {
      const { paths } = held.find('deletions', batchId, 'held_deletions_not_found');
      endDeletions(batchId);
      return { batchId, decision: 'kept', deleted: [], conflicts: [], kept: paths.length };
    },

    'proposals.list': ({ rootId }) => ({ proposals: held.get('proposals').filter(ofRoot(rootId)).map(proposalRow) }),
    'proposals.get'({ proposalId }) {
      const proposal = held.find('proposals', proposalId, 'proposal_not_found');
      return { ...proposalRow(proposal), diff: diffOf(proposal), currentRevision: proposal.before };
    },
    'proposals.apply'({ proposalId }) {
      const proposal = held.find('proposals', proposalId, 'proposal_not_found');
      const { rootId, runId, path, before, after } = proposal;
      const folder = folders.find(rootId);
      const current = contentOf(folder, path);
      if ((current && sha256(current)) !== before) throw new Refusal('revision_conflict');
      journal.write(folder, { runId }, path, journal.image(after));
      dropProposal(proposalId);
      return { path };
    },
    'proposals.discard'({ proposalId }) {
      const { path } = held.find('proposals', proposalId, 'proposal_not_found');
      dropProposal(proposalId);
      return { path };
    },

    'outputs.list': ({ rootId }) => ({
      outputs: held.get('outputs').filter(ofRoot(rootId)),
      originals: held.get('originals').filter(ofRoot(rootId)),
    }),
    'outputs.register'({ rootId, path }) {
      folders.find(rootId);
      const isKnown = held.get('outputs').some(output => output.rootId === rootId && output.path === path);
      const entry = { rootId: String(rootId), path: String(path), source: 'user', createdAt: new Date().toISOString() };
      if (!isKnown) held.set('outputs', [...held.get('outputs'), entry]);
      const isOther = (original: { rootId: string; path: string }) =>
        original.rootId !== rootId || original.path !== path;
      held.set('originals', held.get('originals').filter(isOther));
      return { path, added: !isKnown };
    },
    'outputs.unregister'({ rootId, path }) {
      const isOther = (output: { rootId: string; path: string }) => output.rootId !== rootId || output.path !== path;
      const removed = held.get('outputs').some(output => !isOther(output));
      held.set('outputs', held.get('outputs').filter(isOther));
      if (removed) {
        const entry = { rootId: String(rootId), path: String(path), createdAt: new Date().toISOString() };
        held.set('originals', [...held.get('originals'), entry]);
      }
      return { removed };
    },
    'binding.purgeRevertData'({ rootId }) {
      const folder = folders.all().find(one => one.rootId === rootId);
      if (folder?.state !== 'revoked') throw new Refusal('binding_not_revoked');
      const count = (items: readonly { rootId: string }[]) => items.filter(ofRoot(rootId)).length;
      const others = <T extends { rootId: string }>(items: readonly T[]) =>
        items.filter(item => item.rootId !== rootId);
      const counts = {
        droppedRuns: new Set(journal.of(rootId).map(({ runId }) => runId)).size,
        keptRuns: 0,
        outputRegistry: count(held.get('outputs')),
        heldBatches: count(held.get('deletions')),
        proposals: count(held.get('proposals')),
      };
      journal.forget(rootId);
      held.set('outputs', others(held.get('outputs')));
      held.set('deletions', others(held.get('deletions')));
      held.set('proposals', others(held.get('proposals')));
      return { rootId, ...counts } satisfies JsonRecord;
    },

    'fileBatch.list': ({ rootId, state }) => ({
      batches: held
        .get('batches')
        .filter(batch => batch.rootId === rootId && (state === undefined || batch.state === state))
        .map(batchRow),
    }),
    'fileBatch.get'({ batchId }) {
      const batch = held.find('batches', batchId, 'file_batch_not_found');
      const items = batch.items.map(({ op, path, before }) => ({ op, path, own: true, ...(before && { before }) }));
      return { batch: { ...batchRow(batch), items } };
    },
    'fileBatch.confirm'({ batchId, listDigest, confirmation }, { connection }) {
      const batch = held.find('batches', batchId, 'file_batch_not_found');
      if (batch.state !== 'pending') throw new Refusal('file_batch_decided');
      if (batch.listDigest !== listDigest) throw new Refusal('file_batch_changed');
      const binding = batch.bindingDigest;
      checkConfirmation(connection, { purpose: 'approval', subjectId: batch.batchId, binding }, confirmation);
      const folder = folders.find(batch.rootId);
      const isSame = ({ path, before }: FileBatch['items'][number]) => {
        const current = contentOf(folder, path);
        return (current && sha256(current)) === before;
      };
      const conflicts = batch.items.filter(item => !isSame(item)).map(({ path }) => ({ path, reason: 'changed' }));
      if (conflicts.length > 0) {
        return {
          batchId,
          state: 'pending',
          applied: 0,
          conflicts: [...conflicts, { path: '.', reason: 'batch_refused_conflicts' }],
        };
      }
      for (const { path, after } of batch.items) journal.write(folder, batch, path, journal.image(after));
      decideBatch(batchId, 'confirmed');
      return { batchId, state: 'confirmed', applied: batch.items.length, conflicts: [] };
    },
    'fileBatch.discard'({ batchId }) {
      held.find('batches', batchId, 'file_batch_not_found');
      decideBatch(batchId, 'discarded');
      return { batchId, state: 'discarded', applied: 0, conflicts: [] };
    },
  };
};
