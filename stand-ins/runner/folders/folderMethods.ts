/** Binding folders, and what Core lets be run in them. */
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../../core-contracts/runner/controlRoutes.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { coreOf } from '../core.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Subject } from '../runner.ts';
import { foldersOf, listFiles, rowOf, sha256 } from './folders.ts';

export const folderMethods: Subject = runner => {
  const folders = foldersOf(runner);
  const core = coreOf(runner);
  const specs = runner.kept<Record<string, unknown>>('runtimeSpecs', {});
  const toolchain = runner.kept<{ toolchainProfileId: string | null }>('toolchain', { toolchainProfileId: null });

  function readManifest(rootId: unknown) {
    const files = listFiles(folders.find(rootId).path);
    const totalBytes = files.reduce((total, { size }) => total + size, 0);
    const digest = sha256(JSON.stringify(files));
    folders.change(rootId, { manifest: { fileCount: files.length, totalBytes, digest } });
    return files;
  }

  return {
    'binding.list': () => ({ bindings: folders.all().map(rowOf) }),
    'binding.create': ({ path, preset }) => ({ binding: rowOf(folders.bind(path, preset)) }),
    'binding.rebind': ({ rootId, path }) => ({ binding: rowOf(folders.rebind(rootId, path)) }),
    'binding.manifest'({ rootId }) {
      const files = readManifest(rootId);
      return { files: files.map(file => ({ ...file, type: 'file' })), truncated: false };
    },
    /** Core hears of it from here, through the application. */
    async 'binding.register'({ rootId, project }) {
      readManifest(rootId);
      const { rootLabel, generation, editStrategy, protectedPathsRevision, manifest } = rowOf(folders.find(rootId));
      const answer = await core('POST', LOCAL_RUNNER_CONTROL_ROUTES.bindings.path(), {
        rootId,
        rootLabel,
        generation,
        editStrategy,
        protectedPathsRevision,
        project,
        manifest: { ...manifest, ignoredCount: 0, truncated: false },
      });
      const { binding, manifest: known } = answer;
      if (!isRecord(binding)) throw new Refusal('core_answer_invalid');
      return {
        binding: rowOf(folders.change(rootId, { workspaceBinding: binding, state: 'attached' })),
        manifest: known,
      };
    },
    'binding.attach'({ rootId, workspaceBindingId, projectId, ownerNodeId }) {
      const workspaceBinding = { bindingId: workspaceBindingId, projectId, ownerNodeId, storageLocation: 'device' };
      return { binding: rowOf(folders.change(rootId, { workspaceBinding, state: 'attached' })) };
    },
    'binding.revoke'({ rootId, reason }) {
      folders.change(rootId, { state: 'revoked' });
      runner.report({ kind: 'binding.revoked', payload: { rootId, reason } });
      return {};
    },

    'toolchain.get'({ refresh }) {
      if (refresh === true) toolchain.set({ toolchainProfileId: `toolchain_profile_${hex(16)}` });
      return { toolchain: toolchain.get() };
    },
    'runtimeSpec.forRoot'({ rootId }) {
      folders.find(rootId);
      return { runtimeSpec: specs.get()[String(rootId)] ?? null };
    },
    'runtimeSpec.put'({ spec }) {
      const bindingId = isRecord(spec) ? own(spec, 'workspaceBindingId') : undefined;
      const folder = folders.all().find(one => one.workspaceBinding?.['bindingId'] === bindingId);
      if (!folder) throw new Refusal('runtime_spec_binding_unknown');
      specs.set({ ...specs.get(), [folder.rootId]: spec });
      return {};
    },
  };
};
