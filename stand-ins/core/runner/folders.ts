/** Core's register of the folders that are bound on computers, and what may run in them. */
import {
  LOCAL_RUNNER_CONTROL_PROTOCOL,
  LOCAL_RUNNER_CONTROL_ROUTES,
} from '../../../core-contracts/runner/controlRoutes.ts';
import {
  LOCAL_RUNNER_ATTACHMENT_SETTINGS_DEFAULTS,
  LOCAL_RUNNER_FILE_SETTINGS_DEFAULTS,
  LOCAL_RUNNER_NODE_SETTINGS_DEFAULTS,
  LOCAL_RUNNER_REMOTE_CONTROL_SETTINGS_DEFAULTS,
} from '../../../core-contracts/runner/settings.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { AskedByDevice } from '../device-node/devices.ts';
import { type ImportScan, noteSources } from '../mcp/importRoutes.ts';
import { hex } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import { nodeIdOf } from './agentRuns.ts';

/** A folder that is bound on a computer. */
export interface DeviceFolder {
  userId: string;
  deviceId: string;
  binding: JsonRecord & { bindingId: string; rootId: string; projectId: string; generation: number };
  manifest: JsonRecord | null;
  revokedAt: string | null;
}

const SETTINGS = {
  ...LOCAL_RUNNER_NODE_SETTINGS_DEFAULTS,
  ...LOCAL_RUNNER_FILE_SETTINGS_DEFAULTS,
  ...LOCAL_RUNNER_REMOTE_CONTROL_SETTINGS_DEFAULTS,
  ...LOCAL_RUNNER_ATTACHMENT_SETTINGS_DEFAULTS,
};

/** Lists only digests: Core never sees a folder's content. */
const summaryOf = (manifest: unknown): JsonRecord | null => {
  if (!isRecord(manifest)) return null;
  const { digest, fileCount, totalBytes, ignoredCount, truncated } = manifest;
  return { digest, fileCount, totalBytes, ignoredCount, truncated };
};

/** Folders that projects of an account need on its computers. */
export interface FolderRequests {
  items: JsonRecord[];
}

export function runnerFolderHandlers(core: Core) {
  const { importScans, folderRequests, devices, deviceFolders: folders, records, clock } = core;
  const settings = records.listed<JsonRecord>('runner-settings');
  const now = () => new Date(clock.now()).toISOString();

  /** Every request names the version of the protocol that its sender speaks. */
  const versioned: typeof devices.signed = request => {
    const { header, current, unsupportedCode } = LOCAL_RUNNER_CONTROL_PROTOCOL;
    const asked = devices.signed(request);
    if (asked instanceof Reply || request.headers[header] === String(current)) return asked;
    return refuse(426, unsupportedCode, 'This version of the protocol is not spoken here.', {
      supportedVersions: [current],
    });
  };
  const bound = ({ account }: AskedByDevice, bindingId: string) => {
    const folder = folders.get(bindingId);
    return folder?.userId === account.userId && !folder.revokedAt ? folder : null;
  };
  const shown = ({ binding, manifest, revokedAt }: DeviceFolder) => ({
    binding: revokedAt ? { ...binding, revokedAt } : binding,
    manifest,
    manifestDigestOnly: true,
  });
  const conflict = ({ binding }: DeviceFolder) =>
    refuse(409, 'workspace_binding_generation_conflict', 'The folder has another generation.', {
      currentGeneration: binding.generation,
    });

  function rebind(request: AskedByDevice & { values: { bindingId: string } }) {
    const { body, values } = request;
    const folder = bound(request, values.bindingId);
    if (!folder) return notFound('workspace_binding');
    if (body['generation'] !== folder.binding.generation + 1) return conflict(folder);
    const { rootLabel = folder.binding['rootLabel'], generation } = body;
    const binding = { ...folder.binding, rootLabel, generation: Number(generation) };
    const changed = { ...folder, binding, manifest: summaryOf(body['manifest']) ?? folder.manifest };
    folders.put(values.bindingId, changed);
    return ok(shown(changed));
  }

  return serve(LOCAL_RUNNER_CONTROL_ROUTES, versioned, {
    bindings: {
      GET: ({ account }) =>
        ok({
          bindings: folders
            .all()
            .filter(({ userId }) => userId === account.userId)
            .map(shown),
        }),
      POST(request) {
        const { account, body } = request;
        const { rootId, rootLabel, generation, editStrategy, protectedPathsRevision, project, manifest } = body;
        const asked = isRecord(project) ? project : {};
        const projectId = own(asked, 'mode') === 'attach' ? String(own(asked, 'projectId')) : hex('workspace_project');
        const ofProject = folders
          .all()
          .some(({ binding, revokedAt }) => binding.projectId === projectId && binding.rootId !== rootId && !revokedAt);
        if (ofProject) return refuse(409, 'workspace_binding_project_already_bound', 'The project has a folder.');
        const binding = {
          bindingId: hex('workspace_binding'),
          projectId,
          ownerNodeId: nodeIdOf(request.device.deviceId),
          rootId: String(rootId),
          generation: Number(generation),
          rootLabel,
          protectedPathsRevision,
          createdAt: now(),
          storageLocation: 'device',
          editStrategy,
        };
        const folder = {
          userId: account.userId,
          deviceId: request.device.deviceId,
          binding,
          manifest: summaryOf(manifest),
          revokedAt: null,
        };
        folders.put(binding.bindingId, folder);
        return ok(shown(folder));
      },
    },
    bindingRebind: rebind,
    bindingMigrate: rebind,
    bindingRevoke(request) {
      const { body, values } = request;
      const folder = bound(request, values.bindingId);
      if (!folder) return notFound('workspace_binding');
      if (body['generation'] !== folder.binding.generation) return conflict(folder);
      folders.put(values.bindingId, { ...folder, revokedAt: now() });
      return ok();
    },
    runtimeSpecs(request) {
      const { workspaceBindingId, bindingGeneration, preset, toolchainProfileId } = request.body;
      const folder = bound(request, String(workspaceBindingId));
      if (!folder) return notFound('workspace_binding');
      if (bindingGeneration !== folder.binding.generation) return conflict(folder);
      const runtimeSpec = {
        runtimeSpecId: hex('runtime_spec'),
        workspaceBindingId,
        bindingGeneration,
        toolchainProfileId: toolchainProfileId ?? hex('toolchain_profile'),
      };
      return ok({
        runtimeSpec,
        permissionGrant: { permissionGrantId: hex('permission_grant'), preset },
        issued: true,
      });
    },
    settings: {
      GET: request => ok({ settings: settingsOf(request) }),
      PUT(request) {
        const changed = Object.fromEntries(Object.keys(SETTINGS).map(key => [key, request.body[key]]));
        const given = Object.fromEntries(Object.entries(changed).filter(([, value]) => typeof value === 'boolean'));
        settings.put(request.device.deviceId, { ...settingsOf(request), ...given, updatedAt: now() });
        return ok({ settings: settingsOf(request) });
      },
    },
    mcpImportScan({ account, device, body }) {
      const nodeId = nodeIdOf(device.deviceId);
      importScans.put(nodeId, body as ImportScan);
      return ok({ stored: (body['drafts'] as unknown[]).length, sourceChanges: noteSources(core, account, nodeId) });
    },
    folderAutoCreates: ({ account }) => ok({ items: folderRequests.get(account.userId)?.items ?? [] }),
  });

  function settingsOf(request: AskedByDevice): JsonRecord {
    return (
      settings.get(request.device.deviceId) ?? {
        nodeId: nodeIdOf(request.device.deviceId),
        ...SETTINGS,
        updatedAt: now(),
      }
    );
  }
}
